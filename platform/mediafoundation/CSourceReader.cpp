#include <cmath>

#include "CCameraSource.h"
#include "CCameraStream.h"
#include "CPictureBuffer.h"
#include "CSample.h"
#include "KivFaults.h"
#include "KoThread.h"
#include "MediaFoundation.h"
#include "PictureKind.h"

namespace {

constexpr const char* kWorkQueue = "MediaFoundation";

// How pictures come: their type, size and distance.
struct Format {
    uint32_t subtype = 0;
    int32_t width = 0, height = 0;
    int64_t interval = 0;  // 100 ns

    static Format Read(IMFMediaType& type) {
        Format format;
        GUID subtype{};
        UINT64 size = 0, rate = 0;
        type.GetGUID(MF_MT_SUBTYPE, &subtype);
        type.GetUINT64(MF_MT_FRAME_SIZE, &size);
        type.GetUINT64(MF_MT_FRAME_RATE, &rate);
        format.subtype = subtype == MFVideoFormat_RGB24 ? 0 : subtype.Data1;
        format.width = static_cast<int32_t>(size >> 32);
        format.height = static_cast<int32_t>(size);
        const auto numerator = static_cast<double>(rate >> 32);
        format.interval = numerator == 0 ? 0 : std::llround(1e7 * static_cast<uint32_t>(rate) / numerator);
        return format;
    }
};

KivPtr<IMFMediaBuffer> MakeBuffer(std::vector<uint8_t> bytes, const Format& format,
                                  KivTesting::CameraBuffers buffers) {
    using KivTesting::CameraBuffers;
    const PictureKind kind = GetPictureKind(format.subtype);
    if (buffers <= CameraBuffers::kPlainBottomUp || kind == PictureKind::kCompressed)
        return KivAdopt<IMFMediaBuffer>(new CPictureBuffer(std::move(bytes)));
    const CPictureRows::Shape shape{GetCameraPitch(format.subtype, format.width),
                                    static_cast<uint32_t>(std::abs(format.height)),
                                    kind == PictureKind::kPlanar, buffers == CameraBuffers::kPadded,
                                    buffers == CameraBuffers::kBottomUp && kind == PictureKind::kRgb};
    return KivAdopt<IMFMediaBuffer>(new CPictureRows(std::move(bytes), shape));
}

// Drivers know their own rate by its digits: 25000/1000 isn't 25/1.
bool HasRateWrittenAnew(IMFMediaType& type, IMFMediaType& native) {
    const Format format = Format::Read(type), own = Format::Read(native);
    UINT64 rate = 0, own_rate = 0;
    type.GetUINT64(MF_MT_FRAME_RATE, &rate);
    native.GetUINT64(MF_MT_FRAME_RATE, &own_rate);
    return format.subtype == own.subtype && format.width == own.width && format.height == own.height &&
           format.interval == own.interval && rate != own_rate;
}

// What a reader does on the work queue, where its last calls may outlast it.
class CReading final : public CKoTimerWrapperIDSink, public std::enable_shared_from_this<CReading> {
public:
    CReading(KivPtr<CCameraSource> source, KivPtr<IMFSourceReaderCallback> callback)
        : m_source(std::move(source)),
          m_callback(std::move(callback)),
          m_thread(AKoThreadSingletonFactory::GetSingletonThread(kWorkQueue)) {}
    ~CReading() override {
        m_timer.Cancel(true);
        AKoThreadSingletonFactory::ResleseSingletonThread(kWorkQueue);
    }

    void SetFormat(const Format& format) {
        std::lock_guard lock(m_lock);
        m_format = format;
        m_stream.reset();
    }

    HRESULT Ask() {
        std::lock_guard lock(m_lock);
        if (m_ended || m_source->IsShutDown()) return MF_E_SHUTDOWN;
        if (!m_stream) m_stream = OpenStream();
        if (!m_stream) return MF_E_HW_MFT_FAILED_START_STREAMING;
        m_asked = true;
        AwaitPicture();
        return S_OK;
    }

    void Flush() {
        std::lock_guard lock(m_lock);
        m_asked = false;
        KoPostInvoke(m_thread, [self = shared_from_this()] { self->m_callback->OnFlush(0); });
    }

