/*
 * Reorders the colours of RGB pictures between packed types and planes, row by row. GetRow finds
 * where a row's red, green and blue begin and how far apart its pixels lie, and FindMove picks the
 * loop for that pair of distances. Since rows are looked up by their place in the image, going
 * between a flipped type and an upright one also turns the storage order round.
 */
#include "KivRgbLoops.h"

#include <cstring>

namespace torva {
namespace {

// The colours of a row's first pixel, and how far the next pixel lies. In planes that is one byte.
struct Row {
    uint8_t* pixel;
    uint8_t* red;
    uint8_t* green;
    uint8_t* blue;
    uint32_t step;
};

Row GetRow(const KivPictureView& picture, uint32_t y) {
    // Cutting a single row leaves the handling of bottom-up types to KivCutPicture: row 0 of a
    // flipped picture with 100 rows is stored row 99.
    const KivPictureView row = KivCutPicture(picture, 0, y, picture.width, 1);
    uint8_t* const pixel = row.planes[0];
    switch (picture.video_type) {
        case zel::ZelRGB24:
        case zel::ZelRGB24Flip:
            return {pixel, pixel, pixel + 1, pixel + 2, 3};
        case zel::ZelBGR24:
        case zel::ZelBGR24Flip:
            return {pixel, pixel + 2, pixel + 1, pixel, 3};
        case zel::ZelRGBA32:
        case zel::ZelRGBA32Flip:
            return {pixel, pixel, pixel + 1, pixel + 2, 4};
        case zel::ZelBGRA32:
        case zel::ZelBGRA32Flip:
            return {pixel, pixel + 2, pixel + 1, pixel, 4};
        case zel::ZelARGB32:
        case zel::ZelARGB32Flip:
            return {pixel, pixel + 1, pixel + 2, pixel + 3, 4};
        case zel::ZelABGR32:
        case zel::ZelABGR32Flip:
            return {pixel, pixel + 3, pixel + 2, pixel + 1, 4};
        default:
            return {pixel, pixel, row.planes[1], row.planes[2], 1};
    }
}

// Rows come by value, so that no store can change them: else compilers make no vectors of the loops.

template <uint32_t kFrom, uint32_t kTo>
void MoveBytes(Row from, Row to, uint32_t width) {
    // Source and destination must not share memory: from RGB to BGR in place, storing red would
    // overwrite blue before it is read.
    for (size_t x = 0; x < width; ++x) {
        to.red[x * kTo] = from.red[x * kFrom];
        to.green[x * kTo] = from.green[x * kFrom];
        to.blue[x * kTo] = from.blue[x * kFrom];
    }
}

// Where a pixel of 32 bits has its colours.
struct Shifts {
    // A byte's offset times 8 is its shift in a little-endian word. For BGRA that makes red 16,
    // green 8 and blue 0.
    explicit Shifts(const Row& row)
        : red((row.red - row.pixel) * 8),
          green((row.green - row.pixel) * 8),
          blue((row.blue - row.pixel) * 8) {}
    const uint32_t red, green, blue;
};

void PackWords(Row planes, Row packed, uint32_t width) {
    const Shifts shifts(packed);
    for (size_t x = 0; x < width; ++x) {
        // The fourth byte becomes 0. Red 0x11, green 0x22 and blue 0x33 make 0x00112233 for BGRA,
        // stored as 33 22 11 00.
        const uint32_t pixel = uint32_t{planes.red[x]} << shifts.red |
                               uint32_t{planes.green[x]} << shifts.green |
                               uint32_t{planes.blue[x]} << shifts.blue;
        std::memcpy(packed.pixel + x * 4, &pixel, 4);
    }
}

void SplitWords(Row packed, Row planes, uint32_t width) {
    const Shifts shifts(packed);
    for (size_t x = 0; x < width; ++x) {
        uint32_t pixel;
        std::memcpy(&pixel, packed.pixel + x * 4, 4);
        planes.red[x] = static_cast<uint8_t>(pixel >> shifts.red);
        planes.green[x] = static_cast<uint8_t>(pixel >> shifts.green);
        planes.blue[x] = static_cast<uint8_t>(pixel >> shifts.blue);
    }
}

// Pixels of 4 bytes have to be paired with planes, since PackWords reads and SplitWords writes the
// other side one byte at a time.
auto* FindMove(uint32_t from, uint32_t to) {
    if (to == 4) return PackWords;
    if (from == 4) return SplitWords;
    if (from == 1) return MoveBytes<1, 3>;
    return to == 1 ? MoveBytes<3, 1> : MoveBytes<3, 3>;
}

}  // namespace

// The destination sets the size, so the source must be at least as wide and high.
void KivReorderRGB(const KivPictureView& source, const KivPictureView& destination) {
    for (uint32_t y = 0; y < destination.height; ++y) {
        const Row from = GetRow(source, y);
        const Row to = GetRow(destination, y);
        FindMove(from.step, to.step)(from, to, destination.width);
    }
}

}  // namespace torva
