/*
 * Offers a camera's formats to a receiver and, while the filter runs, carries pictures from a
 * CCameraStream into media samples. Before a connection the choice is the camera's whole list, or
 * the one type that SetFormat fixed; the type agreed on ends up in m_mt, and Start opens the
 * stream with it. From then on a timer on the pin's own thread drives the work: AwaitPicture
 * schedules OnTimer, which calls SendPicture and schedules the next turn until the camera is gone.
 * Inactive ends that thread before it frees the stream.
 */
#include "CCapturePin.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "CCameraFilter.h"
#include "Fault.h"
#include "KivPtr.h"

namespace {

using KivTesting::CameraFormat;

constexpr HRESULT kNoResources = static_cast<HRESULT>(0x800705AA);

// Zero letters stand for RGB24. Other subtypes named by four letters differ only in Data1, so the
// rest is borrowed from YUY2: NV12 has 0x3231564E there.
GUID GetSubtype(uint32_t letters) {
    if (letters == 0) return MEDIASUBTYPE_RGB24;
    GUID subtype = MEDIASUBTYPE_YUY2;
    subtype.Data1 = letters;
    return subtype;
}

// The reverse of GetSubtype.
uint32_t GetLetters(const GUID& subtype) {
    return subtype == MEDIASUBTYPE_RGB24 ? 0 : subtype.Data1;
}

// Turns frames per second into units of 100 ns: 30 gives 333333. A rate of zero or less gives 0.
int64_t GetInterval(float rate) {
    return rate > 0 ? std::llround(1e7 / rate) : 0;
}

// The system's own record, with the size of an uncompressed picture as it truly is.
CMediaType MakeType(uint32_t letters, int32_t width, int32_t height, int64_t interval) {
    const uint32_t pitch = GetCameraPitch(letters, width);
    VIDEOINFOHEADER info{};
    info.AvgTimePerFrame = interval;
    info.bmiHeader.biSize = sizeof(info.bmiHeader);
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = height;
    info.bmiHeader.biPlanes = 1;
    // A pitch of 0 marks a format without rows of fixed length; it gets 24 bits here, and
    // bFixedSizeSamples is false below. Otherwise the pitch tells the depth: at width 640, a pitch
    // of 1280 means 16 bits, and anything else means 12.
    info.bmiHeader.biBitCount = letters == 0 || pitch == 0 ? 24 : pitch == 2u * width ? 16 : 12;
    info.bmiHeader.biCompression = letters;
    info.bmiHeader.biSizeImage = static_cast<DWORD>(GetCameraPictureSize(letters, width, height, pitch));
    AM_MEDIA_TYPE type{};
    type.majortype = MEDIATYPE_Video;
    type.subtype = GetSubtype(letters);
    type.bFixedSizeSamples = pitch != 0;
    type.bTemporalCompression = FALSE;
    type.lSampleSize = info.bmiHeader.biSizeImage;
    type.formattype = FORMAT_VideoInfo;
    type.cbFormat = sizeof(info);
    type.pbFormat = reinterpret_cast<BYTE*>(&info);
    // CMediaType copies the format block, so pbFormat may point at the local info until here.
    return CMediaType(type);
}

// For a format with a range of sizes, this is the smallest size at the highest rate.
CMediaType MakeType(const CameraFormat& format) {
    return MakeType(format.subtype, format.width, format.height, GetInterval(format.max_rate));
}

// The block must be a whole VIDEOINFOHEADER. Fits checks that before it calls this; other callers
// need a type that has passed Fits or came from MakeType.
const VIDEOINFOHEADER& GetInfo(const AM_MEDIA_TYPE& type) {
    return *reinterpret_cast<const VIDEOINFOHEADER*>(type.pbFormat);
}

// A largest value at or below the smallest means one fixed size. From 160 to 640 with step 160,
// 480 fits because 320 is a multiple of 160, but 500 leaves 20 over. Step 0 allows every value in
// the range.
bool Covers(int32_t smallest, int32_t largest, int32_t step, int32_t value) {
    if (largest <= smallest) return value == smallest;
    return value >= smallest && value <= largest && (step == 0 || (value - smallest) % step == 0);
}

bool Fits(const CameraFormat& format, const AM_MEDIA_TYPE& type) {
    if (type.majortype != MEDIATYPE_Video || type.formattype != FORMAT_VideoInfo ||
        type.cbFormat < sizeof(VIDEOINFOHEADER) || type.subtype != GetSubtype(format.subtype))
        return false;
    const BITMAPINFOHEADER& picture = GetInfo(type).bmiHeader;
    // Heights are compared without their sign, which in a bitmap header tells only whether the
    // rows run from the top or the bottom.
    return Covers(format.width, format.largest_width, format.step, picture.biWidth) &&
           Covers(std::abs(format.height), format.largest_height, format.step, std::abs(picture.biHeight));
}

}  // namespace

