#pragma once

#include <condition_variable>
#include <vector>

#include "CMyGrabMediaSample.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// Lets a camera write straight into the engine's samples. Each buffer that is out keeps the allocator.
class CMyGrabSampleAllocator final : public CUnknown, public IMemAllocatorCallbackTemp {
public:
    DECLARE_IUNKNOWN

    static KivPtr<IMemAllocator> CreateInstance(IKivVideoSampleAllocator* pool);
    ~CMyGrabSampleAllocator() override;

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    HRESULT SetProperties(ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) override;
    HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) override;
    HRESULT Commit() override;
    HRESULT Decommit() override;
    HRESULT GetBuffer(IMediaSample** buffer, REFERENCE_TIME* start, REFERENCE_TIME* end, DWORD flags) override;
    HRESULT ReleaseBuffer(IMediaSample* buffer) override;
    HRESULT SetNotify(IMemAllocatorNotifyCallbackTemp* notify) override;
    HRESULT GetFreeCount(LONG* count) override;

private:
    using Samples = std::vector<std::unique_ptr<CMyGrabMediaSample>>;

    explicit CMyGrabSampleAllocator(IKivVideoSampleAllocator* pool);
    HRESULT Alloc();
    KivPtr<IKivVideoSample> CreateKivSample();

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    std::mutex m_mutex;  // guards what follows
    std::condition_variable m_changed;
    ALLOCATOR_PROPERTIES m_properties{};
    bool m_has_changed = false;  // the properties, since the samples were made
    bool m_committed = false;
    Samples m_samples;
    std::vector<CMyGrabMediaSample*> m_free;
    KivPtr<IMemAllocatorNotifyCallbackTemp> m_notify;
};

}  // namespace torva
