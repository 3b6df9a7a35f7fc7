#pragma once

// An object that is started after it was made; 0 is success. Who made it deletes it.
template <class... Arguments>
class Iinit {
public:
    virtual ~Iinit() = default;
    virtual int init(Arguments... arguments) = 0;
};
