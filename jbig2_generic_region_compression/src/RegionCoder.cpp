/*
 * Keeps the size limits of a coder and holds images and type arguments against them. SetBounds has
 * to succeed before CheckImage can: until then, and after ClearBounds, the limits are 0 and no
 * image passes. Refusals are reported through Log, which formats a line and hands it to the
 * current callback.
 */
#include "RegionCoder.h"

#include <cstdarg>
#include <cstdio>

#include "GenericRegion.h"

namespace kivLjbig2 {

namespace {
constexpr char kFile[] = "RegionCoder.cpp";
}

void RegionCoder::PrintLine(const char* text) {
    std::fputs(text, stdout);
}

void RegionCoder::Log(const char* format, ...) const {
    // Longer text is cut to 2047 characters. The buffer is gone after the call, so a callback that
    // keeps the text must copy it.
    char line[2048];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    m_log(line);
}

bool RegionCoder::SetBounds(int32_t max_width, int32_t max_height, bool allow_8bit) {
    // Compares as signed numbers, so a negative side is refused before the casts below could make
    // it huge.
    const auto within = [](int32_t side, uint32_t limit) {
        return side >= static_cast<int32_t>(kMinSide) && side <= static_cast<int32_t>(limit);
    };
    if (!within(max_width, kMaxWidth) || !within(max_height, kMaxHeight)) {
        Log("%s %d err: maxWidth %d maxHeight %d \n", kFile, __LINE__, max_width, max_height);
        // A failed call also drops bounds that an earlier one had set.
        ClearBounds();
        return false;
    }
    m_max_width = static_cast<uint32_t>(max_width);
    m_max_height = static_cast<uint32_t>(max_height);
    m_allow_8bit = allow_8bit;
    return true;
}

bool RegionCoder::CheckTypes(int32_t image_type, int32_t header_type, int32_t templ_type) const {
    if (templ_type != 0 || header_type == -1) {
        Log("%s %d templTpye %d headerType %d\n", kFile, __LINE__, templ_type, header_type);
        return false;
    }
    if (image_type != IMAGE_BI_LEVEL && !m_allow_8bit) {
        Log("%s %d image type %d\n", kFile, __LINE__, image_type);
        return false;
    }
    return true;
}

bool RegionCoder::CheckImage(const void* image, int32_t image_type, uint32_t& width, uint32_t& height) const {
    // A type that is neither of the two below leaves both at 0 and fails the check of the size.
    width = height = 0;
    if (image_type == IMAGE_8_BIT) {
        const auto& bytes = *static_cast<const Bit8Image*>(image);
        if (!bytes.pixels) {
            Log("%s %d bit8Imag ptr is NULL \n", kFile, __LINE__);
            return false;
        }
        width = bytes.width;
        height = bytes.height;
    } else if (image_type == IMAGE_BI_LEVEL) {
        const auto& bits = *static_cast<const BiLevelImage*>(image);
        if (!bits.pixels) {
            Log("%s %d biLevelImage ptr is NULL \n", kFile, __LINE__);
            return false;
        }
        // Summed in 64 bits, since a width near 2^32 would wrap to a small word count. A width of
        // 33 needs 2 words.
        if (bits.widthInDWords != (uint64_t{bits.width} + 31) / 32) {
            Log("%s %d widthInDWord err: %d %d\n", kFile, __LINE__, bits.widthInDWords, bits.width);
            return false;
        }
        width = bits.width;
        height = bits.height;
    }
    if (width < kMinSide || height < kMinSide || width > m_max_width || height > m_max_height) {
        Log("%s %d width %d height %d \n", kFile, __LINE__, width, height);
        return false;
    }
    return true;
}

}  // namespace kivLjbig2
