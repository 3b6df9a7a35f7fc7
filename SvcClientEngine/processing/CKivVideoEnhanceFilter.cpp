/*
 * Applies a subclass's tone curve to a BGRA32 copy of a picture. Both Process overloads count the
 * picture, ask ChooseCurve and let Make convert and map the copy; the source's pixels are not
 * written. Null comes back when no curve is chosen and also when a conversion fails, so a failure
 * looks like a picture that stays as it is.
 */
#include "CKivVideoEnhanceFilter.h"

#include <utility>

#include "KivSideData.h"
#include "KoTrace.h"
#include "MapBytes.h"

namespace torva {
namespace {

void Apply(const ToneCurve& curve, const KivPictureView& bgra) {
    const kivvp::BytePlane plane{bgra.planes[0], static_cast<int32_t>(bgra.strides[0])};
    // Each pixel has four bytes, so the fourth goes through the curve too. Source and target are
    // the same plane.
    kivvp::MapBytes(plane, plane, static_cast<int32_t>(4 * bgra.width), static_cast<int32_t>(bgra.height),
                    curve);
}

}  // namespace

CKivVideoEnhanceFilter::CKivVideoEnhanceFilter(KivPtr<IKivVideoSampleAllocator> pool, Places places)
    : m_maker(std::move(pool)), m_places(places) {}

KivResult CKivVideoEnhanceFilter::Init() {
    return m_maker.ChooseConverter(false) ? ZEL_S_OK : ZEL_E_FAIL;
}

KivPtr<IKivVideoSample> CKivVideoEnhanceFilter::Process(IKivVideoSample* picture) {
    ++m_seen;
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    const KivPictureView view = KivViewSample(picture);
    // Without planes the subclass isn't asked, so ChooseCurve can count on having pixels to read.
    const ToneCurve* const curve = KivHasPlanes(view) ? ChooseCurve(view, format.timestamp) : nullptr;
    if (!curve) return nullptr;
    KivPtr<IKivVideoSample> made = Make(view, format, *curve, m_places.sample);
    if (made) KivCopySideData(picture, made.Get());
    return made;
}

KivPtr<IKivVideoSample> CKivVideoEnhanceFilter::Process(const VideoRawDataPack& pack) {
    ++m_seen;
    const KivPictureView view = KivViewPack(pack);
    const ToneCurve* const curve = KivHasPlanes(view) ? ChooseCurve(view, pack.format.timestamp) : nullptr;
    if (!curve) return nullptr;
    KivVideoFormat format = pack.format;
    format.frame_rate = 30;
    if (pack.rotation == 0) return Make(view, format, *curve, m_places.pack);
    // The turned picture is I420, which Make takes without a further step in between.
    format.video_type = zel::ZelI420;
    KivPtr<IKivVideoSample> turned;
    if (m_maker.Turn(view, format, pack.rotation, &turned) != ZEL_S_OK) return nullptr;
    return Make(KivViewSample(turned.Get()), format, *curve, m_places.pack);
}

// The format gives what the size and the type don't.
KivPtr<IKivVideoSample> CKivVideoEnhanceFilter::Make(KivPictureView source, KivVideoFormat format,
                                                     const ToneCurve& curve, uint32_t place) {
    // i420 has to live to the end of the function, because source becomes a view of its memory.
    KivPtr<IKivVideoSample> i420, made;
    if (source.video_type != zel::ZelI420 && source.video_type != zel::ZelBGRA32) {
        format.video_type = zel::ZelI420;
        if (m_maker.Make(source, format, &i420) != ZEL_S_OK) return nullptr;
        source = KivViewSample(i420.Get());
    }
    format.video_type = zel::ZelBGRA32;
    const KivResult result = m_maker.Make(source, format, &made);
    // Only a missing sample is reported; other failures just give null.
    if (result == ZEL_E_OUTOFMEMORY) KoReportAssertion("KivVideoEnhancement", place, "nullptr != pDstSample");
    if (result != ZEL_S_OK) return nullptr;
    Apply(curve, KivViewSample(made.Get()));
    ++m_made;
    return made;
}

}  // namespace torva
