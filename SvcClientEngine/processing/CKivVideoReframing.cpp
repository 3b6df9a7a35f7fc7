#include "CKivVideoReframing.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "DrawFaces.h"

namespace torva {

CKivVideoReframing::CKivVideoReframing(std::shared_ptr<IFaceModel> model) : m_model(std::move(model)) {}

KivResult CKivVideoReframing::Start(uint32_t, uint8_t, uint8_t, uint8_t) {
    if (!m_start_pause.IsOver()) return ZEL_E_FAIL;
    const bool started = m_model->Start();
    m_start_pause.Tell(started);
    return started ? ZEL_S_OK : ZEL_E_FAIL;
}

KivResult CKivVideoReframing::SetForScalor(IKivVideoSampleAllocator* allocator, uint64_t converter) {
    if (!allocator || converter == 0 || m_converter.Init(nullptr) == 0) return ZEL_E_FAIL;
    m_small = nullptr;
    m_rgb = nullptr;
    const auto get = [&](uint32_t type) {
        const KivVideoFormat format{
            .video_type = type, .width = kFacePictureWidth, .height = kFacePictureHeight};
        KivPtr<IKivVideoSample> sample;
        allocator->GetSample(&format, sample.Out(), true);
        return KivHasPlanes(sample.Get()) ? sample : nullptr;
    };
    KivPtr<IKivVideoSample> small = get(zel::ZelI420), rgb = get(zel::ZelRGB24);
    if (!small || !rgb || KivViewSample(rgb.Get()).strides[0] != kFacePictureWidth * 3)
        return ZEL_E_OUTOFMEMORY;
    m_small = std::move(small);
    m_rgb = std::move(rgb);
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::Process(IKivVideoSample* sample, IKivVideoSample*) {
    if (!sample) return ZEL_E_INVALIDARG;
    const auto begin = std::chrono::steady_clock::now();
    m_cost = 0;
    m_faces.count = 0;
    const KivPictureView picture = KivViewSample(sample);
    m_followed.SetPicture({picture.width, picture.height});
    const KivResult result = FindFaces(picture);
    if (result == ZEL_S_OK) {
        m_followed.Follow(m_faces);
        const auto spent = std::chrono::steady_clock::now() - begin;
        m_cost = static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(spent).count());
        Render(picture);
    }
    KivEndSampleAccess(sample);
    return result;
}

KivResult CKivVideoReframing::FindFaces(const KivPictureView& picture) {
    if (!m_rgb) return ZEL_E_MODULE_INIT;
    if (picture.video_type != zel::ZelI420 || !KivHasPlanes(picture)) return ZEL_E_VIDEO_REFRAMING;
    if (picture.width < kFacePictureWidth || picture.height < kFacePictureHeight) return ZEL_E_MODULE_INIT;
    if (!m_pause.IsOver()) return ZEL_E_FAIL;
    if (const KivResult result = Shrink(picture); result != ZEL_S_OK) return result;
    const bool answered = m_model->FindFaces(KivViewSample(m_rgb.Get()).planes[0], &m_answer);
    m_pause.Tell(answered);
    if (!answered) return ZEL_E_FAIL;
    m_faces = ReadFaces(m_answer, {picture.width, picture.height});
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::Shrink(const KivPictureView& picture) {
    KivPictureView small = picture;
    if (picture.width != kFacePictureWidth || picture.height != kFacePictureHeight) {
        small = KivViewSample(m_small.Get());
        if (const KivResult result = m_converter.DoScale(picture, small); result != ZEL_S_OK) return result;
    }
    return m_converter.DoConvert(small, KivViewSample(m_rgb.Get()));
}

void CKivVideoReframing::Render(const KivPictureView& picture) const {
    if (m_mode == 3) {
        const KivRect window = m_followed.GetWindow();
        DrawWindow(picture, window, m_faces.All());
    } else if (m_mode == 4 && m_faces.count > 0) {
        DrawFace(picture, m_faces.rects[m_followed.GetIndex()]);
    }
}

KivResult CKivVideoReframing::GetCostTime(uint32_t* milliseconds) {
    if (!milliseconds) return ZEL_E_INVALIDARG;
    *milliseconds = m_cost;
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::SetMode(uint32_t mode) {
    m_mode = mode;
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::GetCropWindow(KivRect* window) {
    if (!window) return ZEL_E_INVALIDARG;
    *window = m_mode == 1 ? m_followed.GetFace() : m_followed.GetWindow();
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::GetFaceRects(KivRect* faces, int32_t* count) {
    if (!faces || !count) return ZEL_E_INVALIDARG;
    *count = std::clamp(*count, 0, static_cast<int32_t>(m_faces.count));
    std::copy_n(m_faces.rects.begin(), *count, faces);
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::GetFaceValues(uint64_t* values, int32_t* count) {
    if (!values || !count) return ZEL_E_INVALIDARG;
    *count = std::clamp(*count, 0, static_cast<int32_t>(m_faces.count));
    std::fill_n(values, *count, 0);
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::GiveZeros(uint32_t* values, size_t count, int32_t face) const {
    if (!values || face < 0 || face >= static_cast<int32_t>(m_faces.count)) return ZEL_E_INVALIDARG;
    std::fill_n(values, count, 0);
    return ZEL_S_OK;
}

KivResult CKivVideoReframing::GetPointSetA(uint32_t* points, int32_t face) {
    return GiveZeros(points, 20, face);
}
KivResult CKivVideoReframing::GetPointSetB(uint32_t* points, int32_t face) {
    return GiveZeros(points, 12, face);
}
KivResult CKivVideoReframing::GetFaceRecord(uint32_t* values, int32_t face) {
    return GiveZeros(values, 10, face);
}

}  // namespace torva
