#pragma once

#include "CKivFreeSamples.h"
#include "CPnUnknown.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"

namespace torva {

// Makes samples, takes them back and gives them out again. Any thread may use it.
class CKivVideoSampleAllocator : public CPnUnknown<IKivVideoSampleAllocator> {
public:
    CKivVideoSampleAllocator(uint32_t alignment, uint32_t reduce_interval, uint32_t max_idle);

    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool unused) override;
    KivResult GetSample(const KivVideoFormat* format, IKivVideoSample** out, bool unused) override;
    KivResult GetSampleBySize(uint32_t size, IKivVideoSample** out) override;
    KivResult Reserved7() override { return ZEL_E_NOTIMPL; }
    KivResult DuplicateSample(IKivVideoSample* source, IKivVideoSample** out) override;
    KivResult GetDevice(KivGpuDevice**) override { return ZEL_E_NOTIMPL; }

    // For the last Release of a sample, which may be the last of the pool too.
    void Recycle(CKivVideoSample* sample);

private:
    KivResult GetPrepared(const KivVideoFormatEx& format, uint64_t size, IKivVideoSample** out);
    KivPtr<CKivVideoSample> GetFreeSample_MostSharing(uint64_t size);

    const uint32_t m_alignment;
    CKivFreeSamples m_free;
};

}  // namespace torva
