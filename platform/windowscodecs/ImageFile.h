#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "wincodec.h"

using ImageMetadata = std::map<std::u16string, PROPVARIANT>;

// Pixels as 0xAARRGGBB.
struct ImagePixels {
    uint32_t width, height;
    std::vector<uint32_t> pixels;
};

// A GIF, PNG or JPEG file.
class ImageFile {
public:
    static std::unique_ptr<ImageFile> Read(const std::string& bytes);  // null: it is none of them, or damaged
    virtual ~ImageFile() = default;

    virtual uint32_t CountFrames() const { return 1; }
    virtual ImagePixels GetFrame(uint32_t index) const = 0;  // of animations the part that changes
    virtual ImageMetadata GetFrameMetadata(uint32_t) const { return {}; }
    virtual ImageMetadata GetMetadata() const { return {}; }
    virtual std::vector<uint32_t> GetPalette() const { return {}; }
};
