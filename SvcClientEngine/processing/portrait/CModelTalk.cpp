#include "CModelTalk.h"

#include <utility>

#include "KivMLClient.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr KivPictureSize kLargestMask{640, 360};
constexpr uint64_t kLongestUse = 150, kLongestDoubt = 2000;  // ms
constexpr uint32_t kKept = 3;  // pictures behind a pause: for as long the camera's driver may have kept them

}  // namespace

CModelTalk::CModelTalk(std::shared_ptr<IPersonModel> model)
    : m_model(std::move(model)),
      m_output(std::make_unique<KivFenwaModelOutput>()),
      m_mask(size_t{kLargestMask.width} * kLargestMask.height),
      m_mask_size(kLargestMask) {
    m_output->mask = m_mask.data();
}

void CModelTalk::Begin(KivPictureSize frame, uint32_t view, uint32_t time) {
    const uint64_t now = KivNowMs();
    const bool paused = now - std::exchange(m_worked, now) > kLongestUse;
    m_picture = {frame, view, time, now, paused ? 0 : m_picture.number + 1};
}

bool CModelTalk::IsDue(uint32_t time) const {
    return (time == 0 || time != m_last_time) && m_pause.IsOver();
}

bool CModelTalk::Ask(const uint8_t* bgr, KivPictureSize size, uint32_t time, bool skip_analysis) {
    m_output->maskWidth = m_output->maskStride = size.width;
    m_output->maskHeight = size.height;
    m_output->answered = false;
    const KivModelPicture picture{size.width, size.height, bgr, size.width * size.height * 3};
    const bool runs = m_model->Ask(picture, m_output.get(), skip_analysis);
    m_worked = KivNowMs();
    if (!runs) {
        ++m_missing;
        return false;
    }
    m_last_time = time;
    const bool answered = m_output->answered;
    m_pause.Tell(answered);

    const bool has_mask = answered && m_output->has_mask;
    if (has_mask) m_mask_size = size;
    m_is_still = answered && m_output->auxValue % 8 != 0;
    const bool is_new = has_mask && !m_is_still;
    const bool is_confirmed = m_is_still && m_missing == 0;  // but not by a picture that nobody looked at
    if (is_new || is_confirmed) {
        m_mask_number += is_new;
        m_missing = 0;
        m_known = m_picture;
    } else {
        ++m_missing;
    }
    return answered;
}

uint32_t CModelTalk::FindMask() const {
    const bool fits = m_missing == 0 && m_picture.size == m_known.size && m_picture.view == m_known.view &&
                      m_picture.begun - m_known.begun <= kLongestUse &&
                      m_picture.time - m_known.time <= kLongestUse &&
                      (m_known.number >= kKept || m_known.number == m_picture.number);
    return fits ? m_mask_number : 0;
}

bool CModelTalk::IsInDoubt() const {
    return m_missing > 0 && m_missing < kTooMany && m_picture.begun - m_known.begun <= kLongestDoubt;
}

}  // namespace torva
