#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "CKivCallGate.h"
#include "KivLog.h"

namespace torva {

// Holds an object of the host that isn't counted: a sink, a transport. Any thread may call it, also several at
// once, while the host puts another one in its place, or none, and destroys the old one right after.
template <class T>
class CKivHostLink {
public:
    CKivHostLink() = default;
    CKivHostLink(const CKivHostLink&) = delete;
    CKivHostLink& operator=(const CKivHostLink&) = delete;
    ~CKivHostLink() { Set(nullptr); }

    // On return no object set before is being called any more, whoever replaced it. Calls that this is made in
    // are not waited for, others for 1.2 s at most, each time anew. False: such a call is still running.
    bool Set(T* object) {
        return Change([=](T* current) { return current != object; }, object);
    }
    // The same, but changes nothing unless `expected` (null: none) is set now.
    void Replace(T* expected, T* object) {
        Change([=](T* current) { return current == expected; }, object);
    }

    // Calls the object without a lock; false: there is none. The link may end in that call.
    template <class Function>
    bool Call(Function function) {
        while (const std::shared_ptr<Target> target = GetTarget()) {
            const CKivCallGate::Call call(target->gate);
            if (!call) continue;  // replaced at this moment
            function(*target->object);
            return true;
        }
        return false;
    }

private:
    struct Target {
        explicit Target(T* host_object) : object(host_object) {}

        T* const object;
        CKivCallGate gate;                 // never opens again, so each object gets its own
        std::atomic<bool> settled{false};  // replaced, and not being called any more
    };
    using Targets = std::vector<std::shared_ptr<Target>>;

    std::shared_ptr<Target> GetTarget() {
        std::lock_guard lock(m_mutex);
        return m_target;
    }

    template <class Condition>
    bool Change(Condition condition, T* object) {
        Targets replaced;
        {
            std::lock_guard lock(m_mutex);
            if (condition(m_target ? m_target->object : nullptr)) {
                if (m_target) m_replaced.push_back(std::move(m_target));
                m_target = object ? std::make_shared<Target>(object) : nullptr;
            }
            std::erase_if(m_replaced, [](const auto& target) { return target->settled.load(); });
            replaced = m_replaced;
        }
        bool idle = true;
        for (const auto& target : replaced) {
            const CKivCallGate::End end = target->gate.Close(1200);
            if (end == CKivCallGate::End::kTimedOut) {
                KivLogThis(0, "CKivHostLink::Set, a call to the host takes more than 1.2 seconds, object=",
                           static_cast<const void*>(target->object));
            }
            if (end == CKivCallGate::End::kIdle) {
                target->settled = true;
            } else {
                idle = false;
            }
        }
        return idle;
    }

    std::mutex m_mutex;  // guards the members, not what they point to
    std::shared_ptr<Target> m_target;
    Targets m_replaced;  // whose calls may still run
};

}  // namespace torva
