#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string_view>

#include "ConfigData.h"
#include "ZELIdentity.h"

class AKoThread;

namespace zelStore {

struct StoreKey;

// Settings of the service. Their values come from the store.
enum ZelFeatureToggleID : uint32_t {
    EnableVrk = 14,
    VrkLibPath = 15,
    EnableRelitDetector = 17,
    SkipHostVerification = 18,
    EnableReqestCustomization = 71,
    AmendShareEncoder = 89,
    EnableAIDetectionSwitchThresholdConfig = 114,
    EnableAutoDetectionInitialContentTypeVideo = 115,
    ContentAltStates = 116,
    AIDetectionFrameFeedInterval = 117,
    AIDetectionMotionToTextSwitchThreshold = 118,
    AIDetectionTextToMotionSwitchThreshold = 119,
    EnableAIContentRoIDetect = 120,
    DeliverOwnCameraSamples = 209,
    EnableAV1MainVideo = 213,
    EnableNewEncodeControlForNormalSharing = 220,
    Enable4K30FPS = 222,
    MediaStateShareDrop = 229,
    FlickerDetectionV2 = 249,
    EnableFDForVideo = 267,
    Sharing5KOnDesktop = 268,
    EnableAV1VideoSimul = 290,
    Simul5th = 291,
    Simul6th = 292,
    DisableQStar = 304,
};

// A write, as subscribers get it.
struct ZelConfigEvent {
    std::string_view key;  // a toggle's number in decimal
    ConfigData value;
};

// An object's door to the configuration store. Results are 0 for success.
//
// Callbacks get every write in order, one at a time, on the store's own thread; the value that a subscription
// finds comes inside the subscribing call, on its thread. The store holds no lock meanwhile, so a callback may
// call anything here. Ending a subscription, as the destructor does with all, waits for its running callback,
// except inside that callback: a caller must hold no lock that the callback takes. An object has one
// subscription or binding for each key: a new one replaces it.
//
// A value written with a call id is for that call; subscribers that have no call id hear of it too. A value
// written without one is for every call that has none of its own.
class ZelConfigHelper {
public:
    static constexpr uint32_t kOwnGroup = 0xFFFFFFFF;  // as a call's group: the one given here
    static constexpr uint32_t kToggles = 0xFFFFFFFE;   // the group of the toggles; their keys are their numbers
    using Callback = std::function<void(const ZelConfigEvent&)>;
    using Provider = std::function<ConfigData(const ZelConfigEvent&)>;

    explicit ZelConfigHelper(uint32_t group = kOwnGroup) : m_group(group) {}
    ZelConfigHelper(const ZelConfigHelper&) = delete;
    ZelConfigHelper& operator=(const ZelConfigHelper&) = delete;
    virtual ~ZelConfigHelper();

    int32_t InitZelConfig(uint32_t call_id, zel::ZelSessionType type);
    int32_t SetCallId(uint32_t call_id);
    uint32_t GetCallId() const { return m_call_id.load(std::memory_order_relaxed); }
    zel::ZelSessionType GetZelSessionType() const { return m_session_type.load(std::memory_order_relaxed); }

    bool HaveFeatureToggle(ZelFeatureToggleID id) const;
    ConfigData GetFeatureToggle(ZelFeatureToggleID id) const;

    bool HaveZelConfig(std::string_view key, uint32_t group) const;
    ConfigData GetZelConfig(std::string_view key, uint32_t group) const;
    int32_t GetZelConfig(std::string_view key, ConfigData& value, uint32_t group) const;
    // keep: also for the next run.
    int32_t SetZelConfig(std::string_view key, const ConfigData& value, uint32_t group, bool notify, bool keep);

    // The provider is asked, on the reader's thread, whenever somebody reads the key. 0: refused.
    uint64_t BindConfig(std::string_view key, Provider provider, uint32_t group);

    // thread: null, for the store's own; others are refused. current: call back with the present value first.
    int32_t SubscribeConfig(std::string_view key, Callback callback, uint32_t group, AKoThread* thread,
                            bool current);
    int32_t SubscribeFeatureToggle(ZelFeatureToggleID id, Callback callback, AKoThread* thread, bool current);
    int32_t UnsubscribeConfig(std::string_view key, uint32_t group);

private:
    StoreKey Key(std::string_view key, uint32_t group) const;
    int32_t Subscribe(StoreKey key, Callback callback, AKoThread* thread, bool current);

    const uint32_t m_group;
    std::atomic<uint32_t> m_call_id{0};
    std::atomic<zel::ZelSessionType> m_session_type{zel::ZelSessionNone};
};

}  // namespace zelStore
