#pragma once

#include "KivPictureView.h"

namespace torva {

// Moves the colours of one RGB picture into another of the same size: packed with 24 bits into the same or into
// planes, with 32 bits into planes, and out of planes into any. A fourth byte becomes 0.
void KivReorderRGB(const KivPictureView& source, const KivPictureView& destination);

}  // namespace torva