    // Waits for nobody: the caller may hold what the callback wants.
    void End() {
        std::lock_guard lock(m_lock);
        m_ended = true;
        m_stream.reset();
        m_timer.Cancel(false);
        KoPostInvoke(m_thread, [self = shared_from_this()] {});
    }

private:
    std::unique_ptr<CCameraStream> OpenStream() {
        const KivTesting::Camera& camera = m_source->GetCamera()->GetDescription();
        // The topmost row comes first, which the camera's own table tells by a negative height.
        const bool flips = m_format.subtype == 0 && !IsBottomUp(camera);
        return CCameraStream::Open(m_source->GetCamera(), m_format.subtype, m_format.width,
                                   flips ? -m_format.height : m_format.height, m_format.interval);
    }

    void AwaitPicture() {
        const uint64_t wait = std::max<uint64_t>(m_stream->GetWait(), 1);
        m_timer.ScheduleInThread(m_thread, this, CKoTimeValue::FromMicroseconds(wait), 1);
    }

    void OnTimer(CKoTimerWrapperID*) override {
        const auto self = shared_from_this();
        HRESULT status = S_OK;
        KivPtr<IMFSample> sample;
        DWORD flags = 0;
        int64_t time = 0;
        {
            std::lock_guard lock(m_lock);
            if (m_ended || !m_asked || !m_stream) return;
            sample = TakePicture(&status, &time);
            if (!sample && status == S_OK) return AwaitPicture();
            m_asked = false;
            flags = KivTakeFault("OnReadSample flags");  // in place of a picture
            if (flags != 0) sample.Reset();
        }
        m_callback->OnReadSample(status, 0, flags, time, sample.Get());
    }

    KivPtr<IMFSample> TakePicture(HRESULT* status, int64_t* time) {
        const uint32_t pitch = GetCameraPitch(m_format.subtype, m_format.width);
        std::vector<uint8_t> bytes(
            GetCameraPictureSize(m_format.subtype, m_format.width, m_format.height, pitch));
        size_t length = 0;
        const CCameraStream::Outcome outcome = m_stream->Take(bytes, pitch, length);
        if (outcome == CCameraStream::Outcome::kGone) *status = MF_E_VIDEO_RECORDING_DEVICE_INVALIDATED;
        if (outcome != CCameraStream::Outcome::kPicture) return nullptr;
        *status = static_cast<HRESULT>(KivTakeFault("OnReadSample"));
        if (*status != S_OK) return nullptr;
        bytes.resize(length);
        *time = m_stream->GetTime();
        const auto buffers = m_source->GetCamera()->GetDescription().buffers;
        return KivAdopt<IMFSample>(
            new CSample(MakeBuffer(std::move(bytes), m_format, buffers), m_format.interval));
    }

    const KivPtr<CCameraSource> m_source;
    const KivPtr<IMFSourceReaderCallback> m_callback;
    AKoThread* const m_thread;
    std::mutex m_lock;  // guards what follows
    Format m_format;
    std::unique_ptr<CCameraStream> m_stream;  // others can't have the camera meanwhile
    bool m_asked = false;
    bool m_ended = false;
    CKoTimerWrapperID m_timer;
};

class CSourceReader final : public CObject<IMFSourceReader> {
public:
    CSourceReader(KivPtr<CCameraSource> source, KivPtr<IMFSourceReaderCallback> callback)
        : m_source(source), m_reading(std::make_shared<CReading>(source, std::move(callback))) {
        m_current = GetNativeMediaTypes(*m_source->GetCamera()).at(0);
        m_reading->SetFormat(Format::Read(*m_current));
    }
    ~CSourceReader() override { m_reading->End(); }

