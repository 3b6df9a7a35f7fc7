#pragma once

#include <memory>

#include "KivResult.h"
#include "mfapi.h"
#include "mfidl.h"
#include "mfreadwrite.h"

namespace torva {

// Media Foundation's entry points, which not every system has: null before KivMFInit, and where it failed.
struct KivMFFunctions {
    decltype(&::MFEnumDeviceSources) EnumDeviceSources = nullptr;
    decltype(&::MFCreateAttributes) CreateAttributes = nullptr;
    decltype(&::MFCreateMediaType) CreateMediaType = nullptr;
    decltype(&::MFCreateDXGIDeviceManager) CreateDXGIDeviceManager = nullptr;  // Windows 8 brought it
    decltype(&::MFCreateSourceReaderFromMediaSource) CreateSourceReaderFromMediaSource = nullptr;
    decltype(&::MFCreateSourceReaderFromURL) CreateSourceReaderFromURL = nullptr;
};
// Whoever has objects of Media Foundation holds one of these: the system's libraries stay until the last is
// gone.
using KivMFPlatform = std::shared_ptr<const KivMFFunctions>;
KivMFPlatform KivGetMF();  // never null

// For start-up and its end, one at a time. Cameras that still close keep what they need.
KivResult KivMFInit();
KivResult KivMFUninit();

KivResult KivMFResultToCode(HRESULT result);
uint32_t KivMFSubtypeToVideoType(const GUID& subtype);  // 0: there is none

}  // namespace torva
