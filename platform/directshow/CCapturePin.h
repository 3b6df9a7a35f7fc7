/*
 * Declares the pin that settles a camera's format and then streams its pictures. The chosen format
 * is shared between callers under the filter's lock, while the stream and its pitch are set up by
 * Start, used on the streaming thread and given up in Inactive. The filter calls Start once its
 * base class is running, and stopping the filter leads to Inactive.
 */
#pragma once

#include "CCameraStream.h"
#include "KoThread.h"
#include "streams.h"

// Only named here, because CCameraFilter.h includes this header and holds the pin by value.
class CCameraFilter;

// Shared with CAnalogPin; it answers for the category and no other pin property.
HRESULT TellPinCategory(const GUID& category, REFGUID set, DWORD id, LPVOID data, DWORD size, DWORD* returned);

// Where a camera's pictures come out, on a thread of their own.
class CCapturePin final : public CBaseOutputPin,
                          public IAMStreamConfig,
                          public IKsPropertySet,
                          private CKoTimerWrapperIDSink {
public:
    CCapturePin(CCameraFilter* filter, CCritSec* lock, std::shared_ptr<CCamera> camera);
    ~CCapturePin() override;

    // Needs a connected pin, since it reads the agreed type; CCameraFilter::Run checks that.
    HRESULT Start();

    HRESULT QueryInterface(REFIID id, void** out) override;
    ULONG AddRef() override { return CBasePin::AddRef(); }
    ULONG Release() override { return CBasePin::Release(); }

    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT GetMediaType(int position, CMediaType* type) override;
    HRESULT DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties) override;
    HRESULT DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator) override;
    HRESULT Inactive() override;

    HRESULT SetFormat(AM_MEDIA_TYPE* type) override;
    HRESULT GetFormat(AM_MEDIA_TYPE** type) override;
    HRESULT GetNumberOfCapabilities(int* count, int* size) override;
    HRESULT GetStreamCaps(int index, AM_MEDIA_TYPE** type, BYTE* capabilities) override;

    HRESULT Set(REFGUID, DWORD, LPVOID, DWORD, LPVOID, DWORD) override { return E_NOTIMPL; }
    HRESULT Get(REFGUID set, DWORD id, LPVOID, DWORD, LPVOID data, DWORD size, DWORD* returned) override;
    HRESULT QuerySupported(REFGUID, DWORD, DWORD*) override { return E_NOTIMPL; }

private:
    const std::vector<KivTesting::CameraFormat>& GetFormats() const {
        return m_camera->GetDescription().formats;
    }
    void OnTimer(CKoTimerWrapperID* timer) override;
    CCameraStream::Outcome SendPicture();
    void AwaitPicture();

    // A plain pointer, as the pin is a member of the filter and cannot outlive it.
    CCameraFilter* const m_filter;
    // Stays ahead of m_format, whose initialiser reads the camera's formats.
    const std::shared_ptr<CCamera> m_camera;
    CMediaType m_format;           // guarded by the filter's lock
    bool m_is_format_set = false;  // then it is the only one that the pin offers; guarded too
    // While it runs.
    std::unique_ptr<CCameraStream> m_stream;
    uint32_t m_pitch = 0;
    // Null unless Start has made one; Inactive relies on that.
    AKoThread* m_thread = nullptr;
    CKoTimerWrapperID m_timer;
};
