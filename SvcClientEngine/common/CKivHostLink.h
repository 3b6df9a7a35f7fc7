#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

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
    // are not waited for, others for 1.2 s at most, each time anew. False: such a call is still running. Only
    // setting an object takes memory; without any it throws, and nothing changes.
    bool Set(T* object) {
        return Change([=](T* current) { return current != object; }, object);
    }
    // No call begins any more. Those that run are not waited for: the user has his own way to do so.
    void Drop() {
        std::shared_ptr<Target> dropped;
        {
            std::lock_guard lock(m_mutex);
            m_target.swap(dropped);
        }
        if (dropped) dropped->gate.Close(0);
    }
    // The same as Set, but changes nothing unless `expected` (null: none) is set now.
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
        CKivCallGate gate;  // never opens again, so each object gets its own

        // Once it was replaced, guarded by the link's lock:
        uint64_t number = 0;
        std::shared_ptr<Target> next;  // replaced before
    };

    std::shared_ptr<Target> GetTarget() {
        std::lock_guard lock(m_mutex);
        return m_target;
    }

    template <class Condition>
    bool Change(Condition condition, T* object) {
        std::shared_ptr<Target> made = object ? std::make_shared<Target>(object) : nullptr;
        uint64_t last = 0;
        {
            std::lock_guard lock(m_mutex);
            if (condition(m_target ? m_target->object : nullptr)) {
                m_target.swap(made);
                if (made) {
                    made->number = ++m_count;
                    made->next = std::move(m_replaced);
                    m_replaced = std::move(made);
                }
            }
            last = m_count;
        }
        bool idle = true;
        while (const std::shared_ptr<Target> target = GetReplaced(last)) {
            last = target->number - 1;
            const CKivCallGate::End end = target->gate.Close(kKivLongestCallMs);
            if (end == CKivCallGate::End::kTimedOut) {
                KivLogThis(0, "CKivHostLink::Set, a call to the host takes more than 1.2 seconds, object=",
                           static_cast<const void*>(target->object));
            }
            if (end == CKivCallGate::End::kIdle) {
                Forget(*target);
            } else {
                idle = false;
            }
        }
        return idle;
    }

    // The newest one up to that number.
    std::shared_ptr<Target> GetReplaced(uint64_t number) {
        std::lock_guard lock(m_mutex);
        std::shared_ptr<Target> target = m_replaced;
        while (target && target->number > number) target = target->next;
        return target;
    }

    void Forget(const Target& settled) {
        std::lock_guard lock(m_mutex);
        std::shared_ptr<Target>* place = &m_replaced;
        while (*place && place->get() != &settled) place = &(*place)->next;
        if (*place) *place = std::shared_ptr(std::move((*place)->next));
    }

    std::mutex m_mutex;
    std::shared_ptr<Target> m_target;
    std::shared_ptr<Target> m_replaced;  // the newest of those whose calls may still run
    uint64_t m_count = 0;                // of those replaced so far
};

}  // namespace torva
