#pragma once

namespace torva {

// Hosts' listeners to the process that runs the models. Called on its reader's thread, without a lock.
class IKivMLEngineSink {
public:
    virtual void Reserved0() {}
    virtual void OnModelVersion(const char* version) = 0;

protected:
    ~IKivMLEngineSink() = default;
};

}  // namespace torva
