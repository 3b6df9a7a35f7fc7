#include "CContentDetection.h"

#include <cmath>

#include "CKivAIBasedContentDetectionWrapper.h"
#include "KivLog.h"
#include "KivVideoProcess.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kBurst = 7;  // pictures that the detector needs for a verdict
constexpr uint64_t kLeastMsBetweenChanges = 5000;

// Over all channels, to know what detection costs.
std::atomic<uint32_t> g_runs{0};
std::atomic<uint32_t> g_total_ms{0};

}  // namespace

void CContentDetection::Start(IVideoProcess* library) {
    const uint32_t type = m_begins_with_motion ? KIV_CONTENT_MOTION : KIV_CONTENT_TEXT;
    m_since_burst = m_detected = 0;
    if (library) {  // what was shared before says nothing
        const bool started = true;
        library->SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_STARTED, &started);
    }
    const std::lock_guard lock(m_mutex);
    m_source.content_type = m_reported = type;
}

void CContentDetection::Report(uint32_t type, uint32_t method) {
    m_reported = type;
    m_method = method;
    m_reported_at = KivNowMs();
}

void CContentDetection::Enable(bool on, IVideoProcess* library) {
    m_enabled = on;
    if (on) {
        const std::lock_guard lock(m_mutex);
        Report(m_begins_with_motion ? KIV_CONTENT_MOTION : KIV_CONTENT_TEXT, KIV_CONTENT_BY_OPTION);
        m_to_settle = true;
    }
    if (library) {
        const VPContentSink sink{on ? OnDetected : nullptr, this};
        library->SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_CALLBACK, &sink);
    }
}

void CContentDetection::EnableByShareEngine(bool on, const uint32_t* type, IVideoProcess* library) {
    {
        const std::lock_guard lock(m_mutex);
        if (!type || *type == m_reported) m_by_share_engine = on;
    }
    if (library && m_enabled && m_by_share_engine) {
        const bool started = m_source.started;
        library->SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_STARTED, &started);
    }
}

void CContentDetection::SetType(uint32_t type) {
    const bool detecting = m_enabled && m_by_share_engine;
    const std::lock_guard lock(m_mutex);
    if (detecting) {
        m_reported = type;
    } else {
        Report(type, KIV_CONTENT_BY_OPTION);
        m_to_settle = true;
    }
}

void CContentDetection::SetPreferred(uint32_t type, IVideoProcess* library) {
    {
        const std::lock_guard lock(m_mutex);
        m_preferred = type;
    }
    if (!library || !m_enabled || !m_by_share_engine) return;
    const bool detect = type == KIV_CONTENT_UNKNOWN;
    library->SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_STARTED, &detect);
    const bool motion = true;
    if (!detect) library->SetOption(VP_METHOD_CONTENT_DETECTION, VP_OPTION_CONTENT_DETECT_MOTION, &motion);
}

void CContentDetection::OnEncodeContentChanged(uint32_t type, uint32_t method) {
    const std::lock_guard lock(m_mutex);
    ReportDetected(type, method);
}

void CContentDetection::OnModelsDetected(uint32_t type) {
    const std::lock_guard lock(m_mutex);
    if (!m_enabled || m_preferred != KIV_CONTENT_UNKNOWN) return;  // the host has decided meanwhile
    ReportDetected(type, KIV_CONTENT_BY_AI);
    if (m_by_share_engine) m_to_settle = true;
}

void CContentDetection::ReportDetected(uint32_t type, uint32_t method) {
    if (type == m_reported) return;
    Report(type, method);
    KivLogThis(2, "CKivVideoSourceChannel::OnEncodeContentChanged, eContentType=", type,
               " m_eShareContentDetectedMethod = ", method,
               " m_uVideoContentTypeTriggerTick = ", m_reported_at);
}

void CContentDetection::OnDetected(void* context, uint32_t result) {
    static_cast<CContentDetection*>(context)->OnEncodeContentChanged(
        result == 1 ? KIV_CONTENT_TEXT : KIV_CONTENT_MOTION, KIV_CONTENT_BY_LIBRARY);
}

