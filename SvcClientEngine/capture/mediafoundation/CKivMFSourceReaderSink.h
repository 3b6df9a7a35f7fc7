#pragma once

#include <memory>
#include <mutex>

#include "IKivMFVideoSampleGrabber.h"
#include "KivString.h"
#include "MediaTypeChoice.h"
#include "mfidl.h"
#include "mfreadwrite.h"

namespace torva {

// Talks to one camera. The system's calls are made with the lock held, but for the question of its shutter:
// none of them waits for a callback.
class CKivMFSourceReaderSink : public std::enable_shared_from_this<CKivMFSourceReaderSink> {
public:
    explicit CKivMFSourceReaderSink(KivPtr<IMFActivate> activate) : m_activate(std::move(activate)) {}
    ~CKivMFSourceReaderSink();
    CKivMFSourceReaderSink(const CKivMFSourceReaderSink&) = delete;
    CKivMFSourceReaderSink& operator=(const CKivMFSourceReaderSink&) = delete;

    struct Names {
        KivWString friendly_name;
        KivWString symbolic_link;  // with the video category, by which both systems' names are compared
    };
    HRESULT Initialize(Names* names);
    void Close();  // for good: late callbacks may keep this object, but nothing of the system's

    HRESULT LoadDeviceCapabilities(std::vector<KivCameraCapability>* capabilities);
    HRESULT GetPrivacyState(LONG* state);

    // Opens the camera and chooses one of its types, so that the start takes less.
    HRESULT SetMediaType(const KivVideoFormat& wanted);
    // MF_E_HW_MFT_FAILED_START_STREAMING: somebody reads already.
    HRESULT StartCapture(const KivVideoFormat& wanted, std::shared_ptr<IKivMFVideoSampleGrabber> grabber);
    void StopCapture(const IKivMFVideoSampleGrabber* grabber);  // nothing, if another one reads

private:
    class CReadCallback;

    HRESULT OpenNames(Names* names);
    HRESULT OpenSource();
    HRESULT CreateSourceReader();
    HRESULT OpenMediaTypes(KivPtr<IMFMediaTypeHandler>* handler, DWORD* count);
    HRESULT ChooseMediaType(const KivVideoFormat& wanted);
    HRESULT ReadFirstSample(IKivMFVideoSampleGrabber& grabber);
    void CloseDevice();

    void OnReadSample(uint32_t reader, HRESULT status, LONGLONG time, IMFSample* sample);
    HRESULT HandleSample(IKivMFVideoSampleGrabber& grabber, uint64_t index, LONGLONG time, IMFSample& sample);
    HRESULT RequestNextSample(uint32_t reader);

    std::mutex m_mutex;  // guards what follows
    KivPtr<IMFActivate> m_activate;
    bool m_initialized = false;
    KivPtr<IMFMediaSource> m_source;
    KivPtr<IMFSourceReader> m_reader;
    uint32_t m_reader_number = 0;       // late callbacks of earlier readers are none of ours
    KivPtr<IMFMediaType> m_media_type;  // with the rate that is wanted
    DWORD m_native_type = 0;            // from which it was made
    KivVideoFormat m_wanted;            // for which it was chosen
    std::shared_ptr<IKivMFVideoSampleGrabber> m_grabber;
    uint64_t m_sample_count = 0;
};

}  // namespace torva
