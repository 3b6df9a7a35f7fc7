#pragma once

#include <memory>

#include "IKivVideoColorspaceConverterEx.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureView.h"
#include "KivPtr.h"

namespace torva {

// Makes pictures of the pipeline's own from those of others. Calls must not overlap.
class CPictureMaker {
public:
    explicit CPictureMaker(KivPtr<IKivVideoSampleAllocator> pool);

    // Which converter does the work: the engine's own, or the video-processing library. False: it doesn't
    // start, and the one before stays.
    bool ChooseConverter(bool library);

    // The format's size is that of the new picture, made even. ZEL_E_OUTOFMEMORY: the pool has none.
    KivResult GetSample(KivVideoFormat format, KivPtr<IKivVideoSample>* out);

    // The same picture, odd sides too. The format is the view's own.
    KivResult Copy(const KivPictureView& from, const KivVideoFormat& format, KivPtr<IKivVideoSample>* out);
    // A picture of the format's type, and of the view's even size. All else that the format says goes with it.
    KivResult Make(const KivPictureView& from, KivVideoFormat format, KivPtr<IKivVideoSample>* out);
    // The same, turned clockwise: I420, whatever the format says, but for 32-bit pictures that are to stay so.
    KivResult Turn(const KivPictureView& from, KivVideoFormat format, uint32_t angle,
                   KivPtr<IKivVideoSample>* out);

private:
    KivResult GetExactSample(const KivVideoFormat& format, KivPtr<IKivVideoSample>* out);
    KivResult TurnPacked(const KivPictureView& from, KivVideoFormat format, uint32_t angle,
                         KivPtr<IKivVideoSample>* out);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    std::unique_ptr<IKivVideoColorspaceConverterEx> m_converter;
    kivvp::IKivVP* m_framework = nullptr;  // the converter's
};

}  // namespace torva
