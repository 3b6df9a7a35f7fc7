#pragma once

// Reads samples out of a source; mfreadwrite.dll.

#include "mfidl.h"
#include "propidl.h"

inline constexpr GUID MF_READWRITE_DISABLE_CONVERTERS{
    0x98D5B065, 0x1374, 0x4847, {0x8D, 0x5D, 0x31, 0x52, 0x0F, 0xEE, 0x71, 0x56}};
inline constexpr GUID MF_SOURCE_READER_ASYNC_CALLBACK{
    0x1E3DBEAC, 0xBB43, 0x4C35, {0xB5, 0x07, 0xCD, 0x64, 0x44, 0x64, 0xC9, 0x65}};
inline constexpr GUID MF_READWRITE_ENABLE_HARDWARE_TRANSFORMS{
    0xA634A91C, 0x822B, 0x41B9, {0xA4, 0x94, 0x4D, 0xE4, 0x64, 0x36, 0x12, 0xB0}};
inline constexpr GUID MF_SOURCE_READER_ENABLE_ADVANCED_VIDEO_PROCESSING{
    0x0F81DA2C, 0xB537, 0x4672, {0xA8, 0xB2, 0xA6, 0x81, 0xB1, 0x73, 0x07, 0xA3}};
inline constexpr GUID MF_SOURCE_READER_DISABLE_DXVA{
    0xAA456CFD, 0x3943, 0x4A1E, {0xA7, 0x7D, 0x18, 0x38, 0xC0, 0xEA, 0x2E, 0x35}};
inline constexpr GUID MF_SOURCE_READER_D3D_MANAGER{
    0xEC822DA2, 0xE1E9, 0x4B29, {0xA0, 0xD8, 0x56, 0x3C, 0x71, 0x9F, 0x52, 0x69}};
constexpr DWORD MF_SOURCE_READER_FIRST_VIDEO_STREAM = 0xFFFFFFFC;
constexpr DWORD MF_SOURCE_READER_ALL_STREAMS = 0xFFFFFFFE;

// What ReadSample tells beside the sample, or in place of it.
enum MF_SOURCE_READER_FLAG {
    MF_SOURCE_READERF_ERROR = 0x1,
    MF_SOURCE_READERF_ENDOFSTREAM = 0x2,
    MF_SOURCE_READERF_NEWSTREAM = 0x4,
    MF_SOURCE_READERF_NATIVEMEDIATYPECHANGED = 0x10,
    MF_SOURCE_READERF_CURRENTMEDIATYPECHANGED = 0x20,
    MF_SOURCE_READERF_STREAMTICK = 0x100,
};

// Called on a thread of the work queue, never inside ReadSample.
struct IMFSourceReaderCallback : IUnknown {
    virtual HRESULT OnReadSample(HRESULT status, DWORD stream, DWORD flags, LONGLONG time,
                                 IMFSample* sample) = 0;
    virtual HRESULT OnFlush(DWORD stream) = 0;
    virtual HRESULT OnEvent(DWORD stream, IMFMediaEvent* event) = 0;

protected:
    ~IMFSourceReaderCallback() = default;
};
inline constexpr IID IID_IMFSourceReaderCallback{
    0xDEEC8D99, 0xFA1D, 0x4D82, {0x84, 0xC2, 0x2C, 0x89, 0x69, 0x94, 0x48, 0x67}};

// With a callback ReadSample only asks, and its out-pointers are null.
struct IMFSourceReader : IUnknown {
    virtual HRESULT SetStreamSelection(DWORD stream, BOOL selected) = 0;
    virtual HRESULT GetNativeMediaType(DWORD stream, DWORD index, IMFMediaType** type) = 0;
    virtual HRESULT GetCurrentMediaType(DWORD stream, IMFMediaType** type) = 0;
    virtual HRESULT SetCurrentMediaType(DWORD stream, DWORD* reserved, IMFMediaType* type) = 0;
    // With the id of all zeros a position is of VT_I8 and counts 100 ns.
    virtual HRESULT SetCurrentPosition(REFGUID time_format, REFPROPVARIANT position) = 0;
    virtual HRESULT ReadSample(DWORD stream, DWORD flags, DWORD* actual_stream, DWORD* stream_flags,
                               LONGLONG* time, IMFSample** sample) = 0;
    virtual HRESULT Flush(DWORD stream) = 0;

protected:
    ~IMFSourceReader() = default;
};
inline constexpr IID IID_IMFSourceReader{
    0x70AE66F2, 0xC809, 0x4E4F, {0x89, 0x15, 0xBD, 0xCB, 0x40, 0x6B, 0x79, 0x93}};

extern "C" HRESULT MFCreateSourceReaderFromMediaSource(IMFMediaSource* source, IMFAttributes* attributes,
                                                       IMFSourceReader** reader);
// Without a callback: ReadSample decodes before it returns.
extern "C" HRESULT MFCreateSourceReaderFromURL(LPCWSTR url, IMFAttributes* attributes,
                                               IMFSourceReader** reader);
