#include "CStore.h"

#include <algorithm>

#include "KeptValues.h"

namespace zelStore {

// One running call. It is made with the store's lock held and ends without it.
class CStore::CCall {
public:
    CCall(CStore& store, std::shared_ptr<const Registration> registration)
        : owner(registration->owner),
          key(registration->key),
          m_store(store),
          m_registration(std::move(registration)) {
        m_store.m_calls.push_back(this);
    }
    ~CCall() {
        // First goes what the callback holds: it may not outlive the wait for this call.
        m_registration.reset();
        std::lock_guard lock(m_store.m_lock);
        std::erase(m_store.m_calls, this);
        m_store.m_changed.notify_all();
    }

    const Registration& Into() const { return *m_registration; }
    bool IsOfThisThread() const { return m_thread == std::this_thread::get_id(); }

    const ZelConfigHelper* owner;  // null: it has ended inside the call
    const StoreKey key;

private:
    CStore& m_store;
    std::shared_ptr<const Registration> m_registration;
    const std::thread::id m_thread = std::this_thread::get_id();
};

CStore& CStore::GetInstance() {
    static KivLasting<CStore> store;
    return *store;
}

ConfigData CStore::Get(const StoreKey& key, uint32_t call_id) {
    std::unique_lock lock(m_lock);
    const auto bound = std::find_if(
        m_registrations.rbegin(), m_registrations.rend(),
        [&](const auto& registration) { return registration->provider && registration->key == key; });
    if (bound == m_registrations.rend()) return Find(key, call_id);
    CCall call(*this, *bound);
    lock.unlock();
    return call.Into().provider({key.name, {}});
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

void CStore::Add(std::shared_ptr<const Registration> registration, bool current) {
    Remove(registration->owner, &registration->key);
    std::unique_lock lock(m_lock);
    m_registrations.push_back(registration);
    if (registration->callback && !m_thread.joinable()) m_thread = std::thread(&CStore::Tell, this);
    if (!current) return;
    ConfigData value = Find(registration->key, registration->owner->GetCallId());
    if (!value.IsValid()) return;
    CCall call(*this, std::move(registration));
    lock.unlock();
    call.Into().callback({call.key.name, std::move(value)});
}

void CStore::Remove(const ZelConfigHelper* owner, const StoreKey* key) {
    std::vector<std::shared_ptr<const Registration>> ended;
    std::vector<Event> dropped;
    std::unique_lock lock(m_lock);
    const auto ends = [&](const auto& registration) {
        return registration->owner == owner && (!key || registration->key == *key);
    };
    const auto move_out = [](auto& from, auto& to, auto which) {
        const auto kept = std::stable_partition(from.begin(), from.end(), std::not_fn(which));
        std::move(kept, from.end(), std::back_inserter(to));
        from.erase(kept, from.end());
    };
    m_changed.wait(lock, [&] {
        // Each time anew, as a running callback may register again.
        move_out(m_registrations, ended, ends);
        move_out(m_events, dropped, [&](const Event& event) { return ends(event.to); });
        return std::ranges::none_of(m_calls,
                                    [&](const CCall* call) { return ends(call) && !call->IsOfThisThread(); });
    });
    if (!dropped.empty()) m_changed.notify_all();  // Settle waits for them
}

void CStore::Forget(const ZelConfigHelper* owner) {
    Remove(owner);
    std::lock_guard lock(m_lock);
    for (CCall* call : m_calls) {
        if (call->owner == owner) call->owner = nullptr;
    }
}

void CStore::Clear() {
    std::lock_guard lock(m_lock);
    m_values.clear();
}

void CStore::Settle() {
    std::unique_lock lock(m_lock);
    m_changed.wait(lock,
                   [&] { return m_events.empty() && std::ranges::all_of(m_calls, &CCall::IsOfThisThread); });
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
    std::unique_lock lock(m_lock);
    while (true) {
        // A subscriber that is still being told its first value gets the next ones later, the others now.
        auto next = m_events.end();
        m_changed.wait(lock, [&] {
            next = std::ranges::find_if(m_events, [&](const Event& event) {
                return std::ranges::none_of(m_calls, [&](const CCall* call) {
                    return call->owner == event.to->owner && call->key == event.to->key;
                });
            });
            return next != m_events.end();
        });
        Event event = std::move(*next);
        m_events.erase(next);
        {
            CCall call(*this, std::move(event.to));
            lock.unlock();
            call.Into().callback({call.key.name, std::move(event.value)});
        }
        lock.lock();
    }
}

}  // namespace zelStore
