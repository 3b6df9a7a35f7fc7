#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

#include "CKivHostLink.h"
#include "IKivMLEngineSink.h"

namespace torva {

// Hosts' sinks, called without a lock. A sink that is being called when it is removed is waited for, but not
// inside that call.
class CMLEngineSinks {
public:
    void add(IKivMLEngineSink* sink) {
        auto entry = std::make_shared<Entry>(sink);
        const std::lock_guard lock(m_mutex);
        if (find(sink) == m_entries.end()) m_entries.push_back(std::move(entry));
    }
    void remove(IKivMLEngineSink* sink) {
        std::shared_ptr<Entry> removed;
        {
            const std::lock_guard lock(m_mutex);
            const auto entry = find(sink);
            if (entry == m_entries.end()) return;
            removed = std::move(*entry);
            m_entries.erase(entry);
        }
        removed->link.Set(nullptr);
    }
    template <class Function>
    void callAll(Function function) {
        std::unique_lock lock(m_mutex);
        const std::vector<std::shared_ptr<Entry>> entries = m_entries;
        lock.unlock();
        for (const auto& entry : entries) entry->link.Call(function);
    }

private:
    struct Entry {
        explicit Entry(IKivMLEngineSink* added) : sink(added) { link.Set(added); }

        IKivMLEngineSink* const sink;
        CKivHostLink<IKivMLEngineSink> link;
    };

    std::vector<std::shared_ptr<Entry>>::iterator find(IKivMLEngineSink* sink) {
        return std::find_if(m_entries.begin(), m_entries.end(),
                            [=](const auto& entry) { return entry->sink == sink; });
    }

    std::mutex m_mutex;
    std::vector<std::shared_ptr<Entry>> m_entries;  // guarded by m_mutex, in the order of their coming
};

}  // namespace torva
