#pragma once

#include <atomic>
#include <mutex>

#include "CKivGpuTexture.h"
#include "CKivVideoSample.h"
#include "KivGpuData.h"

namespace torva {

class CKivVideoSampleGpuAllocator;

// A picture in graphics memory. The process sees it between MapToRead and UnmapToWrite, which several threads
// may call at once: the last one ends the mapping.
class CKivVideoSampleGpu final : public CKivVideoSample {
public:
    explicit CKivVideoSampleGpu(CKivVideoSampleGpuAllocator* pool);

    // For the pool.
    static bool IsPossible(const KivVideoFormat& format);
    HRESULT CreateDataBasedonDevice(const KivVideoFormat& format);
    int64_t GetSpareCapacity(const KivVideoFormat& format) const;  // in pixels; below 0: it doesn't fit
    void Reset(const KivVideoFormat& format);                      // for the next picture

    KivResult GetBufferPointer(uint8_t**) override { return ZEL_E_NOTIMPL; }
    KivResult GetDataLength(uint32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult SetVideoFormatEx(const KivVideoFormatEx*) override { return ZEL_E_NOTIMPL; }
    KivResult SetVideoFormat(const KivVideoFormat*) override { return ZEL_E_NOTIMPL; }
    KivResult SetDataPointer(uint8_t*) override { return ZEL_E_NOTIMPL; }
    KivResult SetDataLength(uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetPlanePointer(uint8_t*, uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult Reserved29() override { return ZEL_E_NOTIMPL; }
    KivResult RestoreOriginalLayout() override { return ZEL_E_NOTIMPL; }
    KivResult ConvertToRGB32(int32_t, uint8_t*, uint32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult GetTexture(KivGpuData** texture) override;
    KivResult MapToRead() override;
    KivResult UnmapToWrite(bool write_back) override;
    bool IsAbandoned() override { return m_abandoned; }

protected:
    void OnLastRelease() override;

private:
    KivResult Abandon();
    bool CreateStagingTexture(ID3D11Device& device);
    void LayOut(const D3D11_MAPPED_SUBRESOURCE& mapped);
    void EndMapping(ID3D11DeviceContext& context, bool write_back);

    CKivVideoSampleGpuAllocator* const m_gpuPool;
    std::atomic<bool> m_abandoned{true};  // until there is a texture
    CKivGpuTexture m_texture;
    KivGpuData m_data{};

    // Guards all below, and the layout. Held while the device copies: whoever else maps waits for the same.
    std::mutex m_mapMutex;
    CKivGpuTexture m_staging;
    uint32_t m_maps = 0;
    bool m_writeBack = false;  // one of those who ended their mapping wants it
};

}  // namespace torva
