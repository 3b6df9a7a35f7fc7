#pragma once

#include "CKivPictureFitter.h"
#include "KivScaler.h"

namespace torva {

// Makes delivered pictures such as the AV1 library takes: I420 or planar RGB, in whole blocks, with even sides.
class CKivAV1Input {
public:
    // The owner is who speaks in log lines.
    CKivAV1Input(KivPtr<IKivVideoSampleAllocator> pool, void* owner);

    struct Target {
        KivPictureSize stream;  // the largest that is coded
        bool rgb;               // where the picture's type can be turned into it
        bool scale;             // or else larger pictures aren't coded
    };
    // A picture that is fit already comes back itself. ZEL_S_OK without a picture: it is too large.
    KivResult Prepare(IKivVideoSample* sample, const Target& target, KivPtr<IKivVideoSample>& out);

private:
    KivResult Convert(IKivVideoSample* sample, uint32_t video_type, bool to_blocks,
                      KivPtr<IKivVideoSample>& out);
    KivResult Resample(IKivVideoSample* sample, KivPictureSize size, KivPtr<IKivVideoSample>& out);

    void* const m_owner;
    CKivPictureFitter m_fitter;
    const KivScalerPtr m_pScaler;  // null: nothing can be scaled
};

}  // namespace torva
