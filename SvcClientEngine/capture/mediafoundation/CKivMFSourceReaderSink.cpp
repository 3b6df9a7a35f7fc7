#include "CKivMFSourceReaderSink.h"

#include <atomic>

#include "CKivBaseVideoCapDevice.h"
#include "CMFBufferLock.h"
#include "KivCatchNoMemory.h"
#include "KivFrameRate.h"
#include "KivGuidText.h"
#include "KivLog.h"
#include "KivMFPlatform.h"
#include "KivSystemObject.h"
#include "KivTaskMemory.h"
#include "dshow.h"
#include "mferror.h"

namespace torva {

namespace {

constexpr DWORD kVideo = MF_SOURCE_READER_FIRST_VIDEO_STREAM;
constexpr LONG kPrivacy = 8;

constexpr std::basic_string_view<WCHAR> kCameraCategory = KIV_W("#{e5323777-f976-4f5b-9b55-b94699c46e44}");
constexpr std::basic_string_view<WCHAR> kVideoCategory = KIV_W("#{6994ad05-93ef-11d0-a3cc-00a0c9223196}");

HRESULT ReadText(IMFActivate& activate, const GUID& key, KivWString* text) {
    LPWSTR value = nullptr;
    UINT32 length = 0;
    const HRESULT result = activate.GetAllocatedString(key, &value, &length);
    const KivTaskMemory<WCHAR> owned(value);
    if (SUCCEEDED(result)) text->assign(value, length);
    return result;
}

bool IsSameFormat(const KivVideoFormat& one, const KivVideoFormat& other) {
    return one.video_type == other.video_type && one.width == other.width && one.height == other.height &&
           one.frame_rate == other.frame_rate;
}

}  // namespace

// What one reader calls.
class CKivMFSourceReaderSink::CReadCallback final : public IMFSourceReaderCallback {
public:
    CReadCallback(std::shared_ptr<CKivMFSourceReaderSink> sink, uint32_t reader)
        : m_sink(std::move(sink)), m_reader(reader) {}

    HRESULT QueryInterface(REFIID id, void** out) override {
        if (!out) return E_POINTER;
        *out = id == IID_IUnknown || id == IID_IMFSourceReaderCallback ? this : nullptr;
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++m_references; }
    ULONG Release() override {
        const ULONG left = --m_references;
        if (left == 0) delete this;
        return left;
    }

    HRESULT OnReadSample(HRESULT status, DWORD, DWORD flags, LONGLONG time, IMFSample* sample) override {
        // Asked for more, it would answer the same at once, again and again.
        const bool ends = (flags & (MF_SOURCE_READERF_ERROR | MF_SOURCE_READERF_ENDOFSTREAM)) != 0;
        if (SUCCEEDED(status) && ends) status = E_FAIL;
        m_sink->OnReadSample(m_reader, status, time, sample);
        return S_OK;
    }
    HRESULT OnFlush(DWORD) override { return S_OK; }
    HRESULT OnEvent(DWORD, IMFMediaEvent*) override { return S_OK; }

private:
    ~CReadCallback() = default;

