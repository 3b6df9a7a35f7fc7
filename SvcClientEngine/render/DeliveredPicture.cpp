#include "DeliveredPicture.h"

#include <algorithm>

#include "KivLog.h"
#include "KivPictureLayout.h"

namespace torva {

namespace {

constexpr uint32_t kQuiet = 30;  // a producer's fault comes with every picture

bool IsEven(uint32_t size) {
    return size % 2 == 0;
}

KivResult CheckType(const KivVideoFormat& format) {
    switch (format.video_type) {
        case zel::ZelI420:
        case zel::ZelYV12:
        case zel::ZelYUY2:
            if (IsEven(format.width) && IsEven(format.height)) break;
            KivLogEvery(kQuiet, 0,
                        "CKivVideoRenderer::DeliverImage() invalid argument. the size of yuv data is not "
                        "normally. format.width = ",
                        format.width, ",format.height = ", format.height);
            return ZEL_E_INVALIDARG;
        case zel::ZelNV12:
        case zel::ZelBGR24:
        case zel::ZelBGR24Flip:
        case zel::ZelBGRA32:
        case zel::ZelBGRA32Flip:
            break;
        case zel::ZelRGB24:
        case zel::ZelRGB24Flip:
            KivLogEvery(
                kQuiet, 0,
                "CKivVideoRenderer::DeliverImage() invalid argument. zel::ZelRGB24 is not implemented.");
            return ZEL_E_NOTIMPL;
        default:
            KivLogEvery(kQuiet, 0, "CKivVideoRenderer::DeliverImage() invalid argument. unknown videotype ",
                        format.video_type);
            return ZEL_E_INVALIDARG;
    }
    return ZEL_S_OK;
}

// Samples of other makers may say nothing of planes and pitch: then the rows lie one after the other.
KivPictureView ViewPicture(IKivVideoSample* sample, const KivVideoFormat& format, uint8_t* data) {
    KivPictureView tight{format.video_type, format.width, format.height, {}, {}};
    KivGetVideoPlanes(format, data, tight.planes, tight.strides);
    const KivPictureView view = KivViewSample(sample);
    if (!KivHasPlanes(view)) return tight;
    for (int i = 0; i < 3; ++i) {
        const uint32_t bytes = KivGetVideoType(format.video_type).planes[i].bytes;
        const uint32_t halved = KivGetVideoType(format.video_type).planes[i].halved;
        if (view.strides[i] < uint64_t{format.width >> halved} * bytes) return tight;
    }
    return view;
}

// From the first byte of the first row to the last of the last one.
uint64_t GetNeed(const KivPictureView& view) {
    KivVideoFormatEx format{
        .format = {.video_type = view.video_type, .width = view.width, .height = view.height},
        .pitch = view.strides[0]};
    std::copy_n(view.strides, 3, format.strides);
    const KivVideoType& type = KivGetVideoType(view.video_type);
    const uint64_t behind_last_row =
        type.IsPlanar() ? 0 : view.strides[0] - uint64_t{view.width} * type.planes[0].bytes;
    return KivLayOutPicture(format).extent - behind_last_row;
}

// Of a picture cut out of a larger one the planes lie further apart than its own size says. Planes that begin
// elsewhere are their owner's affair.
bool HasAllRows(const KivPictureView& view, uint64_t length) {
    if (length < GetNeed(view)) return false;
    for (int i = 1; i < 3 && view.planes[i]; ++i) {
        const auto begin = static_cast<uint64_t>(view.planes[i] - view.planes[0]);
        const auto [bytes, halved, black] = KivGetVideoType(view.video_type).planes[i];
        const uint64_t rows = view.height >> halved, row_bytes = uint64_t{view.width >> halved} * bytes;
        if (begin < length && begin + (rows - 1) * view.strides[i] + row_bytes > length) return false;
    }
    return true;
}

}  // namespace

KivResult ReadDelivered(IKivVideoSample* sample, DeliveredPicture* out) {
    if (!sample) {
        KivLogEvery(kQuiet, 0, "CKivVideoRenderer::DeliverImage() invalid argument. pSample is empty!");
        return ZEL_E_INVALIDARG;
    }
    KivVideoFormat format;
    uint8_t* data = nullptr;
    uint32_t length = 0;
    if (const KivResult result = sample->GetVideoFormat(&format); result != ZEL_S_OK) {
        KivLogEvery(kQuiet, 0,
                    "CKivVideoRenderer::DeliverImage() pSample->GetVideoFormat() failed. lrt = ", result);
        return ZEL_E_INVALIDARG;
    }
    if (const KivResult result = sample->GetDataPointer(&data); result != ZEL_S_OK) {
        KivLogEvery(kQuiet, 0,
                    "CKivVideoRenderer::DeliverImage() pSample->GetDataPointer() failed. lrt = ", result);
        return ZEL_E_INVALIDARG;
    }
    if (const KivResult result = sample->GetDataLength(&length); result != ZEL_S_OK) {
        KivLogEvery(kQuiet, 0,
                    "CKivVideoRenderer::DeliverImage() pSample->GetDataLength() failed. lrt = ", result);
        return ZEL_E_INVALIDARG;
    }
    // An odd last column or row of these has no colours of its own, and isn't shown.
    const KivVideoFormat whole = format;
    if (format.video_type == zel::ZelNV12) format.width &= ~1u;
    if (format.video_type == zel::ZelNV12 || format.video_type == zel::ZelYUY2) format.height &= ~1u;
    if (format.width == 0 || format.height == 0) {
        KivLogEvery(kQuiet, 0,
                    "CKivVideoRenderer::DeliverImage() invalid argument. format.width = ", format.width,
                    ",format.width = ", format.height);
        return ZEL_E_INVALIDARG;
    }
    if (const KivResult result = CheckType(format); result != ZEL_S_OK) return result;
    KivPictureView view;
    if (data) {
        view = ViewPicture(sample, whole, data);
        view.width = format.width;
        view.height = format.height;
    }
    if (!data || !HasAllRows(view, length)) {
        KivLogEvery(kQuiet, 0, "CKivVideoRenderer::DeliverImage() invalid argument. pData = ",
                    static_cast<const void*>(data), ",iLen = ", length);
        return ZEL_E_INVALIDARG;
    }
    *out = {format, view};
    return ZEL_S_OK;
}

}  // namespace torva