    HRESULT SetStreamSelection(DWORD, BOOL) override { return S_OK; }
    HRESULT SetCurrentPosition(REFGUID, REFPROPVARIANT) override { return MF_E_INVALIDREQUEST; }
    HRESULT GetNativeMediaType(DWORD, DWORD index, IMFMediaType** type) override {
        MediaTypes types = GetNativeMediaTypes(*m_source->GetCamera());
        if (index >= types.size()) return MF_E_NO_MORE_TYPES;
        *type = types[index].Detach();
        return S_OK;
    }
    HRESULT GetCurrentMediaType(DWORD, IMFMediaType** type) override {
        *type = KivPtr(m_current).Detach();
        return S_OK;
    }
    HRESULT SetCurrentMediaType(DWORD, DWORD*, IMFMediaType* type) override {
        if (const uint32_t fault = KivTakeFault("IMFSourceReader::SetCurrentMediaType"))
            return static_cast<HRESULT>(fault);
        if (m_source->GetCamera()->GetDescription().obedience != KivTesting::CameraObedience::kTakes)
            return MF_E_INVALIDMEDIATYPE;
        for (const auto& native : GetNativeMediaTypes(*m_source->GetCamera()))
            if (HasRateWrittenAnew(*type, *native)) return MF_E_INVALIDMEDIATYPE;
        m_current = KivPtr(type);
        m_reading->SetFormat(Format::Read(*type));
        return S_OK;
    }
    HRESULT ReadSample(DWORD, DWORD, DWORD* actual_stream, DWORD*, LONGLONG*, IMFSample** sample) override {
        if (const uint32_t fault = KivTakeFault("IMFSourceReader::ReadSample"))
            return static_cast<HRESULT>(fault);
        return actual_stream || sample ? E_INVALIDARG : m_reading->Ask();
    }
    HRESULT Flush(DWORD) override {
        m_source->GetCamera()->EnterDriver();
        m_reading->Flush();
        return S_OK;
    }

protected:
    void* Find(REFIID id) override {
        return id == IID_IUnknown || id == IID_IMFSourceReader ? static_cast<IMFSourceReader*>(this) : nullptr;
    }

private:
    const KivPtr<CCameraSource> m_source;
    const std::shared_ptr<CReading> m_reading;
    KivPtr<IMFMediaType> m_current;
};

template <class T>
KivPtr<T> GetUnknown(IMFAttributes& attributes, REFGUID key, REFIID id) {
    void* object = nullptr;
    return FAILED(attributes.GetUnknown(key, id, &object)) ? nullptr : KivAdopt(static_cast<T*>(object));
}

}  // namespace

// The work queue lives from the start to the end, or to the last reading.
HRESULT MediaFoundation::Startup() {
    if (const uint32_t fault = KivTakeFault("MFStartup")) return static_cast<HRESULT>(fault);
    return AKoThreadSingletonFactory::GetSingletonThread(kWorkQueue) ? S_OK : E_OUTOFMEMORY;
}

HRESULT MediaFoundation::Shutdown() {
    AKoThreadSingletonFactory::ResleseSingletonThread(kWorkQueue);
    return S_OK;
}

HRESULT MediaFoundation::CreateAttributes(IMFAttributes** attributes) {
    if (const uint32_t fault = KivTakeFault("MFCreateAttributes")) return static_cast<HRESULT>(fault);
    class CPlainAttributes final : public CAttributes<IMFAttributes> {};
    *attributes = new CPlainAttributes;
    return S_OK;
}

HRESULT MediaFoundation::CreateMediaType(IMFMediaType** type) {
    *type = new CMediaType;
    return S_OK;
}

HRESULT MediaFoundation::CreateSourceReader(IMFMediaSource* source, IMFAttributes* attributes,
                                            IMFSourceReader** reader) {
    if (const uint32_t fault = KivTakeFault("MFCreateSourceReaderFromMediaSource"))
        return static_cast<HRESULT>(fault);
    void* camera = nullptr;
    auto callback = GetUnknown<IMFSourceReaderCallback>(*attributes, MF_SOURCE_READER_ASYNC_CALLBACK,
                                                        IID_IMFSourceReaderCallback);
    if (!callback || FAILED(source->QueryInterface(CCameraSource::kIid, &camera))) return E_INVALIDARG;
    auto opened = KivAdopt(static_cast<CCameraSource*>(camera));
    if (opened->IsShutDown()) return MF_E_SHUTDOWN;
    *reader = new CSourceReader(std::move(opened), std::move(callback));
    return S_OK;
}
