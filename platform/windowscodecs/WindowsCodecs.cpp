#include "WindowsCodecs.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "ImageFile.h"
#include "KivFaults.h"
#include "LocalFiles.h"

namespace {

HRESULT TakeResult(const char* call) {
    return static_cast<HRESULT>(KivTakeFault(call));
}

class CPalette final : public CObject<IWICPalette> {
public:
    HRESULT GetColors(UINT count, WICColor* colors, UINT* actual) override {
        *actual = std::min(count, static_cast<UINT>(m_colors.size()));
        std::copy_n(m_colors.begin(), *actual, colors);
        return S_OK;
    }
    void Set(std::vector<uint32_t> colors) { m_colors = std::move(colors); }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
    std::vector<uint32_t> m_colors;
};

class CMetadata final : public CObject<IWICMetadataQueryReader> {
public:
    explicit CMetadata(ImageMetadata values) : m_values(std::move(values)) {}
    HRESULT GetMetadataByName(LPCWSTR name, PROPVARIANT* value) override {
        const auto found = m_values.find(name);
        if (found == m_values.end()) return WINCODEC_ERR_PROPERTYNOTFOUND;
        *value = found->second;
        return S_OK;
    }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
    const ImageMetadata m_values;
};

// A picture in memory, as each of the interfaces that have one shows it.
template <class Interface>
class CPixels : public CObject<Interface> {
public:
    CPixels(ImagePixels picture, const GUID& format) : m_picture(std::move(picture)), m_format(format) {}

    HRESULT GetSize(UINT* width, UINT* height) override {
        *width = m_picture.width;
        *height = m_picture.height;
        return S_OK;
    }
    HRESULT GetPixelFormat(WICPixelFormatGUID* format) override {
        *format = m_format;
        return S_OK;
    }
    HRESULT CopyPixels(const WICRect* part, UINT stride, UINT size, BYTE* buffer) override {
        if (const HRESULT fault = TakeResult("IWICBitmapSource::CopyPixels")) return fault;
        const size_t row = size_t{m_picture.width} * 4;
        if (part || stride < row) return E_INVALIDARG;
        if (m_picture.height > 0 && size_t{stride} * (m_picture.height - 1) + row > size)
            return WINCODEC_ERR_INSUFFICIENTBUFFER;
        for (size_t y = 0; y < m_picture.height; y++)
            std::memcpy(buffer + y * stride, &m_picture.pixels[y * m_picture.width], row);
        return S_OK;
    }

protected:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }

    ImagePixels m_picture;
    const GUID m_format;
};

class CFrame final : public CPixels<IWICBitmapFrameDecode> {
public:
    CFrame(ImagePixels picture, ImageMetadata metadata)
        : CPixels(std::move(picture), GUID_WICPixelFormat32bppBGRA), m_metadata(std::move(metadata)) {}
    HRESULT GetMetadataQueryReader(IWICMetadataQueryReader** reader) override {
        *reader = new CMetadata(m_metadata);
        return S_OK;
    }

private:
    const ImageMetadata m_metadata;
};

class CBitmap final : public CPixels<IWICBitmap> {
public:
    using CPixels::CPixels;
    HRESULT Lock(const WICRect* part, DWORD, IWICBitmapLock** lock) override {
        if (part) return E_INVALIDARG;
        *lock = new CLock(*this);
        return S_OK;
    }

private:
    class CLock final : public CObject<IWICBitmapLock> {
    public:
        explicit CLock(CBitmap& bitmap) : m_bitmap(&bitmap) {}
        HRESULT GetStride(UINT* stride) override {
            *stride = m_bitmap->m_picture.width * 4;
            return S_OK;
        }
        HRESULT GetDataPointer(UINT* size, BYTE** data) override {
            std::vector<uint32_t>& pixels = m_bitmap->m_picture.pixels;
            *size = static_cast<UINT>(pixels.size() * 4);
            *data = reinterpret_cast<BYTE*>(pixels.data());
            return S_OK;
        }

    private:
        void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
        const KivPtr<CBitmap> m_bitmap;
    };
};

class CDecoder final : public CObject<IWICBitmapDecoder> {
public:
    explicit CDecoder(std::unique_ptr<ImageFile> file) : m_file(std::move(file)) {}
    HRESULT CopyPalette(IWICPalette* palette) override {
        static_cast<CPalette*>(palette)->Set(m_file->GetPalette());
        return S_OK;
    }
    HRESULT GetMetadataQueryReader(IWICMetadataQueryReader** reader) override {
        *reader = new CMetadata(m_file->GetMetadata());
        return S_OK;
    }
    HRESULT GetFrameCount(UINT* count) override {
        *count = m_file->CountFrames();
        return S_OK;
    }
    HRESULT GetFrame(UINT index, IWICBitmapFrameDecode** frame) override {
        if (const HRESULT fault = TakeResult("IWICBitmapDecoder::GetFrame")) return fault;
        if (index >= m_file->CountFrames()) return E_INVALIDARG;
        *frame = new CFrame(m_file->GetFrame(index), m_file->GetFrameMetadata(index));
        return S_OK;
    }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
    const std::unique_ptr<ImageFile> m_file;
};

