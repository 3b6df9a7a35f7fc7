#include "qmjdecoder.h"

#include <turbojpeg.h>

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace {

enum Status : uint32_t { kDecoded = 0, kNoMemory = 1, kBadHeader = 2, kBadPicture = 3 };

// One decoding at a time, with the room for chroma that must shrink.
struct Decoder {
    tjhandle handle = tjInitDecompress();
    std::vector<uint8_t> chroma;
};

// Decoders wait here for the next frame, until the library is unloaded.
class DecoderPool {
public:
    ~DecoderPool() {
        for (const Decoder& decoder : m_free) tjDestroy(decoder.handle);
    }
    Decoder Take() {
        std::lock_guard lock(m_lock);
        if (m_free.empty()) return {};
        Decoder decoder = std::move(m_free.back());
        m_free.pop_back();
        return decoder;
    }
    void GiveBack(Decoder decoder) {
        std::lock_guard lock(m_lock);
        if (decoder.handle) m_free.push_back(std::move(decoder));
    }

private:
    std::mutex m_lock;
    std::vector<Decoder> m_free;  // guarded by m_lock
};
DecoderPool g_pool;

class UsedDecoder {
public:
    UsedDecoder() : m_decoder(g_pool.Take()) {}
    ~UsedDecoder() { g_pool.GiveBack(std::move(m_decoder)); }
    UsedDecoder(const UsedDecoder&) = delete;
    UsedDecoder& operator=(const UsedDecoder&) = delete;
    Decoder* operator->() { return &m_decoder; }
    Decoder& operator*() { return m_decoder; }

    // A broken frame may leave the decoder in the middle of it.
    Status End(Status status) {
        if (status != kDecoded) tjDestroy(std::exchange(m_decoder.handle, nullptr));
        return status;
    }

private:
    Decoder m_decoder;
};

struct Header {
    int width = 0, height = 0, subsampling = 0, color_space = 0;

    bool Read(tjhandle handle, const uint8_t* data, uint32_t size) {
        return tjDecompressHeader3(handle, data, size, &width, &height, &subsampling, &color_space) == 0 &&
               (color_space == TJCS_YCbCr || color_space == TJCS_GRAY);
    }
    bool HasEightRows() const { return tjMCUHeight[subsampling] == 8; }
    int GetPaddedWidth() const { return (width + 15) / 16 * 16; }
    int GetPaddedHeight() const { return HasEightRows() ? (height + 7) / 8 * 8 : (height + 15) / 16 * 16; }
};

// To half the luma's size in both directions; `across` and `down` are how many pixels a value stood for.
void ShrinkChroma(const uint8_t* in, int in_stride, int columns, int rows, int across, int down, uint8_t* out,
                  int out_stride, const Header& header) {
    const int wide = 2 / std::min(across, 2), high = 2 / down;  // values that become one
    for (int y = 0; y < (header.height + 1) / 2; ++y) {
        for (int x = 0; x < (header.width + 1) / 2; ++x) {
            int sum = 0;
            for (int row = 0; row < high; ++row)
                for (int column = 0; column < wide; ++column)
                    sum += in[std::min(y * high + row, rows - 1) * in_stride +
                              std::min(x * 2 / across + column, columns - 1)];
            out[y * out_stride + x] = static_cast<uint8_t>((sum + wide * high / 2) / (wide * high));
        }
    }
}

Status Decode(Decoder& decoder, const Header& header, const uint8_t* data, uint32_t size, uint8_t* picture) {
    const int width = header.GetPaddedWidth(), height = header.GetPaddedHeight();
    uint8_t* const u = picture + static_cast<size_t>(width) * height;
    uint8_t* const v = u + static_cast<size_t>(width / 2) * (height / 2);
    uint8_t* planes[] = {picture, u, v};
    int strides[] = {width, width / 2, width / 2};
    // A frame that was cut is an error too: the rest of its picture would be grey.
    const auto decode = [&] {
        return tjDecompressToYUVPlanes(decoder.handle, data, size, planes, 0, strides, 0, 0) == 0;
    };
    if (header.subsampling == TJSAMP_420) return decode() ? kDecoded : kBadPicture;
    if (header.subsampling == TJSAMP_GRAY) {
        std::fill(u, v + (v - u), 128);
        return decode() ? kDecoded : kBadPicture;
    }
    const int columns = tjPlaneWidth(1, header.width, header.subsampling);
    const int rows = tjPlaneHeight(1, header.height, header.subsampling);
    const size_t plane = static_cast<size_t>(columns) * rows;
    decoder.chroma.resize(plane * 2);
    planes[1] = decoder.chroma.data();
    planes[2] = planes[1] + plane;
    strides[1] = strides[2] = columns;
    if (!decode()) return kBadPicture;
    const int across = tjMCUWidth[header.subsampling] / 8, down = tjMCUHeight[header.subsampling] / 8;
    ShrinkChroma(planes[1], columns, columns, rows, across, down, u, width / 2, header);
    ShrinkChroma(planes[2], columns, columns, rows, across, down, v, width / 2, header);
    return kDecoded;
}

}  // namespace

uint32_t get_frame_properties(uint32_t size, const uint8_t* data, uint32_t* parameter, uint32_t* height,
                              uint32_t* width, uint32_t* components, uint32_t* subsampling,
                              uint32_t* eight_rows) {
    UsedDecoder decoder;
    if (!decoder->handle) return kNoMemory;
    Header header;
    if (!header.Read(decoder->handle, data, size)) return decoder.End(kBadHeader);
    *parameter = header.subsampling;
    *height = header.height;
    *width = header.width;
    *components = header.color_space == TJCS_GRAY ? 1 : 3;
    *subsampling = header.subsampling;
    *eight_rows = header.HasEightRows();
    return kDecoded;
}

uint32_t decode_frame(uint32_t size, const uint8_t* data, uint32_t parameter, uint8_t* picture) {
    UsedDecoder decoder;
    if (!decoder->handle) return kNoMemory;
    Header header;
    if (!header.Read(decoder->handle, data, size) || header.subsampling != static_cast<int>(parameter))
        return decoder.End(kBadHeader);
    return decoder.End(Decode(*decoder, header, data, size, picture));
}
