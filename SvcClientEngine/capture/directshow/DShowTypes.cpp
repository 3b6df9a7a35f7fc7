#include "DShowTypes.h"

#include <algorithm>

#include "KivLog.h"

namespace torva {

namespace {

constexpr GUID FromLetters(uint32_t letters) {
    return {letters, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
}

struct Subtype {
    uint32_t video_type;
    GUID guid;
};
constexpr Subtype kSubtypes[] = {
    {zel::ZelI420, FromLetters(0x30323449)}, {zel::ZelYV12, FromLetters(0x32315659)},
    {zel::ZelNV12, FromLetters(0x3231564E)}, {zel::ZelYUY2, FromLetters(0x32595559)},
    {zel::ZelUYVY, FromLetters(0x59565955)}, {zel::ZelMJPG, FromLetters(0x47504A4D)},
};

constexpr GUID kIrregularSubtype{0x50931D6A, 0x7269, 0x4ED3, {0xA5, 0xA6, 0x90, 0xE3, 0x39, 0x2A, 0x69, 0xB0}};

}  // namespace

KivPictureInfo::KivPictureInfo(const AM_MEDIA_TYPE& type) {
    if (!type.pbFormat) return;
    if (type.formattype == FORMAT_VideoInfo && type.cbFormat >= sizeof(VIDEOINFOHEADER)) {
        auto* info = reinterpret_cast<VIDEOINFOHEADER*>(type.pbFormat);
        bitmap = &info->bmiHeader;
        interval = &info->AvgTimePerFrame;
        form = "FORMAT_VideoInfo";
    } else if (type.formattype == FORMAT_VideoInfo2 && type.cbFormat >= sizeof(VIDEOINFOHEADER2)) {
        auto* info = reinterpret_cast<VIDEOINFOHEADER2*>(type.pbFormat);
        bitmap = &info->bmiHeader;
        interval = &info->AvgTimePerFrame;
        interlace_flags = info->dwInterlaceFlags;
        form = "FORMAT_VideoInfo2";
    }
}

GUID KivGetSubtype(uint32_t video_type) {
    const auto* found = std::ranges::find(kSubtypes, video_type, &Subtype::video_type);
    return found != std::end(kSubtypes) ? found->guid : MEDIASUBTYPE_RGB24;
}

uint32_t KivGetVideoType(const GUID& subtype, int32_t height) {
    if (subtype == MEDIASUBTYPE_RGB24) return height < 0 ? zel::ZelBGR24 : zel::ZelBGR24Flip;
    const auto* found = std::ranges::find(kSubtypes, subtype, &Subtype::guid);
    return found != std::end(kSubtypes) ? found->video_type : zel::ZelVideoTypeNone;
}

bool IsIrregularMediaType(const AM_MEDIA_TYPE* type) {
    if (!type || !(type->majortype == MEDIATYPE_Video)) return true;
    if (!(type->subtype == kIrregularSubtype)) return false;
    KivLog(1, "find irregular cap... pmt->subtype(", KivGuidText(type->subtype), ")");
    return true;
}

bool KivIsTape(IBaseFilter* filter) {
    return static_cast<bool>(KivQueryObject<IUnknown>(filter, IID_IAMExtTransport));
}

KivResult KivMapDShowResult(HRESULT result) {
    if (SUCCEEDED(result)) return ZEL_S_OK;
    switch (static_cast<uint32_t>(result)) {
        case 0x800705AA:  // no system resources
        case 0x8007001F:  // the device doesn't work
        case 0x80070020:  // somebody else has it
            return ZEL_E_VIDEO_CAMERA_BUSY;
        case 0x80070005:
            return ZEL_E_VIDEO_CAMERA_DENIED;
        case 0x80004002:
            return ZEL_E_VIDEO_CAMERA_NOINTERFACE;
        default:
            return ZEL_E_VIDEO_CAMERA;
    }
}

}  // namespace torva
