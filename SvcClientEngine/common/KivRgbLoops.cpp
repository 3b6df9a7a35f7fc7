#include "KivRgbLoops.h"

namespace torva {
namespace {

// Where a packed type has its red, green and blue bytes.
struct PixelOrder {
    uint8_t size, red, green, blue;
};

PixelOrder GetOrder(uint32_t video_type) {
    switch (video_type) {
        case zel::ZelRGB24:
            return {3, 0, 1, 2};
        case zel::ZelBGR24:
            return {3, 2, 1, 0};
        case zel::ZelRGBA32:
            return {4, 0, 1, 2};
        case zel::ZelARGB32:
            return {4, 1, 2, 3};
        case zel::ZelABGR32:
            return {4, 3, 2, 1};
        default:
            return {4, 2, 1, 0};  // BGRA32, either way up
    }
}

const uint8_t* Row(const KivPictureView& picture, int plane, uint32_t y) {
    return picture.planes[plane] + size_t{y} * picture.strides[plane];
}

uint8_t* WritableRow(const KivPictureView& picture, int plane, uint32_t y) {
    return picture.planes[plane] + size_t{y} * picture.strides[plane];
}

}  // namespace

void KivSwapRedBlue(const KivPictureView& source, const KivPictureView& destination, bool flip) {
    for (uint32_t y = 0; y < destination.height; ++y) {
        const uint8_t* from = Row(source, 0, y);
        uint8_t* to = WritableRow(destination, 0, flip ? destination.height - 1 - y : y);
        for (uint32_t x = 0; x < destination.width; ++x, from += 3, to += 3) {
            to[0] = from[2];
            to[1] = from[1];
            to[2] = from[0];
        }
    }
}

void KivInterleaveRGB(const KivPictureView& source, const KivPictureView& destination) {
    for (uint32_t y = 0; y < destination.height; ++y) {
        const uint8_t* red = Row(source, 0, y);
        const uint8_t* green = Row(source, 1, y);
        const uint8_t* blue = Row(source, 2, y);
        uint8_t* to = WritableRow(destination, 0, y);
        for (uint32_t x = 0; x < destination.width; ++x, to += 3) {
            to[0] = red[x];
            to[1] = green[x];
            to[2] = blue[x];
        }
    }
}

void KivSplitRGB(const KivPictureView& source, const KivPictureView& destination) {
    const PixelOrder order = GetOrder(source.video_type);
    const bool bottom_up = source.video_type == zel::ZelBGRA32Flip;
    for (uint32_t y = 0; y < destination.height; ++y) {
        const uint8_t* from = Row(source, 0, bottom_up ? destination.height - 1 - y : y);
        uint8_t* red = WritableRow(destination, 0, y);
        uint8_t* green = WritableRow(destination, 1, y);
        uint8_t* blue = WritableRow(destination, 2, y);
        for (uint32_t x = 0; x < destination.width; ++x, from += order.size) {
            red[x] = from[order.red];
            green[x] = from[order.green];
            blue[x] = from[order.blue];
        }
    }
}

}  // namespace torva
