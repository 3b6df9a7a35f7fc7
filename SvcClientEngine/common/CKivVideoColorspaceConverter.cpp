#include "CKivVideoColorspaceConverter.h"

#include <algorithm>
#include <atomic>

#include "IKivVP.h"
#include "KivLog.h"
#include "KivPictureLayout.h"
#include "KivRgbLoops.h"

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

constexpr uint32_t kRgb24Types = Range(zel::ZelRGB24, zel::ZelBGR24Flip);
constexpr uint32_t kPacked422 = Types({zel::ZelYUY2, zel::ZelUYVY});
constexpr uint32_t kSplitTypes = Types({zel::ZelRGB24, zel::ZelBGR24, zel::ZelRGBA32, zel::ZelBGRA32,
                                        zel::ZelARGB32, zel::ZelABGR32, zel::ZelBGRA32Flip});
constexpr uint32_t kSeparateChroma = 28;  // U and V every second byte of planes 1 and 2

// The pixel framework's name for each type.
constexpr uint32_t kFormats[] = {
    0,
    kVpI420,
    kVpYV12,
    kVpNV12,
    kVpNV21,
    kVpYUY2,
    kVpUYVY,
    kVpRGB24,
    kVpBGR24,
    kVpRGB24 | kVpBottomUp,
    kVpBGR24 | kVpBottomUp,
    kVpRGBA32,
    kVpBGRA32,
    kVpARGB32,
    kVpABGR32,
    kVpRGBA32 | kVpBottomUp,
    kVpBGRA32 | kVpBottomUp,
    kVpARGB32 | kVpBottomUp,
    kVpABGR32 | kVpBottomUp,
    0,
    kVpRGBPlanar,
};

// As log lines call the types that go through I420.
const char* TypeName(uint32_t video_type) {
    switch (video_type) {
        case zel::ZelYUY2:
            return "YUY2";
        case zel::ZelUYVY:
            return "UYVY";
        case zel::ZelRGB24:
            return "RGB24";
        case zel::ZelBGR24:
            return "BGR24";
        case zel::ZelRGB24Flip:
            return "RGB24Flip";
        default:
            return "BGR24Flip";
    }
}

VpPicture Describe(const KivPictureView& view) {
    VpPicture picture;
    const bool packed = !KivIs420(view.video_type) && view.video_type != zel::ZelRGBPlanar &&
                        view.video_type != kSeparateChroma;
    const bool interleaved = view.video_type == zel::ZelNV12 || view.video_type == zel::ZelNV21;
    const int second = packed ? 0 : 1;
    const int third = packed ? 0 : interleaved ? 1 : 2;
    picture.plane[0] = view.planes[0];
    picture.plane[1] = view.planes[second];
    picture.plane[2] = view.planes[third];
    const bool one_stride = packed || view.video_type == zel::ZelRGBPlanar;
    picture.stride[0] = static_cast<int32_t>(view.strides[0]);
    picture.stride[1] = picture.stride[2] = static_cast<int32_t>(view.strides[one_stride ? 0 : 1]);
    picture.width = static_cast<int32_t>(view.width);
    picture.height = static_cast<int32_t>(view.height);
    picture.format = view.video_type == kSeparateChroma ? kVpSemiPlanar : kFormats[view.video_type];
    return picture;
}

// One in 30 of each kind of failure is logged.
bool IsDue(std::atomic<uint32_t>& count) {
    return count.fetch_add(1, std::memory_order_relaxed) % 30 == 0;
}

}  // namespace

// How each type is made: straight by the framework, in two steps through I420, or by exchanging red and blue.
struct CKivVideoColorspaceConverter::Target {
    uint32_t video_type;
    const char* name;  // of the routine in log lines
    uint32_t direct;
    uint32_t via_i420;
    uint32_t swap;
    uint32_t swap_and_flip;
};

