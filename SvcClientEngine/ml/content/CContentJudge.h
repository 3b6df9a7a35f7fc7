#pragma once

#include <functional>

#include "CContentSwitch.h"
#include "CKivHostLink.h"
#include "CModelPictures.h"
#include "ContentBox.h"
#include "KivGuarded.h"
#include "KoGauge.h"

namespace torva {

// What a shared screen shows, from the models' answers to the wish for another type, with the figures that are
// told of it. The filter's thread, the feeder's, the store's and readers of the figures use it, and own it
// together: it may outlive its engine by an answer.
class CContentJudge {
public:
    using Callback = std::function<void(uint32_t content_type)>;

    CContentJudge(Callback callback, uint32_t call_id);

    bool IsSwitchThresholdConfigEnabled() const { return m_config.has_thresholds; }

    // How many pictures the models are asked about.
    bool MayFeed();
    void OnFed();

    // Answers to pictures of an earlier share don't count.
    uint32_t GetShare() const { return m_share; }
    void OnContentDetectionResult(const ModelPicture& picture, std::vector<ContentBox>& boxes);
    // The callback isn't called any more, but for a call that this is made in.
    void EndCallback() { m_callback_link.Set(nullptr); }

    // What the channel tells
    void OnInitialType(uint32_t type);
    void OnSwitched(uint32_t type);
    void OnEnd();

    ConfigData CollectMetrics() const;

private:
    struct Budget {  // times in ms
        uint32_t most;
        uint32_t window;
        uint32_t interval;
        uint32_t fed = 0;
        uint64_t window_start = 0;
        uint64_t last = 0;
    };

    uint64_t NowInMs() const;

    const Callback m_callback;
    CKivHostLink<const Callback> m_callback_link;
    zelStore::ZelConfigHelper m_store;
    const ContentSwitchConfig m_config;
    CContentSwitch m_switch;
    KivGuarded<Budget> m_budget;
    std::atomic<uint32_t> m_share{0};
    time_util::DutyCycleGauge m_coded;  // the types that the stream was coded for
    time_util::RateCounter m_fed{5000};
    time_util::RateCounter m_answered{5000};
};

}  // namespace torva
