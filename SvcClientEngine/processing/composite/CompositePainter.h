#pragma once

#include "CKivHeapMem.h"
#include "CKivPictureFitter.h"
#include "CKivVideoColorspaceConverter.h"
#include "CompositeLayout.h"

namespace torva {

// Paints pictures into a black one, all in I420. Calls must not overlap.
class CompositePainter {
public:
    explicit CompositePainter(KivPtr<IKivVideoSampleAllocator> pool);
    bool IsReady() const { return m_framework != nullptr; }

    // A new canvas, whatever the format's type says. False: the pool gave none.
    bool Begin(const KivVideoFormat& format);
    // Both answer 0, or a negative number when nothing was drawn: the place isn't inside, or has no pixels.
    int32_t Draw(IKivVideoSample* picture, const CompositeRect& place);
    int32_t Blend(IKivVideoSample* picture, const CompositeRect& place);  // through the picture's own mask
    // The canvas as a picture of the type; null: it couldn't be converted.
    KivPtr<IKivVideoSample> Finish(uint32_t video_type);
    void Abandon() { m_canvas.Reset(); }
    // The picture itself if it has the type already.
    KivPtr<IKivVideoSample> Convert(KivPtr<IKivVideoSample> picture, uint32_t video_type);

private:
    bool Cut(const CompositeRect& place, KivPictureView* part);
    int32_t Scale(IKivVideoSample* picture, const KivPictureView& part);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    CKivPictureFitter m_fitter;
    CKivVideoColorspaceConverter m_converter;  // owns the framework
    kivvp::IKivVP* m_framework = nullptr;
    KivPtr<IKivVideoSample> m_canvas;
    CKivHeapMem m_blending;  // the mask and two pictures of its size
};

}  // namespace torva
