#pragma once

// Reads samples out of a source; mfreadwrite.dll.

#include "mfidl.h"

inline constexpr GUID MF_READWRITE_DISABLE_CONVERTERS{
    0x98D5B065, 0x1374, 0x4847, {0x8D, 0x5D, 0x31, 0x52, 0x0F, 0xEE, 0x71, 0x56}};
inline constexpr GUID MF_SOURCE_READER_ASYNC_CALLBACK{
    0x1E3DBEAC, 0xBB43, 0x4C35, {0xB5, 0x07, 0xCD, 0x64, 0x44, 0x64, 0xC9, 0x65}};
constexpr DWORD MF_SOURCE_READER_FIRST_VIDEO_STREAM = 0xFFFFFFFC;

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
    virtual HRESULT GetNativeMediaType(DWORD stream, DWORD index, IMFMediaType** type) = 0;
    virtual HRESULT GetCurrentMediaType(DWORD stream, IMFMediaType** type) = 0;
    virtual HRESULT SetCurrentMediaType(DWORD stream, DWORD* reserved, IMFMediaType* type) = 0;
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
