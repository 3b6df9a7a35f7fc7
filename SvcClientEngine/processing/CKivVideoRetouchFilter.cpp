#include "CKivVideoRetouchFilter.h"

#include <algorithm>
#include <utility>

#include "KivLog.h"

namespace torva {
namespace {

constexpr float kStrengths[] = {1.5f, 1.6f, 1.7f, 1.8f, 1.9f, 2.0f, 2.1f, 2.2f, 2.3f, 2.4f};

}  // namespace

CKivVideoRetouchFilter::CKivVideoRetouchFilter(KivPtr<IKivVideoSampleAllocator> pool)
    : CKivVideoEnhanceFilter(std::move(pool), {654, 720}) {}

void CKivVideoRetouchFilter::SetRetouchlevel(int32_t level) {
    m_level = std::clamp<int32_t>(level, 0, std::size(kStrengths) - 1);
    KivLog(2, "CKivVideoRetouchFilter::SetRetouchlevel, level = ", level);
}

const ToneCurve* CKivVideoRetouchFilter::ChooseCurve(const KivPictureView& picture, uint32_t) {
    PrepareFilter({picture.width, picture.height}, m_level);
    return &m_curve;
}

void CKivVideoRetouchFilter::PrepareFilter(KivPictureSize size, int32_t level) {
    if (size == m_size && level == m_curve_level) return;
    m_size = size;
    if (std::exchange(m_curve_level, level) != level) m_curve = MakeToneCurve(kStrengths[level]);
    KivLog(2, "CKivVideoRetouchFilter::PrepareFilter, width = ", size.width, ", height = ", size.height);
}

}  // namespace torva
