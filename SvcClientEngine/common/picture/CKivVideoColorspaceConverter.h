#pragma once

#include "CKivSampleConverter.h"
#include "IKivVideoColorspaceConverter.h"

namespace torva {

// The engine's converter, on the pixel framework. Which type becomes which, and how, is a table in the source
// file. What is not in it is refused and leaves the destination alone.
class CKivVideoColorspaceConverter : public CKivSampleConverter {
public:
    uint32_t Init(kivvp::IKivVP** framework) override;

    // The destination has room for a picture of the source's size; 4:2:0 pictures may lack an odd last column
    // and row there.
    KivResult DoConvert(const KivPictureView& source, const KivPictureView& destination);
    // The same for planes that lie about. Types are zel::ZelVideoType.
    KivResult DoConvert(uint32_t source_type, uint32_t width, uint32_t height,
                        const uint8_t* const source_planes[3], const uint32_t source_strides[3],
                        uint32_t destination_type, uint8_t* const destination_planes[3],
                        const uint32_t destination_strides[3]);

    // Scales I420 or NV12 to the destination's size, whose type is the same. Sides are even.
    KivResult DoScale(const KivPictureView& source, const KivPictureView& destination);

private:
    struct Target;
    static const Target kTargets[];

    KivResult ConvertPicture(const KivPictureView& source, const KivPictureView& destination, uint32_t offset,
                             Origin origin) override;
    KivResult OnTurnFailed(int32_t result, const KivPictureView& source) override;
    KivResult ConvertViaI420(const KivPictureView& source, const KivPictureView& destination);
    int32_t ConvertInOneStep(const KivPictureView& source, const KivPictureView& destination);
};

// The same converter with a reference count, for hosts. ZEL_E_FAIL: no memory.
KivResult CreateColorspaceConverter(IKivVideoColorspaceConverter** out);

}  // namespace torva
