#pragma once

#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "IKivVideoSampleAllocator.h"

// What each way to the cameras makes. An engine takes a device of the same way.

namespace KivDirectShow {

KivResult CreateEnumVideoCapDevice(torva::IKivEnumVideoCapDevice** out);
KivResult CreateVideoCapEngine(torva::IKivVideoCapDevice* device, const torva::KivVideoFormat* format,
                               torva::IKivVideoSampleAllocator* allocator, torva::IKivVideoCapEngine** out);

}  // namespace KivDirectShow

namespace KivMediaFoundation {

KivResult CreateEnumVideoCapDevice(torva::IKivEnumVideoCapDevice** out);
KivResult CreateVideoCapEngine(torva::IKivVideoCapDevice* device, const torva::KivVideoFormat* format,
                               torva::IKivVideoSampleAllocator* allocator, torva::IKivVideoCapEngine** out);

}  // namespace KivMediaFoundation
