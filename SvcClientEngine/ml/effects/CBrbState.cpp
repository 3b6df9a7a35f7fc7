#include "CBrbState.h"

#include <algorithm>

#include "KivGuarded.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kKind = 1;

// Of all filters; told once a minute.
void CountPicture(uint64_t start, uint64_t end) {
    struct Work {
        int32_t pictures = 0;
        uint64_t start = 0;  // us; 0: not begun
        uint64_t total_ms = 0;
    };
    static KivLasting<KivGuarded<Work>> all;
    const Work minute = (*all).Use([&](Work& work) {
        if (work.start == 0) work.start = start;
        work.total_ms += (end - start) / 1000;
        ++work.pictures;
        const bool over = (end - work.start) / 1000 > 60000;
        return over ? std::exchange(work, Work{}) : Work{};
    });
    if (minute.pictures == 0) return;
    KivLog(2, "FenwaSDK Brb Performance >> Number of processed frames: ", minute.pictures,
           ", total post-processing time (ms): ", minute.total_ms, ", average processing time (ms): ",
           static_cast<float>(minute.total_ms) / static_cast<float>(minute.pictures));
}

}  // namespace

KivResult CBrbState::SetMode(const KivBrbParam* param) {
    if (!param) KivLogThis(2, "CKivFenwaPostNode::SetBrbMode, pParam is nullptr, disable brb");
    const KivBrbParam wanted = param ? *param : KivBrbParam{};
    const bool enabled = wanted.enabled != 0;
    Feature ended;
    bool renew, back;
    {
        const std::lock_guard lock(m_mutex);
        const FenwaBRBConfiguration& current = m_settings.configuration;
        renew = !m_settings.feature || current.OnHysteresisMaxMS != wanted.OnHysteresisMaxMS ||
                current.OffHysteresisMaxMS != wanted.OffHysteresisMaxMS;
        m_settings.enabled = enabled;
        if (!enabled) ended.swap(m_settings.feature);
        back = !enabled && std::exchange(m_settings.away, false);
        if (back) m_reports.ReportBrbState(false);
    }
    if (back) KivLogThis(2, "CKivFenwaPostNode::SetBrbMode, report brb state: ", 0);
    KivLogThis(2, "CKivFenwaPostNode::SetBrbMode, m_bBrbEnabled=", enabled,
               ", m_bBrbAlwaysOn=", wanted.always_on != 0);
    if (!enabled || !renew) return ZEL_S_OK;
    const CFenwaLibrary* const library = m_sdk.Load();
    if (!library) {
        KivLogThis(
            0, "CKivFenwaPostNode::SetBrbMode, failed to load and init FenwaSDK! BRB feature will not work!");
        return ZEL_E_MODULE_LOAD;
    }
    FenwaBRBConfiguration configuration{};
    configuration = *library->GetStandardBRBFeatureConfiguration(&configuration);
    configuration.fMotionIOUThreshold = 0.9999f;
    configuration.OnHysteresisMaxMS = wanted.OnHysteresisMaxMS;
    configuration.OffHysteresisMaxMS = wanted.OffHysteresisMaxMS;
    const KivResult result = Renew(configuration, nullptr);
    if (result != ZEL_S_OK) {
        KivLogThis(0, "CKivFenwaPostNode::SetBrbMode, failed to initialize brb feature!");
        return result;
    }
    KivLogThis(2, "CKivFenwaPostNode::SetBrbMode, OnHysteresisMaxMS=", configuration.OnHysteresisMaxMS,
               ", OffHysteresisMaxMS=", configuration.OffHysteresisMaxMS);
    return ZEL_S_OK;
}

KivResult CBrbState::Reset() {
    Settings settings;
    {
        const std::lock_guard lock(m_mutex);
        m_settings.away = false;
        settings = m_settings;
    }
    if (!settings.feature) return ZEL_S_OK;
    const KivResult result = Renew(settings.configuration, settings.feature);
    if (result == ZEL_S_OK) KivLogThis(2, "CKivFenwaPostNode::ResetBrbStatus");
    return result;
}

