#pragma once

#include "CKivHeapMem.h"
#include "CKivVideoColorspaceConverter.h"
#include "KivPictureSize.h"
#include "KivPictureView.h"

namespace torva {

// Where the person is in the camera's pictures: one byte of opacity for each pixel. Calls must not overlap.
class CPersonMask {
public:
    CPersonMask();
    bool IsReady() const { return m_framework != nullptr; }

    // Takes over a model's mask, in any size; null: nobody is in the picture. After a failure there is no mask.
    KivResult Fit(const uint8_t* mask, KivPictureSize mask_size, KivPictureSize frame);
    KivPictureSize GetSize() const { return m_size; }  // of the frame asked for last; 0: no mask

    // Lays the person of an I420 picture over a background, in the picture itself. Both have the mask's size.
    KivResult Blend(const KivPictureView& frame, const KivPictureView& background);

private:
    CKivVideoColorspaceConverter m_converter;  // owns the framework
    kivvp::IKivVP* m_framework = nullptr;
    CKivHeapMem m_opacity;
    CKivHeapMem m_frame, m_background;  // copies, where rows have gaps
    KivPictureSize m_size{};
};

}  // namespace torva
