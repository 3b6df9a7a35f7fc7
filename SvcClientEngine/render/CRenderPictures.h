#pragma once

#include <map>

#include "HostBitmap.h"
#include "IKivVideoRenderer.h"

namespace torva {

// A host's pictures over the video. Drawers get copies of its bitmaps.
class CRenderPictures {
public:
    // The drawer, if there is one, learns of it. A bitmap that shows what it did keeps its copy, so that
    // drawers keep what they made of it. False: there is no room.
    bool Add(uint32_t id, const KivRenderPicture& picture, const KivBitmapBits& bits, CDraw* drawer);
    void Remove(uint32_t id, CDraw* drawer);
    const KivRenderPicture* Find(uint32_t id) const;  // as the host gave it; null: there is none
    void AddAllTo(CDraw& drawer) const;

private:
    struct Entry {
        KivRenderPicture picture;
        KivBitmap copy;

        KivDrawPicture Describe() const;
    };
    std::map<uint32_t, Entry> m_entries;  // later ones lie above
};

}  // namespace torva
