#include "CRenderPictures.h"

#include <utility>

namespace torva {

static_assert(uint32_t{KIV_PICTURE_X1_FROM_RIGHT} == KIV_X1_FROM_RIGHT &&
              uint32_t{KIV_PICTURE_X2_FROM_RIGHT} == KIV_X2_FROM_RIGHT &&
              uint32_t{KIV_PICTURE_Y1_FROM_BOTTOM} == KIV_Y1_FROM_BOTTOM &&
              uint32_t{KIV_PICTURE_Y2_FROM_BOTTOM} == KIV_Y2_FROM_BOTTOM);

KivDrawPicture CRenderPictures::Entry::Describe() const {
    constexpr uint32_t kAnchors =
        KIV_X1_FROM_RIGHT | KIV_X2_FROM_RIGHT | KIV_Y1_FROM_BOTTOM | KIV_Y2_FROM_BOTTOM;
    KivDrawPicture description;
    description.picture.handle = copy.get();
    description.flags = picture.flags & kAnchors;
    description.x1 = picture.x1;
    description.y1 = picture.y1;
    description.x2 = picture.x2;
    description.y2 = picture.y2;
    return description;
}

bool CRenderPictures::Add(uint32_t id, const KivRenderPicture& picture, const KivBitmapBits& bits,
                          CDraw* drawer) {
    const auto found = m_entries.find(id);
    if (found != m_entries.end() && KivReadBitmap(found->second.copy.get()) == bits) {
        found->second.picture = picture;
    } else {
        // Made before the old one goes: its handle could come again, and the drawer would take it for the same.
        KivBitmap copy = KivMakeBitmap(bits);
        if (!copy) return false;
        Entry& entry = m_entries[id];
        entry.picture = picture;
        entry.copy = std::move(copy);
    }
    if (drawer) drawer->AddPicture(id, m_entries[id].Describe());
    return true;
}

void CRenderPictures::Remove(uint32_t id, CDraw* drawer) {
    const auto found = m_entries.find(id);
    if (found == m_entries.end()) return;
    if (drawer) drawer->RemovePicture(id);
    m_entries.erase(found);
}

const KivRenderPicture* CRenderPictures::Find(uint32_t id) const {
    const auto found = m_entries.find(id);
    return found != m_entries.end() ? &found->second.picture : nullptr;
}

void CRenderPictures::AddAllTo(CDraw& drawer) const {
    for (const auto& [id, entry] : m_entries) drawer.AddPicture(id, entry.Describe());
}

}  // namespace torva
