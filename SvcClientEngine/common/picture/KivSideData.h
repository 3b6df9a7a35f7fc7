#pragma once

#include "IKivVideoSample.h"

namespace torva {

// What travels with a picture beside its pixels and its format, from one sample to another.

// All of it. Masks and shared regions have sizes of their own; the reserved prefix is each sample's own.
// `place` is where the source lies in a destination that it doesn't fill, or that shows a part of it.
void KivCopySideData(IKivVideoSample* source, IKivVideoSample* destination, const KivRect* place = nullptr);

// Both lists of rectangles, the records and the extension information. Regions scale with the picture, of which
// an odd last column or row counts as cut off.
void KivCopyRegions(IKivVideoSample* source, IKivVideoSample* destination, const KivRect* place = nullptr);

// The first list of rectangles and its tag, unscaled.
void KivCopyRectList(IKivVideoSample* source, IKivVideoSample* destination);

}  // namespace torva
