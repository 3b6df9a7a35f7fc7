#pragma once

// What Media Foundation's objects are made of: attributes, samples and their buffers. Here and in its other
// headers interfaces have the methods that are called, and those that somebody outside implements have all.

#include "mferror.h"

using UINT32 = uint32_t;
using UINT64 = uint64_t;

struct IMFAttributes : IUnknown {
    virtual HRESULT GetUINT32(REFGUID key, UINT32* value) = 0;
    virtual HRESULT GetUINT64(REFGUID key, UINT64* value) = 0;
    virtual HRESULT GetGUID(REFGUID key, GUID* value) = 0;
    virtual HRESULT GetAllocatedString(REFGUID key, LPWSTR* value, UINT32* length) = 0;  // the caller frees it
    virtual HRESULT GetUnknown(REFGUID key, REFIID id, LPVOID* value) = 0;
    virtual HRESULT SetUINT32(REFGUID key, UINT32 value) = 0;
    virtual HRESULT SetUINT64(REFGUID key, UINT64 value) = 0;
    virtual HRESULT SetGUID(REFGUID key, REFGUID value) = 0;
    virtual HRESULT SetString(REFGUID key, LPCWSTR value) = 0;
    virtual HRESULT SetUnknown(REFGUID key, IUnknown* value) = 0;

protected:
    ~IMFAttributes() = default;
};
inline constexpr IID IID_IMFAttributes{
    0x2CD2D921, 0xC447, 0x44A7, {0xA1, 0x3C, 0x4A, 0xDA, 0xBF, 0xC2, 0x47, 0xE3}};

struct IMFMediaBuffer : IUnknown {
    virtual HRESULT Lock(BYTE** data, DWORD* max_length, DWORD* current_length) = 0;
    virtual HRESULT Unlock() = 0;

protected:
    ~IMFMediaBuffer() = default;
};
inline constexpr IID IID_IMFMediaBuffer{
    0x045FA593, 0x8799, 0x42B8, {0xBC, 0x8D, 0x89, 0x68, 0xC6, 0x45, 0x35, 0x07}};

// The rows as they lie in memory. A negative pitch: the image's first row comes last there.
struct IMF2DBuffer : IUnknown {
    virtual HRESULT Lock2D(BYTE** first_row, LONG* pitch) = 0;
    virtual HRESULT Unlock2D() = 0;
    virtual HRESULT IsContiguousFormat(BOOL* is_contiguous) = 0;
    virtual HRESULT GetContiguousLength(DWORD* length) = 0;

protected:
    ~IMF2DBuffer() = default;
};
inline constexpr IID IID_IMF2DBuffer{
    0x7DC9D5F9, 0x9ED9, 0x44EC, {0x9B, 0xBF, 0x06, 0x00, 0xBB, 0x58, 0x9F, 0xBB}};

enum MF2DBuffer_LockFlags { MF2DBuffer_LockFlags_Read = 1 };
struct IMF2DBuffer2 : IMF2DBuffer {
    virtual HRESULT Lock2DSize(MF2DBuffer_LockFlags flags, BYTE** first_row, LONG* pitch, BYTE** start,
                               DWORD* length) = 0;

protected:
    ~IMF2DBuffer2() = default;
};
inline constexpr IID IID_IMF2DBuffer2{
    0x33AE5EA6, 0x4316, 0x436F, {0x8D, 0xDD, 0xD7, 0x3D, 0x22, 0xF8, 0x29, 0xEC}};

struct IMFSample : IMFAttributes {
    virtual HRESULT GetSampleDuration(LONGLONG* duration) = 0;  // 100 ns
    virtual HRESULT GetBufferByIndex(DWORD index, IMFMediaBuffer** buffer) = 0;
    virtual HRESULT ConvertToContiguousBuffer(IMFMediaBuffer** buffer) = 0;

protected:
    ~IMFSample() = default;
};
inline constexpr IID IID_IMFSample{
    0xC40A00F2, 0xB93A, 0x4D80, {0xAE, 0x8C, 0x5A, 0x1C, 0x63, 0x4F, 0x58, 0xE4}};

struct IMFMediaType : IMFAttributes {
protected:
    ~IMFMediaType() = default;
};
inline constexpr IID IID_IMFMediaType{
    0x44AE0FA8, 0xEA31, 0x4109, {0x8D, 0x2E, 0x4C, 0xAE, 0x49, 0x97, 0xC5, 0x55}};

// Makes an object, and gives the same one until that is detached.
struct IMFActivate : IMFAttributes {
    virtual HRESULT ActivateObject(REFIID id, void** object) = 0;
    virtual HRESULT DetachObject() = 0;

protected:
    ~IMFActivate() = default;
};
inline constexpr IID IID_IMFActivate{
    0x7FEE9E9A, 0x4A89, 0x47A6, {0x89, 0x9C, 0xB6, 0xA5, 0x3A, 0x70, 0xFB, 0x67}};

// Lends a Direct3D device to whoever decodes with it.
struct IMFDXGIDeviceManager : IUnknown {
    virtual HRESULT ResetDevice(IUnknown* device, UINT token) = 0;

protected:
    ~IMFDXGIDeviceManager() = default;
};
inline constexpr IID IID_IMFDXGIDeviceManager{
    0xEB533D5D, 0x2DB6, 0x40F8, {0x97, 0xA9, 0x49, 0x46, 0x92, 0x01, 0x4F, 0x07}};

struct IMFMediaEvent;
