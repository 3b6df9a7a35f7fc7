#pragma once

#include "IKivVideoSampleProxy.h"
#include "KivPtr.h"
#include "streams.h"

namespace torva {

class CMyGrabSampleAllocator;

// A media sample whose memory is a sample of the engine's, another one each time that it is handed out.
class CMyGrabMediaSample final : public IMediaSample2, public IKivVideoSampleProxy {
public:
    CMyGrabMediaSample(CMyGrabSampleAllocator& allocator, LONG size) : m_allocator(allocator), m_size(size) {}

    // For the allocator, which hands it out with one reference and gets it back after the last.
    void HandOut(KivPtr<IKivVideoSample> sample);
    void TakeBack() { m_sample.Reset(); }

    HRESULT QueryInterface(REFIID id, void** out) override;
    ULONG AddRef() override { return ++m_references; }
    ULONG Release() override;

    HRESULT GetPointer(BYTE** buffer) override;
    LONG GetSize() override { return m_size; }
    HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override;
    HRESULT SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override;
    HRESULT IsSyncPoint() override { return Tell(AM_SAMPLE_SPLICEPOINT); }
    HRESULT SetSyncPoint(BOOL on) override { return Mark(AM_SAMPLE_SPLICEPOINT, on); }
    HRESULT IsPreroll() override { return Tell(AM_SAMPLE_PREROLL); }
    HRESULT SetPreroll(BOOL on) override { return Mark(AM_SAMPLE_PREROLL, on); }
    LONG GetActualDataLength() override { return m_length; }
    HRESULT SetActualDataLength(LONG length) override;
    HRESULT GetMediaType(AM_MEDIA_TYPE** type) override;
    HRESULT SetMediaType(AM_MEDIA_TYPE* type) override;
    HRESULT IsDiscontinuity() override { return Tell(AM_SAMPLE_DATADISCONTINUITY); }
    HRESULT SetDiscontinuity(BOOL on) override { return Mark(AM_SAMPLE_DATADISCONTINUITY, on); }
    HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) override;
    HRESULT SetMediaTime(LONGLONG* start, LONGLONG* end) override;
    HRESULT GetProperties(DWORD size, BYTE* properties) override;
    HRESULT SetProperties(DWORD size, const BYTE* properties) override;

    HRESULT GetVideoSample(IKivVideoSample** sample) override;

private:
    struct TypeDeleter {
        void operator()(AM_MEDIA_TYPE* type) const { DeleteMediaType(type); }
    };
    using OwnedType = std::unique_ptr<AM_MEDIA_TYPE, TypeDeleter>;

    HRESULT Tell(DWORD flag) const { return m_flags & flag ? S_OK : S_FALSE; }
    HRESULT Mark(DWORD flag, bool on);

    CMyGrabSampleAllocator& m_allocator;  // lives on while the sample is out
    const LONG m_size;
    std::atomic<ULONG> m_references{0};
    KivPtr<IKivVideoSample> m_sample;  // while it is out
    DWORD m_flags = 0;
    DWORD m_type_specific_flags = 0;
    DWORD m_stream_id = 0;
    LONG m_length = 0;
    REFERENCE_TIME m_start = 0, m_end = 0;
    LONGLONG m_media_start = 0, m_media_end = 0;
    OwnedType m_type;  // where it differs from the connection's
};

}  // namespace torva