const CKivVideoColorspaceConverter::Target CKivVideoColorspaceConverter::kTargets[] = {
    {zel::ZelI420, "convert2I420", Range(1, 18), 0, 0, 0},
    {zel::ZelYV12, "convert2YV12", Types({zel::ZelI420}) | kPacked422 | kRgb24Types, 0, 0, 0},
    {zel::ZelNV12, "convert2NV12", Types({zel::ZelI420}) | Range(7, 18), 0, 0, 0},
    {zel::ZelYUY2, "convert2YUY2", Range(1, 2), kRgb24Types, 0, 0},
    {zel::ZelUYVY, "convert2UYVY", Range(1, 2), kRgb24Types, 0, 0},
    {zel::ZelRGB24, "convert2RGB24", Range(1, 2), kPacked422, Types({zel::ZelBGR24}),
     Types({zel::ZelBGR24Flip})},
    {zel::ZelBGR24, "convert2BGR24", Range(1, 2), kPacked422, Types({zel::ZelRGB24}),
     Types({zel::ZelRGB24Flip})},
    {zel::ZelRGB24Flip, "convert2RGB24VFlip", Range(1, 2), kPacked422, Types({zel::ZelBGR24Flip}),
     Types({zel::ZelBGR24})},
    {zel::ZelBGR24Flip, "convert2BGR24VFlip", Range(1, 2), kPacked422, Types({zel::ZelRGB24Flip}),
     Types({zel::ZelRGB24})},
    {zel::ZelRGBA32, "convert2RGBA32", Types({zel::ZelI420}), 0, 0, 0},
    {zel::ZelBGRA32, "convert2BGRA32", Types({zel::ZelI420, zel::ZelNV12}), 0, 0, 0},
    {zel::ZelRGBPlanar, "convert2RGBP", Types({zel::ZelI420}), 0, 0, 0},
};

uint32_t CKivVideoColorspaceConverter::Init(void** framework) {
    UninitVP();
    void* created = nullptr;
    const int32_t result = CreateVpInterface(&created, kVpObjectFlags);
    m_pVP = static_cast<kivvp::IKivVP*>(created);
    if (framework) *framework = created;
    if (!m_pVP) {
        KivLog(0, "CKivVideoColorspaceConverter::Init() CreateVpInterface failed. errorcode = ", result);
        return 0;
    }
    return 1;
}

void CKivVideoColorspaceConverter::UninitVP() {
    if (m_pVP) DestroyVpInterface(m_pVP, kVpObjectFlags);
    m_pVP = nullptr;
}

KivResult CKivVideoColorspaceConverter::DoConvert(uint32_t source_type, uint32_t width, uint32_t height,
                                                  const uint8_t* const source_planes[3],
                                                  const uint32_t source_strides[3], uint32_t destination_type,
                                                  uint8_t* const destination_planes[3],
                                                  const uint32_t destination_strides[3]) {
    KivPictureView source{source_type, width, height, {}, {}};
    KivPictureView destination{destination_type, width, height, {}, {}};
    for (int i = 0; i < 3; ++i) {
        source.planes[i] = const_cast<uint8_t*>(source_planes[i]);
        source.strides[i] = source_strides[i];
        destination.planes[i] = destination_planes[i];
        destination.strides[i] = destination_strides[i];
    }
    if (KivIs420(destination_type)) {
        destination.width &= ~1u;
        destination.height &= ~1u;
    }
    return DoConvert(source, destination);
}

