/*
 * Puts a CCamera into a DirectShow graph as a source filter. Pin 0 delivers its pictures; an
 * analog camera also has pin 1, an input that takes the analog video type alone. Run lets the base
 * class bring the pins up and then starts the output's stream, and Stop takes them down through
 * the base class. The output pin calls back into ReportLoss when the camera is gone.
 */
#include "CCameraFilter.h"

#include <cstring>

#include "Fault.h"
#include "KivPtr.h"

namespace {

constexpr CLSID kCameraClass{0x17CCA71B, 0xECD7, 0x11D0, {0xB9, 0x08, 0x00, 0xA0, 0xC9, 0x22, 0x31, 0x96}};
constexpr GUID kAnalogVideo{0x0482DDE1, 0x7817, 0x11CF, {0x8A, 0x03, 0x00, 0xAA, 0x00, 0x6E, 0xCB, 0x65}};
constexpr LONG kPrivacy = 8;
constexpr HRESULT kNoSuchProperty = static_cast<HRESULT>(0x80070490);

}  // namespace

HRESULT CAnalogPin::CheckMediaType(const CMediaType* type) {
    return type->majortype == kAnalogVideo ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
}

HRESULT CAnalogPin::GetMediaType(int position, CMediaType* type) {
    *type = {};
    type->majortype = kAnalogVideo;
    // The type is filled in for any position, but S_FALSE at 1 and beyond ends the enumeration
    // after one entry.
    return position == 0 ? S_OK : S_FALSE;
}

HRESULT CAnalogPin::QueryInterface(REFIID id, void** out) {
    if (id == IID_IKsPropertySet) return GetInterface(static_cast<IKsPropertySet*>(this), out);
    return CBasePin::QueryInterface(id, out);
}

HRESULT CAnalogPin::Get(REFGUID set, DWORD id, LPVOID, DWORD, LPVOID data, DWORD size, DWORD* returned) {
    return TellPinCategory(PIN_CATEGORY_ANALOGVIDEOIN, set, id, data, size, returned);
}

CCameraFilter::CCameraFilter(std::shared_ptr<CCamera> camera)
    : CBaseFilter(nullptr, nullptr, &m_lock, kCameraClass),
      m_camera(std::move(camera)),
      m_output(this, &m_lock, m_camera),
      m_analog_input(m_camera->GetDescription().analog
                         ? new CAnalogPin(this, &m_lock, u"Analog Video In", PINDIR_INPUT)
                         : nullptr) {}

CBasePin* CCameraFilter::GetPin(int index) {
    // Index 1 gives null for a camera without an analog input, in step with GetPinCount.
    return index == 0 ? static_cast<CBasePin*>(&m_output) : index == 1 ? m_analog_input.get() : nullptr;
}

HRESULT CCameraFilter::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (id == IID_IAMCameraControl) return GetInterface(static_cast<IAMCameraControl*>(this), out);
    if (id == IID_ISpecifyPropertyPages) return GetInterface(static_cast<ISpecifyPropertyPages*>(this), out);
    // These are only asked for.
    const KivTesting::Camera& camera = m_camera->GetDescription();
    // What comes back is the IBaseFilter pointer, so a caller may check for success and release
    // it, but must not call methods of the interface it asked for.
    if ((camera.tape && id == IID_IAMExtTransport) || (camera.analog && id == IID_IAMAnalogVideoDecoder))
        return GetInterface(static_cast<IBaseFilter*>(this), out);
    return CBaseFilter::NonDelegatingQueryInterface(id, out);
}

HRESULT CCameraFilter::Run(REFERENCE_TIME start) {
    m_camera->EnterDriver();
    const HRESULT result = CBaseFilter::Run(start);
    // Start reads the media type that the connection agreed on, so an unconnected output is left
    // alone and the filter runs without a stream.
    return FAILED(result) || !m_output.IsConnected() ? result : m_output.Start();
}

HRESULT CCameraFilter::Stop() {
    m_camera->EnterDriver();
    return CBaseFilter::Stop();
}

void CCameraFilter::ReportLoss() {
    KivPtr<IMediaEventSink> sink;
    if (!m_pGraph ||
        FAILED(m_pGraph->QueryInterface(IID_IMediaEventSink, reinterpret_cast<void**>(sink.Out()))))
        return;
    // Detach leaves one counted reference with the event, to be released with its parameters. The
    // closing 0 says that the device went away; 1 would say that it came back.
    sink->Notify(EC_DEVICE_LOST, reinterpret_cast<LONG_PTR>(KivPtr<IBaseFilter>(this).Detach()), 0);
}

HRESULT CCameraFilter::Get(LONG property, LONG* value, LONG* flags) {
    m_camera->EnterDriver();
    if (const HRESULT fault = TakeFault("IAMCameraControl::Get")) return fault;
    // A negative GetShutter counts as having no shutter, and gets the same answer as an unknown
    // property.
    if (property != kPrivacy || m_camera->GetShutter() < 0) return kNoSuchProperty;
    *value = m_camera->GetShutter();
    *flags = 2;  // set by hand
    return S_OK;
}

HRESULT CCameraFilter::GetPages(CAUUID* pages) {
    pages->cElems = 1;
    // The array passes to the caller, who frees it with CoTaskMemFree.
    pages->pElems = static_cast<GUID*>(CoTaskMemAlloc(sizeof(GUID)));
    *pages->pElems = kCameraClass;
    return S_OK;
}
