#pragma once

namespace kivtest {

// Lets one allocation of this thread fail: the one after `successes` more. The engine's come here, too.
class FailingAllocation {
public:
    explicit FailingAllocation(int successes);
    ~FailingAllocation();
    FailingAllocation(const FailingAllocation&) = delete;
    FailingAllocation& operator=(const FailingAllocation&) = delete;

    static bool Failed();  // the last one's allocation came
};

}  // namespace kivtest
