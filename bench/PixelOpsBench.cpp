// The pixel framework's operations, but for colour conversions.

#include <libyuv.h>

#include <random>

#include "MapBytes.h"
#include "PixelComparison.h"
#include "VpBuffer.h"
#include "lumvex.h"

namespace {

// Runs the framework's scaling, rotation, blending, blurring and byte mapping on noise, and gives
// Compare one closure for the framework and, where there is a counterpart, one for libyuv.
// Pictures of one size and format start with the same bytes, since the generator begins with its
// default seed. As a rule both sides read one source and write to targets of their own; Map works
// in place on two equal pictures instead. Set-up and parameters come before Compare, outside the
// timed calls.
struct Picture {
    Picture(uint32_t format, int width, int height) : buffer(format, width, height), view(buffer.Picture()) {
        std::minstd_rand random;
        // One run of Size() bytes from plane 0 fills all planes, which relies on the buffer
        // holding them one after the other.
        std::generate_n(view.plane[0], buffer.Size(), [&] { return uint8_t(random() >> 8); });
    }

    // Must stay before view, which is initialised from it.
    kivvp::VpBuffer buffer;
    VpPicture& view;
};

// The target can be a const Picture and still be written to, because constness does not pass
// through its reference member.
void I420Scale(const Picture& from, const Picture& to, libyuv::FilterMode filter) {
    const VpPicture &s = from.view, &d = to.view;
    libyuv::I420Scale(s.plane[0], s.stride[0], s.plane[1], s.stride[1], s.plane[2], s.stride[2], s.width,
                      s.height, d.plane[0], d.stride[0], d.plane[1], d.stride[1], d.plane[2], d.stride[2],
                      d.width, d.height, filter);
}

// The method is handed straight to Process; the filter concerns libyuv alone and is picked by each
// registration to suit the ratio.
void Scale(benchmark::State& state, uint32_t format, uint8_t method, int width, int height, int newWidth,
           int newHeight, libyuv::FilterMode filter) {
    const Framework vp;
    const Picture source(format, width, height);
    Picture ours(format, newWidth, newHeight), theirs(format, newWidth, newHeight);
    // The plain copy is as large as the source, not the target: 1280x720 in I420 makes 1,382,400
    // bytes if its rows have no padding.
    Compare(
        state, source.buffer.Size(), [&] { vp->Process(method, &source.view, &ours.view); },
        [&] {
            const VpPicture &s = source.view, &d = theirs.view;
            // NV12 keeps U and V interleaved in one plane and needs its own call. Any other format
            // is treated as three planes, so pass nothing but I420 besides.
            if (format == kVpNV12) {
                libyuv::NV12Scale(s.plane[0], s.stride[0], s.plane[1], s.stride[1], width, height, d.plane[0],
                                  d.stride[0], d.plane[1], d.stride[1], newWidth, newHeight, filter);
            } else {
                I420Scale(source, theirs, filter);
            }
        });
}

// The scaler that stands before the encoders.
void VideoProcess(benchmark::State& state, int width, int height, int newWidth, int newHeight) {
    IVideoProcess* vp = nullptr;
    CreateVideoProcess(&vp);
    const Picture source(kVpI420, width, height), theirs(kVpI420, newWidth, newHeight);
    VPPictureInfo from{}, to{};
    std::copy_n(source.view.plane, 3, from.planes);
    std::copy_n(source.view.stride, 3, from.strides);
    from.width = width;
    from.height = height;
    from.format = kVpI420;
    Compare(
        state, source.buffer.Size(),
        [&] {
            // The output goes in with a size and null planes on each run, so that nothing left by
            // the run before changes the work.
            to = {};
            to.width = newWidth;
            to.height = newHeight;
            vp->Process(VP_METHOD_SCALE, &from, &to, 0);
        },
        [&] { I420Scale(source, theirs, libyuv::kFilterBox); });
    DestroyVideoProcess(vp);
}

// Takes angles of 90, 180 and 270 degrees, and BGRA32 or I420 pictures.
void Rotate(benchmark::State& state, uint32_t format, uint32_t angle, int width, int height) {
    const Framework vp;
    const Picture source(format, width, height);
    // A quarter turn swaps the sides: 1280x720 becomes 720x1280 by 90 or 270, but keeps its shape
    // by 180.
    const int newWidth = angle == 180 ? width : height, newHeight = angle == 180 ? height : width;
    Picture ours(format, newWidth, newHeight), theirs(format, newWidth, newHeight);
    vp->SetParam(kVpRotate, &angle);
    // The cast works because libyuv's rotation modes have the degrees as their values.
    const auto mode = static_cast<libyuv::RotationMode>(angle);
    Compare(
        state, source.buffer.Size(), [&] { vp->Process(kVpRotate, &source.view, &ours.view); },
        [&] {
            const VpPicture &s = source.view, &d = theirs.view;
            // BGRA32 is one plane of four bytes a pixel, which libyuv calls ARGB after its order
            // in a little-endian word.
            if (format == kVpBGRA32) {
                libyuv::ARGBRotate(s.plane[0], s.stride[0], d.plane[0], d.stride[0], width, height, mode);
            } else {
                libyuv::I420Rotate(s.plane[0], s.stride[0], s.plane[1], s.stride[1], s.plane[2], s.stride[2],
                                   d.plane[0], d.stride[0], d.plane[1], d.stride[1], d.plane[2], d.stride[2],
                                   width, height, mode);
            }
        });
}

void Blend(benchmark::State& state, uint32_t format, int width, int height) {
    const Framework vp;
    const Picture source(format, width, height), map(kVpPlane8, width, height);
    Picture ours(format, width, height), theirs(format, width, height);
    // Points into the map's pixels, so the map has to live until the last run. They are noise,
    // which makes the opacity vary from pixel to pixel.
    AlphaBlendParam param{map.view.plane[0], uint32_t(width), uint32_t(height), 0, 0};
    vp->SetParam(kVpAlphaBlend, &param);
    const Work libyuv = [&] {
        const VpPicture &s = source.view, &d = theirs.view;
        // The target is also the second source, so the picture is blended onto the result of the
        // run before.
        libyuv::I420Blend(s.plane[0], s.stride[0], s.plane[1], s.stride[1], s.plane[2], s.stride[2], d.plane[0],
                          d.stride[0], d.plane[1], d.stride[1], d.plane[2], d.stride[2], map.view.plane[0],
                          width, d.plane[0], d.stride[0], d.plane[1], d.stride[1], d.plane[2], d.stride[2],
                          width, height);
    };
    // For BGRA32 an empty Work makes Compare skip libyuv's turn and leave out the libyuv_us and
    // ratio counters.
    Compare(
        state, source.buffer.Size(), [&] { vp->Process(kVpAlphaBlend, &source.view, &ours.view); },
        format == kVpI420 ? libyuv : Work());
}

// There is no libyuv side here, so the blur is measured against the plain copy alone.
void Blur(benchmark::State& state, uint32_t format, int width, int height) {
    const Framework vp;
    const Picture source(format, width, height);
    Picture ours(format, width, height);
    float sigma = 3;
    vp->SetParam(kVpGaussBlur, &sigma);
    Compare(
        state, source.buffer.Size(), [&] { vp->Process(kVpGaussBlur, &source.view, &ours.view); }, Work());
}

void Map(benchmark::State& state, int width, int height) {
    // Both are source and target at once. The table inverts, so every second run restores the
    // bytes: 10 becomes 245, then 10 again.
    const Picture ours(kVpBGRA32, width, height), theirs(kVpBGRA32, width, height);
    kivvp::ByteTable table;
    std::vector<uint8_t> table4(table.size() * 4);
    for (size_t i = 0; i < table.size(); ++i) {
        table[i] = static_cast<uint8_t>(255 - i);
        // libyuv wants four table bytes for an index, one for each channel. All four get the same
        // value, so index 1 holds 254 four times.
        std::fill_n(table4.begin() + i * 4, 4, table[i]);
    }
    const kivvp::BytePlane plane{ours.view.plane[0], ours.view.stride[0]};
    // The framework maps bytes, not pixels, hence the width times 4: a row of 1280 pixels is 5120
    // bytes. Alpha is mapped too, as in ARGBColorTable.
    Compare(
        state, ours.buffer.Size(), [&] { kivvp::MapBytes(plane, plane, width * 4, height, table); },
        [&] {
            libyuv::ARGBColorTable(theirs.view.plane[0], theirs.view.stride[0], table4.data(), 0, 0, width,
                                   height);
        });
}

using enum libyuv::FilterMode;

// The count is fixed and even, so with Compare's alternating order the framework and libyuv each
// go first in 100 of the 200 rounds.
#define KIV_BENCH(function, name, ...) \
    BENCHMARK_CAPTURE(function, name, __VA_ARGS__)->Unit(benchmark::kMicrosecond)->Iterations(200)

KIV_BENCH(Scale, halve_I420_720, kVpI420, kVpDownsample, 1280, 720, 640, 360, kFilterBox);
KIV_BENCH(Scale, halve_I420_1080, kVpI420, kVpDownsample, 1920, 1080, 960, 540, kFilterBox);
KIV_BENCH(Scale, halve_NV12_720, kVpNV12, kVpDownsample, 1280, 720, 640, 360, kFilterBox);
KIV_BENCH(Scale, halve_NV12_1080, kVpNV12, kVpDownsample, 1920, 1080, 960, 540, kFilterBox);
// These ratios are not plain halves: 1280 to 960 is 4:3, 1920 to 640 is 3:1. libyuv uses its
// bilinear filter for them.
KIV_BENCH(Scale, I420_720_to_960x540, kVpI420, kVpDownsample, 1280, 720, 960, 540, kFilterBilinear);
KIV_BENCH(Scale, I420_720_to_800x450, kVpI420, kVpDownsample, 1280, 720, 800, 450, kFilterBilinear);
KIV_BENCH(Scale, I420_1080_to_720, kVpI420, kVpDownsample, 1920, 1080, 1280, 720, kFilterBilinear);
KIV_BENCH(Scale, I420_1080_to_640x360, kVpI420, kVpDownsample, 1920, 1080, 640, 360, kFilterBilinear);
KIV_BENCH(Scale, NV12_1080_to_720, kVpNV12, kVpDownsample, 1920, 1080, 1280, 720, kFilterBilinear);
KIV_BENCH(Scale, I420_360_up_to_720, kVpI420, kVpUpsample, 640, 360, 1280, 720, kFilterBilinear);
KIV_BENCH(Scale, I420_720_up_to_1080, kVpI420, kVpUpsample, 1280, 720, 1920, 1080, kFilterBilinear);
KIV_BENCH(VideoProcess, I420_1080_to_720, 1920, 1080, 1280, 720);
KIV_BENCH(VideoProcess, I420_1080_to_640x360, 1920, 1080, 640, 360);
KIV_BENCH(VideoProcess, I420_720_to_960x540, 1280, 720, 960, 540);
KIV_BENCH(Rotate, I420_720_by_90, kVpI420, 90, 1280, 720);
KIV_BENCH(Rotate, I420_720_by_180, kVpI420, 180, 1280, 720);
KIV_BENCH(Rotate, I420_720_by_270, kVpI420, 270, 1280, 720);
KIV_BENCH(Rotate, I420_1080_by_90, kVpI420, 90, 1920, 1080);
KIV_BENCH(Rotate, I420_1080_by_180, kVpI420, 180, 1920, 1080);
KIV_BENCH(Rotate, I420_1080_by_270, kVpI420, 270, 1920, 1080);
KIV_BENCH(Rotate, BGRA32_720_by_90, kVpBGRA32, 90, 1280, 720);
KIV_BENCH(Blend, I420_720, kVpI420, 1280, 720);
KIV_BENCH(Blend, BGRA32_720, kVpBGRA32, 1280, 720);
KIV_BENCH(Blur, I420_720, kVpI420, 1280, 720);
KIV_BENCH(Blur, BGRA32_720, kVpBGRA32, 1280, 720);
KIV_BENCH(Map, BGRA32_720, 1280, 720);

}  // namespace