// Converts as much as the destination is large.
KivResult CKivVideoColorspaceConverter::DoConvert(const KivPictureView& from,
                                                  const KivPictureView& destination) {
    if (!m_pVP) return ZEL_E_INVALIDARG;
    const auto target = std::find_if(std::begin(kTargets), std::end(kTargets), [&](const Target& entry) {
        return entry.video_type == destination.video_type;
    });
    if (target == std::end(kTargets)) {
        KivLogEvery(30, 0, "CKivVideoColorspaceConverter::DoConvert, not support output format, type = ",
                    destination.video_type);
        return ZEL_E_NOTIMPL;
    }
    KivPictureView source = from;
    source.width = destination.width;
    source.height = destination.height;
    const uint32_t type = source.video_type;
    if (Has(target->direct, type)) return ConvertDirect(*target, source, destination);
    if (Has(target->via_i420, type)) return ConvertViaI420(*target, source, destination);
    if (Has(target->swap | target->swap_and_flip, type)) {
        KivSwapRedBlue(source, destination, Has(target->swap_and_flip, type));
        return ZEL_S_OK;
    }
    if (type == zel::ZelRGBPlanar && target->video_type != zel::ZelRGBPlanar) {
        return ConvertPlanarRGB(source, destination);
    }
    if (target->video_type == zel::ZelRGBPlanar && Has(kSplitTypes, type)) {
        KivSplitRGB(source, destination);
        return ZEL_S_OK;
    }

    static std::atomic<uint32_t> unsupported[std::size(kTargets)];
    if (IsDue(unsupported[target - kTargets])) {
        KivLog(0, "CKivVideoColorspaceConverter::", target->name, ", not support source format, type = ", type);
    }
    return ZEL_E_NOTIMPL;
}

KivResult CKivVideoColorspaceConverter::ConvertDirect(const Target& target, const KivPictureView& source,
                                                      const KivPictureView& destination) {
    const VpPicture from = Describe(source);
    VpPicture to = Describe(destination);
    const int32_t result = m_pVP->Process(kVpConvertColor, &from, &to);
    if (result == kVpOk) return ZEL_S_OK;
    static std::atomic<uint32_t> failures[std::size(kTargets)];
    if (IsDue(failures[&target - kTargets])) {
        KivLog(0, "CKivVideoColorspaceConverter::", target.name, " , colorspace process failed! ret = ", result,
               ",type = ", source.video_type, ",width = ", source.width, ",height = ", source.height);
    }
    return ZEL_E_FAIL;
}

bool CKivVideoColorspaceConverter::ReserveScratch(uint32_t video_type, uint32_t width, uint32_t height,
                                                  KivPictureView* picture) {
    const KivVideoFormat format{video_type, width, height, 0, 0, 0, 0};
    const uint64_t size = KivCalcVideoFrameSize(format);
    if (size > kKivMaxPictureSize || !m_Scratch.Reserve(size)) return false;
    *picture = {video_type, width, height, {}, {}};
    return KivGetVideoPlanes(format, m_Scratch.GetData(), picture->planes, picture->strides) == ZEL_S_OK;
}

KivResult CKivVideoColorspaceConverter::ConvertViaI420(const Target& target, const KivPictureView& source,
                                                       const KivPictureView& destination) {
    KivPictureView middle;
    if (!ReserveScratch(zel::ZelI420, source.width, source.height, &middle)) return ZEL_E_OUTOFMEMORY;
    const bool to_rgb = Has(kRgb24Types, target.video_type);
    const char* packed = TypeName(to_rgb ? source.video_type : target.video_type);

    VpPicture from = Describe(source);
    VpPicture to = Describe(middle);
    int32_t result = m_pVP->Process(kVpConvertColor, &from, &to);
    if (result != kVpOk) {
        KivLogEvery(30, 0, "CKivVideoColorspaceConverter::", target.name, " , colorspace process (", packed,
                    ") failed(", TypeName(source.video_type), " -> I420)! ret = ", result,
                    ",width = ", source.width, ",height = ", source.height);
        return ZEL_E_FAIL;
    }
    from = Describe(middle);
    to = Describe(destination);
    result = m_pVP->Process(kVpConvertColor, &from, &to);
    if (result != kVpOk) {
        KivLogEvery(30, 0, "CKivVideoColorspaceConverter::", target.name, " , colorspace process (", packed,
                    ") failed(I420 -> ", to_rgb ? "RGB24" : packed, ")! ret = ", result,
                    ",width = ", source.width, ",height = ", source.height);
        return ZEL_E_FAIL;
    }
    return ZEL_S_OK;
}

