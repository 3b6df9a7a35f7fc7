#pragma once

#include <span>

#include "IKivVideoSample.h"
#include "KivPictureView.h"

namespace torva {

// Paint into I420 pictures what was found in them, for who looks into the detection. What lies outside is left
// out.
void DrawWindow(const KivPictureView& picture, const KivRect& window, std::span<const KivRect> faces);
void DrawFace(const KivPictureView& picture, const KivRect& face);

}  // namespace torva
