#pragma once

#include <atomic>

#include "CKivVideoSampleAllocator.h"
#include "KivGpuData.h"
#include "KivGraphicsDevice.h"

namespace torva {

class CKivVideoSampleGpu;

// Pictures in the memory of one graphics adapter: ZelBGRA32Flip, and ZelNV12 of even size. There is one such
// pool for each adapter in the process. GetSampleEx gives samples in the process's own memory.
class CKivVideoSampleGpuAllocator final : public CKivVideoSampleAllocator {
public:
    // The adapter's pool, made if there is none.
    static KivResult Get(KivAdapterLuid adapter, uint32_t reduce_interval, uint32_t max_idle,
                         IKivVideoSampleAllocator** out);

    KivResult GetSample(const KivVideoFormat* format, IKivVideoSample** out, bool unused) override;
    KivResult GetSampleBySize(uint32_t, IKivVideoSample**) override { return ZEL_E_NOTIMPL; }
    KivResult GetDevice(KivGpuDevice** device) override;

    void RecycleTexture(CKivVideoSampleGpu* sample);  // as Recycle

protected:
    void OnLastRelease() override;

private:
    CKivVideoSampleGpuAllocator(const LUID& adapter, uint32_t reduce_interval, uint32_t max_idle);

    static KivPtr<CKivVideoSampleGpuAllocator> FindPool(uint64_t adapter);  // with the table's lock held
    bool CreateDeviceBasedonID();
    bool IsDeviceLost();
    KivPtr<CKivVideoSampleGpu> GetTextureSample(const KivVideoFormat& format);

    const LUID m_adapter;
    KivGraphicsDevice m_graphics;
    KivGpuDevice m_device{};
    std::atomic<bool> m_bFatal{false};  // the device was found lost, and with it all that the pool could give
    CKivFreeSamples m_textures;
};

}  // namespace torva