HRESULT TellPinCategory(const GUID& category, REFGUID set, DWORD id, LPVOID data, DWORD size, DWORD* returned) {
    if (set != AMPROPSETID_Pin || id != 0 || !data || size < sizeof(GUID)) return E_INVALIDARG;
    *static_cast<GUID*>(data) = category;
    if (returned) *returned = sizeof(GUID);
    return S_OK;
}

// The first format is the default, so the camera must have at least one.
CCapturePin::CCapturePin(CCameraFilter* filter, CCritSec* lock, std::shared_ptr<CCamera> camera)
    : CBaseOutputPin(filter, lock, u"Capture"),
      m_filter(filter),
      m_camera(std::move(camera)),
      m_format(MakeType(GetFormats().front())) {}

CCapturePin::~CCapturePin() {
    BreakConnect();
}

HRESULT CCapturePin::QueryInterface(REFIID id, void** out) {
    if (id == IID_IAMStreamConfig) return GetInterface(static_cast<IAMStreamConfig*>(this), out);
    if (id == IID_IKsPropertySet) return GetInterface(static_cast<IKsPropertySet*>(this), out);
    return CBaseOutputPin::QueryInterface(id, out);
}

HRESULT CCapturePin::Get(REFGUID set, DWORD id, LPVOID, DWORD, LPVOID data, DWORD size, DWORD* returned) {
    return TellPinCategory(PIN_CATEGORY_CAPTURE, set, id, data, size, returned);
}

HRESULT CCapturePin::CheckMediaType(const CMediaType* type) {
    const CAutoLock lock(m_pLock);
    // After SetFormat the whole type must be equal, format block included, so a type that differs
    // only in its frame interval is refused.
    if (m_is_format_set) return *type == m_format ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
    const auto& formats = GetFormats();
    const bool known =
        std::any_of(formats.begin(), formats.end(), [&](const CameraFormat& one) { return Fits(one, *type); });
    return known ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
}

HRESULT CCapturePin::GetMediaType(int position, CMediaType* type) {
    const CAutoLock lock(m_pLock);
    // The list shrinks to one entry once a format is set. S_FALSE tells the enumerator that it is
    // at the end.
    if (position >= (m_is_format_set ? 1 : static_cast<int>(GetFormats().size()))) return S_FALSE;
    *type = m_is_format_set ? m_format : MakeType(GetFormats()[position]);
    return S_OK;
}

HRESULT CCapturePin::DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties) {
    // These are lower bounds: a receiver that asks for more buffers or larger ones keeps its wish.
    // One buffer must hold a whole picture of the agreed type.
    properties->cBuffers = std::max<LONG>(properties->cBuffers, 4);
    properties->cbBuffer = std::max<LONG>(properties->cbBuffer, m_mt.lSampleSize);
    ALLOCATOR_PROPERTIES actual;
    const HRESULT result = allocator->SetProperties(properties, &actual);
    if (FAILED(result)) return result;
    // An allocator may succeed and still grant less than it was asked for.
    return actual.cbBuffer >= properties->cbBuffer ? S_OK : E_FAIL;
}

