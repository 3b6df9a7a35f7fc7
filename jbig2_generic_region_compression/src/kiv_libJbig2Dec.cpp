/*
 * Decodes one generic region into the caller's image, a row at a time. The arguments, the image
 * and the stream's ending are checked first; then an MqDecoder feeds m_region, and each row is
 * copied as words or expanded to bytes. The bounds from init apply to each image, so init must
 * come before decoding. Objects are made and deleted by the two C functions at the end.
 */
#include "kiv_libJbig2Dec.h"

#include <algorithm>
#include <cstring>
#include <new>

using namespace kivLjbig2;

namespace {

constexpr char kFile[] = "kiv_libJbig2Dec.cpp";
// The two bytes of the closing marker and at least one of data.
constexpr uint32_t kMinStreamSize = 3;

// 255 for each 1 of the eight pixels, the first in the highest bit.
uint64_t ExpandEight(uint32_t pixels) {
    constexpr uint64_t kHigh = 0x8080808080808080;
    // The factor adds copies of the byte 9 bits apart, which don't overlap, so the top bit of
    // result byte k is pixel k. 0xA0 has pixels 0 and 2 set and gives 0xFF00FF. The lowest byte is
    // the leftmost pixel, which suits a little-endian memcpy.
    return ((pixels * 0x8040201008040201 & kHigh) >> 7) * 0xFF;
}

void ExpandRow(std::span<const uint32_t> row, uint8_t* pixels, uint32_t width) {
    for (uint32_t x = 0; x < width; x += 8) {
        // For x = 40 this takes word 1 and shifts by 16, which leaves its second-highest byte.
        const uint64_t eight = ExpandEight(row[x / 32] >> (24 - x % 32) & 0xFF);
        // The last group may be shorter: at width 20 it writes 4 bytes, and the rest of the stride
        // is left alone.
        std::memcpy(pixels + x, &eight, std::min(width - x, 8u));
    }
}

}  // namespace

int32_t kiv_libJbig2Dec::init(int32_t maxWidth, int32_t maxHeight, int32_t allow8bit) {
    return SetBounds(maxWidth, maxHeight, allow8bit != 0) ? 0 : -1;
}

int32_t kiv_libJbig2Dec::Uninit() {
    ClearBounds();
    return 0;
}

// On success `stream` begins at the coded data, behind the flags if there are any.
bool kiv_libJbig2Dec::CheckStream(std::span<const uint8_t>& stream, bool with_header) const {
    if (with_header) {
        if (stream.size() <= kRegionHeader.size()) return false;
        if (stream[0] != kRegionHeader[0]) {
            Log("The first byte in header info do not meet: 0x%x\n", stream[0]);
            return false;
        }
        if (!std::ranges::equal(stream.first(kRegionHeader.size()), kRegionHeader)) {
            Log("Pos in header info do not meet templelate 0\n");
            return false;
        }
        stream = stream.subspan(kRegionHeader.size());
    }
    if (stream.size() < kMinStreamSize) {
        Log("m_jbig2Size %d\n", static_cast<int32_t>(stream.size()));
        return false;
    }
    // MqDecoder knows no length and stops at a marker, so without this ending it would read past
    // the buffer.
    if (stream[stream.size() - 2] != 0xFF || stream.back() != 0xAC) {
        Log("The ending two bytes are not 0xff and 0xac !\n");
        return false;
    }
    return true;
}

int32_t kiv_libJbig2Dec::decodeOneGenericRegion(const uint8_t* jbig2Data, uint32_t jbig2Size, void* image,
                                                int32_t outputImgType, int32_t headerType, int32_t templType) {
    if (!CheckTypes(outputImgType, headerType, templType)) return -1;
    if (!jbig2Data || jbig2Size == 0 || !image || outputImgType == -1) {
        Log("%s %d jbig2Data %p jbig2Size %d imgData %p outputImgType %d \n", kFile, __LINE__,
            static_cast<const void*>(jbig2Data), jbig2Size, image, outputImgType);
        return -1;
    }
    uint32_t width, height;
    // Has to follow the null check above, as it reads the image's structure.
    if (!CheckImage(image, outputImgType, width, height)) return -1;
    std::span stream(jbig2Data, jbig2Size);
    if (!CheckStream(stream, headerType == 1)) return -1;

    MqDecoder decoder(stream.data());
    // Clears contexts and rows, so nothing carries over from the region decoded before.
    m_region.Begin(width);
    for (uint32_t y = 0; y < height; ++y) {
        const std::span<const uint32_t> row = m_region.DecodeRow(decoder);
        if (outputImgType == IMAGE_8_BIT) {
            const auto& bytes = *static_cast<const Bit8Image*>(image);
            ExpandRow(row, bytes.pixels + size_t{y} * bytes.stride, width);
        } else {
            // Rows lie without gaps: CheckImage has made sure that widthInDWords equals the size
            // of a row.
            std::ranges::copy(row, static_cast<const BiLevelImage*>(image)->pixels + y * row.size());
        }
    }
    return 0;
}

extern "C" int32_t createKivJbig2Dec(ikiv_jbig2Dec** out) {
    if (!out) return -1;
    *out = new (std::nothrow) kiv_libJbig2Dec;
    return *out ? 0 : -1;
}

extern "C" int32_t deleteKivJbig2Dec(ikiv_jbig2Dec* decoder) {
    if (!decoder) return -1;
    // Works through the interface because its destructor is virtual.
    delete decoder;
    return 0;
}
