#pragma once

#include "KivPictureView.h"

namespace torva {

// Conversions among RGB pictures that the pixel framework doesn't have. The destination's size counts.

void KivSwapRedBlue(const KivPictureView& source, const KivPictureView& destination, bool flip);  // 24 bits
void KivInterleaveRGB(const KivPictureView& source, const KivPictureView& destination);  // planes to RGB24
void KivSplitRGB(const KivPictureView& source, const KivPictureView& destination);  // 24 or 32 bits to planes

}  // namespace torva