HRESULT CCapturePin::DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator) {
    // A camera with its own buffers does not ask the receiver for an allocator. It makes one and
    // offers it, and a receiver that turns it down makes this call fail.
    if (!m_camera->GetDescription().own_buffers) return CBaseOutputPin::DecideAllocator(receiver, allocator);
    KivPtr<IMemAllocator> own;
    // Count and size start at 0, and DecideBufferSize raises them; the 1 is the alignment.
    ALLOCATOR_PROPERTIES properties{0, 0, 1, 0};
    HRESULT result = CreateMemoryAllocator(own.Out());
    if (SUCCEEDED(result)) result = DecideBufferSize(own.Get(), &properties);
    if (SUCCEEDED(result)) result = receiver->NotifyAllocator(own.Get(), FALSE);
    if (SUCCEEDED(result)) *allocator = own.Detach();
    return result;
}

HRESULT CCapturePin::SetFormat(AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    if (const HRESULT fault = TakeFault("IAMStreamConfig::SetFormat")) return fault;
    const KivTesting::Camera& camera = m_camera->GetDescription();
    if (camera.obedience == KivTesting::CameraObedience::kRefuses) return E_FAIL;
    const CAutoLock lock(m_pLock);
    // A running stream was opened with the old type, so a change has to wait for a stop.
    if (!m_filter->IsStopped()) return VFW_E_NOT_STOPPED;
    for (const CameraFormat& format : GetFormats()) {
        // No match is not the end: a later entry may have the same size with other rates.
        if (!Fits(format, *type)) continue;
        const int64_t shortest = GetInterval(format.max_rate), longest = GetInterval(format.min_rate);
        const int64_t asked = GetInfo(*type).AvgTimePerFrame;
        // With no interval asked for, the highest rate is taken. Otherwise the wish is pulled into
        // the format's range: 666666 against a fixed 30 a second becomes 333333, which is too far
        // off, so the entry is passed over unless the camera takes any rate. A difference of 1 is
        // put down to rounding.
        const int64_t interval = asked > 0 ? std::clamp(asked, shortest, longest) : shortest;
        // Drivers round their rates as they like.
        if (std::abs(interval - asked) > 1 && asked > 0 && !camera.any_rate) continue;
        const BITMAPINFOHEADER& picture = GetInfo(*type).bmiHeader;
        m_is_format_set = true;
        // Other cameras that get this far also report success, but m_format stays as it was, and
        // from now on it is the only type offered. GetFormat shows the caller which one holds.
        if (camera.obedience == KivTesting::CameraObedience::kTakes)
            m_format = MakeType(format.subtype, picture.biWidth, picture.biHeight, interval);
        return S_OK;
    }
    return E_FAIL;
}

// The caller gets a copy of its own, to be freed with DeleteMediaType.
HRESULT CCapturePin::GetFormat(AM_MEDIA_TYPE** type) {
    if (!type) return E_POINTER;
    if (const HRESULT fault = TakeFault("IAMStreamConfig::GetFormat")) return fault;
    const CAutoLock lock(m_pLock);
    *type = CreateMediaType(&m_format);
    return *type ? S_OK : E_OUTOFMEMORY;
}

HRESULT CCapturePin::GetNumberOfCapabilities(int* count, int* size) {
    if (const HRESULT fault = TakeFault("IAMStreamConfig::GetNumberOfCapabilities")) return fault;
    *count = static_cast<int>(GetFormats().size());
    *size = sizeof(VIDEO_STREAM_CONFIG_CAPS);
    return S_OK;
}

