#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "KivLasting.h"
#include "ZelConfigHelper.h"

namespace zelStore {

struct StoreKey {
    uint32_t group;
    std::string name;

    auto operator<=>(const StoreKey&) const = default;
};
StoreKey ToggleKey(ZelFeatureToggleID id);

// One callback that somebody registered: to hear of a key's writes, or to answer its reads.
struct Registration {
    const ZelConfigHelper* owner = nullptr;
    StoreKey key;
    ZelConfigHelper::Callback callback;
    ZelConfigHelper::Provider provider;
};

// The configuration of the process: the values, who wants to hear of them, and the thread that tells.
class CStore {
public:
    static CStore& GetInstance();

    // Asks the key's provider if there is one; else gives the value of the call, else the one for all calls.
    ConfigData Get(const StoreKey& key, uint32_t call_id);
    void Set(const StoreKey& key, const ConfigData& value, uint32_t call_id, bool notify, bool keep);

    // Replaces the one that the owner had for the key.
    void Add(std::shared_ptr<const Registration> registration, bool current);
    // Ends the owner's registrations, or only those of one key. Waits for their running calls, except for those
    // that this very thread is in.
    void Remove(const ZelConfigHelper* owner, const StoreKey* key = nullptr);
    // Ends all of an owner that goes. Its address may be another one's while its last call still runs.
    void Forget(const ZelConfigHelper* owner);

    // Forgets every value. Registrations stay.
    void Clear();
    // Returns when all writes so far have been told.
    void Settle();

private:
    struct Event {
        std::shared_ptr<const Registration> to;
        ConfigData value;
    };
    class CCall;

    friend class KivLasting<CStore>;
    CStore() = default;
    std::map<uint32_t, ConfigData>& Values(const StoreKey& key);
    const ConfigData& Find(const StoreKey& key, uint32_t call_id);
    void Tell();

    std::mutex m_lock;  // guards all below; never held during a call
    std::condition_variable m_changed;
    std::map<StoreKey, std::map<uint32_t, ConfigData>> m_values;  // by key, then call
    std::vector<std::shared_ptr<const Registration>> m_registrations;
    std::deque<Event> m_events;
    std::vector<CCall*> m_calls;  // that are running, also into registrations that have ended
    std::thread m_thread;         // tells the events; started by the first subscription
};

}  // namespace zelStore
