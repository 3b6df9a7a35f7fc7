#include "CKivVideoSampleGpuAllocator.h"

#include <map>
#include <memory>
#include <new>

#include "CKivVideoSampleGpu.h"
#include "KivLog.h"
#include "KivSystemObject.h"
#include "d3d10.h"

namespace torva {

namespace {

std::mutex g_poolsMutex;                                   // a leaf
std::map<uint64_t, CKivVideoSampleGpuAllocator*> g_pools;  // by adapter; not referenced

uint64_t GetKey(const LUID& adapter) {
    return uint64_t{static_cast<uint32_t>(adapter.HighPart)} << 32 | adapter.LowPart;
}

}  // namespace

KivResult CKivVideoSampleGpuAllocator::Get(KivAdapterLuid wanted, uint32_t reduce_interval, uint32_t max_idle,
                                           IKivVideoSampleAllocator** out) {
    LUID adapter{};
    adapter.LowPart = wanted.low;
    adapter.HighPart = wanted.high;
    if (GetKey(adapter) == 0) {
        const KivPtr<IDXGIAdapter1> first = KivFindAdapter([](IDXGIAdapter1&) { return true; });
        if (!first) return ZEL_E_INVALIDARG;
        adapter = KivGetLuid(*first);
    }
    KivPtr<CKivVideoSampleGpuAllocator> pool;
    {
        std::lock_guard lock(g_poolsMutex);
        pool = FindPool(GetKey(adapter));
    }
    if (!pool) {
        const KivPtr made(new (std::nothrow) CKivVideoSampleGpuAllocator(adapter, reduce_interval, max_idle));
        if (!made) return ZEL_E_OUTOFMEMORY;
        if (!made->CreateDeviceBasedonID()) return ZEL_E_PLATFORM;
        std::lock_guard lock(g_poolsMutex);
        pool = FindPool(GetKey(adapter));  // another thread may have been faster
        if (!pool) {
            g_pools[GetKey(adapter)] = made.Get();
            pool = made;
        }
    }
    *out = pool.Detach();
    return ZEL_S_OK;
}

KivPtr<CKivVideoSampleGpuAllocator> CKivVideoSampleGpuAllocator::FindPool(uint64_t adapter) {
    const auto found = g_pools.find(adapter);
    if (found == g_pools.end() || found->second->m_bFatal || !found->second->AddRefIfAlive()) return nullptr;
    return KivAdopt(found->second);
}

CKivVideoSampleGpuAllocator::CKivVideoSampleGpuAllocator(const LUID& adapter, uint32_t reduce_interval,
                                                         uint32_t max_idle)
    : CKivVideoSampleAllocator(0, reduce_interval, max_idle),
      m_adapter(adapter),
      m_textures(reduce_interval, max_idle) {}

void CKivVideoSampleGpuAllocator::OnLastRelease() {
    {
        std::lock_guard lock(g_poolsMutex);
        const auto found = g_pools.find(GetKey(m_adapter));
        if (found != g_pools.end() && found->second == this) g_pools.erase(found);
    }
    delete this;
}

bool CKivVideoSampleGpuAllocator::CreateDeviceBasedonID() {
    const KivPtr<IDXGIAdapter1> adapter = KivFindAdapter(
        [&](IDXGIAdapter1& candidate) { return KivIsSameLuid(KivGetLuid(candidate), m_adapter); });
    if (!adapter) return false;
    m_graphics = KivCreateGraphicsDevice(adapter.Get());
    if (m_graphics.without_11_1)
        KivLogThis(1,
                   "CKivVideoSampleGpuAllocator::CreateDeviceBasedonID failed, D3D_FEATURE_LEVEL_11_1 is not "
                   "supported.");
    if (FAILED(m_graphics.result)) {
        KivLogThis(1, "CKivVideoSampleGpuAllocator::CreateDeviceBasedonID failed, hr = ", m_graphics.result);
        return false;
    }
    if (!m_graphics.IsLevel11()) {
        KivLogThis(1,
                   "CKivVideoSampleGpuAllocator::CreateDeviceBasedonID Feature Level 11.0 and 11.1 are not "
                   "supported.");
        return false;
    }
    // Samples are mapped on the threads that use them.
    if (const auto context = KivQueryObject<ID3D10Multithread>(m_graphics.context.Get(), IID_ID3D10Multithread))
        context->SetMultithreadProtected(TRUE);
    m_device = {m_graphics.device.Get(), m_graphics.context.Get()};
    return true;
}

KivResult CKivVideoSampleGpuAllocator::GetDevice(KivGpuDevice** device) {
    if (!device) return ZEL_E_INVALIDARG;
    *device = &m_device;
    return ZEL_S_OK;
}

KivResult CKivVideoSampleGpuAllocator::GetSample(const KivVideoFormat* format, IKivVideoSample** out, bool) {
    if (!format || !out) return ZEL_E_INVALIDARG;
    if (IsDeviceLost()) return ZEL_E_GPU;  // also the free textures show nothing any more
    KivPtr<CKivVideoSampleGpu> sample = GetTextureSample(*format);
    if (!sample) return IsDeviceLost() ? ZEL_E_GPU : ZEL_E_INVALIDARG;
    AddRef();
    sample->Reset(*format);
    *out = sample.Detach();
    return ZEL_S_OK;
}

bool CKivVideoSampleGpuAllocator::IsDeviceLost() {
    const HRESULT reason = m_device.device->GetDeviceRemovedReason();
    if (FAILED(reason) && !m_bFatal.exchange(true))
        KivLogThis(0, "CKivVideoSampleGpuAllocator::GetSample m_bFatal = 1, hr = ", reason);
    return m_bFatal;
}

// With one reference. The pool's own is not counted yet, so nothing may release the sample.
KivPtr<CKivVideoSampleGpu> CKivVideoSampleGpuAllocator::GetTextureSample(const KivVideoFormat& format) {
    if (format.width == 0 || format.height == 0) {
        KivLog(0, "CKivVideoSampleGpuAllocator::GetSample m_bFatal = ", m_bFatal.load(),
               "format = ", format.width, "x", format.height);
        return nullptr;
    }
    if (CKivVideoSampleGpu::IsPossible(format)) {
        const auto get_spare = [&](const CKivVideoSample& sample) {
            return static_cast<const CKivVideoSampleGpu&>(sample).GetSpareCapacity(format);
        };
        if (CKivVideoSample* const free_sample = m_textures.Take(get_spare, false))
            return KivAdopt(static_cast<CKivVideoSampleGpu*>(free_sample));
        // Textures that no picture fits any more, as after a screen was turned, must not keep new ones out.
        if (CKivGpuTexture::GetTotal() > CKivGpuTexture::kLimit) m_textures.Clear();
        if (const uint32_t total = CKivGpuTexture::GetTotal(); total > CKivGpuTexture::kLimit) {
            KivLog(0, "CKivVideoSampleGpuAllocator::GetSample current s_ulSize(", total, "MB) reaches limit(",
                   CKivGpuTexture::kLimit, "MB)");
            return nullptr;
        }
        std::unique_ptr<CKivVideoSampleGpu> sample(new (std::nothrow) CKivVideoSampleGpu(this));
        if (!sample) {
            KivLog(0, "CKivVideoSampleGpuAllocator::GetSample new sample failed ");
            return nullptr;
        }
        if (SUCCEEDED(sample->CreateDataBasedonDevice(format))) return KivPtr(sample.release());
    }
    KivLog(0, "CKivVideoSampleGpuAllocator::GetSample new sample failed with fatal error");
    return nullptr;
}

void CKivVideoSampleGpuAllocator::RecycleTexture(CKivVideoSampleGpu* sample) {
    if (m_textures.Add(sample)) Release();
}

}  // namespace torva
