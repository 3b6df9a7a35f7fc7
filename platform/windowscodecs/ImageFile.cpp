/*
 * Decodes GIF, PNG and JPEG files from memory into 32-bit pixels. ImageFile::Read picks the
 * decoder by the first bytes and returns null for what it doesn't know or can't decode. A GIF
 * stays open in the library's own form, and its frames are turned into pixels when asked for. The
 * other two are decoded at once into a single picture. The bytes needn't outlive Read.
 */
#include "ImageFile.h"

#include <gif_lib.h>
#include <png.h>
#include <turbojpeg.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

namespace {

// 134,217,728 pixels, which take 512 MiB at four bytes each.
constexpr uint64_t kMostPixels = 1 << 27;

PROPVARIANT MakeByte(int value) {
    PROPVARIANT variant{};
    variant.vt = VT_UI1;
    variant.bVal = static_cast<BYTE>(value);
    return variant;
}
PROPVARIANT MakeWord(int value) {
    PROPVARIANT variant{};
    variant.vt = VT_UI2;
    variant.uiVal = static_cast<WORD>(value);
    return variant;
}
PROPVARIANT MakeBool(bool value) {
    PROPVARIANT variant{};
    variant.vt = VT_BOOL;
    // VARIANT_TRUE is -1, not 1, so a plain cast of the bool would give another value.
    variant.boolVal = value ? VARIANT_TRUE : VARIANT_FALSE;
    return variant;
}

std::vector<uint32_t> GetColors(const ColorMapObject* map) {
    std::vector<uint32_t> colors;
    for (int i = 0; map && i < map->ColorCount; i++) {
        const GifColorType& color = map->Colors[i];
        // Alpha is on top and blue lowest, which in little-endian memory is the order BGRA that
        // the other decoders are asked for. Red 255, green 128 and blue 0 give 0xFFFF8000.
        colors.push_back(0xFF000000 | color.Red << 16 | color.Green << 8 | color.Blue);
    }
    return colors;
}

class CGifFile final : public ImageFile {
public:
    static std::unique_ptr<ImageFile> Read(std::string_view bytes) {
        std::unique_ptr<CGifFile> file(new CGifFile);
        // The library keeps the address of this parameter and Take moves it forward, so all
        // reading must be done before Read returns.
        file->m_file = DGifOpen(&bytes, &Take, nullptr);
        if (!file->m_file) return nullptr;
        // The last frame of a file that was cut is not whole.
        const bool whole = DGifSlurp(file->m_file) == GIF_OK;
        const std::span frames(file->m_file->SavedImages, static_cast<size_t>(file->m_file->ImageCount));
        // A cut file with three frames keeps two; with one it keeps none and is refused below.
        file->m_frame_count = static_cast<uint32_t>(frames.size()) - (!whole && !frames.empty());
        const bool fits = std::ranges::all_of(frames, [](const SavedImage& frame) {
            return uint64_t(frame.ImageDesc.Width) * uint64_t(frame.ImageDesc.Height) <= kMostPixels;
        });
        return fits && file->m_frame_count > 0 ? std::move(file) : nullptr;
    }
    ~CGifFile() override {
        if (m_file) DGifCloseFile(m_file, nullptr);
    }

    uint32_t CountFrames() const override { return m_frame_count; }

    // The index must be below CountFrames; it isn't checked. The result is the frame's own
    // rectangle, not yet laid over earlier frames: where it belongs and how it is disposed of
    // stand in its metadata.
    ImagePixels GetFrame(uint32_t index) const override {
        const SavedImage& image = m_file->SavedImages[index];
        const GifImageDesc& place = image.ImageDesc;
        // The frame's own colors go before those of the whole file.
        std::vector<uint32_t> colors = GetColors(place.ColorMap ? place.ColorMap : m_file->SColorMap);
        // A pixel is a byte, so with 256 entries no pixel can point outside the table. Those that
        // the file doesn't define are opaque black.
        colors.resize(256, 0xFF000000);
        const GraphicsControlBlock control = GetControl(index);
        // The transparent entry becomes 0, without alpha. This comes after the resize, as its
        // index may lie beyond the colors of the file.
        if (control.TransparentColor != NO_TRANSPARENT_COLOR) colors[control.TransparentColor & 255] = 0;
        ImagePixels frame{static_cast<uint32_t>(place.Width), static_cast<uint32_t>(place.Height), {}};
        const size_t count = size_t{frame.width} * frame.height;
        frame.pixels.resize(count);
        std::transform(image.RasterBits, image.RasterBits + count, frame.pixels.begin(),
                       [&](GifByteType color) { return colors[color]; });
        return frame;
    }

