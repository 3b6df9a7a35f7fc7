#pragma once

#include "BackgroundSource.h"
#include "CKivHeapMem.h"
#include "KivPictureSize.h"

namespace torva {

// What lies behind the person, in the size of the camera's pictures. Calls must not overlap.
class CBackground {
public:
    explicit CBackground(KivPtr<IKivVideoSampleAllocator> pool);
    bool IsReady() const { return m_framework != nullptr; }

    // To be called for each picture; only a new source changes anything. Null: the picture itself, blurred.
    void Use(const BackgroundSourcePtr& source);
    bool IsBlur() const { return !m_source; }

    // Moves films on, and fits what is to be seen. ZEL_E_PLATFORM: there is nothing to be seen yet.
    KivResult Fit(KivPictureSize frame);

    // Blurs a small copy of the camera's picture (I420) and enlarges it. Level: 1 to 10.
    KivResult Blur(const KivPictureView& small, uint32_t level, KivPictureSize frame);
    // Whether Blur has to be called before GetView, whatever the models say.
    bool NeedsBlur(KivPictureSize frame) const;

    // I420 of the size asked for last. It holds until the next call of Use, Fit or Blur.
    const KivPictureView& GetView() const { return m_view; }

private:
    void MoveOn();
    // The picture in the frame's size: as it lies, or in memory of this object.
    KivResult Show(const KivPictureView& picture, KivPictureSize frame);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    CKivVideoColorspaceConverter m_converter;  // owns the framework
    kivvp::IKivVP* m_framework = nullptr;
    BackgroundSourcePtr m_source;
    KivPtr<IKivVideoSample> m_film_picture;  // the decoder's last one
    KivPtr<IKivVideoSample> m_picture;       // what is to be seen, in I420
    CKivHeapMem m_fitted;
    CKivHeapMem m_blurred;
    KivPictureView m_view;  // without a size: to be made anew
};

// The level for a host's sigma. Those outside 1 to 10 become 3.
uint32_t GetBlurLevel(float image_sigma);

}  // namespace torva
