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

    // A new picture of that size and time: the rest is about it. No mask fits pictures of another view.
    void Begin(KivPictureSize frame, uint32_t view, uint32_t time);
    // A process that doesn't answer, which costs half a second each time, is left alone for a while.
    bool IsDue() const { return m_pause.IsOver(); }
    // Its B, G, R bytes, made smaller. The process may skip pictures that hardly differ, if the host lets it.
    // False: no answer, and the output is as it was.
    bool Ask(const uint8_t* bgr, KivPictureSize size, bool skip_analysis, bool may_skip);

    KivFenwaModelOutput& GetOutput() { return *m_output; }

    // The number of the mask, which must be nearly as new as the picture: who has moved since would show his
    // room through it. 0: there is none.
    uint32_t FindMask() const;
    const uint8_t* GetMask() const { return m_mask.data(); }
    KivPictureSize GetMaskSize() const { return m_mask_size; }
    // One answer is missing. The next request will tell whether there is anybody to be shown.
    bool IsInDoubt() const;
    bool IsStill() const { return m_is_still; }  // the last picture was like the one before

private:
    static constexpr uint32_t kTooMany = 2;

    const std::shared_ptr<IPersonModel> m_model;
    const std::unique_ptr<KivFenwaModelOutput> m_output;
    std::vector<uint8_t> m_mask;
    KivPictureSize m_mask_size;
    CAskPause m_pause;
    bool m_is_still = false;
    uint64_t m_alone_since = 0;  // ms: no other filter has asked since

    struct Picture {
        KivPictureSize size{};
        uint32_t view = 0;
        uint32_t time = 0;    // its own, ms
        uint64_t begun = 0;   // ms
        uint32_t number = 0;  // since the last pause

        bool IsNear(const Picture& before) const;
    };
    Picture m_picture;  // in hand
    Picture m_known;    // the last one whose mask was told
    uint32_t m_mask_number = 0;
    uint32_t m_missing = kTooMany;  // answers since then
};

}  // namespace torva
