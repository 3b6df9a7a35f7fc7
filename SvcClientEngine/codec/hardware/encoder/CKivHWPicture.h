#pragma once

#include "CKivVideoColorspaceConverter.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureSize.h"
#include "KivPictureView.h"

namespace torva {

// Brings delivered pictures to what a graphics adapter codes: NV12, in the stream's size, in whole blocks.
class CKivHWPicture {
public:
    // The pictures' sides are multiples of the block's; what is added repeats the edge.
    CKivHWPicture(KivPtr<IKivVideoSampleAllocator> pool, KivPictureSize block);

    // The size in which a stream shows the picture: turned when one stands and the other lies, and no larger
    // either way. Sides are even.
    static KivPictureSize GetCodedSize(KivPictureSize stream, KivPictureSize picture);

    // A picture that is fit already comes back itself. ZEL_E_OUTOFMEMORY: the pool gave no sample.
    KivResult Prepare(IKivVideoSample* source, KivPictureSize size, KivPtr<IKivVideoSample>& out);

private:
    KivPtr<IKivVideoSample> GetSample(KivVideoFormat format, uint32_t video_type, KivPictureSize size);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const KivPictureSize m_block;
    CKivVideoColorspaceConverter m_converter;
};

}  // namespace torva