KivResult CContentDetection::Detect(IKivVideoSample* picture, const KivSourceInfo& source, float input_fps,
                                    IVideoProcess* library, CKivAIBasedContentDetectionWrapper* models) {
    if (!m_enabled || !m_by_share_engine) {
        m_detected = 0;
        return ZEL_S_OK;
    }
    {
        const std::lock_guard lock(m_mutex);
        if (m_preferred != KIV_CONTENT_UNKNOWN) {
            const bool holds = m_preferred == m_source.content_type || m_to_settle;
            if (m_preferred != m_reported || !holds) {
                Report(m_preferred, KIV_CONTENT_PREFERRED);
                m_to_settle = true;
                KivLogThis(2,
                           "CKivVideoSourceChannel::VideoProcessForSharing, m_eKivVideoContentTypePreferred=",
                           m_preferred, " m_uVideoContentTypeTriggerTick = ", m_reported_at);
            }
            m_detected = 0;
            return ZEL_S_OK;
        }
    }
    if (models) {
        models->ContentAIDetection(picture);  // a picture that they can't take is coded all the same
        if (!library || !models->IsSilent()) return ZEL_S_OK;
    }
    if (IsDue(input_fps)) {
        if (const KivResult result = Content(picture, source, library); result != ZEL_S_OK) {
            KivLogThis(0, "CKivVideoSourceChannel::VideoProcessForSharing, ContentDetection failed");
            return result;
        }
    }
    if (m_detected == kBurst) {
        m_detected = 0;
        const std::lock_guard lock(m_mutex);
        m_to_settle = true;
    }
    return ZEL_S_OK;
}

// Few pictures are all looked at; of many, seven in a row every one to three seconds.
bool CContentDetection::IsDue(float input_fps) {
    if (input_fps > 0 && std::abs(m_banded_fps - input_fps) * 100 / input_fps > 10) {
        m_banded_fps = input_fps;
        if (input_fps >= 20) {
            m_pause_s = 1;
        } else if (input_fps >= 10) {
            m_pause_s = 2;
        } else if (input_fps >= 3) {
            m_pause_s = 3;
        }
    }
    if (m_banded_fps < 3) return true;
    if (static_cast<float>(m_since_burst) > static_cast<float>(m_pause_s) * m_banded_fps) {
        m_since_burst = 0;
        m_detected = 0;  // so that the burst's verdict doesn't wait for the next one
    }
    return m_since_burst++ < kBurst;
}

KivResult CContentDetection::Content(IKivVideoSample* picture, const KivSourceInfo& source,
                                     IVideoProcess* library) {
    if (!library) {
        KivLogThis(0, "CKivVideoSourceChannel::Content Detection failed, m_pVideoProcess is NULL ! ");
        return ZEL_E_POINTER;
    }
    const uint64_t start = KivNowMs();
    VPPictureInfo info = KivDescribeForVideoProcess(KivViewSample(picture));
    info.source_width = static_cast<uint32_t>(source.nWidth);
    info.source_height = static_cast<uint32_t>(source.nHeight);
    const int32_t result = library->Process(VP_METHOD_CONTENT_DETECTION, &info, nullptr, 0);
    if (result != VP_RET_SUCCESS) {
        KivLogThis(0, "CKivVideoSourceChannel::Content Detection failed, error: ", result);
        return ZEL_E_FAIL;
    }
    ++m_detected;
    const uint64_t elapsed = KivNowMs() - start;
    const uint32_t total = g_total_ms += elapsed > 5000 ? 50 : static_cast<uint32_t>(elapsed);
    const uint32_t runs = ++g_runs;
    if (runs % 100 == 0) {
        m_mean_ms = total / runs;
        KivLogThis(2, "CKivVideoSourceChannel::ContentDetection total times: ", runs,
                   " ms,total elasped:", total, " ms, every time elasped: ", total / runs, " ms.");
    }
    return ZEL_S_OK;
}

std::optional<CContentDetection::Settled> CContentDetection::Settle(bool at_once) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (!m_to_settle || (!at_once && now - m_settled_at < kLeastMsBetweenChanges)) return {};
    m_to_settle = false;
    if (m_reported == KIV_CONTENT_UNKNOWN) return {};
    const bool changed = m_source.content_type.exchange(m_reported) != m_reported;
    if (changed) m_settled_at = now;
    return Settled{m_reported, m_reported_at, m_method, changed};
}

}  // namespace torva