// Keeps what the host was told last: the first picture of a new object may say otherwise, and is told then.
KivResult CBrbState::Renew(const FenwaBRBConfiguration& configuration, const Feature& replaced) {
    const CFenwaLibrary* const library = m_sdk.Load();
    FenwaBRBFeature* made = nullptr;
    if (library) library->CreateFenwaSDKBRBFeature(&made);
    if (!made) return ZEL_E_MODULE_INIT;
    Feature feature(made, library->DestroyFenwaSDKBRBFeature);
    if (const int32_t result = feature->Initialize(kKind, &configuration); result != 0) {
        KivLogThis(0, "CKivFenwaPostNode::InitializeBrbFeature, FenwaBRBFeature Init failed: ", result,
                   ", brb feature will not work!");
        return ZEL_E_MODULE_INIT;
    }
    KivLogThis(2, "CKivFenwaPostNode::InitializeBrbFeature, FenwaBRBFeature Init successfully!",
               "  fMotionIOUThreshold=", configuration.fMotionIOUThreshold,
               ", fCompactnessThreshold=", configuration.fCompactnessThreshold);
    const std::lock_guard lock(m_mutex);
    if (replaced && replaced != m_settings.feature) return ZEL_S_OK;
    m_settings.configuration = configuration;
    m_settings.feature.swap(feature);
    return ZEL_S_OK;
}

void CBrbState::Process(const KivFenwaModelOutput& output, bool report_all) {
    Settings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
    }
    if (!IsNeeded(settings, output.sceneConfidence)) return;
    const bool away = IsAway(*settings.feature, output);
    {
        const std::lock_guard lock(m_mutex);
        if (!m_settings.enabled || m_settings.feature != settings.feature) return;  // set anew meanwhile
        if (away == m_settings.away && !report_all) return;
        m_settings.away = away;
        m_reports.ReportBrbState(away);
    }
    KivLogThis(2, "CKivFenwaPostNode::Process, report brb state: ", away);
}

bool CBrbState::IsNeeded(const Settings& settings, float scene_confidence) {
    constexpr float kUsable = 0.5f;
    if (!settings.enabled) return false;
    if (!settings.feature) {
        KivLogEvery(30, 1, "CKivFenwaPostNode::_IsBrbNeeded, BRB feature is not initialized");
        return false;
    }
    const float last = std::exchange(m_last_confidence, scene_confidence);
    if (scene_confidence >= kUsable) {
        // What was seen before the dark says nothing any more.
        if (last < kUsable) settings.feature->Initialize(kKind, &settings.configuration);
        return true;
    }
    KivLogEvery(30, 2, "CKivFenwaPostNode::_IsBrbNeeded, scene confidence ", scene_confidence,
                " below threshold ", kUsable, ", BRB not needed");
    return false;
}

bool CBrbState::IsAway(FenwaBRBFeature& feature, const KivFenwaModelOutput& output) {
    const FenwaFeatureTensor tensor{.values = output.featureTensor,
                                    .extents = {1, 9, 16, 1439},
                                    .motionIoU = std::clamp(output.motionIoU, 0.0f, 1.0f)};
    if (tensor.motionIoU != output.motionIoU) {
        KivLogThis(1, "CKivFenwaPostNode::_ProcessBrb, fMotionIOU=", output.motionIoU,
                   output.motionIoU < 0 ? "<0.0, clamp it to 0.0" : ">1.0, clamp it to 1.0");
    }
    uint32_t present = 1;
    const uint64_t start = timer_fact<tick_policy>::now();
    if (const int32_t result = feature.Process(kKind, &tensor, &present, nullptr); result != 0) {
        KivLogThis(0, "CKivFenwaPostNode::_ProcessBrb, failed to process: ", result);
        return false;
    }
    CountPicture(start, timer_fact<tick_policy>::now());
    return present == 0;
}

}  // namespace torva
