#include "CPortraitStatistics.h"

#include <algorithm>

#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint64_t kWindow = 10000;  // ms

}  // namespace

void CPortraitStatistics::Count(uint64_t started, const Times& times) {
    const uint64_t now = KivNowMs();
    const std::lock_guard lock(m_mutex);
    if (m_window.began == 0) m_window.began = started;
    ++m_report.pictures;
    ++m_window.pictures;
    m_window.sum += now - started;
    m_window.longest = std::max(m_window.longest, now - started);
    m_window.times.mask += times.mask;
    m_window.times.blur += times.blur;
    m_window.times.blend += times.blend;
    if (now - m_window.began >= kWindow) Finish(now - m_window.began);
}

void CPortraitStatistics::Finish(uint64_t elapsed) {
    const uint32_t count = m_window.pictures;
    m_report.rate = static_cast<float>(count * 1000.0 / static_cast<double>(elapsed));
    m_report.mean_ms = static_cast<uint32_t>(m_window.sum / count);
    KivLogThis(2, "CKivWinVideoPortraitFilter::GetStatistic, getAlpha and others do total times:", count,
               ", total ticks = ", m_window.sum, ", m_uProcessStatCount = ", count, ", uElapsed = ", elapsed,
               ", m_fOutputFps = ", m_report.rate, ", m_uProcessVbgTime = ", m_report.mean_ms,
               ", m_uProcessVbgMaxTime = ", m_window.longest,
               ", uProcessMaskBlurTime = ", m_window.times.mask / count,
               ", uProcessBlendTime = ", m_window.times.blend / count,
               ", uProcessBgBlurTime = ", m_window.times.blur / count);
    m_window = {};
    m_window.began = KivNowMs();
}

void CPortraitStatistics::EndWindow() {
    const std::lock_guard lock(m_mutex);
    m_window = {};
}

void CPortraitStatistics::Clear() {
    const std::lock_guard lock(m_mutex);
    m_window = {};
    m_report = {};
}

CPortraitStatistics::Report CPortraitStatistics::Get() const {
    const std::lock_guard lock(m_mutex);
    return m_report;
}

}  // namespace torva