HRESULT CCapturePin::GetStreamCaps(int index, AM_MEDIA_TYPE** type, BYTE* capabilities) {
    if (index < 0) return E_INVALIDARG;
    // An index past the end is no error but S_FALSE, which passes a SUCCEEDED test, and nothing is
    // written then.
    if (index >= static_cast<int>(GetFormats().size())) return S_FALSE;
    const CameraFormat& format = GetFormats()[index];
    const SIZE smallest{format.width, std::abs(format.height)};
    // A fixed size may have a largest value below the smallest; the maximum turns 640 with 0 into
    // 640 for both ends.
    const SIZE largest{std::max(format.largest_width, smallest.cx),
                       std::max(format.largest_height, smallest.cy)};
    VIDEO_STREAM_CONFIG_CAPS caps{};
    caps.guid = FORMAT_VideoInfo;
    caps.InputSize = largest;
    caps.MinOutputSize = smallest;
    caps.MaxOutputSize = largest;
    caps.OutputGranularityX = caps.OutputGranularityY = format.step;
    // The highest rate gives the shortest interval, so the two swap places.
    caps.MinFrameInterval = GetInterval(format.max_rate);
    caps.MaxFrameInterval = GetInterval(format.min_rate);
    *reinterpret_cast<VIDEO_STREAM_CONFIG_CAPS*>(capabilities) = caps;
    const CMediaType made = MakeType(format);
    *type = CreateMediaType(&made);
    return *type ? S_OK : E_OUTOFMEMORY;
}

HRESULT CCapturePin::Start() {
    // The agreed type is used and not m_format, since a receiver may have picked another entry
    // from the list.
    const uint32_t letters = GetLetters(m_mt.subtype);
    const VIDEOINFOHEADER& info = GetInfo(m_mt);
    m_stream = CCameraStream::Open(m_camera, letters, info.bmiHeader.biWidth, info.bmiHeader.biHeight,
                                   info.AvgTimePerFrame);
    if (!m_stream) return kNoResources;
    // Stream and pitch are set before the first timer is scheduled, because SendPicture reads them
    // on the other thread without a lock.
    m_pitch = GetCameraPitch(letters, info.bmiHeader.biWidth);
    if (CreateUserTaskThread("camera", &m_thread) != ZEL_S_OK) return E_OUTOFMEMORY;
    AwaitPicture();
    return S_OK;
}

// The end of the buffers wakes a thread that waits for one.
HRESULT CCapturePin::Inactive() {
    const HRESULT result = CBaseOutputPin::Inactive();
    // There is no thread if the filter was paused but not run. Otherwise it has to be joined
    // before the stream goes, since SendPicture may still be using it.
    if (m_thread) {
        m_thread->Stop();
        m_thread->Join();
        m_thread->Destory();
        m_thread = nullptr;
    }
    m_stream.reset();
    return result;
}

void CCapturePin::AwaitPicture() {
    // The wait is asked for anew each turn and is at least one microsecond, even when a picture is
    // due at once.
    const uint64_t wait = std::max<uint64_t>(m_stream->GetWait(), 1);
    m_timer.ScheduleInThread(m_thread, this, CKoTimeValue::FromMicroseconds(wait), 1);
}

void CCapturePin::OnTimer(CKoTimerWrapperID*) {
    // Only a camera that is gone ends the loop, as no further timer is scheduled. A turn without a
    // picture just leads to the next.
    if (SendPicture() == CCameraStream::Outcome::kGone) return m_filter->ReportLoss();
    AwaitPicture();
}

CCameraStream::Outcome CCapturePin::SendPicture() {
    KivPtr<IMediaSample> sample;
    BYTE* buffer = nullptr;
    size_t length = 0;
    // Without a buffer the stream is still asked, with no room to write in, so that the loss of
    // the camera is noticed even then.
    if (FAILED(GetDeliveryBuffer(sample.Out(), 0)) || FAILED(sample->GetPointer(&buffer)))
        return m_stream->Take({}, m_pitch, length);
    // A negative size would become a huge one in the span, so it counts as 0.
    const auto room = std::span<uint8_t>(buffer, std::max<LONG>(sample->GetSize(), 0));
    const CCameraStream::Outcome outcome = m_stream->Take(room, m_pitch, length);
    if (outcome != CCameraStream::Outcome::kPicture) return outcome;
    // The times are read after Take, so that they go with the picture just taken; it lasts until
    // one interval later.
    REFERENCE_TIME start = m_stream->GetTime(), end = start + m_stream->GetInterval();
    sample->SetTime(&start, &end);
    sample->SetSyncPoint(TRUE);
    sample->SetActualDataLength(static_cast<LONG>(length));
    Deliver(sample.Get());
    return outcome;
}
