#include "CKivAV1Input.h"

#include <algorithm>
#include <utility>

#include "KivAV1Callbacks.h"
#include "KivPictureView.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

// Where a picture lies in a size of another shape: whole, in the middle, with bars at two sides. All edges are
// even, since chroma has half the size.
KivRect PlaceIn(KivPictureSize size, KivPictureSize picture) {
    const auto bar = [](uint32_t room, uint64_t side) {
        const uint64_t free = room - std::min<uint64_t>(side, room);
        return static_cast<int32_t>(std::min<uint64_t>(free / 2, (room - 2) / 2) & ~uint64_t{1});
    };
    KivRect place{0, 0, static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)};
    if (uint64_t{size.height} * picture.width > uint64_t{size.width} * picture.height) {
        place.y = bar(size.height, uint64_t{size.width} * picture.height / picture.width);
        place.height -= 2 * place.y;
    } else {
        place.x = bar(size.width, uint64_t{size.height} * picture.width / picture.height);
        place.width -= 2 * place.x;
    }
    return place;
}

}  // namespace

CKivAV1Input::CKivAV1Input(KivPtr<IKivVideoSampleAllocator> pool, void* owner)
    : m_owner(owner),
      m_fitter(std::move(pool), {kAV1BlockWidth, kAV1BlockHeight}),
      m_pScaler(KivCreateScaler(owner)) {
    if (!m_pScaler) KivLog(2, "CKivAV1Encoder::initVP(), CreateVideoProcess failed");
}

KivResult CKivAV1Input::Prepare(IKivVideoSample* sample, const Target& target, KivPtr<IKivVideoSample>& out) {
    KivVideoFormat format{};
    sample->GetVideoFormat(&format);
    const KivPictureSize size{format.width & ~1u, format.height & ~1u};
    const bool too_large = target.stream.width < size.width || target.stream.height < size.height;

    KivPtr<IKivVideoSample> picture;
    if (target.rgb) {
        const KivResult result = Convert(sample, zel::ZelRGBPlanar, !too_large, picture);
        if (result == ZEL_E_OUTOFMEMORY) {
            KivLogEvery(30, 0, "CKivAV1Encoder::EncoderFrame, GetSample pRGBSample failed", KivThis{m_owner});
            return result;
        }
    }
    const bool rgb = static_cast<bool>(picture);
    if (!rgb && too_large && !target.scale && !target.rgb) {
        KivLogEvery(30, 0, "CKivAV1Encoder::EncodeFrame, Need resample", KivThis{m_owner});
        return ZEL_S_OK;
    }
    if (!rgb) {
        const KivResult result = Convert(sample, zel::ZelI420, !too_large, picture);
        if (result != ZEL_S_OK) {
            KivLogEvery(30, 0,
                        result == ZEL_E_OUTOFMEMORY
                            ? "CKivAV1Encoder::EncodeFrame, GetSample pI420Sample failed"
                            : "CKivAV1Encoder::EncodeFrame, DoConvert failed",
                        KivThis{m_owner});
            return result;
        }
    }
    if (!too_large) {
        out = std::move(picture);
        return ZEL_S_OK;
    }

    const KivPictureSize scaled = rgb ? target.stream : CKivPictureFitter::FitStream(target.stream, size);
    const KivResult result = Resample(picture.Get(), {scaled.width & ~1u, scaled.height & ~1u}, out);
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0,
                    rgb ? "CKivAV1Encoder::EncodeFrame, GetSample pResample failed"
                        : "CKivAV1Encoder::EncodeFrame, GetSample pRescaledSample failed",
                    KivThis{m_owner});
    } else if (result != ZEL_S_OK) {
        KivLogEvery(30, 0,
                    rgb ? "CKivAV1Encoder::EncodeFrame, RGBResample failed  wxh= "
                        : "CKivAV1Encoder::EncodeFrame, Rescale failed  wxh= ",
                    size.width, " ", size.height, " to wxh = ", scaled.width, " ", scaled.height,
                    KivThis{m_owner});
    }
    return result;
}

// What is scaled next needn't lie in blocks.
KivResult CKivAV1Input::Convert(IKivVideoSample* sample, uint32_t video_type, bool to_blocks,
                                KivPtr<IKivVideoSample>& out) {
    const KivPictureView picture = KivViewSample(sample);
    const bool in_blocks = picture.height % kAV1BlockHeight == 0 && KivIsAlignedForAV1(picture);
    if (picture.video_type == video_type && (in_blocks || !to_blocks)) {
        out = KivPtr(sample);
        return ZEL_S_OK;
    }
    return m_fitter.Convert(sample, video_type, out.Out());
}

KivResult CKivAV1Input::Resample(IKivVideoSample* sample, KivPictureSize size, KivPtr<IKivVideoSample>& out) {
    if (!m_pScaler) {
        KivLogEvery(30, 0, "CKivAV1Encoder::Resample m_pVideoProcess is null");
        return ZEL_E_FAIL;
    }
    if (size.width == 0 || size.height == 0) return ZEL_E_FAIL;
    const KivPictureView picture = KivCutToEven(KivViewSample(sample));
    if (picture.width == 0 || picture.height == 0) return ZEL_E_FAIL;
    const KivRect place = PlaceIn(size, {picture.width, picture.height});
    const KivResult result = m_fitter.Scale(sample, size, *m_pScaler, out.Out(), &place);
    if (result == ZEL_S_OK || result == ZEL_E_OUTOFMEMORY) return result;
    KivLogEvery(30, 0, "CKivAV1Encoder::Resample Process failed");
    return ZEL_E_FAIL;
}

}  // namespace torva