    ImageMetadata GetFrameMetadata(uint32_t index) const override {
        const GifImageDesc& place = m_file->SavedImages[index].ImageDesc;
        ImageMetadata values{{u"/imgdesc/Left", MakeWord(place.Left)},
                             {u"/imgdesc/Top", MakeWord(place.Top)},
                             {u"/imgdesc/Width", MakeWord(place.Width)},
                             {u"/imgdesc/Height", MakeWord(place.Height)}};
        GraphicsControlBlock control;
        // A frame without a control block has no /grctlext values at all, rather than zeros.
        if (DGifSavedExtensionToGCB(m_file, static_cast<int>(index), &control) != GIF_OK) return values;
        const bool transparent = control.TransparentColor != NO_TRANSPARENT_COLOR;
        values[u"/grctlext/Delay"] = MakeWord(control.DelayTime);
        values[u"/grctlext/Disposal"] = MakeByte(control.DisposalMode);
        values[u"/grctlext/TransparencyFlag"] = MakeBool(transparent);
        // The library's mark for "none" is -1, which would become 255 as a byte; the flag above
        // tells whether the 0 counts.
        values[u"/grctlext/TransparentColorIndex"] = MakeByte(transparent ? control.TransparentColor : 0);
        return values;
    }

    ImageMetadata GetMetadata() const override {
        return {{u"/logscrdesc/Width", MakeWord(m_file->SWidth)},
                {u"/logscrdesc/Height", MakeWord(m_file->SHeight)},
                {u"/logscrdesc/GlobalColorTableFlag", MakeBool(m_file->SColorMap != nullptr)},
                {u"/logscrdesc/BackgroundColorIndex", MakeByte(m_file->SBackGroundColor)}};
    }
    std::vector<uint32_t> GetPalette() const override { return GetColors(m_file->SColorMap); }

private:
    static int Take(GifFileType* file, GifByteType* buffer, int size) {
        auto& left = *static_cast<std::string_view*>(file->UserData);
        const size_t taken = left.copy(reinterpret_cast<char*>(buffer), static_cast<size_t>(size));
        left.remove_prefix(taken);
        // Fewer bytes than asked for tell the library that the data have ended.
        return static_cast<int>(taken);
    }
    GraphicsControlBlock GetControl(uint32_t index) const {
        // Stays as it is for a frame without a control block: no delay and no transparent color.
        GraphicsControlBlock control{0, false, 0, NO_TRANSPARENT_COLOR};
        DGifSavedExtensionToGCB(m_file, static_cast<int>(index), &control);
        return control;
    }

    GifFileType* m_file = nullptr;
    uint32_t m_frame_count = 0;
};

class CSinglePicture final : public ImageFile {
public:
    static std::unique_ptr<ImageFile> ReadPng(std::string_view bytes) {
        png_image png{};
        png.version = PNG_IMAGE_VERSION;
        std::unique_ptr<CSinglePicture> file(new CSinglePicture);
        bool good = png_image_begin_read_from_memory(&png, bytes.data(), bytes.size()) != 0;
        // Set after the header is read, since that step fills in the file's own format, and before
        // the pixels are read, which are converted to it.
        png.format = PNG_FORMAT_BGRA;
        good = good && file->MakeRoom(png.width, png.height) &&
               png_image_finish_read(&png, nullptr, file->m_picture.pixels.data(), 0, nullptr) != 0;
        // Needed where MakeRoom refused the picture, as the reading was then begun but not
        // finished.
        png_image_free(&png);
        return good ? std::move(file) : nullptr;
    }

    static std::unique_ptr<ImageFile> ReadJpeg(std::string_view bytes) {
        const std::unique_ptr<void, int (*)(void*)> jpeg(tjInitDecompress(), &tjDestroy);
        const auto* const data = reinterpret_cast<const uint8_t*>(bytes.data());
        int width = 0, height = 0, sampling = 0, colors = 0;
        if (tjDecompressHeader3(jpeg.get(), data, bytes.size(), &width, &height, &sampling, &colors) != 0)
            return nullptr;
        std::unique_ptr<CSinglePicture> file(new CSinglePicture);
        if (!file->MakeRoom(static_cast<uint32_t>(width), static_cast<uint32_t>(height))) return nullptr;
        auto* const pixels = reinterpret_cast<uint8_t*>(file->m_picture.pixels.data());
        const bool whole =
            tjDecompress2(jpeg.get(), data, bytes.size(), pixels, width, 0, height, TJPF_BGRA, 0) == 0;
        // After a warning the picture is kept with what could be decoded, as with a file that was
        // cut; other errors give null.
        return whole || tjGetErrorCode(jpeg.get()) == TJERR_WARNING ? std::move(file) : nullptr;
    }

    // There is one picture, so the index doesn't matter.
    ImagePixels GetFrame(uint32_t) const override { return m_picture; }

private:
    bool MakeRoom(uint32_t width, uint32_t height) {
        // Multiplied in 64 bits: 65536 by 65536 would be 0 in 32 bits and pass. The check stands
        // before the allocation.
        if (uint64_t{width} * height > kMostPixels) return false;
        m_picture = {width, height, std::vector<uint32_t>(size_t{width} * height)};
        return true;
    }

    ImagePixels m_picture{};
};

}  // namespace

std::unique_ptr<ImageFile> ImageFile::Read(const std::string& bytes) {
    // Covers both GIF87a and GIF89a.
    if (bytes.starts_with("GIF8")) return CGifFile::Read(bytes);
    if (bytes.starts_with("\x89PNG")) return CSinglePicture::ReadPng(bytes);
    if (bytes.starts_with("\xFF\xD8")) return CSinglePicture::ReadJpeg(bytes);
    return nullptr;
}
