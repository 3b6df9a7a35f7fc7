#include "CStore.h"

#include <algorithm>

#include "KeptValues.h"

namespace zelStore {

// One running call, from when it is counted to its end. Knows which calls its thread is in.
class CStore::CCall {
public:
    CCall(CStore& store, Registration& registration) : m_store(store), m_registration(registration) {
        t_innermost = this;
    }
    ~CCall() {
        t_innermost = m_outer;
        std::lock_guard lock(m_store.m_lock);
        --m_registration.running;
        --m_store.m_running;
        m_store.m_changed.notify_all();
    }

    // How many calls into this registration, or into any, the calling thread is in.
    static uint32_t CountOwn(const Registration* registration = nullptr) {
        uint32_t own = 0;
        for (const CCall* call = t_innermost; call; call = call->m_outer) {
            own += !registration || &call->m_registration == registration;
        }
        return own;
    }

private:
    static thread_local const CCall* t_innermost;

    CStore& m_store;
    Registration& m_registration;
    const CCall* m_outer = t_innermost;
};
thread_local const CStore::CCall* CStore::CCall::t_innermost = nullptr;

CStore& CStore::GetInstance() {
    static CStore store;
    return store;
}

CStore::~CStore() {
    {
        std::lock_guard lock(m_lock);
        m_ending = true;
        m_changed.notify_all();
    }
    if (m_thread.joinable()) m_thread.join();
}

ConfigData CStore::Get(const StoreKey& key, uint32_t call_id) {
    std::shared_ptr<Registration> bound;
    {
        std::lock_guard lock(m_lock);
        const auto found = std::find_if(
            m_registrations.rbegin(), m_registrations.rend(),
            [&](const auto& registration) { return registration->provider && registration->key == key; });
        if (found == m_registrations.rend()) return Find(key, call_id);
        bound = *found;
        Count(*bound);
    }
    CCall call(*this, *bound);
    return bound->provider({key.name, {}});
}

void CStore::Set(const StoreKey& key, const ConfigData& value, uint32_t call_id, bool notify, bool keep) {
    std::lock_guard lock(m_lock);
    Values(key)[call_id] = value;
    if (keep) KeepValue(key, value);
    if (!notify) return;
    for (const auto& registration : m_registrations) {
        const uint32_t listener = registration->owner->GetCallId();
        if (registration->callback && registration->key == key &&
            (listener == call_id || listener == 0 || call_id == 0)) {
            m_events.push_back({registration, value});
        }
    }
    m_changed.notify_all();
}

void CStore::Add(std::shared_ptr<Registration> registration, bool current) {
    ConfigData value;
    {
        std::lock_guard lock(m_lock);
        m_registrations.push_back(registration);
        if (registration->callback && !m_thread.joinable()) m_thread = std::thread(&CStore::Tell, this);
        if (current) value = Find(registration->key, registration->owner->GetCallId());
        if (!value.IsValid()) return;
        Count(*registration);
    }
    CCall call(*this, *registration);
    registration->callback({registration->key.name, std::move(value)});
}

void CStore::Remove(const ZelConfigHelper* owner, const StoreKey* key) {
    std::vector<std::shared_ptr<Registration>> ended;
    std::deque<Event> dropped;
    std::unique_lock lock(m_lock);
    const auto ends = [&](const auto& registration) {
        return registration->owner == owner && (!key || registration->key == *key);
    };
    const auto move_out = [](auto& from, auto& to, auto which) {
        const auto kept = std::stable_partition(from.begin(), from.end(), std::not_fn(which));
        std::move(kept, from.end(), std::back_inserter(to));
        from.erase(kept, from.end());
    };
    move_out(m_registrations, ended, ends);
    move_out(m_events, dropped, [&](const Event& event) { return ends(event.to); });
    m_changed.wait(lock, [&] {
        return std::all_of(ended.begin(), ended.end(), [](const auto& registration) {
            return registration->running == CCall::CountOwn(registration.get());
        });
    });
    std::erase_if(ended, [](const auto& registration) { return registration->running != 0; });
    lock.unlock();
    // The thread that told the last event may hold on to the registration a moment longer, but not to what is
    // its owner's.
    for (const auto& registration : ended) *registration = {};
}

void CStore::Count(Registration& registration) {
    ++registration.running;
    ++m_running;
}

void CStore::Clear() {
    std::lock_guard lock(m_lock);
    m_values.clear();
}

void CStore::Settle() {
    std::unique_lock lock(m_lock);
    m_changed.wait(lock, [&] { return m_events.empty() && m_running == CCall::CountOwn(); });
}

std::map<uint32_t, ConfigData>& CStore::Values(const StoreKey& key) {
    const auto found = m_values.find(key);
    if (found != m_values.end()) return found->second;
    auto& values = m_values[key];
    values[0] = ReadKeptValue(key);
    return values;
}

const ConfigData& CStore::Find(const StoreKey& key, uint32_t call_id) {
    auto& values = Values(key);
    const auto value = values.find(call_id);
    return value != values.end() ? value->second : values[0];
}

void CStore::Tell() {
    while (true) {
        Event event;
        {
            // A subscriber that is still being told its first value gets the next ones later, the others now.
            std::unique_lock lock(m_lock);
            auto next = m_events.end();
            m_changed.wait(lock, [&] {
                next = std::find_if(m_events.begin(), m_events.end(),
                                    [](const Event& waiting) { return waiting.to->running == 0; });
                return m_ending || next != m_events.end();
            });
            if (m_ending) return;
            event = std::move(*next);
            m_events.erase(next);
            Count(*event.to);
        }
        CCall call(*this, *event.to);
        event.to->callback({event.to->key.name, std::move(event.value)});
    }
}

}  // namespace zelStore
