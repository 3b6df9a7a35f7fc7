#include "CKivVideoColorspaceConverter.h"

#include <algorithm>
#include <initializer_list>

#include "ColorConvertTrace.h"
#include "IKivVP.h"
#include "KivLog.h"
#include "ReorderRgb.h"
#include "ScalePicture.h"

namespace torva {
namespace {

constexpr uint32_t Types(std::initializer_list<uint32_t> types) {
    uint32_t mask = 0;
    for (const uint32_t type : types) mask |= 1u << type;
    return mask;
}
constexpr uint32_t Range(uint32_t first, uint32_t last) {
    return (2u << last) - (1u << first);
}
constexpr bool Has(uint32_t mask, uint32_t type) {
    return type < 32 && (mask >> type & 1) != 0;
}

constexpr uint32_t kI420 = Types({zel::ZelI420});
constexpr uint32_t kPlanar420 = Types({zel::ZelI420, zel::ZelYV12});
constexpr uint32_t kPacked422 = Types({zel::ZelYUY2, zel::ZelUYVY});
constexpr uint32_t kRGB24 = Types({zel::ZelRGB24, zel::ZelRGB24Flip});
constexpr uint32_t kBGR24 = Types({zel::ZelBGR24, zel::ZelBGR24Flip});
constexpr uint32_t kRGB32 = Range(zel::ZelRGBA32, zel::ZelABGR32Flip);
constexpr uint32_t kPlanarRGB = Types({zel::ZelRGBPlanar});
constexpr uint32_t kSplit = Types({zel::ZelRGB24, zel::ZelBGR24, zel::ZelRGBA32, zel::ZelBGRA32, zel::ZelARGB32,
                                   zel::ZelABGR32, zel::ZelBGRA32Flip});
constexpr uint32_t kSampleTargets = Range(zel::ZelI420, zel::ZelNV12) | kPacked422 | kRGB24 | kBGR24 |
                                    Types({zel::ZelBGRA32, zel::ZelRGBPlanar});

}  // namespace

struct CKivVideoColorspaceConverter::Target {
    uint32_t video_type;
    uint32_t direct;     // the source types that become it in one step,
    uint32_t via_i420;   // in two,
    uint32_t reordered;  // and by moving colours
    KivResult refusal;   // of all others
};

const CKivVideoColorspaceConverter::Target CKivVideoColorspaceConverter::kTargets[] = {
    {zel::ZelI420, Range(1, 18) | kPlanarRGB | Types({zel::ZelSeparateChroma}), 0, 0, ZEL_E_NOTIMPL},
    {zel::ZelYV12, kI420 | kPacked422 | kRGB24 | kBGR24 | kPlanarRGB, 0, 0, ZEL_E_NOTIMPL},
    {zel::ZelNV12, kI420 | kRGB24 | kBGR24 | kRGB32 | kPlanarRGB, 0, 0, ZEL_E_FAIL},
    {zel::ZelYUY2, kPlanar420, kRGB24 | kBGR24 | kPlanarRGB, 0, ZEL_E_NOTIMPL},
    {zel::ZelUYVY, kPlanar420, kRGB24 | kBGR24 | kPlanarRGB, 0, ZEL_E_NOTIMPL},
    {zel::ZelRGB24, kPlanar420, kPacked422, kBGR24 | kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelBGR24, kPlanar420, kPacked422, kRGB24 | kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelRGB24Flip, kPlanar420, kPacked422, kBGR24 | kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelBGR24Flip, kPlanar420, kPacked422, kRGB24 | kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelRGBA32, kI420, 0, kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelBGRA32, kI420, Types({zel::ZelNV12}), kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelRGBA32Flip, kI420, 0, kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelBGRA32Flip, kI420, 0, kPlanarRGB, ZEL_E_NOTIMPL},
    {zel::ZelRGBPlanar, kI420, 0, kSplit, ZEL_E_FAIL},
};

uint32_t CKivVideoColorspaceConverter::Init(kivvp::IKivVP** framework) {
    DestroyFramework();
    const int32_t result = CreateFramework(framework);
    if (m_pBrovVP) return 1;
    KivLog(0, "CKivVideoColorspaceConverter::Init() CreateVpInterface failed. errorcode = ", result);
    return 0;
}

KivResult CKivVideoColorspaceConverter::DoConvert(uint32_t source_type, uint32_t width, uint32_t height,
                                                  const uint8_t* const source_planes[3],
                                                  const uint32_t source_strides[3], uint32_t destination_type,
                                                  uint8_t* const destination_planes[3],
                                                  const uint32_t destination_strides[3]) {
    return DoConvert(KivViewPlanes(source_type, width, height, source_planes, source_strides),
                     KivViewPlanes(destination_type, width, height, destination_planes, destination_strides));
}

KivResult CKivVideoColorspaceConverter::DoConvert(const KivPictureView& source,
                                                  const KivPictureView& destination) {
    if (!m_pBrovVP || !KivHasPlanes(source) || !KivHasPlanes(destination)) return ZEL_E_INVALIDARG;
    const bool even = KivGetVideoType(destination.video_type).Is420();
    return ConvertPicture(source, even ? KivCutToEven(destination) : destination, 0, kPlanes);
}

KivResult CKivVideoColorspaceConverter::DoScale(const KivPictureView& source,
                                                const KivPictureView& destination) {
    if (!m_pBrovVP) return ZEL_E_INVALIDARG;
    VpPicture to = Describe(destination);
    return kivvp::ScalePicture(*m_pBrovVP, Describe(source), to) == kVpOk ? ZEL_S_OK : ZEL_E_FAIL;
}

KivResult CKivVideoColorspaceConverter::ConvertPicture(const KivPictureView& source,
                                                       const KivPictureView& destination, uint32_t offset,
                                                       Origin origin) {
    if (origin == kSample && !Has(kSampleTargets, destination.video_type)) return ZEL_E_NOTIMPL;
    const Target* target = std::ranges::find(kTargets, destination.video_type, &Target::video_type);
    if (target == std::end(kTargets)) {
        TraceUnsupportedTarget(destination.video_type);
        return ZEL_E_NOTIMPL;
    }
    const uint32_t type = source.video_type;
    if (!Has(target->direct | target->via_i420 | target->reordered, type)) {
        TraceUnsupportedSource(target->video_type, source);
        if (target->video_type == zel::ZelNV12) TraceDirectFailure(zel::ZelNV12, kVpNotSupported, source);
        return target->refusal;
    }

    const bool reordered = Has(target->reordered, type);
    const KivPictureView from = reordered ? source : KivCutToEven(source);
    KivPictureView to = destination;
    if (const KivResult result = KivPlacePicture(to, from.width, from.height, offset); result != ZEL_S_OK) {
        return result;
    }
    if (reordered) {
        kivvp::ReorderRgb(Describe(from), Describe(to));
        return ZEL_S_OK;
    }
    if (Has(target->via_i420, type)) return ConvertViaI420(from, to);
    const int32_t result = ConvertInOneStep(from, to);
    if (result == kVpOk) return ZEL_S_OK;
    if (origin == kPack && to.video_type == zel::ZelI420) return OnTurnFailed(result, source);
    TraceDirectFailure(to.video_type, result, source);
    return ZEL_E_FAIL;
}

KivResult CKivVideoColorspaceConverter::OnTurnFailed(int32_t result, const KivPictureView& source) {
    TracePackFailure(result, source);
    return ZEL_E_FAIL;
}

KivResult CKivVideoColorspaceConverter::ConvertViaI420(const KivPictureView& source,
                                                       const KivPictureView& destination) {
    KivPictureView i420;
    if (!ReserveScratch(source.width, source.height, &i420)) return ZEL_E_OUTOFMEMORY;
    int32_t result = ConvertInOneStep(source, i420);
    const bool second = result == kVpOk;
    if (second) result = ConvertInOneStep(i420, destination);
    if (result == kVpOk) return ZEL_S_OK;
    TraceStepFailure(destination.video_type, second, result, source);
    return ZEL_E_FAIL;
}

// The framework takes red, green and blue in one plane only. A few packed rows at a time stay in the cache.
int32_t CKivVideoColorspaceConverter::ConvertInOneStep(const KivPictureView& source,
                                                       const KivPictureView& destination) {
    if (source.video_type != zel::ZelRGBPlanar) return Process(source, destination);
    constexpr uint32_t kColumns = 1024, kRows = 4;
    uint8_t pixels[kColumns * kRows * 4];
    for (uint32_t top = 0; top < source.height; top += kRows) {
        for (uint32_t left = 0; left < source.width; left += kColumns) {
            const uint32_t width = std::min(kColumns, source.width - left);
            const uint32_t height = std::min(kRows, source.height - top);
            const KivPictureView packed{zel::ZelRGBA32, width, height, {pixels}, {kColumns * 4}};
            kivvp::ReorderRgb(Describe(KivCutPicture(source, left, top, width, height)), Describe(packed));
            const int32_t result = Process(packed, KivCutPicture(destination, left, top, width, height));
            if (result != kVpOk) return result;
        }
    }
    return kVpOk;
}

}  // namespace torva
