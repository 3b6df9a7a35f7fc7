#include "CKivVideoSampleGpu.h"

#include <thread>

#include "CKivVideoSampleGpuAllocator.h"
#include "KivLog.h"
#include "KivSystemObject.h"
#include "KoTime.h"

namespace torva {

namespace {

constexpr uint64_t kLongestWait = 6000;  // ms, for a device that is still drawing

D3D11_BOX ToBox(const KivGpuRegion& region) {
    return {region.left, region.top, region.front, region.right, region.bottom, region.back};
}

// Waits for what is drawn on it.
HRESULT Map(ID3D11DeviceContext& context, ID3D11Texture2D* texture, D3D11_MAPPED_SUBRESOURCE& mapped) {
    const uint64_t begin = KivNowMs();
    HRESULT result;
    do {
        result = context.Map(texture, 0, D3D11_MAP_READ_WRITE, D3D11_MAP_FLAG_DO_NOT_WAIT, &mapped);
        if (result == DXGI_ERROR_WAS_STILL_DRAWING) std::this_thread::yield();
    } while (result == DXGI_ERROR_WAS_STILL_DRAWING && KivNowMs() - begin < kLongestWait);
    return result;
}

}  // namespace

CKivVideoSampleGpu::CKivVideoSampleGpu(CKivVideoSampleGpuAllocator* pool)
    : CKivVideoSample(0, pool), m_gpuPool(pool) {}

void CKivVideoSampleGpu::OnLastRelease() {
    KivGpuDevice* device = nullptr;
    if (m_gpuPool->GetDevice(&device) == ZEL_S_OK) {
        std::lock_guard lock(m_mapMutex);
        if (m_maps != 0) EndMapping(*device->context, false);  // nobody is left who could
    }
    BeginAnew();
    m_gpuPool->RecycleTexture(this);
}

bool CKivVideoSampleGpu::IsPossible(const KivVideoFormat& format) {
    return format.video_type == zel::ZelBGRA32Flip ||
           (format.video_type == zel::ZelNV12 && (format.width | format.height) % 2 == 0);
}

HRESULT CKivVideoSampleGpu::CreateDataBasedonDevice(const KivVideoFormat& format) {
    KivGpuDevice* device = nullptr;
    if (m_gpuPool->GetDevice(&device) != ZEL_S_OK) {
        KivLog(0, "CKivVideoSampleGpu::CreateDataBasedonDevice pDevice is nullptr");
        return E_FAIL;
    }
    const bool nv12 = format.video_type == zel::ZelNV12;
    D3D11_TEXTURE2D_DESC description{};
    description.Width = format.width;
    description.Height = format.height;
    description.MipLevels = description.ArraySize = description.SampleDesc.Count = 1;
    description.Format = nv12 ? DXGI_FORMAT_NV12 : DXGI_FORMAT_B8G8R8A8_UNORM;
    description.Usage = D3D11_USAGE_DEFAULT;
    description.BindFlags = D3D11_BIND_RENDER_TARGET;
    description.MiscFlags = D3D11_RESOURCE_MISC_SHARED;
    HRESULT result = m_texture.Create(*device->device, description);
    if (FAILED(result)) {
        KivLog(0, "CKivVideoSampleGpu::CreateDataBasedonDevice CreateTexture2D hr= ", result);
        return result;
    }
    if (nv12) {
        KivLog(1, "CKivVideoSampleGpu::CreateDataBasedonDevice desc.Format = ", description.Format,
               "cannot be shared with different devices");
    } else if (const auto resource = KivQueryObject<IDXGIResource>(m_texture.Get(), IID_IDXGIResource)) {
        result = resource->GetSharedHandle(&m_data.shared_handle);
        if (FAILED(result)) {
            KivLog(1, "CKivVideoSampleGpu::CreateDataBasedonDevice GetSharedHandle hr= ", result);
            m_data.shared_handle = nullptr;
        }
    }
    m_data.texture = m_texture.Get();
    m_data.width = format.width;
    m_data.height = format.height;
    m_layout.format.video_type = format.video_type;
    m_abandoned = false;
    return S_OK;
}

int64_t CKivVideoSampleGpu::GetSpareCapacity(const KivVideoFormat& format) const {
    if (m_abandoned || format.video_type != m_layout.format.video_type || format.width > m_data.width ||
        format.height > m_data.height)
        return -1;
    return int64_t{m_data.width} * m_data.height - int64_t{format.width} * format.height;
}

void CKivVideoSampleGpu::Reset(const KivVideoFormat& format) {
    ForgetSideData();
    m_layout.format = format;
    m_data.region = {0, 0, 0, format.width, format.height, 1};
    m_data.dirty = 1;
}

KivResult CKivVideoSampleGpu::GetTexture(KivGpuData** texture) {
    if (m_abandoned) return ZEL_E_GPU;
    if (!texture) return ZEL_E_INVALIDARG;
    *texture = &m_data;
    return ZEL_S_OK;
}

KivResult CKivVideoSampleGpu::Abandon() {
    m_abandoned = true;
    return ZEL_E_GPU;
}

KivResult CKivVideoSampleGpu::MapToRead() {
    if (m_abandoned) return ZEL_E_GPU;
    std::lock_guard lock(m_mapMutex);
    if (m_maps != 0) {
        ++m_maps;
        return ZEL_S_OK;
    }
    KivGpuDevice* device = nullptr;
    if (m_gpuPool->GetDevice(&device) != ZEL_S_OK) {
        KivLog(0, "CKivVideoSampleGpu::MapToRead pDevice(", static_cast<void*>(device), ") or pGpuData(",
               static_cast<void*>(&m_data), ") is nullptr");
        return Abandon();
    }
    if (!m_staging.Get() && !CreateStagingTexture(*device->device)) return Abandon();
    if (m_data.dirty != 0) {
        const D3D11_BOX region = ToBox(m_data.region);
        device->context->CopySubresourceRegion(m_staging.Get(), 0, 0, 0, 0, m_texture.Get(), 0, &region);
        m_data.dirty = 0;
    }
    D3D11_MAPPED_SUBRESOURCE mapped{};
    const HRESULT result = Map(*device->context, m_staging.Get(), mapped);
    if (FAILED(result)) {
        KivLog(0, "CKivVideoSampleGpu::MapToRead CreateTexture2D hr= ", result);
        return Abandon();
    }
    LayOut(mapped);
    m_maps = 1;
    return ZEL_S_OK;
}

bool CKivVideoSampleGpu::CreateStagingTexture(ID3D11Device& device) {
    D3D11_TEXTURE2D_DESC description{};
    m_texture.Get()->GetDesc(&description);
    description.Usage = D3D11_USAGE_STAGING;
    description.BindFlags = description.MiscFlags = 0;
    description.CPUAccessFlags = D3D11_CPU_ACCESS_READ | D3D11_CPU_ACCESS_WRITE;
    const HRESULT result = m_staging.Create(device, description);
    if (FAILED(result)) {
        KivLog(0, "CKivVideoSampleGpu::MapToRead CreateTexture2D hr= ", result);
        return false;
    }
    m_data.staging_texture = m_staging.Get();
    m_data.dirty = 1;
    return true;
}

void CKivVideoSampleGpu::LayOut(const D3D11_MAPPED_SUBRESOURCE& mapped) {
    m_layout.data = static_cast<uint8_t*>(mapped.pData);
    m_layout.pitch = mapped.RowPitch;
    if (m_layout.format.video_type != zel::ZelNV12) return;
    m_layout.planar = 1;
    m_layout.plane_count = 2;
    m_layout.planes = {m_layout.data, m_layout.data + size_t{mapped.RowPitch} * m_data.height};
    m_layout.strides = {mapped.RowPitch, mapped.RowPitch};
}

KivResult CKivVideoSampleGpu::UnmapToWrite(bool write_back) {
    if (m_abandoned) return ZEL_E_GPU;
    std::lock_guard lock(m_mapMutex);
    if (m_maps == 0) return ZEL_S_OK;
    m_writeBack |= write_back;
    if (m_maps > 1) {
        --m_maps;
        return ZEL_S_OK;
    }
    KivGpuDevice* device = nullptr;
    if (m_gpuPool->GetDevice(&device) != ZEL_S_OK) {
        KivLog(0, "CKivVideoSampleGpu::UnmapToWrite pDevice(", static_cast<void*>(device), ") or pGpuData(",
               static_cast<void*>(&m_data), ") is nullptr");
        return Abandon();
    }
    EndMapping(*device->context, m_writeBack);
    return ZEL_S_OK;
}

void CKivVideoSampleGpu::EndMapping(ID3D11DeviceContext& context, bool write_back) {
    context.Unmap(m_staging.Get(), 0);
    if (write_back) {
        const D3D11_BOX region = ToBox(m_data.region);
        context.CopySubresourceRegion(m_texture.Get(), 0, 0, 0, 0, m_staging.Get(), 0, &region);
        m_data.dirty = 0;
    }
    const KivVideoFormat format = m_layout.format;
    m_layout = {};
    m_layout.format = format;
    m_maps = 0;
    m_writeBack = false;
}

}  // namespace torva
