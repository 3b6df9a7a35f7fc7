#pragma once

#include "CKivVideoColorspaceConverter.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureSize.h"
#include "KivPtr.h"
#include "lumvex.h"

namespace torva {

// Fits delivered pictures, which others share and only read, to what a consumer takes: another type, another
// size. Each result is a new sample of the pool with all that travelled with the source, so whoever got the
// last one may keep it.
//
// Results have even sides: an odd last column or row is cut off, never scaled. Calls must not overlap.
class CKivPictureFitter {
public:
    // `block` is for encoders that read whole blocks: the results' rows lie multiples of its width apart, in
    // bytes, and behind them is room up to a multiple of its height.
    explicit CKivPictureFitter(KivPtr<IKivVideoSampleAllocator> pool, KivPictureSize block = {1, 1});

    // A picture of its own type is copied. ZEL_E_OUTOFMEMORY: the pool gave no sample.
    KivResult Convert(IKivVideoSample* source, uint32_t video_type, IKivVideoSample** out);
    // For pixels that lie in no sample. The format tells what else the result's own will say.
    KivResult Convert(const KivPictureView& source, KivVideoFormat format, uint32_t video_type,
                      IKivVideoSample** out);

    // Scales by the instance's VP_METHOD_SCALE, which takes I420 and planar RGB, and which its owner has
    // initialised with the flag 0. A failure of the library is answered with its own, negative result. `place`
    // is where the picture lies in the result, with black around it: all edges are even; null: it fills the
    // result.
    KivResult Scale(IKivVideoSample* source, KivPictureSize size, IVideoProcess& scaler, IKivVideoSample** out,
                    const KivRect* place = nullptr);

    // The size in which a stream shows the picture: turned upright or sideways as the picture is, and no larger
    // either way. A square picture turns it always.
    static KivPictureSize FitStream(KivPictureSize stream, KivPictureSize picture);

private:
    KivPtr<IKivVideoSample> GetSample(KivVideoFormat format, KivPictureSize size);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const KivPictureSize m_block;
    CKivVideoColorspaceConverter m_converter;
};

}  // namespace torva
