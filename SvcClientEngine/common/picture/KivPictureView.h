#pragma once

#include "IKivVideoSample.h"
#include "KivVideoTypes.h"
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

// Later strides that are 0 repeat the one before, or half of it where the rows are half as long.
KivPictureView KivViewPlanes(uint32_t video_type, uint32_t width, uint32_t height,
                             const uint8_t* const planes[3], const uint32_t strides[3]);
KivPictureView KivViewSample(IKivVideoSample* sample);
KivPictureView KivViewPack(const VideoRawDataPack& pack);

inline KivVideoFormat KivGetFormat(IKivVideoSample* sample) {
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    return format;
}

// To be called when the planes of a sample have been read. Null is ignored.
inline uint8_t KivEndSampleAccess(IKivVideoSample* sample) {
    return sample ? sample->GetAccessFlag() : 0;
}

bool KivHasPlanes(const KivPictureView& picture);
// Null has none, nor has a picture in graphics memory that isn't mapped.
inline bool KivHasPlanes(IKivVideoSample* sample) {
    return sample && KivHasPlanes(KivViewSample(sample));
}

// A rectangle of the image, also of one that is stored bottom-up. Chroma begins with an even column and row.
KivPictureView KivCutPicture(const KivPictureView& picture, uint32_t left, uint32_t top, uint32_t width,
                             uint32_t height);

// Without an odd last column and row.
KivPictureView KivCutToEven(const KivPictureView& picture);

// Paints all but a rectangle of the image black.
void KivPaintAround(const KivPictureView& picture, uint32_t left, uint32_t top, uint32_t width,
                    uint32_t height);

// Makes the view the place for a picture of the given size: in the top left corner, or half the offset further
// right in I420, NV12 and NV21. What the picture will leave uncovered is painted black.
// ZEL_E_FAIL: there is no pixel to place. ZEL_E_OUTOFMEMORY: it does not fit.
KivResult KivPlacePicture(KivPictureView& destination, uint32_t width, uint32_t height, uint32_t offset);

// As pixel libraries take pictures: packed types show their plane three times, pairs of U and V theirs twice.
KivPictureView KivRepeatPlanes(const KivPictureView& picture);

// Copies a picture to a place of its type that is no smaller.
void KivCopyPicture(const KivPictureView& source, const KivPictureView& destination);

// Puts a pack's picture into a sample as it is. The pack learns how many bytes were copied.
// ZEL_E_OUTOFMEMORY: no room.
KivResult CopyRawDataToSample(IKivVideoSample* sample, VideoRawDataPack* pack);

// All that its planes take, from the first byte to the end of the last row.
void KivSetPictureLength(IKivVideoSample* sample);

}  // namespace torva
