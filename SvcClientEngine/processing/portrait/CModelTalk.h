#pragma once

#include <memory>
#include <vector>

#include "CAskPause.h"
#include "IPersonModel.h"
#include "KivPictureSize.h"

namespace torva {

// Asks the effects model about pictures, and keeps what it said last. Calls must not overlap.
class CModelTalk {
public:
    explicit CModelTalk(std::shared_ptr<IPersonModel> model);

    // A picture that has just been asked about needn't be again, and a process that doesn't answer, which costs
    // half a second each time, is left alone for a while.
    bool IsDue(uint32_t time) const;
    // B, G, R bytes of the picture from that time. False: no answer, and the output is as it was.
    bool Ask(const uint8_t* bgr, KivPictureSize size, uint32_t time, bool skip_analysis);

    KivFenwaModelOutput& GetOutput() { return *m_output; }
    // Before the first answer nobody is there, nor when two are missing: who has moved since would show his
    // room through the old mask.
    const uint8_t* GetMask() const { return (m_unanswered < 2 ? m_mask : m_nobody).data(); }
    KivPictureSize GetMaskSize() const { return m_mask_size; }
    // Otherwise the last picture was like the one before, and so is its mask.
    bool HasNewMask() const { return m_has_new_mask; }

private:
    const std::shared_ptr<IPersonModel> m_model;
    const std::unique_ptr<KivFenwaModelOutput> m_output;
    std::vector<uint8_t> m_mask;
    const std::vector<uint8_t> m_nobody;
    KivPictureSize m_mask_size;
    uint32_t m_last_time = 0;
    CAskPause m_pause;
    uint32_t m_unanswered = 0;  // in a row
    bool m_has_new_mask = true;
};

}  // namespace torva
