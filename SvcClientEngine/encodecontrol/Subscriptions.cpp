#include "Subscriptions.h"

namespace torva {

void VidClasses::AppendTo(KivStreamVids& vids, int32_t resolution_class) const {
    for (size_t vid = 0; vid < m_classes.size() && vids.nNumVids < kMaxStreamVids; ++vid) {
        if (m_classes[vid] == resolution_class) vids.aVidArray[vids.nNumVids++] = static_cast<uint8_t>(vid);
    }
}

}  // namespace torva
