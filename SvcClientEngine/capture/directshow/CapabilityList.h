#pragma once

#include "DShowTypes.h"
#include "KivCameraCapabilityText.h"

namespace torva {

// Adds the formats that a media type stands for, unless they are listed already. With a camera's stream
// capabilities (or null), it stands for a range of sizes: its ends and the usual ones in between.
void AddCapabilitiesFromMediaType(const AM_MEDIA_TYPE* type, const VIDEO_STREAM_CONFIG_CAPS* caps,
                                  KivCameraCapabilities* capabilities);

}  // namespace torva
