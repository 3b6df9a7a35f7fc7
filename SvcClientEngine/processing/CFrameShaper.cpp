/*
 * Gives a picture its outgoing shape, size and type by replacing the caller's pointer. Shape has
 * PlanFrame work out which part of the picture lands where. Without borders, Cut alone makes the
 * new picture; with borders, Draw composes an I420 one and Cut then converts it if another type is
 * wanted. Cut, Draw and Copy get their samples from m_maker, copy the side data and swap the
 * pointer last, so a step that fails leaves the picture it was given.
 */
#include "CFrameShaper.h"

#include <utility>

#include "KivLog.h"
#include "KivSideData.h"
#include "KivVideoProcess.h"

namespace torva {
namespace {

KivPictureView CutView(const KivPictureView& picture, const KivRect& part) {
    return KivCutPicture(picture, static_cast<uint32_t>(part.x), static_cast<uint32_t>(part.y),
                         static_cast<uint32_t>(part.width), static_cast<uint32_t>(part.height));
}

// Regions move with the pixels.
void CopySideData(IKivVideoSample* from, IKivVideoSample* to, const FramePlan& plan) {
    const KivVideoFormat source = KivGetFormat(from);
    if (plan.IsWhole({source.width & ~1u, source.height & ~1u})) return KivCopySideData(from, to);
    KivRect place = plan.place;
    if (!plan.IsScaled()) {
        // Unscaled pixels move by place minus part, so the rectangle passed is the whole source,
        // shifted likewise: with part.x 100 and place.x 20 it begins at -80.
        place = {place.x - plan.part.x, place.y - plan.part.y, static_cast<int32_t>(source.width & ~1u),
                 static_cast<int32_t>(source.height & ~1u)};
    }
    KivCopySideData(from, to, &place);
}

KivResult TellFailure(KivResult result) {
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(
            30, 0,
            "CKivVideoProcessing::Process(IKivVideoSample),Failed to GetSample on VideoSampleAllocator!");
    } else if (result != ZEL_S_OK) {
        KivLogEvery(30, 0,
                    "CKivVideoProcessing::Process(IKivVideoSample),Failed to do CSC convert, ret=", result);
    }
    return result;
}

}  // namespace

CFrameShaper::CFrameShaper(KivPtr<IKivVideoSampleAllocator> pool, IVideoProcess* scaler)
    : m_maker(std::move(pool)), m_scaler(scaler) {}

KivResult CFrameShaper::Shape(KivPtr<IKivVideoSample>& picture, const FrameWishes& wishes,
                              const KivVideoFormat& output, KivOutputGeometry* geometry) {
    KivVideoFormat format = KivGetFormat(picture.Get());
    const bool keeps_type = wishes.keeps_type || output.video_type == zel::ZelVideoTypeNone;
    const uint32_t video_type = keeps_type ? format.video_type : output.video_type;
    // Clearing the lowest bit turns 641 into 640. An output without a type keeps the picture's
    // type but still gets even sides, since only the wish decides here.
    const uint32_t sides = wishes.keeps_type ? ~0u : ~1u;  // new pictures have even ones
    const KivPictureSize size{format.width & sides, format.height & sides};
    // A side of 1 has been rounded down to 0 and ends here, before any planning.
    if (size.width == 0 || size.height == 0) return ZEL_E_INVALIDARG;

    FramePlan plan;
    if (const KivResult result = PlanFrame(size, wishes, &plan); result != ZEL_S_OK) {
        if (result == ZEL_E_FAIL) {
            KivLogEvery(
                30, 0,
                "CKivVideoProcessing::Process(IKivVideoSample), Cropping Processing failure!, video_type = ",
                format.video_type, ", width = ", size.width, ", height = ", size.height);
        }
        return result;
    }
    if (plan.HasBorders()) {
        if (wishes.resize_method == KIV_RESIZE_FIT && !wishes.immersive) {
            format.frame_rate = output.frame_rate;
            format.rotation = output.rotation;
            format.extra = output.extra;
        }
        const KivResult result = Draw(picture, plan, format);
        if (result == ZEL_S_OK) {
            const uint32_t drawn_type = output.video_type ? output.video_type : uint32_t{zel::ZelI420};
            *geometry = plan.geometry;
            // The drawn picture is planned as a whole, so this Cut only changes the type and does
            // nothing if I420 is wanted. The geometry is set by now, even should the conversion
            // fail.
            return TellFailure(Cut(picture, PlanWhole(plan.output), drawn_type));
        }
        // Only ZEL_E_FAIL leads to the fallback. Draw has left the picture untouched then, so it
        // can still go out whole, without borders or scaling.
        if (result != ZEL_E_FAIL) return TellFailure(result);
        plan = PlanWhole(size);  // better than no picture
    }
    *geometry = plan.geometry;
    return TellFailure(Cut(picture, plan, video_type));
}

