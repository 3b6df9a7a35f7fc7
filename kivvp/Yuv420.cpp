/*
 * Copies and turns 4:2:0 pictures between layouts with separate and with joined chroma. Luma is
 * handled as a plain plane; for chroma the `joined` flags of source and target choose between
 * plane copies, joining, splitting and work on whole pairs. PlaneTurner does all turning, for a
 * plane at once or, from TurnAndSplit, tile by tile.
 */
#include "Yuv420.h"

#include <algorithm>
#include <cstring>

namespace kivvp {
namespace {

void CopyPlane(const Channel& from, const Channel& to, int width, int height) {
    // Without gaps in either plane one copy does for all rows. Otherwise only `width` bytes of
    // each row are written, and what lies between rows stays as it is.
    if (from.stride == width && to.stride == width) {
        std::memcpy(to.at, from.at, size_t(width) * height);
        return;
    }
    for (int row = 0; row < height; ++row) {
        std::memcpy(to.Row(row), from.Row(row), width);
    }
}

// Where joined chroma begins, with U or V.
Channel Pairs(const Yuv420& picture) {
    return picture.u.at < picture.v.at ? picture.u : picture.v;
}

void JoinRow(const ColorKernels& kernels, const uint8_t* u, const uint8_t* v, uint8_t* toU, uint8_t* toV,
             int count) {
    // The lower address tells which channel comes first in the target's pairs, and join takes that
    // one first.
    if (toU < toV) {
        kernels.join(toU, u, v, count);
    } else {
        kernels.join(toV, v, u, count);
    }
}

void SplitRow(const ColorKernels& kernels, const uint8_t* u, const uint8_t* v, uint8_t* toU, uint8_t* toV,
              int count) {
    // Neighbouring addresses mean real pairs, which the kernel splits from their first byte. The
    // loop takes any other placement in every second byte.
    if (v == u + 1) {
        kernels.split(u, toU, toV, count);
    } else if (u == v + 1) {
        kernels.split(v, toV, toU, count);
    } else {
        for (int i = 0; i < count; ++i) {
            toU[i] = u[2 * i];
            toV[i] = v[2 * i];
        }
    }
}

// Turns a rectangle of a plane of `width` x `height` pixels into its place in the turned plane.
struct PlaneTurner {
    const TurnKernels& kernels;
    int width;
    int height;
    uint32_t angle;

    void operator()(const Channel& from, const Channel& to, int pixelSize, int left, int top, int columns,
                    int rows) const {
        const int right = width - left - columns;
        const int below = height - top - rows;
        // The rectangle read from its last row up. Transposing that gives the clockwise quarter
        // turn, and mirroring its rows gives the half turn.
        const Channel upwards{from.Row(rows - 1), -from.stride};
        // Upper rows end up on the right: in a plane 8 high, rows 0 and 1 land in columns 6 and 7,
        // as below is 8 - 0 - 2 = 6.
        if (angle == 90) {
            kernels.transpose[pixelSize - 1](upwards.at, upwards.stride, to.Row(left) + below * pixelSize,
                                             to.stride, columns, rows);
        } else if (angle == 180) {
            kernels.mirror[pixelSize - 1](upwards.at, upwards.stride, to.Row(below) + right * pixelSize,
                                          to.stride, columns, rows);
        } else {
            // The leftmost column becomes the lowest row, so writing starts at row width - 1 -
            // left and goes up: 8 wide with left 2 starts at row 5.
            kernels.transpose[pixelSize - 1](from.at, from.stride, to.Row(width - 1 - left) + top * pixelSize,
                                             -to.stride, columns, rows);
        }
    }

    void operator()(const Channel& from, const Channel& to, int pixelSize = 1) const {
        (*this)(from, to, pixelSize, 0, 0, width, height);
    }
};

void TurnAndSplit(const ColorKernels& kernels, const PlaneTurner& turn, const Yuv420& from, const Yuv420& to) {
    // Small buffers on the stack hold one split tile at a time, so no whole plane is needed in
    // between. Positions count samples, hence 2 * left in the bytes of the pairs. 320 samples make
    // tiles of 256 and 64.
    constexpr int kColumns = 256;
    constexpr int kRows = 16;
    uint8_t u[kRows][kColumns];
    uint8_t v[kRows][kColumns];
    for (int top = 0; top < turn.height; top += kRows) {
        const int rows = std::min(kRows, turn.height - top);
        for (int left = 0; left < turn.width; left += kColumns) {
            const int columns = std::min(kColumns, turn.width - left);
            for (int row = 0; row < rows; ++row) {
                SplitRow(kernels, from.u.Row(top + row) + 2 * left, from.v.Row(top + row) + 2 * left, u[row],
                         v[row], columns);
            }
            turn({u[0], kColumns}, to.u, 1, left, top, columns, rows);
            turn({v[0], kColumns}, to.v, 1, left, top, columns, rows);
        }
    }
}

}  // namespace

void CopyPicture(const ColorKernels& kernels, const Yuv420& from, const Yuv420& to, int width, int height) {
    CopyPlane(from.y, to.y, width, height);
    if (!from.joined && !to.joined) {
        CopyPlane(from.u, to.u, width / 2, height / 2);
        CopyPlane(from.v, to.v, width / 2, height / 2);
        return;
    }
    for (int row = 0; row < height / 2; ++row) {
        if (!to.joined) {
            SplitRow(kernels, from.u.Row(row), from.v.Row(row), to.u.Row(row), to.v.Row(row), width / 2);
        } else if (!from.joined) {
            JoinRow(kernels, from.u.Row(row), from.v.Row(row), to.u.Row(row), to.v.Row(row), width / 2);
        } else {
            kernels.swapPairs(Pairs(to).Row(row), Pairs(from).Row(row), width / 2);
        }
    }
}

void TurnPicture(const ColorKernels& kernels, const TurnKernels& turns, const Yuv420& from, const Yuv420& to,
                 int width, int height, uint32_t angle) {
    if (angle != 90 && angle != 180 && angle != 270) {
        return;
    }
    PlaneTurner{turns, width, height, angle}(from.y, to.y);
    const PlaneTurner turn{turns, width / 2, height / 2, angle};
    if (!from.joined) {
        turn(from.u, to.u);
        turn(from.v, to.v);
    } else if (!to.joined) {
        TurnAndSplit(kernels, turn, from, to);
    } else {
        const Channel pairs = Pairs(to);
        turn(Pairs(from), pairs, 2);
        const bool quarter = angle != 180;
        // A quarter turn swaps the sides: 640 x 480 leaves 320 rows of 240 pairs. Source and
        // target are the same row here, so swapPairs has to work in place.
        for (int row = 0; row < (quarter ? width : height) / 2; ++row) {
            kernels.swapPairs(pairs.Row(row), pairs.Row(row), (quarter ? height : width) / 2);
        }
    }
}

}  // namespace kivvp
