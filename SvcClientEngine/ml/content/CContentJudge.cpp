/*
 * Limits how many pictures go to the models, turns their answers into a wish for another content
 * type, and keeps the figures about it. The feeder asks MayFeed and reports with OnFed; answers
 * pass through the switch, which decides whether the callback is told. The callback only states
 * the wish: the type counts as changed when the channel reports it through OnSwitched. OnEnd
 * starts a new share and clears what was gathered for the old one.
 */
#include "CContentJudge.h"

#include "KivLog.h"
#include "ResolveContentType.h"

namespace torva {
namespace {

using StateInfo = time_util::DutyCycleGauge::StateInfo;

// As readers of "Metrics_videoslide_content_detection" get it.
struct ContentDetectionSummary {
    struct Direction {
        uint32_t m_nSwitchTimes;
        uint32_t m_nDuration;       // seconds in the type that was changed to
        uint32_t m_nMaxFluctuates;  // before such a change
    };
    Direction textToVideo;
    Direction videoToText;
};
// Readers get the bare bytes: two directions of three fields with 4 bytes each.
static_assert(sizeof(ContentDetectionSummary) == 24);

ContentSwitchConfig ReadToggles(zelStore::ZelConfigHelper& store, uint32_t call_id) {
    store.SetCallId(call_id);
    return KivReadContentToggles(store);
}

}  // namespace

// Members are set up in the order of their declaration, so the store must stay in front of the
// config, and the config in front of the switch and the budget that are made from it.
CContentJudge::CContentJudge(Callback callback, uint32_t call_id)
    : m_callback(std::move(callback)),
      m_config(ReadToggles(m_store, call_id)),
      m_switch(m_config, KivNowMs()),
      m_budget(m_config.has_thresholds ? Budget{.most = 3, .window = 500, .interval = m_config.feed_interval}
                                       : Budget{.most = 6, .window = 1500, .interval = 0}) {
    // An empty function throws when called, so it is never linked.
    if (m_callback) m_callback_link.Set(&m_callback);
    KivLogThis(2,
               "torva::CKivAIBasedContentDetectionWrapper::InitForAIDetectionSwitchThresholdConfig, "
               "bEnableSwitchThresholdConfig=",
               m_config.has_thresholds, ", MotionToText=", m_config.motion_to_text,
               ", TextToMotion=", m_config.text_to_motion, ", FrameFeedInterval=", m_config.feed_interval);
}

// Tests of hosts set the time by which changes are decided.
uint64_t CContentJudge::NowInMs() const {
    const ConfigData set = m_store.GetZelConfig("UTConfigTimeNowInMs", 12);
    return set.IsValid() ? set.ToUint64() : KivNowMs();
}

// Counts nothing itself, so a picture that is allowed but never fed costs nothing. With 3 pictures
// per 500 ms and an interval of 100, feeding at 1000, 1100 and 1200 leads to refusals until 1500,
// when a new window starts.
bool CContentJudge::MayFeed() {
    return m_budget.Use([now = KivNowMs()](Budget& budget) {
        if (now < budget.last + budget.interval) return false;
        if (budget.fed >= budget.most) {
            if (now - budget.window_start < budget.window) return false;
            budget.fed = 0;
        }
        // Until the first picture is fed, each permitted call moves the window's start along.
        if (budget.fed == 0) budget.window_start = now;
        return true;
    });
}

void CContentJudge::OnFed() {
    m_budget.Use([now = KivNowMs()](Budget& budget) {
        ++budget.fed;
        budget.last = now;
    });
    m_fed.IncOne([this](float rate, uint32_t total) {
        KivLogThis(2, "CKivAIBasedContentDetectionWrapper::ContentAIDetection, Feeding-Rate = ", rate,
                   ", Feeding-Total = ", total);
    });
}

void CContentJudge::OnContentDetectionResult(const ModelPicture& picture, std::vector<ContentBox>& boxes) {
    m_answered.IncOne([this](float rate, uint32_t total) {
        KivLogThis(2, "CKivAIBasedContentDetectionWrapper::OnContentDetectionResult, Inferring-Rate = ", rate,
                   ", Inferring-Total = ", total);
    });
    // A late answer counts in the rate above, but must not sway the decision about the present
    // share.
    if (picture.share != m_share) return;
    const uint32_t wanted = m_switch.OnDetected(ResolveContentType(boxes, picture.size), NowInMs());
    // Unknown means that no change is wished for.
    if (wanted == KIV_CONTENT_UNKNOWN) return;
    if (m_config.has_thresholds) {
        KivLogThis(2,
                   "torva::CKivAIBasedContentDetectionWrapper::ScheduleContentSwitch, lastDetectType=", wanted);
    }
    m_callback_link.Call([&](const Callback& callback) { callback(wanted); });
}

void CContentJudge::OnInitialType(uint32_t type) {
    // A type that the switch turns down doesn't enter the figures either.
    if (!m_switch.OnInitialType(type, NowInMs())) return;
    m_coded.SetState(type);
    KivLogThis(2,
               "torva::CKivAIBasedContentDetectionWrapper::OnContentDetectionTypeInit, "
               "ContentDetectionTypeInitial=",
               type);
}

void CContentJudge::OnSwitched(uint32_t type) {
    m_switch.OnSwitched(type, NowInMs());
    m_coded.SetState(type);
    KivLogThis(2,
               "torva::CKivAIBasedContentDetectionWrapper::OnContentDetectionTypeSwitch, contentType=", type);
}

void CContentJudge::OnEnd() {
    // Raised first, so that answers arriving from here on are turned away and don't reach the
    // cleared switch.
    ++m_share;
    m_coded.Reset();
    m_fed.Reset();
    m_answered.Reset();
    m_switch.Clear();
    m_budget.Use([now = KivNowMs()](Budget& budget) {
        budget.fed = 0;
        budget.window_start = now;
        // With 0 the next share's first picture needn't wait for the interval.
        budget.last = 0;
    });
    KivLogThis(2, "CKivAIBasedContentDetectionWrapper::Clear");
}

ConfigData CContentJudge::CollectMetrics() const {
    ContentDetectionSummary summary{};
    // With no picture fed in this share, all figures are 0, even if the stream had types.
    if (m_fed.GetIncrement() == 0) return ConfigData(&summary, sizeof(summary));
    const auto [to_motion, to_text] = m_switch.GetMaxFluctuations(NowInMs());
    // A type that was never coded has no info and counts as zeros.
    const auto motion = m_coded.GetStateInfo(KIV_CONTENT_MOTION).value_or(StateInfo{});
    const auto text = m_coded.GetStateInfo(KIV_CONTENT_TEXT).value_or(StateInfo{});
    // The types alternate, so their counts differ by one at most. Text, motion, text has 2 and 1,
    // which is one change each way.
    const uint32_t changes = std::min(motion.count, text.count);
    summary.textToVideo = {changes, static_cast<uint32_t>(motion.milliseconds / 1000), to_motion};
    summary.videoToText = {changes, static_cast<uint32_t>(text.milliseconds / 1000), to_text};
    if (changes != 0 && motion.count == text.count) {  // the type that came first wasn't changed to
        // With equal counts the present type came second. Motion, text, motion, text has 2 and 2
        // and is now at text: 2 changes to text, but only 1 to motion.
        const bool motion_first = m_coded.GetState() == KIV_CONTENT_TEXT;
        --(motion_first ? summary.textToVideo : summary.videoToText).m_nSwitchTimes;
    }
    const auto& [to_video, to_page] = summary;
    KivLogThis(2, "torva::CKivAIBasedContentDetectionWrapper::CollectMetrics [Metrics]",
               ", summary.textToVideo.m_nSwitchTimes=", to_video.m_nSwitchTimes,
               ", summary.textToVideo.m_nDuration=", to_video.m_nDuration,
               ", summary.textToVideo.m_nMaxFluctuates=", to_video.m_nMaxFluctuates,
               ", summary.videoToText.m_nSwitchTimes=", to_page.m_nSwitchTimes,
               ", summary.videoToText.m_nDuration=", to_page.m_nDuration,
               ", summary.videoToText.m_nMaxFluctuates=", to_page.m_nMaxFluctuates);
    return ConfigData(&summary, sizeof(summary));
}

}  // namespace torva
