// The pixel framework's colour conversions.

#include <libyuv.h>

#include "PixelComparison.h"
#include "ReorderRgb.h"
#include "VpBuffer.h"

namespace {

using Yuv = void (*)(const VpPicture& from, const VpPicture& to);

// One row pairs a conversion of the framework with the libyuv call for the same formats. The
// framework gets angle as it stands, and 90 also makes Convert swap the target's sides.
struct Conversion {
    const char* name;
    uint32_t from;
    uint32_t to;
    uint32_t angle;
    Yuv libyuv;
};

// Expands to two arguments, the plane's address and its stride, in the order libyuv takes them.
// The picture's name is pasted in twice, so pass a plain variable.
#define PLANE(picture, i) picture.plane[i], picture.stride[i]
#define PLANES(picture) PLANE(picture, 0), PLANE(picture, 1), PLANE(picture, 2)

// The lambdas capture nothing, so they convert to plain Yuv pointers. They pass the source's width
// and height, also where the target is turned.
const Conversion kConversions[] = {
    {"NV12ToI420", kVpNV12, kVpI420, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::NV12ToI420(PLANE(a, 0), PLANE(a, 1), PLANES(b), a.width, a.height);
     }},
    {"YUY2ToI420", kVpYUY2, kVpI420, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::YUY2ToI420(PLANE(a, 0), PLANES(b), a.width, a.height);
     }},
    {"I420ToI420", kVpI420, kVpI420, 0,
     [](const VpPicture& a, const VpPicture& b) { libyuv::I420Copy(PLANES(a), PLANES(b), a.width, a.height); }},
    {"BGRA32ToI420", kVpBGRA32, kVpI420, 0,
     [](const VpPicture& a, const VpPicture& b) {
         // libyuv names ARGB after a little-endian word, so its bytes lie in memory as B, G, R, A.
         libyuv::ARGBToI420(PLANE(a, 0), PLANES(b), a.width, a.height);
     }},
    {"I420ToNV12", kVpI420, kVpNV12, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::I420ToNV12(PLANES(a), PLANE(b, 0), PLANE(b, 1), a.width, a.height);
     }},
    {"I420ToBGRA32", kVpI420, kVpBGRA32, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::I420ToARGB(PLANES(a), PLANE(b, 0), a.width, a.height);
     }},
    {"UYVYToI420", kVpUYVY, kVpI420, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::UYVYToI420(PLANE(a, 0), PLANES(b), a.width, a.height);
     }},
    {"BGR24ToI420", kVpBGR24, kVpI420, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::RGB24ToI420(PLANE(a, 0), PLANES(b), a.width, a.height);
     }},
    {"BGRA32ToNV12", kVpBGRA32, kVpNV12, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::ARGBToNV12(PLANE(a, 0), PLANE(b, 0), PLANE(b, 1), a.width, a.height);
     }},
    {"I420ToBGR24", kVpI420, kVpBGR24, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::I420ToRGB24(PLANES(a), PLANE(b, 0), a.width, a.height);
     }},
    {"I420ToYUY2", kVpI420, kVpYUY2, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::I420ToYUY2(PLANES(a), PLANE(b, 0), a.width, a.height);
     }},
    {"I420Turn90", kVpI420, kVpI420, 90,
     [](const VpPicture& a, const VpPicture& b) {
         // The size is the source's: 1280x720 is written as 720x1280, which is how Convert has
         // made the target.
         libyuv::I420Rotate(PLANES(a), PLANES(b), a.width, a.height, libyuv::kRotate90);
     }},
    {"NV12Turn90", kVpNV12, kVpI420, 90,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::NV12ToI420Rotate(PLANE(a, 0), PLANE(a, 1), PLANES(b), a.width, a.height, libyuv::kRotate90);
     }},
    // In libyuv's names RAW is RGB24, and RGB24 is BGR24.
    {"RGB24ToBGR24", kVpRGB24, kVpBGR24, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::RAWToRGB24(PLANE(a, 0), PLANE(b, 0), a.width, a.height);
     }},
    {"RGB24ToPlanes", kVpRGB24, kVpRGBPlanar, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::SplitRGBPlane(PLANE(a, 0), PLANES(b), a.width, a.height);
     }},
    {"BGRA32ToPlanes", kVpBGRA32, kVpRGBPlanar, 0,
     [](const VpPicture& a, const VpPicture& b) {
         // Without a plane for alpha, libyuv drops the fourth byte of each pixel.
         libyuv::SplitARGBPlane(PLANE(a, 0), PLANES(b), nullptr, 0, a.width, a.height);
     }},
    {"PlanesToRGB24", kVpRGBPlanar, kVpRGB24, 0,
     [](const VpPicture& a, const VpPicture& b) {
         libyuv::MergeRGBPlane(PLANES(a), PLANE(b, 0), a.width, a.height);
     }},
    {"PlanesToBGRA32", kVpRGBPlanar, kVpBGRA32, 0,
     [](const VpPicture& a, const VpPicture& b) {
         // Without an alpha plane, libyuv fills in 255, so the pixels come out opaque.
         libyuv::MergeARGBPlane(PLANES(a), nullptr, 0, PLANE(b, 0), a.width, a.height);
     }},
};

void Convert(benchmark::State& state, const Conversion& conversion) {
    const int width = int(state.range(0));
    const int height = int(state.range(1));
    const bool quarter = conversion.angle == 90;
    kivvp::VpBuffer source(conversion.from, width, height);
    kivvp::VpBuffer target(conversion.to, quarter ? height : width, quarter ? width : height);
    const VpPicture& from = source.Picture();
    VpPicture& to = target.Picture();
    const Framework vp;
    uint32_t angle = conversion.angle;
    // The angle is set again before each conversion, so that call is part of the measured time,
    // also for rows whose angle is 0.
    const Work convert = [&] {
        vp->SetParam(kVpConvertColor, &angle);
        vp->Process(kVpConvertColor, &from, &to);
    };
    const Work reorder = [&] { kivvp::ReorderRgb(from, to); };
    // This leans on the numeric order of the format constants: only if both formats are at or
    // below kVpRGBPlanar does ReorderRgb run instead of the framework.
    const bool isRgb = std::max(from.format, to.format) <= kVpRGBPlanar;
    // The byte count is the mean of both pictures. For BGRA32 to I420 at 1280x720 with unpadded
    // rows, that is (3686400 + 1382400) / 2 = 2534400.
    Compare(state, (source.Size() + target.Size()) / 2, isRgb ? reorder : convert,
            [&] { conversion.libyuv(from, to); });
}

// Initialising this constant registers the benchmarks before main starts. It has to stay below
// kConversions, which it reads.
const bool kRegistered = [] {
    for (const Conversion& conversion : kConversions) {
        benchmark::RegisterBenchmark(conversion.name, Convert, conversion)
            ->Args({1280, 720})
            ->Args({1920, 1080})
            ->Iterations(600);
    }
    return true;
}();

}  // namespace
