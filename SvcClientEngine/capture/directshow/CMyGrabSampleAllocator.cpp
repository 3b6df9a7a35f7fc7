#include "CMyGrabSampleAllocator.h"

#include <utility>

#include "KivLog.h"

namespace torva {

KivPtr<IMemAllocator> CMyGrabSampleAllocator::CreateInstance(IKivVideoSampleAllocator* pool) {
    return KivPtr<IMemAllocator>(new CMyGrabSampleAllocator(pool));
}

CMyGrabSampleAllocator::CMyGrabSampleAllocator(IKivVideoSampleAllocator* pool)
    : CUnknown(nullptr, nullptr), m_pool(pool) {
    KivLogThis(2, "CMyGrabSampleAllocator::CMyGrabSampleAllocator()");
}

CMyGrabSampleAllocator::~CMyGrabSampleAllocator() {
    KivLogThis(2, "CMyGrabSampleAllocator::~CMyGrabSampleAllocator()");
}

HRESULT CMyGrabSampleAllocator::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (id == IID_IMemAllocator || id == IID_IMemAllocatorCallbackTemp || id == IID_IUnknown)
        return GetInterface(static_cast<IMemAllocatorCallbackTemp*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

HRESULT CMyGrabSampleAllocator::SetProperties(ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) {
    if (!request || !actual) return E_POINTER;
    *actual = {};
    std::lock_guard lock(m_mutex);
    if (m_committed) {
        KivLog(1, "CMyGrabSampleAllocator::SetProperties() VFW_E_ALREADY_COMMITTED");
        return VFW_E_ALREADY_COMMITTED;
    }
    if (m_samples.size() != m_free.size()) {
        KivLog(1,
               "CMyGrabSampleAllocator::SetProperties() VFW_E_BUFFERS_OUTSTANDING allocated=", m_samples.size(),
               " count=", m_free.size());
        return VFW_E_BUFFERS_OUTSTANDING;
    }
    m_has_changed = true;
    *actual = m_properties = *request;
    return S_OK;
}

HRESULT CMyGrabSampleAllocator::GetProperties(ALLOCATOR_PROPERTIES* properties) {
    if (!properties) return E_POINTER;
    std::lock_guard lock(m_mutex);
    *properties = m_properties;
    return S_OK;
}

HRESULT CMyGrabSampleAllocator::Commit() {
    std::lock_guard lock(m_mutex);
    const HRESULT result = m_committed ? S_OK : Alloc();
    m_committed = SUCCEEDED(result);
    return SUCCEEDED(result) ? S_OK : result;
}

HRESULT CMyGrabSampleAllocator::Alloc() {
    if (m_properties.cBuffers < 1 || m_properties.cbBuffer < 1 || m_properties.cbAlign < 1)
        return VFW_E_SIZENOTSET;
    if (!m_has_changed) return S_FALSE;
    m_free.clear();
    m_samples.clear();
    for (LONG i = 0; i < m_properties.cBuffers; ++i) {
        m_samples.push_back(std::make_unique<CMyGrabMediaSample>(*this, m_properties.cbBuffer));
        m_free.push_back(m_samples.back().get());
    }
    m_has_changed = false;
    return S_OK;
}

HRESULT CMyGrabSampleAllocator::Decommit() {
    std::lock_guard lock(m_mutex);
    m_committed = false;
    m_changed.notify_all();
    return S_OK;
}

HRESULT CMyGrabSampleAllocator::GetBuffer(IMediaSample** buffer, REFERENCE_TIME*, REFERENCE_TIME*,
                                          DWORD flags) {
    if (!buffer) return E_POINTER;
    *buffer = nullptr;
    CMyGrabMediaSample* sample = nullptr;
    {
        std::unique_lock lock(m_mutex);
        if (!(flags & AM_GBF_NOWAIT)) m_changed.wait(lock, [&] { return !m_committed || !m_free.empty(); });
        if (!m_committed) return VFW_E_NOT_COMMITTED;
        if (m_free.empty()) return VFW_E_TIMEOUT;
        sample = m_free.back();
        m_free.pop_back();
    }
    AddRef();  // for the sample, until it comes back
    KivPtr<IKivVideoSample> memory = CreateKivSample();
    if (!memory) {
        ReleaseBuffer(sample);
        KivLog(0, "CMyGrabSampleAllocator::GetBuffer(),Failed to CreateKivSample");
        return E_OUTOFMEMORY;
    }
    sample->HandOut(std::move(memory));
    *buffer = sample;
    return S_OK;
}

// The prefix lies before the picture. The properties stay as they are while a buffer is out.
KivPtr<IKivVideoSample> CMyGrabSampleAllocator::CreateKivSample() {
    const int64_t align = m_properties.cbAlign;
    const int64_t size = int64_t{m_properties.cbBuffer} + m_properties.cbPrefix;
    KivPtr<IKivVideoSample> sample;
    KivResult result =
        m_pool->GetSampleBySize(static_cast<uint32_t>((size + align - 1) / align * align), sample.Out());
    if (result != ZEL_S_OK) {
        KivLog(0,
               "CMyGrabSampleAllocator::CreateKivSample(),Failed to GetSample on VideoSampleAllocator!, ret = ",
               result);
        return nullptr;
    }
    uint8_t* data = nullptr;
    sample->GetDataPointer(&data);
    result = sample->SetDataPointer(data + m_properties.cbPrefix);
    if (result != ZEL_S_OK) {
        KivLog(0,
               "CMyGrabSampleAllocator::CreateKivSample(),Failed to SetDataPointer on VideoSampleAllocator!, "
               "ret = ",
               result);
        return nullptr;
    }
    result = sample->SetDataLength(m_properties.cbBuffer);
    if (result != ZEL_S_OK) {
        KivLog(0,
               "CMyGrabSampleAllocator::CreateKivSample(),Failed to SetDataLength on VideoSampleAllocator!, "
               "ret = ",
               result);
        return nullptr;
    }
    return sample;
}

HRESULT CMyGrabSampleAllocator::ReleaseBuffer(IMediaSample* buffer) {
    if (!buffer) return E_POINTER;
    auto* sample = static_cast<CMyGrabMediaSample*>(buffer);
    sample->TakeBack();
    KivPtr<IMemAllocatorNotifyCallbackTemp> notify;
    {
        std::lock_guard lock(m_mutex);
        m_free.push_back(sample);
        m_changed.notify_one();
        notify = m_notify;
    }
    if (notify) notify->NotifyRelease();
    Release();
    return S_OK;
}

HRESULT CMyGrabSampleAllocator::SetNotify(IMemAllocatorNotifyCallbackTemp* notify) {
    KivPtr<IMemAllocatorNotifyCallbackTemp> replaced(notify);
    std::lock_guard lock(m_mutex);
    std::swap(m_notify, replaced);
    return S_OK;
}

HRESULT CMyGrabSampleAllocator::GetFreeCount(LONG* count) {
    if (!count) return E_POINTER;
    std::lock_guard lock(m_mutex);
    *count = m_properties.cBuffers - static_cast<LONG>(m_samples.size() - m_free.size());
    return S_OK;
}

}  // namespace torva
