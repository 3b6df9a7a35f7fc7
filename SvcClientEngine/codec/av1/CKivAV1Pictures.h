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
    // A few bytes can hold a picture. Without a limit, also for those that nobody sees, what a hostile peer
    // sends as one picture, in one unit or in many, keeps the thread for seconds.
    static constexpr uint32_t kMostOfPicture = 4;

    explicit CKivAV1Pictures(IKivVideoSampleAllocator* pool) : m_pool(pool) {}

    // For dav1d's settings; to be outlived by this object.
    Dav1dPicAllocator GetAllocator() { return {this, Allocate, Release}; }

    void BeginPicture() { m_decoded = 0; }

    // I420 or planar RGB. Grey pictures have grey chroma.
    static KivPictureView View(const Dav1dPicture& picture);

private:
    static int Allocate(Dav1dPicture* picture, void* cookie);
    static void Release(Dav1dPicture* picture, void* cookie);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    uint32_t m_decoded = 0;  // since the received picture began
};

}  // namespace torva
