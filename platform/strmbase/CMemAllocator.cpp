/*
 * Pools media samples of one size and alignment for passing along a connection. After
 * SetProperties and Commit, GetBuffer hands out samples; the last Release of one sends it back
 * through ReleaseBuffer instead of deleting it. The allocator owns all samples, while each one
 * handed out holds a reference to the allocator, which therefore outlives samples in use. Decommit
 * wakes waiting callers and refuses further buffers but leaves samples in use valid. One mutex
 * guards the pool, not the samples' contents.
 */
#include <condition_variable>
#include <cstddef>
#include <vector>

#include "KivPtr.h"
#include "streams.h"

namespace {

class CMemAllocator;

// Lives as long as its allocator, which it keeps while it is out.
class CMediaSample final : public IMediaSample {
public:
    CMediaSample(CMemAllocator* allocator, const ALLOCATOR_PROPERTIES& properties);

    // Wipes what the last user left: one reference, the full length, and no times or marks, since
    // the flags alone say whether m_start and m_end count.
    void HandOut() {
        m_references = 1;
        m_length = GetSize();
        m_flags = 0;
    }

    HRESULT QueryInterface(REFIID id, void** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (id != IID_IMediaSample && id != IID_IUnknown) return E_NOINTERFACE;
        return GetInterface(this, out);
    }
    ULONG AddRef() override { return ++m_references; }
    ULONG Release() override;

    HRESULT GetPointer(BYTE** buffer) override {
        *buffer = m_data;
        return S_OK;
    }
    LONG GetSize() override { return m_size; }
    // Without a stop time, end is start + 1 and the result is VFW_S_NO_STOP_TIME, which is a
    // success code: callers that test only SUCCEEDED get a made-up end.
    HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override {
        if (!(m_flags & AM_SAMPLE_TIMEVALID)) return VFW_E_SAMPLE_TIME_NOT_SET;
        *start = m_start;
        *end = m_flags & AM_SAMPLE_STOPVALID ? m_end : m_start + 1;
        return m_flags & AM_SAMPLE_STOPVALID ? S_OK : VFW_S_NO_STOP_TIME;
    }
    // A null start clears both times, a null end only the stop time.
    HRESULT SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override {
        Mark(AM_SAMPLE_TIMEVALID, start != nullptr);
        Mark(AM_SAMPLE_STOPVALID, start && end);
        if (start) m_start = *start;
        if (start && end) m_end = *end;
        return S_OK;
    }
    HRESULT IsSyncPoint() override { return Tell(AM_SAMPLE_SPLICEPOINT); }
    HRESULT SetSyncPoint(BOOL on) override { return Mark(AM_SAMPLE_SPLICEPOINT, on); }
    HRESULT IsPreroll() override { return Tell(AM_SAMPLE_PREROLL); }
    HRESULT SetPreroll(BOOL on) override { return Mark(AM_SAMPLE_PREROLL, on); }
    LONG GetActualDataLength() override { return m_length; }
    HRESULT SetActualDataLength(LONG length) override {
        if (length > m_size) return VFW_E_BUFFER_OVERFLOW;
        m_length = length;
        return S_OK;
    }
    HRESULT GetMediaType(AM_MEDIA_TYPE** type) override {
        *type = nullptr;  // it is always that of the connection
        return S_FALSE;
    }
    HRESULT SetMediaType(AM_MEDIA_TYPE* type) override { return type ? E_NOTIMPL : S_OK; }
    HRESULT IsDiscontinuity() override { return Tell(AM_SAMPLE_DATADISCONTINUITY); }
    HRESULT SetDiscontinuity(BOOL on) override { return Mark(AM_SAMPLE_DATADISCONTINUITY, on); }
    HRESULT GetMediaTime(LONGLONG*, LONGLONG*) override { return VFW_E_MEDIA_TIME_NOT_SET; }
    HRESULT SetMediaTime(LONGLONG* start, LONGLONG*) override { return start ? E_NOTIMPL : S_OK; }

private:
    HRESULT Tell(DWORD flag) const { return m_flags & flag ? S_OK : S_FALSE; }
    HRESULT Mark(DWORD flag, bool on) {
        m_flags = on ? m_flags | flag : m_flags & ~flag;
        return S_OK;
    }

    // Not counted, as a lasting reference from each sample would keep the allocator alive forever;
    // GetBuffer takes one per sample in use.
    CMemAllocator* const m_allocator;
    std::atomic<ULONG> m_references{0};
    std::vector<BYTE> m_memory;
    BYTE* m_data;
    const LONG m_size;
    LONG m_length = 0;
    DWORD m_flags = 0;
    REFERENCE_TIME m_start = 0, m_end = 0;
};

class CMemAllocator final : public CUnknown, public IMemAllocator {
public:
    DECLARE_IUNKNOWN

