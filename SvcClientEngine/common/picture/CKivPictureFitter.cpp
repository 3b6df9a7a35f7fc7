#include "CKivPictureFitter.h"

#include <algorithm>
#include <utility>

#include "KivPictureLayout.h"
#include "KivSideData.h"
#include "KivVideoProcess.h"

namespace torva {
namespace {

// Also without an odd last column and row.
bool HasPixels(const KivPictureView& picture) {
    const bool laid_out = KivGetVideoType(picture.video_type).planes[0].bytes != 0;
    return laid_out && KivHasPlanes(picture) && picture.width >= 2 && picture.height >= 2;
}

uint32_t RoundUp(uint32_t value, uint32_t step) {
    return (value + step - 1) / step * step;
}

}  // namespace

CKivPictureFitter::CKivPictureFitter(KivPtr<IKivVideoSampleAllocator> pool, KivPictureSize block)
    : m_pool(std::move(pool)), m_block(block) {
    m_converter.Init(nullptr);
}

KivResult CKivPictureFitter::Convert(IKivVideoSample* source, uint32_t video_type, IKivVideoSample** out) {
    KivVideoFormat format;
    source->GetVideoFormat(&format);
    const KivResult result = Convert(KivViewSample(source), format, video_type, out);
    if (result == ZEL_S_OK) KivCopySideData(source, *out);
    return result;
}

KivResult CKivPictureFitter::Convert(const KivPictureView& source, KivVideoFormat format, uint32_t video_type,
                                     IKivVideoSample** out) {
    if (!HasPixels(source)) return ZEL_E_INVALIDARG;
    const KivPictureView from = KivCutToEven(source);
    format.video_type = video_type;
    KivPtr<IKivVideoSample> sample = GetSample(format, {from.width, from.height});
    if (!sample) return ZEL_E_OUTOFMEMORY;
    const KivPictureView to = KivViewSample(sample.Get());
    if (from.video_type == video_type) {
        KivCopyPicture(from, to);
    } else if (const KivResult result = m_converter.DoConvert(from, to); result != ZEL_S_OK) {
        return result;
    }
    *out = sample.Detach();
    return ZEL_S_OK;
}

KivResult CKivPictureFitter::Scale(IKivVideoSample* source, KivPictureSize size, IVideoProcess& scaler,
                                   IKivVideoSample** out, const KivRect* place) {
    const KivPictureView picture = KivViewSample(source);
    if (!HasPixels(picture)) return ZEL_E_INVALIDARG;
    KivVideoFormat format;
    source->GetVideoFormat(&format);
    KivPtr<IKivVideoSample> sample = GetSample(format, size);
    if (!sample) return ZEL_E_OUTOFMEMORY;
    KivPictureView target = KivViewSample(sample.Get());
    if (place) {
        KivPaintAround(target, place->x, place->y, place->width, place->height);
        target = KivCutPicture(target, place->x, place->y, place->width, place->height);
    }
    const VPPictureInfo from = KivDescribeForVideoProcess(KivCutToEven(picture));
    VPPictureInfo scaled{};  // the library's own memory, which it fills anew with the next call
    scaled.width = static_cast<int32_t>(target.width);
    scaled.height = static_cast<int32_t>(target.height);
    const int32_t result = scaler.Process(VP_METHOD_SCALE, &from, &scaled, 0);
    if (result != VP_RET_SUCCESS) return static_cast<KivResult>(result);
    const KivPictureView answer = KivViewAnswer(picture.video_type, scaled);
    if (!KivHasPlanes(answer)) return ZEL_E_FAIL;
    KivCopyPicture(answer, target);
    KivCopySideData(source, sample.Get(), place);
    *out = sample.Detach();
    return ZEL_S_OK;
}

KivPtr<IKivVideoSample> CKivPictureFitter::GetSample(KivVideoFormat format, KivPictureSize size) {
    format.width = size.width & ~1u;
    format.height = size.height & ~1u;
    KivVideoFormatEx room{.format = format};
    room.format.height = RoundUp(format.height, m_block.height);
    const KivPictureLayout tight = KivLayOutPicture(room);
    std::ranges::transform(tight.strides, room.strides,
                           [&](uint32_t stride) { return RoundUp(stride, m_block.width); });
    room.pitch = room.strides[0];
    KivPtr<IKivVideoSample> sample;
    m_pool->GetSampleEx(&room, sample.Out(), false);
    if (sample && room.format.height != format.height) sample->SetVideoFormat(&format);
    // Others' pools may keep their pictures where they can't be written.
    return sample && HasPixels(KivViewSample(sample.Get())) ? sample : nullptr;
}

KivPictureSize CKivPictureFitter::FitStream(KivPictureSize stream, KivPictureSize picture) {
    if (KivMustTurn(stream, picture)) std::swap(stream.width, stream.height);
    return {std::min(stream.width, picture.width), std::min(stream.height, picture.height)};
}

}  // namespace torva
