#include "CCompositeStream.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "KivSideData.h"
#include "TurnKernels.h"

namespace torva {
namespace {

uint32_t GetTurn(uint32_t rotation) {
    return rotation % 90 == 0 ? rotation % 360 : 0;
}

void CopyTurnedMask(IKivVideoSample* source, IKivVideoSample* destination, uint32_t angle) {
    uint32_t width = 0, height = 0;
    const uint8_t* mask = source->GetMask(&width, &height);
    if (!mask) return;
    std::vector<uint8_t> turned(size_t{width} * height);
    const auto columns = static_cast<int32_t>(width), rows = static_cast<int32_t>(height);
    const int32_t turned_columns = angle == 180 ? columns : rows;
    kivvp::TurnPlane(kivvp::kTurnPlain, angle, 1, mask, columns, turned.data(), turned_columns, columns, rows);
    destination->SaveMask(turned.data(), turned_columns, angle == 180 ? rows : columns);
}

}  // namespace

CCompositeStream::CCompositeStream(uint32_t id, KivPtr<IKivVideoSampleAllocator> pool)
    : m_id(id), m_pool(std::move(pool)) {
    m_converter.Init(nullptr);
}

KivResult CCompositeStream::Prepare(IKivVideoSample* source, KivPtr<IKivVideoSample>* out) {
    const KivPictureView picture = KivViewSample(source);
    VideoRawDataPack pack;
    source->GetVideoFormat(&pack.format);
    pack.rotation = GetTurn(pack.format.rotation);
    if (pack.format.video_type == zel::ZelI420 && pack.rotation == 0) {
        *out = KivPtr(source);
        return ZEL_S_OK;
    }
    std::ranges::copy(picture.planes, pack.planes);
    std::ranges::copy(picture.strides, pack.strides);
    KivPtr<IKivVideoSample> made;
    if (const KivResult result = Prepare(pack, &made); result != ZEL_S_OK) return result;
    if (pack.rotation == 0) {
        KivCopySideData(source, made.Get());
    } else {
        KivSharedRegionRecord region;
        if (source->GetImsRectInfo(&region) == ZEL_S_OK) made->SetImsRectInfo(&region);
        CopyTurnedMask(source, made.Get(), pack.rotation);
    }
    *out = std::move(made);
    return ZEL_S_OK;
}

KivResult CCompositeStream::Prepare(const VideoRawDataPack& source, KivPtr<IKivVideoSample>* out) {
    VideoRawDataPack pack = source;
    pack.rotation = GetTurn(source.rotation != 0 ? source.rotation : source.format.rotation);
    KivVideoFormat format = source.format;
    format.video_type = zel::ZelI420;
    format.width &= ~1u;
    format.height &= ~1u;
    format.rotation = 0;
    if (pack.rotation % 180 != 0) std::swap(format.width, format.height);
    if (format.width == 0 || format.height == 0) return ZEL_E_INVALIDARG;
    KivPtr<IKivVideoSample> made;
    m_pool->GetSample(&format, made.Out(), false);
    if (!made) return ZEL_E_OUTOFMEMORY;
    const std::lock_guard lock(m_converter_mutex);
    if (const KivResult result = m_converter.ConvertPack(made.Get(), &pack, 0); result != ZEL_S_OK) {
        return result;
    }
    *out = std::move(made);
    return ZEL_S_OK;
}

void CCompositeStream::Keep(KivPtr<IKivVideoSample> picture) {
    const std::lock_guard lock(m_kept_mutex);
    std::swap(m_kept, picture);
}

KivPtr<IKivVideoSample> CCompositeStream::GetKept() {
    const std::lock_guard lock(m_kept_mutex);
    return m_kept;
}

}  // namespace torva
