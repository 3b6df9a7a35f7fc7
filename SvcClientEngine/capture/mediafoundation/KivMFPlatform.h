#pragma once

#include "KivResult.h"
#include "mfapi.h"
#include "mfidl.h"
#include "mfreadwrite.h"

namespace torva {

// Media Foundation's entry points, which not every system has: null before KivMFInit, and where it failed.
struct KivMFFunctions {
    decltype(&::MFEnumDeviceSources) EnumDeviceSources = nullptr;
    decltype(&::MFCreateAttributes) CreateAttributes = nullptr;
    decltype(&::MFCreateSourceReaderFromMediaSource) CreateSourceReaderFromMediaSource = nullptr;
};
const KivMFFunctions& KivGetMF();

// For start-up and its end, one at a time. No camera may be in use at the end.
KivResult KivMFInit();
KivResult KivMFUninit();

KivResult KivMFResultToCode(HRESULT result);
uint32_t KivMFSubtypeToVideoType(const GUID& subtype);  // 0: there is none

}  // namespace torva