class CStream final : public CObject<IWICStream> {
public:
    HRESULT InitializeFromMemory(BYTE* data, DWORD size) override {
        m_bytes = {reinterpret_cast<const char*>(data), size};
        return S_OK;
    }
    std::string Read() const { return std::string(m_bytes); }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
    std::string_view m_bytes;
};

HRESULT MakeDecoder(const std::string& bytes, IWICBitmapDecoder** decoder) {
    auto file = ImageFile::Read(bytes);
    if (!file) return WINCODEC_ERR_UNKNOWNIMAGEFORMAT;
    *decoder = new CDecoder(std::move(file));
    return S_OK;
}

class CFactory final : public CObject<IWICImagingFactory> {
public:
    HRESULT CreateDecoderFromFilename(LPCWSTR path, const GUID*, DWORD, WICDecodeOptions,
                                      IWICBitmapDecoder** decoder) override {
        constexpr auto kNotFound = static_cast<HRESULT>(0x80070002);
        constexpr uintmax_t kLargestFile = 1 << 30;  // no image is larger, but films are
        const std::string file = KivLocalPath(KivNarrow(path));
        std::error_code error;
        const uintmax_t size = std::filesystem::file_size(file, error);  // fails for folders
        if (!error && size > kLargestFile) return WINCODEC_ERR_UNKNOWNIMAGEFORMAT;
        std::string bytes;
        return !error && KivReadFile(file, bytes) ? MakeDecoder(bytes, decoder) : kNotFound;
    }
    HRESULT CreateDecoderFromStream(IStream* stream, const GUID*, WICDecodeOptions,
                                    IWICBitmapDecoder** decoder) override {
        return MakeDecoder(static_cast<CStream*>(stream)->Read(), decoder);
    }
    HRESULT CreatePalette(IWICPalette** palette) override {
        *palette = new CPalette;
        return S_OK;
    }
    HRESULT CreateStream(IWICStream** stream) override {
        *stream = new CStream;
        return S_OK;
    }
    HRESULT CreateBitmap(UINT width, UINT height, REFWICPixelFormatGUID format, WICBitmapCreateCacheOption,
                         IWICBitmap** bitmap) override {
        if (const HRESULT fault = TakeResult("IWICImagingFactory::CreateBitmap")) return fault;
        if (width == 0 || height == 0) return E_INVALIDARG;
        *bitmap = new CBitmap({width, height, std::vector<uint32_t>(size_t{width} * height)}, format);
        return S_OK;
    }

private:
    void* Find(REFIID id) override {
        return id == IID_IUnknown || id == IID_IWICImagingFactory ? this : nullptr;
    }
};

// Colours times alpha, or without it again.
uint32_t Multiply(uint32_t pixel, bool by_alpha) {
    const uint32_t alpha = pixel >> 24;
    uint32_t result = alpha << 24;
    for (uint32_t shift = 0; shift < 24 && alpha != 0; shift += 8) {
        const uint32_t color = pixel >> shift & 255;
        result |= (by_alpha ? (color * alpha + 127) / 255 : std::min(color * 255 / alpha, 255u)) << shift;
    }
    return result;
}

}  // namespace

HRESULT WICConvertBitmapSource(REFWICPixelFormatGUID format, IWICBitmapSource* source,
                               IWICBitmapSource** converted) {
    if (const HRESULT fault = TakeResult("WICConvertBitmapSource")) return fault;
    GUID from;
    source->GetPixelFormat(&from);
    if (from == format) {
        *converted = KivPtr(source).Detach();
        return S_OK;
    }
    ImagePixels picture{};
    source->GetSize(&picture.width, &picture.height);
    picture.pixels.resize(size_t{picture.width} * picture.height);
    const UINT stride = picture.width * 4;
    auto* const bytes = reinterpret_cast<BYTE*>(picture.pixels.data());
    const HRESULT result = source->CopyPixels(nullptr, stride, stride * picture.height, bytes);
    if (FAILED(result)) return result;
    for (uint32_t& pixel : picture.pixels) pixel = Multiply(pixel, format == GUID_WICPixelFormat32bppPBGRA);
    *converted = new CBitmap(std::move(picture), format);
    return S_OK;
}

KivPtr<IWICImagingFactory> WindowsCodecs::CreateFactory() {
    return KivAdopt<IWICImagingFactory>(new CFactory);
}
