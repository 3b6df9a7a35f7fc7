#pragma once

#include <dav1d/picture.h>

#include "IKivVideoSampleAllocator.h"
#include "KivPictureView.h"
#include "KivPtr.h"

namespace torva {

// The pictures that dav1d decodes into, and goes on to refer to, as samples of a pool. They never leave the
// decoder. Pictures that no video type can hold are refused: 4:2:2, 4:4:4 that isn't RGB, more than 8 bits.
class CKivAV1Pictures {
public:
    explicit CKivAV1Pictures(IKivVideoSampleAllocator* pool) : m_pool(pool) {}

    // For dav1d's settings; to be outlived by this object.
    Dav1dPicAllocator GetAllocator() { return {this, Allocate, Release}; }

    // I420 or planar RGB. Grey pictures have grey chroma.
    static KivPictureView View(const Dav1dPicture& picture);

private:
    static int Allocate(Dav1dPicture* picture, void* cookie);
    static void Release(Dav1dPicture* picture, void* cookie);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
};

}  // namespace torva
