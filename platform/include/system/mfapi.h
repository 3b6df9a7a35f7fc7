#pragma once

// Media Foundation's start and end, attributes and media types; Mfplat.dll.

#include "mfobjects.h"

constexpr ULONG MF_VERSION = 0x00020070;
constexpr DWORD MFSTARTUP_FULL = 0;

inline constexpr GUID MFMediaType_Video{0x73646976, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_RGB24{0x00000014, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_ARGB32{0x00000015, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_RGB32{0x00000016, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_AI44{0x34344941, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_I420{0x30323449, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_YV12{0x32315659, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_NV12{0x3231564E, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_YUY2{0x32595559, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_UYVY{0x59565955, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_H264{0x34363248, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MFVideoFormat_MJPG{0x47504A4D, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};

// Sizes are width and height, rates numerator and denominator, each pair in one number with the first one high.
inline constexpr GUID MF_MT_MAJOR_TYPE{
    0x48EBA18E, 0xF8C9, 0x4687, {0xBF, 0x11, 0x0A, 0x74, 0xC9, 0xF9, 0x6A, 0x8F}};
inline constexpr GUID MF_MT_SUBTYPE{
    0xF7E34C9A, 0x42E8, 0x4714, {0xB7, 0x4B, 0xCB, 0x29, 0xD7, 0x2C, 0x35, 0xE5}};
inline constexpr GUID MF_MT_FRAME_SIZE{
    0x1652C33D, 0xD6B2, 0x4012, {0xB8, 0x34, 0x72, 0x03, 0x08, 0x49, 0xA3, 0x7D}};
// Signed: bytes from one row of a plain buffer to the next below it.
inline constexpr GUID MF_MT_DEFAULT_STRIDE{
    0x644B4E48, 0x1E02, 0x4516, {0xB0, 0xEB, 0xC0, 0x1C, 0xA9, 0xD4, 0x9A, 0xC6}};
inline constexpr GUID MF_MT_FRAME_RATE{
    0xC459A2E8, 0x3D2C, 0x4E44, {0xB1, 0x32, 0xFE, 0xE5, 0x15, 0x6C, 0x7B, 0xB0}};
inline constexpr GUID MF_MT_FRAME_RATE_RANGE_MIN{
    0xD2E7558C, 0xDC1F, 0x403F, {0x9A, 0x72, 0xD2, 0x8B, 0xB1, 0xEB, 0x3B, 0x5E}};
inline constexpr GUID MF_MT_FRAME_RATE_RANGE_MAX{
    0xE3371D41, 0xB4CF, 0x4A05, {0xBD, 0x4E, 0x20, 0xB8, 0x8B, 0xB2, 0xC4, 0xD6}};

inline constexpr GUID MF_MT_AVG_BITRATE{
    0x20332624, 0xFB0D, 0x4D9E, {0xBD, 0x0D, 0xCB, 0xF6, 0x78, 0x6C, 0x10, 0x2E}};
inline constexpr GUID MF_MT_MPEG2_PROFILE{// H.264's too, as is the level
                                          0xAD76A80B,
                                          0x2D5C,
                                          0x4E0B,
                                          {0xB3, 0x75, 0x64, 0xE5, 0x20, 0x13, 0x70, 0x36}};
inline constexpr GUID MF_MT_MPEG2_LEVEL{
    0x96F66574, 0x11C5, 0x4015, {0x86, 0x66, 0xBF, 0xF5, 0x16, 0x43, 0x6D, 0xA7}};
inline constexpr GUID MF_MT_VIDEO_ROTATION{// degrees counterclockwise
                                           0xC380465D,
                                           0x2271,
                                           0x428C,
                                           {0x9B, 0x83, 0xEC, 0xEA, 0x3B, 0x4A, 0x85, 0xC1}};

inline HRESULT MFGetAttributeSize(IMFAttributes* attributes, REFGUID key, UINT32* width, UINT32* height) {
    UINT64 both = 0;
    const HRESULT result = attributes->GetUINT64(key, &both);
    if (FAILED(result)) return result;
    *width = static_cast<UINT32>(both >> 32);
    *height = static_cast<UINT32>(both);
    return S_OK;
}
inline HRESULT MFGetAttributeRatio(IMFAttributes* attributes, REFGUID key, UINT32* numerator,
                                   UINT32* denominator) {
    return MFGetAttributeSize(attributes, key, numerator, denominator);
}
inline HRESULT MFSetAttributeRatio(IMFAttributes* attributes, REFGUID key, UINT32 numerator,
                                   UINT32 denominator) {
    return attributes->SetUINT64(key, UINT64{numerator} << 32 | denominator);
}

extern "C" {

HRESULT MFStartup(ULONG version, DWORD flags);
HRESULT MFShutdown();
HRESULT MFCreateAttributes(IMFAttributes** attributes, UINT32 initial_size);
HRESULT MFCreateMediaType(IMFMediaType** type);
// The token proves later who may give the manager a device.
HRESULT MFCreateDXGIDeviceManager(UINT* token, IMFDXGIDeviceManager** manager);
}