KivResult CFrameShaper::Cut(KivPtr<IKivVideoSample>& picture, const FramePlan& plan, uint32_t video_type) {
    KivVideoFormat format = KivGetFormat(picture.Get());
    // Compared with the true size, not the rounded one: a picture 641 wide that was planned as 640
    // is still cut, even if its type is right.
    if (format.video_type == video_type && plan.IsWhole({format.width, format.height})) return ZEL_S_OK;
    format.video_type = video_type;
    KivPtr<IKivVideoSample> cut;
    const KivResult result = m_maker.Make(CutView(KivViewSample(picture.Get()), plan.part), format, &cut);
    if (result != ZEL_S_OK) return result;
    CopySideData(picture.Get(), cut.Get(), plan);
    picture = std::move(cut);
    return ZEL_S_OK;
}

// Only I420 is drawn between borders. ZEL_E_FAIL: it can't be scaled.
KivResult CFrameShaper::Draw(KivPtr<IKivVideoSample>& picture, const FramePlan& plan, KivVideoFormat format) {
    KivPtr<IKivVideoSample> source = picture, drawn;
    if (format.video_type != zel::ZelI420) {
        format.video_type = zel::ZelI420;
        // The whole picture is converted, not just the part, because plan.part counts from the
        // picture's own corner.
        const KivResult result = m_maker.Make(KivViewSample(picture.Get()), format, &source);
        if (result != ZEL_S_OK) return result;
    }
    format.width = plan.output.width;
    format.height = plan.output.height;
    if (const KivResult result = m_maker.GetSample(format, &drawn); result != ZEL_S_OK) return result;
    const KivPictureView whole = KivViewSample(drawn.Get());
    // Paints what lies outside the place, which the copy or the scaler below doesn't write.
    KivPaintAround(whole, static_cast<uint32_t>(plan.place.x), static_cast<uint32_t>(plan.place.y),
                   static_cast<uint32_t>(plan.place.width), static_cast<uint32_t>(plan.place.height));
    const KivPictureView from = CutView(KivViewSample(source.Get()), plan.part);
    const KivPictureView to = CutView(whole, plan.place);
    if (!plan.IsScaled()) {
        KivCopyPicture(from, to);
    } else if (!Scale(from, to)) {
        return ZEL_E_FAIL;
    }
    // Taken from picture rather than source, which may be the converted copy and was given no side
    // data here.
    CopySideData(picture.Get(), drawn.Get(), plan);
    picture = std::move(drawn);
    return ZEL_S_OK;
}

bool CFrameShaper::Scale(const KivPictureView& from, const KivPictureView& to) {
    if (!m_scaler) return false;
    const VPPictureInfo source = KivDescribeForVideoProcess(from);
    VPPictureInfo destination = KivDescribeForVideoProcess(to);
    const int32_t result = m_scaler->Process(VP_METHOD_SCALE, &source, &destination, 0);
    if (result == VP_RET_SUCCESS) return true;
    KivLogEvery(30, 0, "CKivVideoProcessing::Process(IKivVideoSample), downsample failure!, ret=", result);
    return false;
}

// Format and size stay the same, so the side data go over without a placement. Other holders of
// the old sample keep it unchanged.
KivResult CFrameShaper::Copy(KivPtr<IKivVideoSample>& picture) {
    const KivVideoFormat format = KivGetFormat(picture.Get());
    KivPtr<IKivVideoSample> copy;
    const KivResult result = m_maker.Copy(KivViewSample(picture.Get()), format, &copy);
    if (result != ZEL_S_OK) return result;
    KivCopySideData(picture.Get(), copy.Get());
    picture = std::move(copy);
    return ZEL_S_OK;
}

}  // namespace torva