    CMemAllocator() : CUnknown(nullptr, nullptr) {}

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override {
        if (out && (id == IID_IMemAllocator || id == IID_IUnknown))
            return GetInterface(static_cast<IMemAllocator*>(this), out);
        return CUnknown::NonDelegatingQueryInterface(id, out);
    }

    HRESULT SetProperties(ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) override {
        const std::lock_guard lock(m_lock);
        if (m_committed) return VFW_E_ALREADY_COMMITTED;
        // The sizes differ while a sample is out, and clearing m_samples would then destroy memory
        // in use.
        if (m_free.size() != m_samples.size()) return VFW_E_BUFFERS_OUTSTANDING;
        // Only powers of two pass: 16 & 15 is 0, but 12 & 11 is 8.
        if (request->cbAlign < 1 || (request->cbAlign & (request->cbAlign - 1)) != 0) return VFW_E_BADALIGN;
        *actual = m_properties = *request;
        m_free.clear();
        m_samples.clear();
        return S_OK;
    }
    HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) override {
        const std::lock_guard lock(m_lock);
        *properties = m_properties;
        return S_OK;
    }
    HRESULT Commit() override {
        const std::lock_guard lock(m_lock);
        if (m_properties.cBuffers < 1 || m_properties.cbBuffer < 1) return VFW_E_SIZENOTSET;
        // After a Decommit the samples still exist, in use or free, so a new Commit adds none
        // unless SetProperties cleared them.
        while (static_cast<LONG>(m_samples.size()) < m_properties.cBuffers) {
            m_samples.push_back(std::make_unique<CMediaSample>(this, m_properties));
            m_free.push_back(m_samples.back().get());
        }
        m_committed = true;
        return S_OK;
    }
    HRESULT Decommit() override {
        const std::lock_guard lock(m_lock);
        m_committed = false;
        m_changed.notify_all();
        return S_OK;
    }
    HRESULT GetBuffer(IMediaSample** buffer, REFERENCE_TIME*, REFERENCE_TIME*, DWORD flags) override {
        std::unique_lock lock(m_lock);
        // Also ends on Decommit, so a stopping filter doesn't leave a thread waiting. The state is
        // checked first below: free samples must not go out once decommitted.
        if (!(flags & AM_GBF_NOWAIT)) m_changed.wait(lock, [&] { return !m_committed || !m_free.empty(); });
        if (!m_committed) return VFW_E_NOT_COMMITTED;
        if (m_free.empty()) return VFW_E_TIMEOUT;
        m_free.back()->HandOut();
        *buffer = m_free.back();
        m_free.pop_back();
        AddRef();  // for the sample
        return S_OK;
    }
    HRESULT ReleaseBuffer(IMediaSample* buffer) override {
        {
            const std::lock_guard lock(m_lock);
            m_free.push_back(static_cast<CMediaSample*>(buffer));
            m_changed.notify_one();
        }
        // Outside the lock, as this may be the last reference and would destroy m_lock while held.
        Release();
        return S_OK;
    }

private:
    std::mutex m_lock;  // guards all below
    std::condition_variable m_changed;
    ALLOCATOR_PROPERTIES m_properties{};
    bool m_committed = false;
    std::vector<std::unique_ptr<CMediaSample>> m_samples;
    std::vector<CMediaSample*> m_free;
};

CMediaSample::CMediaSample(CMemAllocator* allocator, const ALLOCATOR_PROPERTIES& properties)
    : m_allocator(allocator),
      m_memory(size_t(properties.cbBuffer) + properties.cbPrefix + properties.cbAlign),
      m_size(properties.cbBuffer) {
    const size_t start = reinterpret_cast<uintptr_t>(m_memory.data()) + properties.cbPrefix;
    // The outer remainder turns a full step into none. With cbPrefix 4, cbAlign 16 and memory at
    // 1000, start is 1004, the padding 4 and the data at 1008. Padding stays below cbAlign, which
    // m_memory has to spare.
    const size_t padding = (properties.cbAlign - start % properties.cbAlign) % properties.cbAlign;
    m_data = m_memory.data() + properties.cbPrefix + padding;
}

ULONG CMediaSample::Release() {
    const ULONG left = --m_references;
    // May destroy the allocator and this sample with it, hence the local count.
    if (left == 0) m_allocator->ReleaseBuffer(this);
    return left;
}

}  // namespace

HRESULT CreateMemoryAllocator(IMemAllocator** allocator) {
    if (!allocator) return E_POINTER;
    *allocator = KivPtr<IMemAllocator>(new CMemAllocator).Detach();
    return S_OK;
}
