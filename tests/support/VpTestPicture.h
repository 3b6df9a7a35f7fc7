/*
 * Builds a test picture in one of the kVp formats, fills it with known bytes and checks it after
 * the code under test has run. The constructor works out each plane's row length, row count and
 * stride. Descriptor then lends out pointers into the planes, so the picture must outlive their
 * use. Afterwards operator== compares pixels, and PaddingSurvived tells whether the gaps between
 * rows were left alone.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include "IKivVP.h"

// A picture whose planes are heap blocks of exactly the size that its pixels need, the last row without
// padding: the address sanitizer sees every byte read or written beyond. Padding between rows holds a pattern
// that must survive.
class VpTestPicture {
public:
    struct Plane {
        int rowBytes = 0;
        int rows = 0;
        int stride = 0;
        std::vector<uint8_t> bytes;

        // The column counts bytes, not pixels: in a format of three bytes a pixel, pixel 2 starts
        // at column 6.
        uint8_t& At(int row, int column) { return bytes[size_t(row) * stride + column]; }
        uint8_t At(int row, int column) const { return bytes[size_t(row) * stride + column]; }
    };

    // `format` is a kVp... code, bottom-up bit included. Chroma of 4:2:0 pictures is half the size, rounded
    // down.
    VpTestPicture(uint32_t format, int width, int height, int padding = 0)
        : m_format(format), m_width(width), m_height(height) {
        auto add = [&](int rowBytes, int rows) {
            // A padding of 16 becomes 16, 17 and 18 for three planes, so code that uses one
            // plane's stride for another gives a wrong picture even where the rows are equally
            // long.
            const int more = padding ? int(m_planes.size()) : 0;  // no two planes are padded alike
            Plane plane{rowBytes, rows, rowBytes + padding + more, {}};
            plane.bytes.reserve(1);  // an empty plane has an address too
            // The last row ends with its pixels. I420 of 6x4 with a padding of 16 has a luma
            // stride of 22 and so 22 * 3 + 6 = 72 bytes, and its chroma planes have 20 + 3 = 23
            // and 21 + 3 = 24.
            plane.bytes.assign(rows ? size_t(plane.stride) * (rows - 1) + rowBytes : 0, kPadding);
            m_planes.push_back(std::move(plane));
        };
        // The bottom-up bit changes how rows are read but not how much room they need, so it is
        // masked out here and kept in m_format.
        switch (format & ~kVpBottomUp) {
            case kVpRGB24:
            case kVpBGR24:
                add(width * 3, height);
                break;
            case kVpRGBA32:
            case kVpBGRA32:
            case kVpABGR32:
            case kVpARGB32:
                add(width * 4, height);
                break;
            case kVpRGB565:
                add(width * 2, height);
                break;
            case kVpYUY2:
            case kVpYVYU:
            case kVpUYVY:
                // Two pixels share four bytes, so an odd last column is dropped: a width of 5
                // needs 8 bytes.
                add(width / 2 * 4, height);
                break;
            case kVpRGBPlanar:
                for (int i = 0; i < 3; ++i) add(width, height);
                break;
            case kVpI420:
            case kVpYV12:
                add(width, height);
                add(width / 2, height / 2);
                add(width / 2, height / 2);
                break;
            case kVpNV12:
            case kVpNV21:
            case kVpSemiPlanar:
                add(width, height);
                // One byte of each chroma plane in turn, so a width of 5 gives two pairs, or 4
                // bytes.
                add(width / 2 * 2, height / 2);
                break;
            default:
                add(width, height);
        }
        // The blocks were filled with the padding pattern throughout; this clears the pixels and
        // leaves the pattern between the rows.
        FillPixels(0);
    }

    int Width() const { return m_width; }
    int Height() const { return m_height; }
    uint32_t Format() const { return m_format; }
    Plane& operator[](size_t plane) { return m_planes[plane]; }
    const Plane& operator[](size_t plane) const { return m_planes[plane]; }
    size_t PlaneCount() const { return m_planes.size(); }

    VpPicture Descriptor() {
        VpPicture picture;
        picture.width = m_width;
        picture.height = m_height;
        picture.format = m_format;
        for (size_t i = 0; i < m_planes.size(); ++i) {
            picture.plane[i] = m_planes[i].bytes.data();
            picture.stride[i] = m_planes[i].stride;
        }
        // Two-plane formats fill the third entry as well. For kVpSemiPlanar it points at the
        // second byte of each chroma pair, and for kVpNV12 and kVpNV21 it repeats the second
        // plane.
        if (m_planes.size() == 2) {
            const bool separate = (m_format & ~kVpBottomUp) == kVpSemiPlanar;
            picture.plane[2] = picture.plane[1] + (separate ? 1 : 0);
            picture.stride[2] = picture.stride[1];
        }
        return picture;
    }

    void FillPixels(uint8_t value) {
        ForEachSample([&](int, int, int) { return value; });
    }

    void FillRandom(uint32_t seed) {
        // Seeds 0 and 1 would start this generator alike; adding 1 gives them different pictures.
        std::minstd_rand random(seed + 1);
        // Extremes are where clamping and saturation go wrong, so they come often.
        ForEachSample([&](int, int, int) {
            const uint32_t value = random() >> 8;
            // Bits 8 to 10 are all zero about one time in eight, and then the lowest bit picks 255
            // or 0. Otherwise the low byte is used: 0x0123 gives 0x23, and 0x0001 gives 255.
            return uint8_t(value >> 8 & 7 ? value : (value & 1 ? 255 : 0));
        });
    }

    // Neighbours in every direction, and the same place of other planes, differ.
    void FillByPosition() {
        ForEachSample([](int plane, int row, int column) {
            // Cut to a byte. The last term breaks the repetition of the others: in row 0, column
            // 256 would look like column 0, but gets 16 instead of 0.
            return uint8_t(plane * 97 + row * 37 + column * 5 + (row ^ column) / 16);
        });
    }

    bool PaddingSurvived() const {
        return std::all_of(m_planes.begin(), m_planes.end(), [](const Plane& plane) {
            for (int row = 0; row + 1 < plane.rows; ++row) {
                // Start of the next row, so the padding is what lies just before it. The loop
                // leaves out the last row, which has none.
                const uint8_t* end = &plane.bytes[size_t(row + 1) * plane.stride];
                if (std::count(end - (plane.stride - plane.rowBytes), end, kPadding) !=
                    plane.stride - plane.rowBytes) {
                    return false;
                }
            }
            return true;
        });
    }

    // Same pixels; strides may differ.
    friend bool operator==(const VpTestPicture& a, const VpTestPicture& b) {
        // Compares the planes' shapes and bytes, not the formats or the padding. Pictures in RGB24
        // and BGR24 are equal if their bytes are.
        return a.m_planes.size() == b.m_planes.size() &&
               std::equal(a.m_planes.begin(), a.m_planes.end(), b.m_planes.begin(),
                          [](const Plane& p, const Plane& q) {
                              if (p.rows != q.rows || p.rowBytes != q.rowBytes) return false;
                              for (int row = 0; row < p.rows; ++row) {
                                  if (!std::equal(&p.bytes[size_t(row) * p.stride],
                                                  &p.bytes[size_t(row) * p.stride] + p.rowBytes,
                                                  &q.bytes[size_t(row) * q.stride])) {
                                      return false;
                                  }
                              }
                              return true;
                          });
    }

private:
    static constexpr uint8_t kPadding = 0xA5;

    // Visits the bytes of the pixels and skips the padding, by plane, row and column. As the order
    // doesn't depend on strides, FillRandom gives the same pixels for a seed whatever the padding.
    template <typename Value>
    void ForEachSample(Value value) {
        for (size_t i = 0; i < m_planes.size(); ++i) {
            for (int row = 0; row < m_planes[i].rows; ++row) {
                for (int column = 0; column < m_planes[i].rowBytes; ++column) {
                    m_planes[i].At(row, column) = value(int(i), row, column);
                }
            }
        }
    }

    uint32_t m_format;
    int m_width;
    int m_height;
    std::vector<Plane> m_planes;
};
