#pragma once

#include "KivGuidText.h"
#include "KivResult.h"
#include "KivSystemObject.h"
#include "KivVideoFormat.h"
#include "streams.h"

namespace torva {

struct MediaTypeDeleter {
    void operator()(AM_MEDIA_TYPE* type) const { DeleteMediaType(type); }
};
using KivMediaType = std::unique_ptr<AM_MEDIA_TYPE, MediaTypeDeleter>;

// What a media type tells of its picture, in whichever form of the format block. Null: it has none of them.
struct KivPictureInfo {
    explicit KivPictureInfo(const AM_MEDIA_TYPE& type);

    BITMAPINFOHEADER* bitmap = nullptr;
    REFERENCE_TIME* interval = nullptr;  // from one picture to the next, in 100 ns
    DWORD interlace_flags = 0;
    const char* form = "";  // its name, for the log
};

GUID KivGetSubtype(uint32_t video_type);  // RGB24 for all that have none of their own
// 0: none that the engine knows. RGB lies upside down unless its height is negative.
uint32_t KivGetVideoType(const GUID& subtype, int32_t height);

// Some cameras list formats that can't be used.
bool IsIrregularMediaType(const AM_MEDIA_TYPE* type);

// A camcorder: it tells what lies on its tape.
bool KivIsTape(IBaseFilter* filter);

KivResult KivMapDShowResult(HRESULT result);

}  // namespace torva
