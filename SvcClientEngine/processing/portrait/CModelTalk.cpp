#include "CModelTalk.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "KivMLClient.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr KivPictureSize kLargestMask{640, 360};
constexpr uint64_t kLongestDoubt = 2000;  // ms
constexpr uint64_t kAloneAfter = 2000;    // ms without another filter's question
// How far apart pictures may be that share a mask, in ms. Slower ones are each asked about: that costs no more
// than every other one of 24 a second.
constexpr uint64_t kLongestUse = 80;
constexpr uint32_t kKept = 3;  // pictures from before a pause, which drivers may hand out behind it

// All filters share the process, which compares a picture with the last one, whoever asked about that.
std::atomic<const CModelTalk*> g_last_asker{nullptr};
std::atomic<bool> g_looks_anew{false};  // it skips nothing until one that asks alone has a mask

}  // namespace

CModelTalk::CModelTalk(std::shared_ptr<IPersonModel> model)
    : m_model(std::move(model)),
      m_output(std::make_unique<KivFenwaModelOutput>()),
      m_mask(size_t{kLargestMask.width} * kLargestMask.height),
      m_mask_size(kLargestMask) {
    m_output->mask = m_mask.data();
}

bool CModelTalk::Picture::IsNear(const Picture& before) const {
    return size == before.size && view == before.view && time - before.time <= kLongestUse &&
           begun - before.begun <= kLongestUse;
}

void CModelTalk::Begin(KivPictureSize frame, uint32_t view, uint32_t time) {
    const Picture last = m_picture;
    m_picture = {frame, view, time, KivNowMs()};
    if (m_picture.IsNear(last)) m_picture.number = last.number + 1;
}

bool CModelTalk::Ask(const uint8_t* bgr, KivPictureSize size, bool skip_analysis, bool may_skip) {
    m_output->maskWidth = m_output->maskStride = size.width;
    m_output->maskHeight = size.height;
    m_output->answered = false;
    const KivModelPicture picture{size.width, size.height, bgr, size.width * size.height * 3};
    const bool asks_alone = g_last_asker.exchange(this) == this;
    if (!asks_alone) m_alone_since = m_picture.begun;
    if (!m_model->Ask(picture, m_output.get(), skip_analysis)) {
        ++m_missing;
        return false;
    }
    const bool answered = m_output->answered;
    m_pause.Tell(answered);

    const bool has_mask = answered && m_output->has_mask;
    if (has_mask) m_mask_size = size;
    m_is_still = answered && m_output->auxValue % 8 != 0;
    const bool is_new = has_mask && !m_is_still;
    // But not by a picture that nobody looked at, or another filter's.
    const bool is_confirmed = m_is_still && m_missing == 0 && asks_alone;
    if (is_new || is_confirmed) {
        m_mask_number += is_new;
        m_missing = 0;
        m_known = m_picture;
        // Not between two pictures of a slower filter: its next one would be taken for still.
        const bool is_alone = m_picture.begun - m_alone_since > kAloneAfter;
        if (is_alone && may_skip && g_looks_anew.exchange(false)) m_model->SetSkipping(true);
    } else if (m_is_still) {
        // Like such a picture: the process would say nothing more until the person moves.
        m_missing = std::max(m_missing, 1u);
        g_looks_anew = true;
        m_model->SetSkipping(false);
    } else {
        ++m_missing;
    }
    return answered;
}

uint32_t CModelTalk::FindMask() const {
    const bool fits = m_missing == 0 && m_picture.IsNear(m_known) &&
                      (m_known.number == m_picture.number || m_known.number >= kKept);
    return fits ? m_mask_number : 0;
}

bool CModelTalk::IsInDoubt() const {
    return m_missing > 0 && m_missing < kTooMany && m_picture.begun - m_known.begun <= kLongestDoubt;
}

}  // namespace torva