    const KivCameraInUse m_in_use;  // the system's last calls may come when the camera has ended
    const std::shared_ptr<CKivMFSourceReaderSink> m_sink;
    const uint32_t m_reader;
    std::atomic<ULONG> m_references{0};
};

CKivMFSourceReaderSink::~CKivMFSourceReaderSink() {
    KivLogThis(2, "CKivMFSourceReaderSink::~CKivMFSourceReaderSink() End");
}

HRESULT CKivMFSourceReaderSink::Initialize(Names* names) {
    std::lock_guard lock(m_mutex);
    return OpenNames(names);
}

HRESULT CKivMFSourceReaderSink::OpenNames(Names* names) {
    KivLogThis(2, "CKivMFSourceReaderSink::Initialize()");
    if (!m_activate) return E_OUTOFMEMORY;
    CloseDevice();
    HRESULT result = ReadText(*m_activate, MF_DEVSOURCE_ATTRIBUTE_FRIENDLY_NAME, &names->friendly_name);
    if (SUCCEEDED(result)) {
        result = ReadText(*m_activate, MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE_VIDCAP_SYMBOLIC_LINK,
                          &names->symbolic_link);
    }
    if (FAILED(result)) {
        KivLogThis(
            1,
            "CKivMFSourceReaderSink::Initialize() Get symbolic link failed! Use friendly name instead of it!");
    }
    const size_t category = names->symbolic_link.find(kCameraCategory);
    if (category != KivWString::npos)
        names->symbolic_link.replace(category, kCameraCategory.size(), kVideoCategory);
    m_initialized = SUCCEEDED(result);
    KivLogThis(2, "CKivMFSourceReaderSink::Initialize() Result = ", result);
    return result;
}

void CKivMFSourceReaderSink::Close() {
    std::lock_guard lock(m_mutex);
    CloseDevice();
    m_media_type.Reset();
    m_activate.Reset();
}

void CKivMFSourceReaderSink::CloseDevice() {
    KivLogThis(2, "CKivMFSourceReaderSink::CloseDevice() Begin...");
    m_grabber.reset();
    m_sample_count = 0;
    ++m_reader_number;
    m_reader.Reset();
    if (m_source) {
        const HRESULT result = m_source->Shutdown();
        if (result != S_OK && result != MF_E_SHUTDOWN)
            KivLogThis(0, "CKivMFSourceReaderSink::CloseDevice()  Shutdown ret:", result);
        m_source.Reset();
    }
    if (m_activate) {
        const HRESULT result = m_activate->DetachObject();
        if (result != S_OK) KivLogThis(0, "CKivMFSourceReaderSink::CloseDevice()  DetachObject ret:", result);
    }
    m_initialized = false;
    KivLogThis(2, "CKivMFSourceReaderSink::CloseDevice() End...");
}

HRESULT CKivMFSourceReaderSink::OpenSource() {
    Names names;
    if (!m_initialized) {
        if (const HRESULT result = OpenNames(&names); FAILED(result)) return result;
    }
    return m_source ? S_OK : m_activate->ActivateObject(IID_IMFMediaSource, KivOut(m_source));
}

HRESULT CKivMFSourceReaderSink::CreateSourceReader() {
    HRESULT result = OpenSource();
    if (FAILED(result)) {
        KivLogThis(0, "CKivMFSourceReaderSink::CreateSourceReader() ActivateObject failed, hr=", result);
        return result;
    }
    const KivMFPlatform platform = KivGetMF();
    if (!platform->CreateAttributes || !platform->CreateSourceReaderFromMediaSource) {
        KivLogThis(
            0, "CKivMFSourceReaderSink::CreateSourceReader() KivMFCreateSourceReaderFromMediaSource = NULL");
        return E_NOTIMPL;
    }
    KivPtr<IMFAttributes> attributes;
    result = platform->CreateAttributes(attributes.Out(), 2);
    // The engine reads the camera's own formats.
    if (SUCCEEDED(result)) result = attributes->SetUINT32(MF_READWRITE_DISABLE_CONVERTERS, 1);
    if (SUCCEEDED(result)) {
        const KivPtr<IMFSourceReaderCallback> callback(
            new CReadCallback(shared_from_this(), ++m_reader_number));
        result = attributes->SetUnknown(MF_SOURCE_READER_ASYNC_CALLBACK, callback.Get());
    }
    if (SUCCEEDED(result)) {
        KivLogThis(2, "CKivMFSourceReaderSink::CreateSourceReader() Create source reader.");
        result = platform->CreateSourceReaderFromMediaSource(m_source.Get(), attributes.Get(), m_reader.Out());
    }
    KivLogThis(2, "CKivMFSourceReaderSink::CreateSourceReader() result = ", result);
    if (FAILED(result)) KivLogThis(0, "CKivMFSourceReaderSink::CreateSourceReader() failed, hr=", result);
    return result;
}

HRESULT CKivMFSourceReaderSink::OpenMediaTypes(KivPtr<IMFMediaTypeHandler>* handler, DWORD* count) {
    std::lock_guard lock(m_mutex);
    KivPtr<IMFPresentationDescriptor> presentation;
    KivPtr<IMFStreamDescriptor> stream;
    BOOL selected = FALSE;
    HRESULT result = OpenSource();
    if (FAILED(result)) {
        KivLogThis(
            0,
            "CKivMFSourceReaderSink::InitMediaTypeHandler() Create the media source for the device failed, hr=",
            result);
        return result;
    }
    result = m_source->CreatePresentationDescriptor(presentation.Out());
    if (SUCCEEDED(result)) result = presentation->GetStreamDescriptorByIndex(0, &selected, stream.Out());
    if (SUCCEEDED(result)) result = stream->GetMediaTypeHandler(handler->Out());
    if (SUCCEEDED(result)) result = (*handler)->GetMediaTypeCount(count);
    return result;
}

// May run beside a capture.
HRESULT CKivMFSourceReaderSink::LoadDeviceCapabilities(std::vector<KivCameraCapability>* capabilities) {
    KivPtr<IMFMediaTypeHandler> handler;
    DWORD count = 0;
    HRESULT result = OpenMediaTypes(&handler, &count);
    for (DWORD i = 0; SUCCEEDED(result) && i < count; ++i) {
        KivPtr<IMFMediaType> type;
        const HRESULT read = handler->GetMediaTypeByIndex(i, type.Out());
        if (FAILED(read)) {
            KivLogThis(
                2,
                "CKivMFSourceReaderSink::LoadDeviceCapabilities GetDeviceCapabilitiesByIndex fail, index = ", i,
                ", error = ", KivMFResultToCode(read));
            continue;
        }
        const KivMFMediaType media_type = KivReadMediaType(*type);
        if (media_type.video_type == zel::ZelVideoTypeNone) {
            KivLogThis(2,
                       "CKivMFSourceReaderSink::LoadDeviceCapabilities [MF]meet unknown type!  pmt->subtype=",
                       KivGuidText(media_type.subtype));
        }
        const KivCameraCapability found = KivGetCapability(media_type);
        KivLogThis(2, "CKivMFSourceReaderSink::LoadDeviceCapabilities Index = ", i,
                   ",type = ", found.video_type, ",width = ", found.width, ",height = ", found.height,
                   ",maxFps = ", found.max_frame_rate, ",minFps = ", found.min_frame_rate);
        capabilities->push_back(found);
    }
    if (!capabilities->empty()) return S_OK;
    if (FAILED(result)) {
        KivLogThis(2, "CKivMFSourceReaderSink::LoadDeviceCapabilities can not find capability, index = ", 0,
                   ", m_dwMediaTypeCount = ", count, ", error = ", KivMFResultToCode(result));
    }
    KivLogThis(0, "CKivMFSourceReaderSink::LoadDeviceCapabilities failed");
    return FAILED(result) ? result : E_INVALIDARG;
}

// Without the lock: a driver that hangs in this may still be stopped.
HRESULT CKivMFSourceReaderSink::GetPrivacyState(LONG* state) {
    KivPtr<IMFMediaSource> source;
    {
        std::lock_guard lock(m_mutex);
        source = m_source;
    }
    const auto control = KivQueryObject<IAMCameraControl>(source.Get(), IID_IAMCameraControl);
    LONG flags = 0;
    return control ? control->Get(kPrivacy, state, &flags) : E_NOINTERFACE;
}

HRESULT CKivMFSourceReaderSink::SetMediaType(const KivVideoFormat& wanted) {
    std::lock_guard lock(m_mutex);
    return m_grabber ? S_OK : ChooseMediaType(wanted);
}

HRESULT CKivMFSourceReaderSink::ChooseMediaType(const KivVideoFormat& wanted) {
    if (!m_reader) {
        if (const HRESULT result = CreateSourceReader(); FAILED(result)) return result;
    }
    std::vector<KivPtr<IMFMediaType>> types;
    std::vector<KivMFMediaType> read;
    KivPtr<IMFMediaType> type;
    while (SUCCEEDED(m_reader->GetNativeMediaType(kVideo, static_cast<DWORD>(types.size()), type.Out())) &&
           type) {
        read.push_back(KivReadMediaType(*type));
        types.push_back(std::move(type));
    }
    if (types.empty()) {
        KivLogThis(1, "CKivMFSourceReaderSink::Set Media Type failed!");
        return MF_E_NO_MORE_TYPES;
    }
    const KivMFChoice choice = KivChooseMediaType(read, wanted);
    m_media_type = types[choice.index];
    m_native_type = static_cast<DWORD>(choice.index);
    m_wanted = wanted;
    const KivMFMediaType& chosen = read[choice.index];
    // Some cameras refuse their own rate when it is written otherwise.
    if (KivGetRateDistance(chosen.nominal_rate.value_or(0), choice.frame_rate) != 0)
        KivSetFrameRate(*m_media_type, choice.frame_rate);
    if (choice.exact) {
        KivLogThis(2, "CKivMFSourceReaderSink::SetMediaType find index = ", choice.index,
                   " videotype = ", chosen.video_type, " Width = ", chosen.width, " Height = ", chosen.height,
                   " Fps = ", choice.frame_rate);
    } else {
        KivLogThis(2, "CKivMFSourceReaderSink::Set Media Type index = ", choice.index,
                   " captureType=", chosen.video_type, " FPS=", choice.frame_rate);
    }
    return S_OK;
}

HRESULT CKivMFSourceReaderSink::StartCapture(const KivVideoFormat& wanted,
                                             std::shared_ptr<IKivMFVideoSampleGrabber> grabber) {
    std::lock_guard lock(m_mutex);
    KivLogThis(2, "CKivMFSourceReaderSink::StartCapture()");
    if (m_grabber && !m_grabber->IsOver()) return MF_E_HW_MFT_FAILED_START_STREAMING;
    if (m_grabber) CloseDevice();  // stopped while it was being started
    HRESULT result = m_reader ? S_OK : CreateSourceReader();
    if (SUCCEEDED(result) && (!m_media_type || !IsSameFormat(m_wanted, wanted)))
        result = ChooseMediaType(wanted);
    if (SUCCEEDED(result)) {
        m_grabber = std::move(grabber);
        result = ReadFirstSample(*m_grabber);
    }
    if (FAILED(result)) CloseDevice();
    KivLogThis(2, "CKivMFSourceReaderSink::StartCapture() Result = ", result);
    return result;
}

HRESULT CKivMFSourceReaderSink::ReadFirstSample(IKivMFVideoSampleGrabber& grabber) {
    KivLogThis(2, "CKivMFSourceReaderSink::StartCapture() Set current media type.");
    KivPtr<IMFMediaType> type = m_media_type;
    HRESULT set = m_reader->SetCurrentMediaType(kVideo, nullptr, type.Get());
    // Some cameras tell a range, but take only the rates that they list.
    if (FAILED(set) && SUCCEEDED(m_reader->GetNativeMediaType(kVideo, m_native_type, type.Out())))
        set = m_reader->SetCurrentMediaType(kVideo, nullptr, type.Get());
    if (FAILED(set)) {
        // The camera goes on with the type that it has.
        KivLogThis(1, "CKivMFSourceReaderSink::StartCapture() Set current media type failed.");
        m_reader->GetCurrentMediaType(kVideo, type.Out());
    }
    grabber.SetAcceptedMediaType(type ? KivReadMediaType(*type) : KivMFMediaType());
    KivLogThis(2, "CKivMFSourceReaderSink::StartCapture() Ask for the frist sample");
    const HRESULT result = m_reader->ReadSample(kVideo, 0, nullptr, nullptr, nullptr, nullptr);
    if (FAILED(result)) {
        KivLogThis(0, "CKivMFSourceReaderSink::StartCapture() Ask for the first sample failed! Error code = ",
                   GetLastError());
    }
    return result;
}

void CKivMFSourceReaderSink::StopCapture(const IKivMFVideoSampleGrabber* grabber) {
    std::lock_guard lock(m_mutex);
    if (m_grabber.get() != grabber) return;
    KivLogThis(2, "CKivMFSourceReaderSink::StopCapture()");
    if (m_reader) m_reader->Flush(kVideo);
    CloseDevice();
}

// One sample at a time: the next one is asked for when this one is done with.
void CKivMFSourceReaderSink::OnReadSample(uint32_t reader, HRESULT status, LONGLONG time, IMFSample* sample) {
    std::shared_ptr<IKivMFVideoSampleGrabber> grabber;
    uint64_t count = 0;
    {
        std::lock_guard lock(m_mutex);
        if (reader == m_reader_number) grabber = m_grabber;
        if (grabber) count = SUCCEEDED(status) && sample ? ++m_sample_count : m_sample_count;
    }
    if (!grabber) {
        KivLogThis(1, "CKivMFSourceReaderSink::OnReadSample not initlized");
        return;
    }
    if (FAILED(status)) {
        KivLogThis(1, "CKivMFSourceReaderSink::OnReadSample failed! Result = ", status);
        grabber->OnReadDone(status);
    } else if (sample) {
        grabber->OnReadDone(S_OK);
        status = HandleSample(*grabber, count, time, *sample);
    }
    if (SUCCEEDED(status)) status = RequestNextSample(reader);
    if (SUCCEEDED(status)) return;
    KivLogThis(1, "CKivMFSourceReaderSink::Read next sample failed! Close the device! Result = ", status,
               "Error code = ", GetLastError());
    if (count != 0) grabber->OnReadLost(status);
}

HRESULT CKivMFSourceReaderSink::HandleSample(IKivMFVideoSampleGrabber& grabber, uint64_t index, LONGLONG time,
                                             IMFSample& sample) {
    KivPtr<IMFMediaBuffer> buffer;
    if (const HRESULT result = sample.GetBufferByIndex(0, buffer.Out()); FAILED(result)) {
        KivLogThis(1, "CKivMFSourceReaderSink::OnReadSample get buffer fail, hr=", result);
        return result;
    }
    const CMFBufferLock bytes(std::move(buffer));
    if (!bytes.GetData()) {
        KivLogThis(1, "CKivMFSourceReaderSink::OnReadSample lock buffer fail, hr=", S_OK);
        return S_OK;
    }
    if (index % 900 == 1) {
        KivLogThis(2, "CKivMFSourceReaderSink::OnReadSample::nFrameCount = ", index, "TimeStamp = ", time,
                   "Len = ", bytes.GetLength());
    }
    return KivCatchNoMemory(S_OK, [&] {  // one picture less
        grabber.Transform({bytes.GetData(), bytes.GetLength(), bytes.GetPitch(), time});
        return S_OK;
    });
}

HRESULT CKivMFSourceReaderSink::RequestNextSample(uint32_t reader) {
    std::lock_guard lock(m_mutex);
    if (reader != m_reader_number || !m_reader) return S_OK;
    KivLogThis(3, "CKivMFSourceReaderSink::OnReadSample() Request the next frame");
    return m_reader->ReadSample(kVideo, 0, nullptr, nullptr, nullptr, nullptr);
}

}  // namespace torva
