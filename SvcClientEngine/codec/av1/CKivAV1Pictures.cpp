#include "CKivAV1Pictures.h"

#include <algorithm>
#include <cstring>

#include "IKivVideoSample.h"

namespace torva {
namespace {

constexpr uint32_t kAlignment = DAV1D_PICTURE_ALIGNMENT;
constexpr int kLargestSide = 8192;
constexpr uint32_t kWholeBlocks = 128;  // dav1d writes whole blocks of so many columns and rows
// Behind each row, and with it behind each plane: a plane begins up to 63 bytes into its place, so that any
// pool's memory will do, and dav1d may touch 64 bytes behind its end.
constexpr uint32_t kRoom = 2 * kAlignment;

constexpr uint32_t RoundUp(uint32_t value, uint32_t step) {
    return (value + step - 1) / step * step;
}

uint32_t GetVideoTypeOf(const Dav1dPicture& picture) {
    if (picture.p.bpc != 8) return zel::ZelVideoTypeNone;
    if (picture.p.layout == DAV1D_PIXEL_LAYOUT_I400 || picture.p.layout == DAV1D_PIXEL_LAYOUT_I420)
        return zel::ZelI420;
    const Dav1dSequenceHeader& header = *picture.seq_hdr;
    const bool rgb = picture.p.layout == DAV1D_PIXEL_LAYOUT_I444 && header.profile == 1 &&
                     header.pri == DAV1D_COLOR_PRI_BT709 && header.trc == DAV1D_TRC_BT709 &&
                     header.mtrx == DAV1D_MC_IDENTITY;
    return rgb ? zel::ZelRGBPlanar : zel::ZelVideoTypeNone;
}

uint8_t* Align(uint8_t* plane) {
    return plane + (-reinterpret_cast<uintptr_t>(plane) & (kAlignment - 1));
}

// Pools of hosts may lay pictures out in their own way, also with rows that lie upwards.
bool IsLaidOutAs(const KivVideoFormatEx& format, const KivPictureView& picture) {
    for (int i = 0; i < 3; ++i) {
        const auto stride = static_cast<int32_t>(picture.strides[i]);
        if (!picture.planes[i] || stride < static_cast<int32_t>(format.strides[i]) || stride % kAlignment != 0)
            return false;
    }
    return picture.strides[1] == picture.strides[2];
}

}  // namespace

// Three of the largest, or twelve of up to 4096 x 2176 pixels: encoders that look ahead hide up to eight, all
// that the format keeps, in the one that is shown.
bool CKivAV1Pictures::HasTimeFor(const Dav1dPicture& picture) {
    constexpr uint32_t kMost = 3 * kLargest;
    m_pixels += std::max(static_cast<uint32_t>(picture.p.w * picture.p.h), kMost / 12);
    return m_pixels <= kMost;
}

int CKivAV1Pictures::Allocate(Dav1dPicture* picture, void* cookie) {
    constexpr int kRefused = -1;
    auto* const pictures = static_cast<CKivAV1Pictures*>(cookie);
    const uint32_t video_type = GetVideoTypeOf(*picture);
    if (video_type == zel::ZelVideoTypeNone || std::max(picture->p.w, picture->p.h) > kLargestSide ||
        !pictures->HasTimeFor(*picture))
        return kRefused;
    const uint32_t width = RoundUp(static_cast<uint32_t>(picture->p.w), kWholeBlocks);
    const uint32_t height = RoundUp(static_cast<uint32_t>(picture->p.h), kWholeBlocks);
    const uint32_t second = (video_type == zel::ZelI420 ? width / 2 : width) + kRoom;
    const KivVideoFormatEx format{.format = {.video_type = video_type, .width = width, .height = height},
                                  .planar = 1,
                                  .plane_count = 3,
                                  .strides = {width + 2 * kRoom, second, second}};
    KivPtr<IKivVideoSample> sample;
    if (pictures->m_pool->GetSampleEx(&format, sample.Out(), true) != ZEL_S_OK) return kRefused;
    const KivPictureView place = KivViewSample(sample.Get());
    if (!IsLaidOutAs(format, place)) return kRefused;

    for (int i = 0; i < 3; ++i) picture->data[i] = Align(place.planes[i]);
    picture->stride[0] = place.strides[0];
    picture->stride[1] = place.strides[1];
    if (picture->p.layout == DAV1D_PIXEL_LAYOUT_I400) {
        for (int i = 1; i < 3; ++i)
            std::memset(picture->data[i], 128, size_t{place.strides[i]} * (height / 2) - kRoom);
    }
    picture->allocator_data = sample.Detach();
    return 0;
}

void CKivAV1Pictures::Release(Dav1dPicture* picture, void*) {
    static_cast<IKivVideoSample*>(picture->allocator_data)->Release();
}

KivPictureView CKivAV1Pictures::View(const Dav1dPicture& picture) {
    const auto plane = [&](int i) { return static_cast<uint8_t*>(picture.data[i]); };
    const auto first = static_cast<uint32_t>(picture.stride[0]);
    const auto second = static_cast<uint32_t>(picture.stride[1]);
    // RGB streams carry red, green and blue in this order, as the encoder's library gets them.
    return {GetVideoTypeOf(picture),
            static_cast<uint32_t>(picture.p.w),
            static_cast<uint32_t>(picture.p.h),
            {plane(0), plane(1), plane(2)},
            {first, second, second}};
}

}  // namespace torva
