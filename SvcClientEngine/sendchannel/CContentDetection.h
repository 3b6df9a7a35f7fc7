#pragma once

#include <mutex>
#include <optional>

#include "KivContentType.h"
#include "KivResult.h"
#include "KivSourceSettings.h"
#include "ZelConfigHelper.h"
#include "lumvex.h"

namespace torva {

class CKivAIBasedContentDetectionWrapper;
class IKivVideoSample;

// Who says what a shared screen shows.
enum KivContentMethod : uint32_t {
    KIV_CONTENT_BY_AI = 1,
    KIV_CONTENT_BY_LIBRARY = 2,
    KIV_CONTENT_PREFERRED = 3,  // the host's preference
    KIV_CONTENT_BY_OPTION = 4,  // the host's options
};

// Whether a shared screen shows text or a film, which are coded and sent differently. Hosts and the detector
// report, the timer settles what they say: not more than one change in five seconds, unless the detector itself
// waits until it is sure.
class CContentDetection {
public:
    struct Settled {
        uint32_t type;
        uint64_t time;  // ms: when it was reported
        uint32_t method;
        bool changed;
    };

    explicit CContentDetection(KivSourceSettings& source) : m_source(source) {}

    void BeginWithMotion(bool motion) { m_begins_with_motion = motion; }

    // Whoever has a library holds the encoder lock and passes it, so that its detector hears of these.
    void Start(IVideoProcess* library);  // sending begins
    void Enable(bool on, IVideoProcess* library);
    // With a type: only if that is the one reported last.
    void EnableByShareEngine(bool on, const uint32_t* type, IVideoProcess* library);
    void SetType(uint32_t type);
    void SetPreferred(uint32_t type, IVideoProcess* library);
    bool IsEnabled() const { return m_enabled; }

    // The worker, for each shared picture in I420. While models answer, the library isn't asked; both may be
    // missing.
    KivResult Detect(IKivVideoSample* picture, const KivSourceInfo& source, float input_fps,
                     IVideoProcess* library, CKivAIBasedContentDetectionWrapper* models);
    // Any thread
    void OnEncodeContentChanged(uint32_t type, uint32_t method);
    // The models' thread, at any time after the picture.
    void OnModelsDetected(uint32_t type);
    // The timer: what now holds, if there was a report.
    std::optional<Settled> Settle(bool at_once);

    uint32_t GetMeanDetectionMs() const { return m_mean_ms; }

private:
    static void OnDetected(void* context, uint32_t result);
    bool IsDue(float input_fps);
    KivResult Content(IKivVideoSample* picture, const KivSourceInfo& source, IVideoProcess* library);
    void Report(uint32_t type, uint32_t method);  // the caller holds the lock, for both
    void ReportDetected(uint32_t type, uint32_t method);

    KivSourceSettings& m_source;
    std::atomic<bool> m_begins_with_motion{false};
    std::atomic<bool> m_enabled{false};
    std::atomic<bool> m_by_share_engine{true};
    std::atomic<uint32_t> m_mean_ms{0};

    // The worker's
    float m_banded_fps = 0;      // by which the pauses were chosen
    uint32_t m_pause_s = 1;      // between bursts of seven pictures
    uint32_t m_since_burst = 0;  // pictures
    uint32_t m_detected = 0;     // pictures since the last settlement

    std::mutex m_mutex;  // guards all below
    uint32_t m_reported = KIV_CONTENT_UNKNOWN;
    uint32_t m_preferred = KIV_CONTENT_UNKNOWN;
    uint32_t m_method = 0;
    uint64_t m_reported_at = 0;  // ms
    bool m_to_settle = false;
    uint64_t m_settled_at = 0;  // ms: the last change
};

}  // namespace torva
