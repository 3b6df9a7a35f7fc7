/*
 * Moves RGB pixels between packed and planar layouts by handing whole rows to kernels chosen for
 * the CPU. Each plane is first turned into a top-down view, so the loops need not know whether
 * either picture is stored bottom-up.
 */
#include "ReorderRgb.h"

#include "ColorKernels.h"
#include "Yuv420.h"

namespace kivvp {
namespace {

bool IsPlanar(const VpPicture& picture) {
    // The bottom-up flag would spoil the comparison.
    return (picture.format & ~kVpBottomUp) == kVpRGBPlanar;
}

// From the top of the image down.
Channel RowsOf(const VpPicture& picture, int plane) {
    const Channel rows{picture.plane[plane], picture.stride[picture.stride[plane] ? plane : 0]};
    // With height 4 and stride 100, the view begins at byte 300 and steps by -100.
    return picture.format & kVpBottomUp ? Channel{rows.Row(picture.height - 1), -rows.stride} : rows;
}

}  // namespace

void ReorderRgb(const VpPicture& from, const VpPicture& to, uint32_t features) {
    const ColorKernels& kernels = ColorKernelsFor(features);
    const Channel source = RowsOf(from, 0);
    const Channel target = RowsOf(to, 0);
    if (IsPlanar(from)) {
        const Channel green = RowsOf(from, 1);
        const Channel blue = RowsOf(from, 2);
        const auto join = kernels.joinRgb[LayoutOf(to.format)];
        for (int row = 0; row < to.height; ++row) {
            join(target.Row(row), source.Row(row), green.Row(row), blue.Row(row), to.width);
        }
    } else if (IsPlanar(to)) {
        const Channel green = RowsOf(to, 1);
        const Channel blue = RowsOf(to, 2);
        const auto split = kernels.splitRgb[LayoutOf(from.format)];
        for (int row = 0; row < to.height; ++row) {
            split(source.Row(row), target.Row(row), green.Row(row), blue.Row(row), to.width);
        }
    } else {
        // Neither format is looked at here: one exchange of bytes serves both directions.
        for (int row = 0; row < to.height; ++row) {
            kernels.swapRgb24(target.Row(row), source.Row(row), to.width);
        }
    }
}

}  // namespace kivvp
