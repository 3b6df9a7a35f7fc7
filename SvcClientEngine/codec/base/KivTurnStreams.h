#pragma once

#include <utility>

#include "KivEncodeParam.h"
#include "KivPictureSize.h"

namespace torva {

// Turns a record's streams upright or sideways, as the pictures are. A square picture turns them always.
inline void KivTurnStreams(KivEncodeParam& record, KivPictureSize picture) {
    if (!KivMustTurn({record.encode_width[0], record.encode_height[0]}, picture)) return;
    for (int32_t i = 0; i < record.mode_num; ++i) std::swap(record.encode_width[i], record.encode_height[i]);
}

}  // namespace torva
