#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "KivVideoFormat.h"

namespace torva {

using KivCameraCapabilities = std::vector<KivCameraCapability>;

// A camera's list of formats as hosts keep it.
struct KivCameraCapabilityRecord {
    uint64_t timestamp = 0;  // hours since 1970
    KivCameraCapabilities capabilities;
};

uint64_t KivHoursSince1970();

std::string KivWriteCapabilities(const KivCameraCapabilityRecord& record);
// False: the text is no such record, and *record is worth nothing.
bool KivReadCapabilities(std::string_view text, KivCameraCapabilityRecord* record);

}  // namespace torva
