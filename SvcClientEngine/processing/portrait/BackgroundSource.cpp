#include "BackgroundSource.h"

#include <algorithm>
#include <utility>

#include "CKivPictureFitter.h"
#include "KivImageDecoders.h"
#include "KivLog.h"
#include "KivPictureView.h"

namespace torva {
namespace {

// The host's rows lie without a gap, also those of odd sizes. False: there are fewer than the format says.
bool ViewHostPicture(const KivVideoFormat& format, const void* data, uint32_t size, KivPictureView* view) {
    const uint64_t width = format.width, height = format.height;
    auto* const bytes = static_cast<uint8_t*>(const_cast<void*>(data));
    *view = {.video_type = format.video_type, .width = format.width, .height = format.height};
    view->planes[0] = bytes;
    if (format.video_type != zel::ZelI420) {
        view->strides[0] = format.width * 4;
        return width <= size && height <= size && width * height <= size / 4;
    }
    const uint64_t chroma = (width / 2) * (height / 2);
    if (width > size || height > size || width * height + 2 * chroma > size) return false;
    view->planes[1] = bytes + width * height;
    view->planes[2] = view->planes[1] + chroma;
    view->strides[0] = format.width;
    view->strides[1] = view->strides[2] = format.width / 2;
    return true;
}

KivResult DecodeStill(const KivPtr<IKivVideoSampleAllocator>& pool, const KivVideoFormat& format,
                      const void* data, uint32_t size, KivPtr<IKivVideoSample>* out) {
    KivPtr<IKivImageDecoder> decoder;  // outlives the sample, whose pixels may lie in its memory
    if (const KivResult result = CreateImageDecoder(decoder.Out(), format.video_type, true); result != ZEL_S_OK)
        return result;
    KivVideoFormatEx room{.format = format};
    room.format.video_type = zel::ZelBGRA32;
    room.format.width += format.width & 1;
    room.format.height += format.height & 1;
    room.pitch = room.format.width * 4;
    KivPtr<IKivVideoSample> decoded;
    pool->GetSampleEx(&room, decoded.Out(), false);
    if (!decoded) return ZEL_E_OUTOFMEMORY;
    const KivResult result =
        decoder->Process(format.video_type, data, static_cast<int32_t>(size), decoded.Get());
    if (result != ZEL_S_OK) return result;
    CKivVideoColorspaceConverter converter;
    converter.Init(nullptr);
    return MakeUpright(*pool, converter, decoded.Get(), out->Out());
}

KivResult OpenMoving(IKivVideoSampleAllocator& pool, uint32_t video_type, const void* path, uint32_t size,
                     uint32_t strategy, KivPtr<IKivImageDecoder>* out) {
    KivPtr<IKivImageDecoder> decoder;
    KivResult result = CreateImageDecoder(decoder.Out(), video_type, true);
    if (result == ZEL_S_OK) result = decoder->SetData(static_cast<const char*>(path), size, strategy);
    if (result != ZEL_S_OK) return result;
    // Some files open and have no picture that could be decoded. Others only begin with a gap.
    constexpr int kLongestGap = 10;
    for (int i = 0; i < kLongestGap; ++i) {
        if (!KivAdopt(decoder->GetSample(&pool))) continue;
        *out = std::move(decoder);
        return ZEL_S_OK;
    }
    return ZEL_E_FAIL;
}

}  // namespace

KivResult MakeUpright(IKivVideoSampleAllocator& pool, CKivVideoColorspaceConverter& converter,
                      IKivVideoSample* decoded, IKivVideoSample** out) {
    const KivPictureView picture = KivCutToEven(KivViewSample(decoded));
    VideoRawDataPack pack{.format = KivGetFormat(decoded)};
    pack.format.width = picture.width;
    pack.format.height = picture.height;
    pack.rotation = pack.format.rotation % 90 == 0 ? pack.format.rotation % 360 : 0;
    std::ranges::copy(picture.planes, pack.planes);
    std::ranges::copy(picture.strides, pack.strides);
    KivVideoFormat format = pack.format;
    format.video_type = zel::ZelI420;
    format.rotation = 0;
    if (pack.rotation % 180 != 0) std::swap(format.width, format.height);
    if (format.width == 0 || format.height == 0) return ZEL_E_INVALIDARG;
    KivPtr<IKivVideoSample> upright;
    pool.GetSample(&format, upright.Out(), false);
    if (!upright) return ZEL_E_OUTOFMEMORY;
    const KivResult result = converter.ConvertPack(upright.Get(), &pack, 0);
    if (result == ZEL_S_OK) *out = upright.Detach();
    return result;
}

KivResult LoadBackground(const KivPtr<IKivVideoSampleAllocator>& pool, KivVideoFormatEx* format,
                         const void* data, uint32_t size, uint32_t strategy, bool whole,
                         BackgroundSourcePtr* out) {
    if (!data) {
        out->reset();
        return ZEL_S_OK;
    }
    if (!pool) return ZEL_E_POINTER;
    if (!format) return ZEL_E_INVALIDARG;
    const uint32_t type = format->format.video_type;
    auto source = std::make_shared<BackgroundSource>();
    KivResult result = ZEL_E_INVALIDARG;
    if (type == zel::ZelAnimationFile || type == zel::ZelFilmFile) {
        result = OpenMoving(*pool, type, data, size, strategy, &source->decoder);
    } else {
        if (format->format.width == 0 || format->format.height == 0) {
            format->format.width = 1280;
            format->format.height = 720;
            format->pitch = 5120;
        }
        source->whole = whole;
        KivVideoFormat still = format->format;
        still.frame_rate = 30;
        switch (type) {
            case zel::ZelMJPG:
            case zel::ZelEncodedPicture:
                result = DecodeStill(pool, still, data, size, &source->picture);
                break;
            case zel::ZelI420:
            case zel::ZelRGBA32:
            case zel::ZelBGRA32:
            case zel::ZelARGB32:
            case zel::ZelBGRA32Flip:
                if (KivPictureView view; ViewHostPicture(still, data, size, &view)) {
                    result = CKivPictureFitter(pool).Convert(view, still, zel::ZelI420, source->picture.Out());
                }
                break;
            default:
                break;
        }
    }
    if (result == ZEL_S_OK) *out = std::move(source);
    return result;
}

}  // namespace torva
