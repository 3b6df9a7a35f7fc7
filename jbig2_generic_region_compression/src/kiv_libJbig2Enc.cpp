/*
 * Codes a bi-level image, or an 8-bit one cut at a threshold, as one JBIG2 generic region.
 * encodeOneGenericRegion checks the arguments and hands over to Encode, which brings the caller's
 * pixels row by row into packed words and has m_region code each row straight into the caller's
 * buffer. The size pointer works both ways: it brings the capacity in and takes the bytes written
 * out, 0 after a failure.
 */
#include "kiv_libJbig2Enc.h"

#include <algorithm>
#include <cstring>
#include <new>

using namespace kivLjbig2;

namespace {

constexpr char kFile[] = "kiv_libJbig2Enc.cpp";
constexpr uint64_t kEachByte = 0x0101010101010101;

void CopyRow(const uint32_t* pixels, uint32_t width, std::span<uint32_t> row) {
    std::copy_n(pixels, row.size(), row.begin());
    // Clears what the caller's last word holds past the width, so stray bits are not coded. Width
    // 40 leaves 8 pixels in the second word and the mask 0xFF000000. Multiples of 32 are left out
    // because a shift by 32 is undefined.
    if (width % 32 != 0) row.back() &= ~0u << (32 - width % 32);
}

// Eight pixels at a time: 1 for those at or above `least`, the first in the highest bit.
uint32_t ThresholdEight(uint64_t pixels, uint64_t least) {
    constexpr uint64_t kHigh = 0x80 * kEachByte;
    // With the high bit set in each byte and at most 0x7F taken away, no byte borrows from its
    // neighbour. The high bit survives where the low seven bits reach those of `least`.
    const uint64_t low_bits_reach = (pixels | kHigh) - (least & ~kHigh);
    // A byte reaches if its high bit is set and that of `least` is not, or if both agree and the
    // low bits decide.
    const uint64_t reach = ((pixels & ~least) | (~(pixels ^ least) & low_bits_reach)) & kHigh;
    // The product moves the bit of byte i to bit 63 - i without carries, so the lowest byte ends
    // up in bit 7 of the result.
    return static_cast<uint32_t>((reach >> 7) * 0x8040201008040201 >> 56);
}

void ThresholdRow(const uint8_t* pixels, uint32_t width, int32_t threshold, std::span<uint32_t> row) {
    // Pixels above the threshold become 1. Encode admits only 1 to 254, so the sum is 2 to 255 and
    // fits each byte.
    const uint64_t least = (threshold + 1) * kEachByte;
    std::ranges::fill(row, 0);
    for (uint32_t x = 0; x < width; x += 8) {
        uint64_t eight = 0;
        // The last group may be short: at width 35 it has 3 pixels. The bytes left at zero stay
        // below `least` and give 0 bits.
        std::memcpy(&eight, pixels + x, std::min(width - x, 8u));
        row[x / 32] |= ThresholdEight(eight, least) << (24 - x % 32);
    }
}

}  // namespace

int32_t kiv_libJbig2Enc::init(int32_t maxWidth, int32_t maxHeight, int32_t allow8bit) {
    return SetBounds(maxWidth, maxHeight, allow8bit != 0) ? 0 : -1;
}

int32_t kiv_libJbig2Enc::Uninit() {
    ClearBounds();
    return 0;
}

int32_t kiv_libJbig2Enc::encodeOneGenericRegion(uint8_t* encData, uint32_t* encSize, const void* image,
                                                int32_t thrValue, int32_t inputImgType, int32_t headerType,
                                                int32_t templType) {
    uint32_t written = 0;
    if (CheckTypes(inputImgType, headerType, templType)) {
        if (!encData || !encSize || !image || inputImgType == -1) {
            Log("%s %d encData %p encSize %p imgData %p inputImgType %d \n", kFile, __LINE__,
                static_cast<void*>(encData), static_cast<void*>(encSize), image, inputImgType);
        } else {
            written = Encode(encData, *encSize, image, thrValue, inputImgType, headerType == 1);
        }
    }
    if (encSize) *encSize = written;
    return written > 0 ? 0 : -1;
}

uint32_t kiv_libJbig2Enc::Encode(uint8_t* data, uint32_t capacity, const void* image, int32_t threshold,
                                 int32_t image_type, bool with_header) {
    if (image_type == IMAGE_8_BIT && (threshold < 1 || threshold > 254)) {
        Log("%s %d thrValue %d\n", kFile, __LINE__, threshold);
        return 0;
    }
    uint32_t width, height;
    if (!CheckImage(image, image_type, width, height)) return 0;
    // Callers must offer the full GetOutBufSize even if the image would code to less.
    if (capacity < GetOutBufSize(width, height)) {
        Log("%s %d jbig2 buffer size: %d\n", kFile, __LINE__, capacity);
        return 0;
    }

    uint8_t* coded = with_header ? std::ranges::copy(kRegionHeader, data).out : data;
    MqEncoder encoder({coded, data + capacity});
    m_region.Begin(width);
    for (uint32_t y = 0; y < height; ++y) {
        const std::span<uint32_t> row = m_region.NextRow();
        if (image_type == IMAGE_8_BIT) {
            const auto& bytes = *static_cast<const Bit8Image*>(image);
            ThresholdRow(bytes.pixels + size_t{y} * bytes.stride, width, threshold, row);
        } else {
            // Bi-level rows follow each other in whole words, without a stride of their own as
            // 8-bit images have.
            CopyRow(static_cast<const BiLevelImage*>(image)->pixels + y * row.size(), width, row);
        }
        m_region.EncodeRow(encoder);
    }
    // Null means the coded data outgrew the buffer, which the capacity check above does not rule
    // out.
    const uint8_t* end = encoder.Flush();
    if (!end) {
        Log("%s %d jbig2 buffer size: %d\n", kFile, __LINE__, capacity);
        return 0;
    }
    return static_cast<uint32_t>(end - data);
}

extern "C" int32_t createKivJbig2Enc(ikiv_jbig2Enc** out) {
    if (!out) return -1;
    *out = new (std::nothrow) kiv_libJbig2Enc;
    return *out ? 0 : -1;
}

extern "C" int32_t deleteKivJbig2Enc(ikiv_jbig2Enc* encoder) {
    if (!encoder) return -1;
    delete encoder;
    return 0;
}
