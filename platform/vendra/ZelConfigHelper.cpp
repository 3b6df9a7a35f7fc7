#include "ZelConfigHelper.h"

#include "CStore.h"
#include "KivFaults.h"
#include "KivResult.h"

namespace zelStore {

StoreKey ToggleKey(ZelFeatureToggleID id) {
    return {ZelConfigHelper::kToggles, std::to_string(id)};
}

ZelConfigHelper::~ZelConfigHelper() {
    CStore::GetInstance().Forget(this);
}

int32_t ZelConfigHelper::InitZelConfig(uint32_t call_id, zel::ZelSessionType type) {
    if (const uint32_t fault = KivTakeFault("InitZelConfig")) return static_cast<int32_t>(fault);
    m_session_type.store(type, std::memory_order_relaxed);
    return SetCallId(call_id);
}

int32_t ZelConfigHelper::SetCallId(uint32_t call_id) {
    m_call_id.store(call_id, std::memory_order_relaxed);
    return ZEL_S_OK;
}

bool ZelConfigHelper::HaveFeatureToggle(ZelFeatureToggleID id) const {
    return GetFeatureToggle(id).IsValid();
}
ConfigData ZelConfigHelper::GetFeatureToggle(ZelFeatureToggleID id) const {
    return CStore::GetInstance().Get(ToggleKey(id), GetCallId());
}

bool ZelConfigHelper::HaveZelConfig(std::string_view key, uint32_t group) const {
    return GetZelConfig(key, group).IsValid();
}
ConfigData ZelConfigHelper::GetZelConfig(std::string_view key, uint32_t group) const {
    return CStore::GetInstance().Get(Key(key, group), GetCallId());
}
int32_t ZelConfigHelper::GetZelConfig(std::string_view key, ConfigData& value, uint32_t group) const {
    value = GetZelConfig(key, group);
    return ZEL_S_OK;
}

int32_t ZelConfigHelper::SetZelConfig(std::string_view key, const ConfigData& value, uint32_t group,
                                      bool notify, bool keep) {
    CStore::GetInstance().Set(Key(key, group), value, GetCallId(), notify, keep);
    return ZEL_S_OK;
}

uint64_t ZelConfigHelper::BindConfig(std::string_view key, Provider provider, uint32_t group) {
    if (!provider || KivTakeFault("BindConfig")) return 0;
    static std::atomic<uint64_t> last_token{0};
    CStore::GetInstance().Add(
        std::make_shared<Registration>(Registration{this, Key(key, group), {}, std::move(provider)}), false);
    return ++last_token;
}

int32_t ZelConfigHelper::SubscribeConfig(std::string_view key, Callback callback, uint32_t group,
                                         AKoThread* thread, bool current) {
    return Subscribe(Key(key, group), std::move(callback), thread, current);
}

int32_t ZelConfigHelper::SubscribeFeatureToggle(ZelFeatureToggleID id, Callback callback, AKoThread* thread,
                                                bool current) {
    return Subscribe(ToggleKey(id), std::move(callback), thread, current);
}

int32_t ZelConfigHelper::Subscribe(StoreKey key, Callback callback, AKoThread* thread, bool current) {
    if (!callback || thread) return ZEL_E_INVALIDARG;
    CStore::GetInstance().Add(
        std::make_shared<Registration>(Registration{this, std::move(key), std::move(callback), {}}), current);
    return ZEL_S_OK;
}

int32_t ZelConfigHelper::UnsubscribeConfig(std::string_view key, uint32_t group) {
    const StoreKey ended = Key(key, group);
    CStore::GetInstance().Remove(this, &ended);
    return ZEL_S_OK;
}

StoreKey ZelConfigHelper::Key(std::string_view key, uint32_t group) const {
    return {group == kOwnGroup ? m_group : group, std::string(key)};
}

}  // namespace zelStore
