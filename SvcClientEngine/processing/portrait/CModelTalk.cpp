#include "CModelTalk.h"

#include <utility>

#include "KivMLClient.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr KivPictureSize kLargestMask{640, 360};

}  // namespace

CModelTalk::CModelTalk(std::shared_ptr<IPersonModel> model)
    : m_model(std::move(model)),
      m_output(std::make_unique<KivFenwaModelOutput>()),
      m_mask(size_t{kLargestMask.width} * kLargestMask.height),
      m_nobody(m_mask),
      m_mask_size(kLargestMask) {
    m_output->mask = m_mask.data();
}

bool CModelTalk::IsDue(uint32_t time) const {
    return (time == 0 || time != m_last_time) && m_pause.IsOver();
}

bool CModelTalk::Ask(const uint8_t* bgr, KivPictureSize size, uint32_t time, bool skip_analysis) {
    m_output->maskWidth = m_output->maskStride = size.width;
    m_output->maskHeight = size.height;
    m_output->answered = false;
    const KivModelPicture picture{size.width, size.height, bgr, size.width * size.height * 3};
    if (!m_model->Ask(picture, m_output.get(), skip_analysis)) return false;
    m_last_time = time;
    const bool answered = m_output->answered;
    m_pause.Tell(answered);
    const bool is_like_before = m_output->auxValue % 8 != 0;
    m_has_new_mask = !answered || m_unanswered != 0 || !is_like_before;
    m_unanswered = answered ? 0 : m_unanswered + 1;
    if (answered) m_mask_size = size;
    return answered;
}

}  // namespace torva
