/*
 * Converts pictures between YUV and RGB layouts by looking up a route in a table. Process rounds
 * the sizes to even and takes the pending angle, then Convert picks the first fitting route,
 * checks the planes it needs, settles which way up the picture goes and runs the route's function.
 * Those functions see the planes through ViewOf, which sorts out the order of U and V. Afterwards
 * Process blackens what a smaller picture left uncovered in an I420 destination.
 */
#include "CColorSpaceConvertor.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Yuv420.h"

namespace kivvp {
namespace {

using Formats = uint32_t;  // a bit for each format code

// Builds the set at compile time. A code must be below 32 to have a bit.
template <typename... Codes>
constexpr Formats SetOf(Codes... codes) {
    return ((1u << codes) | ...);
}

constexpr bool Has(Formats formats, uint32_t code) {
    // The range is tested first because shifting by 32 or more is undefined. So even kAny holds no
    // code from 32 up.
    return code < 32 && (formats >> code & 1);
}

constexpr Formats kPlanar = SetOf(kVpI420, kVpYV12);
constexpr Formats kRgb = SetOf(kVpRGB24, kVpBGR24, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32);
constexpr Formats kAny = ~0u;
constexpr Formats k422 = SetOf(kVpYUY2, kVpYVYU, kVpUYVY);

constexpr uint32_t CodeOf(const VpPicture& picture) {
    // The orientation is a flag within the format, and leaving it in would make lookups by code
    // miss.
    return picture.format & ~kVpBottomUp;
}

uint8_t* PackedRow(const VpPicture& picture, int row) {
    return picture.plane[0] + ptrdiff_t{row} * picture.stride[0];
}

// Callers may tell one stride for both chroma planes.
int LastStride(const VpPicture& picture) {
    return picture.stride[picture.stride[2] ? 2 : 1];
}

Yuv420 ViewOf(const VpPicture& picture) {
    // YV12 keeps V in plane 1 and U in plane 2, NV21 puts V before U within each pair. The view
    // hides both, so the functions below can speak of u and v. The last field tells whether U and
    // V samples alternate in memory.
    const auto& [first, second, third] = picture.plane;
    const int stride = picture.stride[1];
    const int lastStride = LastStride(picture);
    const Channel luma{first, picture.stride[0]};
    switch (CodeOf(picture)) {
        case kVpI420:
            return {luma, {second, stride}, {third, lastStride}, false};
        case kVpYV12:
            return {luma, {third, lastStride}, {second, stride}, false};
        case kVpNV12:
            return {luma, {second, stride}, {second + 1, stride}, true};
        case kVpNV21:
            return {luma, {second + 1, stride}, {second, stride}, true};
        default:
            return {luma, {second, stride}, {third, lastStride}, true};
    }
}

// Two pictures of the same even size, top-down, with all their planes.
struct Job {
    const ColorKernels& kernels;
    const TurnKernels& turns;
    // Strides may be negative here, after TurnOver.
    VpPicture from;
    VpPicture to;
    uint32_t angle;
};

// Routes that name this function instead of CopyOrTurn pay no heed to the angle.
void Copy(const Job& job) {
    CopyPicture(job.kernels, ViewOf(job.from), ViewOf(job.to), job.from.width, job.from.height);
}

void CopyOrTurn(const Job& job) {
    if (job.angle == 0) {
        Copy(job);
    } else {
        TurnPicture(job.kernels, job.turns, ViewOf(job.from), ViewOf(job.to), job.from.width, job.from.height,
                    job.angle);
    }
}

void PlanarToPacked(const Job& job) {
    Yuv420 from = ViewOf(job.from);
    if (CodeOf(job.to) == kVpYVYU) {
        // YVYU differs from YUY2 only in the places of U and V, so exchanging the channels is
        // enough.
        std::swap(from.u, from.v);
    }
    const auto convert = job.kernels.fromYuv[LayoutOf(job.to.format)];
    for (int row = 0; row < job.from.height; ++row) {
        // Each chroma row serves two luma rows: rows 4 and 5 both use chroma row 2.
        convert(PackedRow(job.to, row), from.y.Row(row), from.u.Row(row / 2), from.v.Row(row / 2),
                job.from.width);
    }
}

void PlanarToRgbPlanes(const Job& job) {
    const Yuv420 from = ViewOf(job.from);
    // Reads the job's own copy of the target, in which CompletePlanes has already filled in
    // missing planes and strides.
    auto target = [&](int plane) { return Channel{job.to.plane[plane], job.to.stride[plane]}; };
    const Channel red = target(0), green = target(1), blue = target(2);
    for (int row = 0; row < job.from.height; ++row) {
        job.kernels.fromYuvToPlanes(red.Row(row), green.Row(row), blue.Row(row), from.y.Row(row),
                                    from.u.Row(row / 2), from.v.Row(row / 2), job.from.width);
    }
}

void PackedToPlanar(const Job& job) {
    Yuv420 to = ViewOf(job.to);
    if (CodeOf(job.from) == kVpYVYU) {
        std::swap(to.u, to.v);
    }
    const auto convert = job.kernels.toYuv[LayoutOf(job.from.format)];
    // Two rows go in together because they share one row of chroma. The height is even, so `row +
    // 1` exists.
    for (int row = 0; row < job.from.height; row += 2) {
        convert(PackedRow(job.from, row), PackedRow(job.from, row + 1), to.y.Row(row), to.y.Row(row + 1),
                to.u.Row(row / 2), to.v.Row(row / 2), job.from.width);
    }
}

void RgbToNV12(const Job& job) {
    const Yuv420 to = ViewOf(job.to);
    const auto convert = job.kernels.toNV12[LayoutOf(job.from.format)];
    for (int row = 0; row < job.from.height; row += 2) {
        // One chroma pointer is enough: U and V alternate in NV12 and the pair starts with U.
        convert(PackedRow(job.from, row), PackedRow(job.from, row + 1), to.y.Row(row), to.y.Row(row + 1),
                to.u.Row(row / 2), job.from.width);
    }
}

// Whose bottom-up bit counts.
enum BottomUp { kNobodys = 0, kSources = 1, kTargets = 2, kBoth = kSources | kTargets };

// One line of the table: which formats it joins, what it demands of the callers' planes and what
// does the work.
struct Route {
    Formats sources;
    Formats targets;
    int sourcePlanes;  // how many must be given
    int targetPlanes;
    BottomUp bottomUp;
    void (*convert)(const Job&);
};

// The first that fits counts. Some have no function: there a missing plane is told before the missing routine.
constexpr Route kRoutes[] = {
    {kPlanar, kPlanar, 3, 3, kBoth, CopyOrTurn},
    {kPlanar, SetOf(kVpNV12, kVpNV21), 3, 1, kTargets, Copy},
    {kPlanar, kRgb | k422 | SetOf(kVpRGB565), 3, 1, kTargets, PlanarToPacked},
    {kPlanar, SetOf(kVpRGBPlanar), 3, 1, kTargets, PlanarToRgbPlanes},
    {kPlanar, kAny, 3, 1, kNobodys, nullptr},
    {kRgb | k422, kPlanar, 1, 3, kSources, PackedToPlanar},
    {kRgb, SetOf(kVpNV12), 1, 3, kSources, RgbToNV12},
    {SetOf(kVpNV12, kVpNV21), kPlanar, 2, 3, kSources, CopyOrTurn},
    {SetOf(kVpNV21), SetOf(kVpNV12), 2, 3, kSources, CopyOrTurn},
    {SetOf(kVpNV12), SetOf(kVpNV21), 2, 2, kNobodys, CopyOrTurn},
    {SetOf(kVpSemiPlanar), SetOf(kVpI420), 3, 3, kBoth, CopyOrTurn},
    {kAny, kPlanar | SetOf(kVpNV12, kVpBGRA32), 1, 3, kNobodys, nullptr},
};

const Route* FindRoute(const VpPicture& from, const VpPicture& to) {
    // Order decides. I420 to NV12 finds its own route before the later one that takes planar
    // sources to kAny and has no function.
    const Route* route = std::find_if(std::begin(kRoutes), std::end(kRoutes), [&](const Route& candidate) {
        return Has(candidate.sources, CodeOf(from)) && Has(candidate.targets, CodeOf(to));
    });
    return route == std::end(kRoutes) ? nullptr : route;
}

bool HasPlanes(const VpPicture& picture, int count) {
    // Looks only at the first `count` planes. A missing one past them is not an error, and for
    // some targets CompletePlanes supplies it.
    return std::all_of(picture.plane, picture.plane + count, [](const uint8_t* plane) { return plane; });
}

// Gives planes that follow the first in one buffer their places, and planes of RGB without a stride the first
// one's.
void CompletePlanes(VpPicture& to, int width, int height) {
    if (Has(SetOf(kVpNV12, kVpNV21), CodeOf(to)) && !to.plane[1]) {
        // Both strides are replaced, since the chroma can only follow directly if the rows are
        // packed. At 640 by 480 it starts 307200 bytes after the luma.
        to.stride[0] = to.stride[1] = width;
        to.plane[1] = to.plane[0] + ptrdiff_t{width} * height;
    } else if (CodeOf(to) == kVpRGBPlanar) {
        // If either plane is missing, both are placed anew, even if one was given.
        const bool follow = !to.plane[1] || !to.plane[2];
        for (int i : {1, 2}) {
            if (follow || to.stride[i] == 0) to.stride[i] = to.stride[0];
            if (follow) to.plane[i] = to.plane[i - 1] + ptrdiff_t{to.stride[0]} * height;
        }
    }
}

// From here on the last row in memory is the first.
void TurnOver(VpPicture& from) {
    // Needed before the loop: a stride left at 0 would neither move the third plane to its last
    // row nor be reversed.
    from.stride[2] = LastStride(from);
    for (int i = 0; i < 3 && from.plane[i]; ++i) {
        // With 480 rows and a stride of 640 the luma pointer moves by 479 * 640 = 306560 and the
        // stride becomes -640. Chroma planes move by 239 of their own strides.
        from.plane[i] += ptrdiff_t{(from.height >> (i > 0)) - 1} * from.stride[i];
        from.stride[i] = -from.stride[i];
    }
}

// Takes the job by value, so completed planes and reversed strides stay in here and the caller's
// pictures keep theirs. The order of the checks settles which error is told when several apply.
int32_t Convert(Job job) {
    const Route* route = FindRoute(job.from, job.to);
    if (!route) {
        return kVpNotSupported;
    }
    if (!HasPlanes(job.from, route->sourcePlanes) || !HasPlanes(job.to, route->targetPlanes)) {
        return kVpInvalidArgument;
    }
    if (!route->convert) {
        return kVpNotSupported;
    }
    // An empty picture succeeds, but only after formats and planes have passed.
    if (job.from.width == 0 || job.from.height == 0) {
        return kVpOk;
    }
    CompletePlanes(job.to, job.from.width, job.from.height);
    const bool sourceBottomUp = route->bottomUp & kSources && job.from.format & kVpBottomUp;
    const bool targetBottomUp = route->bottomUp & kTargets && job.to.format & kVpBottomUp;
    // Two bottom-up pictures need no turning over, as their rows already match. If just one counts
    // as bottom-up, reading the source backwards is enough whichever it is.
    if (sourceBottomUp != targetBottomUp) {
        TurnOver(job.from);
    }
    route->convert(job);
    return kVpOk;
}

void Blacken(const VpPicture& i420, int coveredWidth, int coveredHeight) {
    const int strides[] = {i420.stride[0], i420.stride[1], LastStride(i420)};
    for (int i = 0; i < 3; ++i) {
        const int half = i > 0;
        for (int row = 0; row < i420.height >> half; ++row) {
            // Rows beside the picture are filled from its right edge, rows below it from column 0.
            // With 320 of 640 columns covered, luma gets 320 bytes from 320 on and chroma 160 from
            // 160 on. Process makes sure the covered size is not larger than the picture.
            const int covered = row < coveredHeight >> half ? coveredWidth >> half : 0;
            // Black is luma 0 with both chroma values at their neutral 128.
            std::memset(i420.plane[i] + ptrdiff_t{row} * strides[i] + covered, half ? 128 : 0,
                        (i420.width >> half) - covered);
        }
    }
}

}  // namespace

CColorSpaceConvertor::CColorSpaceConvertor(uint32_t features)
    : m_kernels(ColorKernelsFor(features)), m_turns(TurnKernelsFor(features)) {}

int32_t CColorSpaceConvertor::SetParam(uint8_t, void* angle) {
    if (!angle) {
        return kVpInvalidArgument;
    }
    // Holds for the next conversion only, since Process takes it away again.
    m_angle = *static_cast<const uint32_t*>(angle);
    return kVpOk;
}

int32_t CColorSpaceConvertor::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    VpPicture from = *source;
    // A reference, unlike the source's copy, so the even size below reaches the caller: 641
    // becomes 640.
    VpPicture& to = *destination;
    for (VpPicture* picture : {&from, &to}) {
        picture->width &= ~1;
        picture->height &= ~1;
    }
    const bool larger = to.width > from.width || to.height > from.height;
    // Without a turn the picture must fit as it is. With one the sizes are not compared here, as
    // width and height may change places.
    if (m_angle == 0 && (from.width > to.width || from.height > to.height)) {
        return kVpInvalidArgument;
    }
    // Resets the angle even if the conversion then fails, so each turn has to be asked for anew.
    const uint32_t angle = std::exchange(m_angle, 0);
    const int32_t result = Convert({m_kernels, m_turns, from, to, angle});
    // The whole format is compared, so an I420 destination with the bottom-up flag is not
    // blackened.
    if (result == kVpOk && angle == 0 && larger && to.format == kVpI420) {
        Blacken(to, from.width, from.height);
    }
    // Comes after Convert, which had its own copy of the picture, so the samples already lie where
    // the format wants them.
    if (CodeOf(to) == kVpYV12 && !Has(kPlanar, CodeOf(from))) {
        std::swap(to.plane[1], to.plane[2]);
    }
    return result;
}

std::unique_ptr<IStrategy> CreateColorSpaceProcessor(uint32_t features) {
    return std::make_unique<CColorSpaceConvertor>(features);
}

}  // namespace kivvp
