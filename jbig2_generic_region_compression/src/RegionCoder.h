#pragma once

#include <array>
#include <cstdint>

#include "ikiv_jbig2.h"

namespace kivLjbig2 {

constexpr uint32_t kVersion = 0x100000;

// The flags of a region of template 0 with its adaptive pixels at their nominal places.
constexpr std::array<uint8_t, 9> kRegionHeader{0x00, 0x03, 0xFF, 0xFD, 0xFF, 0x02, 0xFE, 0xFE, 0xFE};

// What encoder and decoder share: their bounds, the checks of an image and the log.
class RegionCoder {
protected:
    // True within the bounds of the format.
    bool SetBounds(int32_t max_width, int32_t max_height, bool allow_8bit);
    void ClearBounds() { m_max_width = m_max_height = 0; }
    bool CheckTypes(int32_t image_type, int32_t header_type, int32_t templ_type) const;
    // Gives the size of an image that can be coded.
    bool CheckImage(const void* image, int32_t image_type, uint32_t& width, uint32_t& height) const;

    [[gnu::format(printf, 2, 3)]] void Log(const char* format, ...) const;
    void SetLog(LogCallback callback) {
        if (callback) m_log = callback;
    }

private:
    static void PrintLine(const char* text);

    LogCallback m_log = PrintLine;
    uint32_t m_max_width = 0;
    uint32_t m_max_height = 0;
    bool m_allow_8bit = false;
};

}  // namespace kivLjbig2
