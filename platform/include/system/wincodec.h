#pragma once

// The imaging component, windowscodecs.dll: pictures of many file formats as pixels, with what the files say of
// them. Interfaces have the methods that are called.

#include "propidl.h"

using WICPixelFormatGUID = GUID;
using REFWICPixelFormatGUID = REFGUID;
inline constexpr GUID GUID_WICPixelFormat32bppBGRA{
    0x6FDDC324, 0x4E03, 0x4BFE, {0xB1, 0x85, 0x3D, 0x77, 0x76, 0x8D, 0xC9, 0x0F}};
inline constexpr GUID GUID_WICPixelFormat32bppPBGRA{// colours times alpha
                                                    0x6FDDC324,
                                                    0x4E03,
                                                    0x4BFE,
                                                    {0xB1, 0x85, 0x3D, 0x77, 0x76, 0x8D, 0xC9, 0x10}};

constexpr HRESULT WINCODEC_ERR_UNKNOWNIMAGEFORMAT = static_cast<HRESULT>(0x88982F07);
constexpr HRESULT WINCODEC_ERR_PROPERTYNOTFOUND = static_cast<HRESULT>(0x88982F40);
constexpr HRESULT WINCODEC_ERR_UNSUPPORTEDPIXELFORMAT = static_cast<HRESULT>(0x88982F80);
constexpr HRESULT WINCODEC_ERR_INSUFFICIENTBUFFER = static_cast<HRESULT>(0x88982F8C);

struct WICRect {
    int32_t X, Y, Width, Height;
};
using WICColor = uint32_t;  // 0xAARRGGBB

struct IWICPalette : IUnknown {
    virtual HRESULT GetColors(UINT count, WICColor* colors, UINT* actual) = 0;

protected:
    ~IWICPalette() = default;
};
struct IWICMetadataQueryReader : IUnknown {
    virtual HRESULT GetMetadataByName(LPCWSTR name, PROPVARIANT* value) = 0;

protected:
    ~IWICMetadataQueryReader() = default;
};

struct IWICBitmapSource : IUnknown {
    virtual HRESULT GetSize(UINT* width, UINT* height) = 0;
    virtual HRESULT GetPixelFormat(WICPixelFormatGUID* format) = 0;
    virtual HRESULT CopyPixels(const WICRect* part, UINT stride, UINT size, BYTE* buffer) = 0;

protected:
    ~IWICBitmapSource() = default;
};
struct IWICBitmapFrameDecode : IWICBitmapSource {
    virtual HRESULT GetMetadataQueryReader(IWICMetadataQueryReader** reader) = 0;

protected:
    ~IWICBitmapFrameDecode() = default;
};
struct IWICBitmapLock : IUnknown {
    virtual HRESULT GetStride(UINT* stride) = 0;
    virtual HRESULT GetDataPointer(UINT* size, BYTE** data) = 0;

protected:
    ~IWICBitmapLock() = default;
};
enum WICBitmapLockFlags { WICBitmapLockRead = 1, WICBitmapLockWrite = 2 };
struct IWICBitmap : IWICBitmapSource {
    virtual HRESULT Lock(const WICRect* part, DWORD flags, IWICBitmapLock** lock) = 0;

protected:
    ~IWICBitmap() = default;
};

struct IWICBitmapDecoder : IUnknown {
    virtual HRESULT CopyPalette(IWICPalette* palette) = 0;
    virtual HRESULT GetMetadataQueryReader(IWICMetadataQueryReader** reader) = 0;
    virtual HRESULT GetFrameCount(UINT* count) = 0;
    virtual HRESULT GetFrame(UINT index, IWICBitmapFrameDecode** frame) = 0;

protected:
    ~IWICBitmapDecoder() = default;
};

struct IStream : IUnknown {
protected:
    ~IStream() = default;
};
struct IWICStream : IStream {
    virtual HRESULT InitializeFromMemory(BYTE* data, DWORD size) = 0;  // which stays the caller's

protected:
    ~IWICStream() = default;
};

enum WICDecodeOptions { WICDecodeMetadataCacheOnDemand = 0 };
enum WICBitmapCreateCacheOption { WICBitmapCacheOnLoad = 2 };
constexpr DWORD GENERIC_READ = 0x80000000;
struct IWICImagingFactory : IUnknown {
    virtual HRESULT CreateDecoderFromFilename(LPCWSTR path, const GUID* vendor, DWORD access,
                                              WICDecodeOptions options, IWICBitmapDecoder** decoder) = 0;
    virtual HRESULT CreateDecoderFromStream(IStream* stream, const GUID* vendor, WICDecodeOptions options,
                                            IWICBitmapDecoder** decoder) = 0;
    virtual HRESULT CreatePalette(IWICPalette** palette) = 0;
    virtual HRESULT CreateStream(IWICStream** stream) = 0;
    virtual HRESULT CreateBitmap(UINT width, UINT height, REFWICPixelFormatGUID format,
                                 WICBitmapCreateCacheOption option, IWICBitmap** bitmap) = 0;

protected:
    ~IWICImagingFactory() = default;
};
inline constexpr IID IID_IWICImagingFactory{
    0xEC5EC8A9, 0xC395, 0x4314, {0x9C, 0x77, 0x54, 0xD7, 0xA9, 0x35, 0xFF, 0x70}};

// The same picture in another format; the source itself if it has that already.
extern "C" HRESULT WICConvertBitmapSource(REFWICPixelFormatGUID format, IWICBitmapSource* source,
                                          IWICBitmapSource** converted);
