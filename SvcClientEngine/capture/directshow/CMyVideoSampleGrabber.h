#pragma once

#include <vector>

#include "CKivRawCaptureDump.h"
#include "IMyVideoSampleGrabber.h"
#include "streams.h"

namespace torva {

// Sits behind a camera and shows each picture to the engine. With a pool, the camera writes straight into the
// engine's samples. A picture that can't be used is dropped: it never stops the camera.
class CMyVideoSampleGrabber final : public CTransInPlaceFilter, public IMyVideoSampleGrabber {
public:
    DECLARE_IUNKNOWN

    static HRESULT CreateInstance(IGraphBuilder* graph, IBaseFilter** out);

    HRESULT SetCallback(IMVSGCallBack* callback) override;
    HRESULT SetAcceptedMediaType(uint32_t width, uint32_t height, std::span<const GUID> subtypes) override;
    HRESULT SetVideoSampleAllocator(IKivVideoSampleAllocator* allocator) override;
    HRESULT GetAcceptedMediaType(uint32_t* width, uint32_t* height, REFERENCE_TIME* interval,
                                 GUID* subtype) override;

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    CBasePin* GetPin(int index) override;
    HRESULT CheckInputType(const CMediaType* type) override;
    HRESULT Transform(IMediaSample* sample) override;

private:
    class CInputPin;
    class COutputPin;

    explicit CMyVideoSampleGrabber(HRESULT* result);
    HRESULT GetGrabAllocator(IMemAllocator** allocator);  // E_NOTIMPL without a pool
    void HandleFrame(IMVSGCallBack& callback, IMediaSample& sample);

    // Written while the filter is stopped, or under the lock that the base class holds while pictures come.
    IMVSGCallBack* m_callback = nullptr;
    uint32_t m_width = 0;
    uint32_t m_height = 0;
    std::vector<GUID> m_subtypes;
    KivPtr<IKivVideoSampleAllocator> m_pool;
    KivPtr<IMemAllocator> m_grab_allocator;  // over the pool; guarded by the filter's lock
    CKivFrameDistances m_distances;
    CKivRawCaptureDump m_dump{"rawCapture"};
};

}  // namespace torva
