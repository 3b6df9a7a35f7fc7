#pragma once

#include <vector>

#include "IKivVP.h"

namespace kivvp {

// A picture with memory of its own, planes packed and one after another. The memory only grows.
class VpBuffer {
public:
    VpBuffer() = default;
    VpBuffer(uint32_t format, int32_t width, int32_t height) { Resize(format, width, height); }

    VpBuffer(VpBuffer&&) = default;
    VpBuffer& operator=(VpBuffer&&) = default;

    // Leaves the pixels undefined. False, and an empty picture, for unknown formats, sizes outside 1 to 40960
    // and more than 2 GB.
    bool Resize(uint32_t format, int32_t width, int32_t height);

    VpPicture& Picture() { return m_picture; }
    const VpPicture& Picture() const { return m_picture; }
    size_t Size() const { return m_size; }

private:
    std::vector<uint8_t> m_bytes;
    VpPicture m_picture;
    size_t m_size = 0;
};

}  // namespace kivvp
