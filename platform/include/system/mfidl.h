#pragma once

// Sources of media, such as cameras, and what they offer.

#include "mfobjects.h"

inline constexpr GUID MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE{
    0xC60AC5FE, 0x252A, 0x478F, {0xA0, 0xEF, 0xBC, 0x8F, 0xA5, 0xF7, 0xCA, 0xD3}};
inline constexpr GUID MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE_VIDCAP_GUID{
    0x8AC3587A, 0x4AE7, 0x42D8, {0x99, 0xE0, 0x0A, 0x60, 0x13, 0xEE, 0xF9, 0x0F}};
inline constexpr GUID MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE_VIDCAP_SYMBOLIC_LINK{
    0x58F0AAD8, 0x22BF, 0x4F8A, {0xBB, 0x3D, 0xD2, 0xC4, 0x97, 0x8C, 0x6E, 0x2F}};
inline constexpr GUID MF_DEVSOURCE_ATTRIBUTE_FRIENDLY_NAME{
    0x60D0E559, 0x52F8, 0x4FA2, {0xBB, 0xCE, 0xAC, 0xDB, 0x34, 0xA8, 0xEC, 0x01}};

struct IMFMediaTypeHandler : IUnknown {
    virtual HRESULT GetMediaTypeCount(DWORD* count) = 0;
    virtual HRESULT GetMediaTypeByIndex(DWORD index, IMFMediaType** type) = 0;

protected:
    ~IMFMediaTypeHandler() = default;
};
struct IMFStreamDescriptor : IUnknown {
    virtual HRESULT GetMediaTypeHandler(IMFMediaTypeHandler** handler) = 0;

protected:
    ~IMFStreamDescriptor() = default;
};
struct IMFPresentationDescriptor : IUnknown {
    virtual HRESULT GetStreamDescriptorByIndex(DWORD index, BOOL* selected, IMFStreamDescriptor** stream) = 0;

protected:
    ~IMFPresentationDescriptor() = default;
};

struct IMFMediaSource : IUnknown {
    virtual HRESULT CreatePresentationDescriptor(IMFPresentationDescriptor** descriptor) = 0;
    virtual HRESULT Shutdown() = 0;

protected:
    ~IMFMediaSource() = default;
};
inline constexpr IID IID_IMFMediaSource{
    0x279A808D, 0xAEC7, 0x40C8, {0x9C, 0x6B, 0xA6, 0xB4, 0x92, 0xC7, 0x8A, 0x66}};

// Mf.dll. The caller frees the array and releases what is in it.
extern "C" HRESULT MFEnumDeviceSources(IMFAttributes* attributes, IMFActivate*** sources, UINT32* count);