// Planes of red, green and blue become RGB24, and from there what RGB24 becomes in one step.
KivResult CKivVideoColorspaceConverter::ConvertPlanarRGB(const KivPictureView& source,
                                                         const KivPictureView& destination) {
    if (destination.video_type == zel::ZelRGB24) {
        KivInterleaveRGB(source, destination);
        return ZEL_S_OK;
    }
    if (Has(kPacked422, destination.video_type)) return ZEL_E_NOTIMPL;
    KivPictureView packed;
    if (!ReserveScratch(zel::ZelRGB24, source.width, source.height, &packed)) return ZEL_E_OUTOFMEMORY;
    KivInterleaveRGB(source, packed);
    return DoConvert(packed, destination);
}

KivResult CKivVideoColorspaceConverter::Convert(IKivVideoSample* source, IKivVideoSample* destination,
                                                uint32_t offset) {
    const KivPictureView from = KivViewSample(source);
    KivPictureView to = KivViewSample(destination);
    KivCopyRectList(source, destination);
    if (to.video_type == zel::ZelRGBA32) return ZEL_E_NOTIMPL;
    if (const KivResult result = KivPlacePicture(to, from.width, from.height, offset); result != ZEL_S_OK) {
        return result;
    }
    return DoConvert(from, to);
}

KivResult CKivVideoColorspaceConverter::ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source,
                                                    uint32_t offset) {
    const KivPictureView from = KivViewPack(*source);
    KivPictureView to = KivViewSample(destination);
    if (to.video_type == from.video_type && !KivIs420(to.video_type))
        return CopyRawDataToSample(destination, source);
    if (to.video_type == zel::ZelVideoTypeNone) return CopyRawDataToSample(destination, source);

    const uint32_t rotation = to.video_type == zel::ZelI420 ? source->rotation : 0;
    if (rotation % 90 != 0 || rotation > 270) return ZEL_E_INVALIDARG;
    const bool turned = rotation % 180 != 0;
    KivResult result =
        KivPlacePicture(to, turned ? from.height : from.width, turned ? from.width : from.height, offset);
    if (result != ZEL_S_OK) return result;
    return rotation == 0 ? DoConvert(from, to) : convert2I420Rotation(from, to, rotation);
}

// The framework turns 4:2:0 pictures while it converts them; others become I420 first.
KivResult CKivVideoColorspaceConverter::convert2I420Rotation(const KivPictureView& source,
                                                             const KivPictureView& destination,
                                                             uint32_t rotation) {
    if (!m_pVP) return ZEL_E_INVALIDARG;
    KivPictureView from = source;
    from.width &= ~1u;
    from.height &= ~1u;
    if (!KivIs420(source.video_type) && source.video_type != kSeparateChroma) {
        KivPictureView upright;
        if (!ReserveScratch(zel::ZelI420, from.width, from.height, &upright)) return ZEL_E_OUTOFMEMORY;
        if (const KivResult result = DoConvert(source, upright); result != ZEL_S_OK) return result;
        from = upright;
    }
    int32_t result = m_pVP->SetParam(kVpConvertColor, &rotation);
    if (result != kVpOk) {
        KivLog(0,
               "CKivVideoColorspaceConverter::convert2I420Rotation , Rotation setting failure! ret = ", result);
        return ZEL_E_FAIL;
    }
    const VpPicture described = Describe(from);
    VpPicture to = Describe(destination);
    result = m_pVP->Process(kVpConvertColor, &described, &to);
    if (result == kVpOk) return ZEL_S_OK;
    uint32_t upright = 0;  // a refused call leaves the angle for the next one
    m_pVP->SetParam(kVpConvertColor, &upright);
    KivLogEvery(30, 0, "CKivVideoColorspaceConverter::convert2I420Rotation , colorspace process failed! ret = ",
                result, ",type = ", source.video_type, ",width = ", source.width, ",height = ", source.height);
    return ZEL_E_FAIL;
}

}  // namespace torva
