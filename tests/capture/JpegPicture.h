#pragma once

#include <cstdint>
#include <vector>

namespace kivtest {

struct Subsampling {
    int across, down;  // of chroma
};

// A JPEG picture of blobs; components: 1 for grey.
std::vector<uint8_t> MakeJpeg(int width, int height, const Subsampling& chroma, int components = 3);
// The picture as the JPEG library itself decodes it: Y, U and V of each pixel.
std::vector<uint8_t> DecodeJpeg(const std::vector<uint8_t>& jpeg);

}  // namespace kivtest
