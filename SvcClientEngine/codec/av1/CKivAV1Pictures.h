#pragma once

#include <dav1d/picture.h>

#include "IKivVideoSampleAllocator.h"
#include "KivPictureView.h"
#include "KivPtr.h"

namespace torva {

// The pictures that dav1d decodes into, and goes on to refer to, as samples of a pool. They never leave the
// decoder. Pictures that no video type can hold are refused: 4:2:2, 4:4:4 that isn't RGB, more than 8 bits. So
// are huge ones.
class CKivAV1Pictures {
public:
    static constexpr uint32_t kLargest = 35'651'584;  // pixels, as in the format's highest level

    explicit CKivAV1Pictures(IKivVideoSampleAllocator* pool) : m_pool(pool) {}

    // For dav1d's settings; to be outlived by this object.
    Dav1dPicAllocator GetAllocator() { return {this, Allocate, Release}; }

    // For each received picture, in however many units it comes.
    void BeginPicture() { m_pixels = 0; }
    // Before dav1d decodes a picture or shows one. A few bytes are enough for either: without a limit, also for
    // what nobody sees, one picture of a hostile peer keeps the thread for seconds.
    bool HasTimeFor(const Dav1dPicture& picture);

    // I420 or planar RGB. Grey pictures have grey chroma.
    static KivPictureView View(const Dav1dPicture& picture);

private:
    static int Allocate(Dav1dPicture* picture, void* cookie);
    static void Release(Dav1dPicture* picture, void* cookie);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    uint64_t m_pixels = 0;  // decoded and shown for the received picture
};

}  // namespace torva
