#include "CKivVideoSampleAllocator.h"

#include <new>

#include "CKivVideoSample.h"
#include "KivLog.h"
#include "KivPictureLayout.h"
#include "KivPictureView.h"
#include "KivSideData.h"

namespace torva {

namespace {

// Of an I420 sample, which others may have implemented.
KivResult ReadPlanes(IKivVideoSample* sample, KivPictureView& picture) {
    uint32_t count = 0;
    KivResult result = sample->GetPlaneCount(&count);
    if (result == ZEL_S_OK && count != 3) result = ZEL_E_INVALIDARG;
    for (uint32_t i = 0; result == ZEL_S_OK && i < 3; ++i) {
        result = sample->GetPlaneStride(&picture.strides[i], i);
        if (result == ZEL_S_OK) result = sample->GetPlanePointer(&picture.planes[i], i);
        if (result == ZEL_S_OK && !picture.planes[i]) result = ZEL_E_POINTER;
    }
    return result;
}

}  // namespace

CKivVideoSampleAllocator::CKivVideoSampleAllocator(uint32_t alignment, uint32_t reduce_interval,
                                                   uint32_t max_idle)
    : m_alignment(alignment), m_free(reduce_interval, max_idle) {}

KivResult CKivVideoSampleAllocator::GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool) {
    if (!format) return ZEL_E_INVALIDARG;
    return GetPrepared(*format, KivCalcVideoFrameSizeEx(*format), out);
}

KivResult CKivVideoSampleAllocator::GetSample(const KivVideoFormat* format, IKivVideoSample** out, bool) {
    if (!format) return ZEL_E_INVALIDARG;
    const uint64_t size = KivCalcVideoFrameSize(*format);
    if (size == 0) {
        KivLog(0, "CKivVideoSampleAllocator::GetSample ulSize =", size, ", format = ", format->width, "x",
               format->height);
        return ZEL_E_OUTOFMEMORY;
    }
    return GetPrepared({.format = *format}, size, out);
}

KivResult CKivVideoSampleAllocator::GetSampleBySize(uint32_t size, IKivVideoSample** out) {
    return GetPrepared({}, size, out);
}

KivResult CKivVideoSampleAllocator::GetPrepared(const KivVideoFormatEx& format, uint64_t size,
                                                IKivVideoSample** out) {
    if (!out) return ZEL_E_INVALIDARG;
    if (size > kKivMaxPictureSize) return ZEL_E_OUTOFMEMORY;
    KivPtr<CKivVideoSample> sample = GetFreeSample_MostSharing(size);
    if (!sample) sample = KivPtr(new (std::nothrow) CKivVideoSample(m_alignment, this));
    if (!sample) {
        KivLog(0, "CKivVideoSampleAllocator::GetSample new sample failed ");
        return ZEL_E_OUTOFMEMORY;
    }
    AddRef();
    if (!sample->Prepare(format, static_cast<uint32_t>(size))) return ZEL_E_OUTOFMEMORY;
    *out = sample.Detach();
    return ZEL_S_OK;
}

KivPtr<CKivVideoSample> CKivVideoSampleAllocator::GetFreeSample_MostSharing(uint64_t size) {
    // The reserved prefix is not counted: a sample that just fits may still have to grow.
    const uint64_t need =
        m_alignment > 1 ? (size + m_alignment - 1) / m_alignment * m_alignment + m_alignment : size;
    const auto get_spare = [need](const CKivVideoSample& sample) {
        return static_cast<int64_t>(sample.GetCapacity() - need);
    };
    return KivAdopt(m_free.Take(get_spare, true));
}

void CKivVideoSampleAllocator::Recycle(CKivVideoSample* sample) {
    if (m_free.Add(sample)) Release();
}

KivResult CKivVideoSampleAllocator::DuplicateSample(IKivVideoSample* source, IKivVideoSample** out) {
    if (!source || !out) {
        KivLog(4, "CKivVideoSampleAllocator::DuplicateSample Invalid arguments");
        return ZEL_E_INVALIDARG;
    }
    KivVideoFormat format;
    KivResult result = source->GetVideoFormat(&format);
    if (result != ZEL_S_OK) return result;
    if (format.video_type != zel::ZelI420) {
        KivLog(4, "CKivVideoSampleAllocator::DuplicateSample Unsupported video type: ", format.video_type);
        return ZEL_E_INVALIDARG;
    }
    KivPtr<IKivVideoSample> copy;
    result = GetSample(&format, copy.Out(), true);
    if (result != ZEL_S_OK) {
        KivLog(4, "CKivVideoSampleAllocator::DuplicateSample GetSample failed, ret=", result);
        return result;
    }
    KivPictureView from{format.video_type, format.width, format.height, {}, {}};
    KivPictureView to = from;
    result = ReadPlanes(source, from);
    if (result == ZEL_S_OK) result = ReadPlanes(copy.Get(), to);
    if (result != ZEL_S_OK) return result;
    KivCopyPicture(from, to);
    KivCopyRegions(source, copy.Get());
    *out = copy.Detach();
    return ZEL_S_OK;
}

KivResult CreateVideoSampleAllocator2(uint32_t alignment, IKivVideoSampleAllocator** out,
                                      uint32_t reduce_interval, uint32_t max_idle) {
    if (!out) return ZEL_E_INVALIDARG;
    auto* pool = new (std::nothrow) CKivVideoSampleAllocator(alignment, reduce_interval, max_idle);
    if (!pool) return ZEL_E_OUTOFMEMORY;
    pool->AddRef();
    *out = pool;
    return ZEL_S_OK;
}

KivResult CreateVideoSampleAllocator(uint32_t alignment, IKivVideoSampleAllocator** out) {
    return CreateVideoSampleAllocator2(alignment, out, 10000, 10000);
}

}  // namespace torva
