#pragma once

#include "IKivVideoSample.h"
#include "VideoRawDataPack.h"

namespace torva {

// A picture as planes, whoever holds it. Packed types have one plane.
struct KivPictureView {
    uint32_t video_type = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint8_t* planes[3]{};
    uint32_t strides[3]{};
};

KivPictureView KivViewSample(IKivVideoSample* sample);
KivPictureView KivViewPack(const VideoRawDataPack& pack);

constexpr bool KivIs420(uint32_t video_type) {
    return video_type >= zel::ZelI420 && video_type <= zel::ZelNV21;
}

// Makes the view the place for a picture of the given size: in a 4:2:0 picture half the offset from the left,
// with what it leaves uncovered painted black. Odd last columns and rows have no chroma there and are left out.
// ZEL_E_OUTOFMEMORY: it does not fit.
KivResult KivPlacePicture(KivPictureView& destination, uint32_t width, uint32_t height, uint32_t offset);

// Puts a pack's picture into a sample as it is; the pack learns its length. ZEL_E_OUTOFMEMORY: no room.
KivResult CopyRawDataToSample(IKivVideoSample* sample, VideoRawDataPack* pack);

// The rectangles of one sample for another.
void KivCopyRectList(IKivVideoSample* source, IKivVideoSample* destination);

}  // namespace torva
