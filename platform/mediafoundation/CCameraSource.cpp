#include "CCameraSource.h"

#include <cmath>
#include <cstdlib>

#include "CCameraStream.h"
#include "KivFaults.h"
#include "MediaFoundation.h"

namespace {

constexpr LONG kPrivacy = 8;

UINT64 Pair(UINT32 high, UINT32 low) {
    return UINT64{high} << 32 | low;
}
UINT64 Rate(float rate) {
    const UINT32 denominator = rate == std::trunc(rate) ? 1 : 10000;
    return Pair(static_cast<UINT32>(std::lround(rate * denominator)), denominator);
}

KivPtr<IMFMediaType> MakeType(const CCamera& camera, const KivTesting::CameraFormat& format, int32_t width,
                              int32_t height) {
    GUID subtype = MFVideoFormat_RGB24;
    if (format.subtype != 0) subtype.Data1 = format.subtype;
    auto type = KivAdopt<IMFMediaType>(new CMediaType);
    type->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
    type->SetGUID(MF_MT_SUBTYPE, subtype);
    type->SetUINT64(MF_MT_FRAME_SIZE, Pair(width, height));
    if (format.max_rate > 0) {
        type->SetUINT64(MF_MT_FRAME_RATE, Rate(format.max_rate));
        type->SetUINT64(MF_MT_FRAME_RATE_RANGE_MIN, Rate(format.min_rate));
        type->SetUINT64(MF_MT_FRAME_RATE_RANGE_MAX, Rate(format.max_rate));
    }
    if (format.subtype == 0 && IsBottomUp(camera.GetDescription()))
        type->SetUINT32(MF_MT_DEFAULT_STRIDE, 0 - GetCameraPitch(format.subtype, width));
    return type;
}

// A camera has one stream: one object tells all about it.
class CStreamTypes final : public CObject<IMFPresentationDescriptor, IMFStreamDescriptor, IMFMediaTypeHandler> {
public:
    explicit CStreamTypes(std::shared_ptr<CCamera> camera) : m_camera(std::move(camera)) {}

    HRESULT GetStreamDescriptorByIndex(DWORD index, BOOL* selected, IMFStreamDescriptor** stream) override {
        if (index != 0) return E_INVALIDARG;
        *selected = TRUE;
        *stream = KivPtr<IMFStreamDescriptor>(this).Detach();
        return S_OK;
    }
    HRESULT GetMediaTypeHandler(IMFMediaTypeHandler** handler) override {
        *handler = KivPtr<IMFMediaTypeHandler>(this).Detach();
        return S_OK;
    }
    HRESULT GetMediaTypeCount(DWORD* count) override {
        *count = static_cast<DWORD>(GetNativeMediaTypes(*m_camera).size());
        return S_OK;
    }
    HRESULT GetMediaTypeByIndex(DWORD index, IMFMediaType** type) override {
        if (const uint32_t fault = KivTakeFault("IMFMediaTypeHandler::GetMediaTypeByIndex"))
            return static_cast<HRESULT>(fault);
        MediaTypes types = GetNativeMediaTypes(*m_camera);
        if (index >= types.size()) return MF_E_NO_MORE_TYPES;
        *type = types[index].Detach();
        return S_OK;
    }

protected:
    void* Find(REFIID id) override {
        return id == IID_IUnknown ? static_cast<IMFPresentationDescriptor*>(this) : nullptr;
    }

private:
    const std::shared_ptr<CCamera> m_camera;
};

class CActivate final : public CAttributes<IMFActivate> {
public:
    explicit CActivate(std::shared_ptr<CCamera> camera) : m_camera(std::move(camera)) {
        const KivTesting::Camera& description = m_camera->GetDescription();
        const auto widen = [](const std::string& text) {
            std::u16string wide(text.size(), 0);
            wide.resize(MultiByteToWideChar(CP_UTF8, 0, text.data(), text.size(), wide.data(), wide.size()));
            return wide;
        };
        if (description.name) SetString(MF_DEVSOURCE_ATTRIBUTE_FRIENDLY_NAME, widen(*description.name).c_str());
        const std::string link =
            "\\\\?\\" + description.instance + "#{e5323777-f976-4f5b-9b55-b94699c46e44}\\global";
        SetString(MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE_VIDCAP_SYMBOLIC_LINK, widen(link).c_str());
    }

    HRESULT ActivateObject(REFIID id, void** object) override {
        if (const uint32_t fault = KivTakeFault("IMFActivate::ActivateObject"))
            return static_cast<HRESULT>(fault);
        m_camera->EnterDriver();
        if (!m_camera->IsPlugged()) return MF_E_VIDEO_RECORDING_DEVICE_INVALIDATED;
        std::lock_guard lock(m_source_lock);
        if (!m_source) m_source = KivAdopt(new CCameraSource(m_camera));
        return m_source->QueryInterface(id, object);
    }
    HRESULT DetachObject() override {
        std::lock_guard lock(m_source_lock);
        m_source.Reset();
        return S_OK;
    }

protected:
    void* Find(REFIID id) override {
        return id == IID_IMFActivate ? static_cast<IMFActivate*>(this) : CAttributes::Find(id);
    }

private:
    const std::shared_ptr<CCamera> m_camera;
    std::mutex m_source_lock;
    KivPtr<CCameraSource> m_source;  // guarded by m_source_lock
};

}  // namespace

bool IsBottomUp(const KivTesting::Camera& camera) {
    using KivTesting::CameraBuffers;
    return camera.buffers == CameraBuffers::kBottomUp || camera.buffers == CameraBuffers::kPlainBottomUp;
}

MediaTypes GetNativeMediaTypes(const CCamera& camera) {
    MediaTypes types;
    for (const KivTesting::CameraFormat& format : camera.GetDescription().formats) {
        types.push_back(MakeType(camera, format, format.width, format.height));
        if (format.largest_width > format.width)
            types.push_back(MakeType(camera, format, format.largest_width, format.largest_height));
    }
    return types;
}

HRESULT CCameraSource::CreatePresentationDescriptor(IMFPresentationDescriptor** descriptor) {
    if (m_shut_down) return MF_E_SHUTDOWN;
    *descriptor = new CStreamTypes(m_camera);
    return S_OK;
}

HRESULT CCameraSource::Shutdown() {
    m_camera->EnterDriver();
    return m_shut_down.exchange(true) ? MF_E_SHUTDOWN : S_OK;
}

HRESULT CCameraSource::Get(LONG property, LONG* value, LONG* flags) {
    m_camera->EnterDriver();
    if (const uint32_t fault = KivTakeFault("IAMCameraControl::Get")) return static_cast<HRESULT>(fault);
    if (property != kPrivacy || !m_camera->IsPlugged()) return E_FAIL;
    *value = m_camera->GetShutter();
    *flags = 0;
    return S_OK;
}

void* CCameraSource::Find(REFIID id) {
    if (id == IID_IAMCameraControl) return static_cast<IAMCameraControl*>(this);
    if (id == kIid) return this;
    return id == IID_IUnknown || id == IID_IMFMediaSource ? static_cast<IMFMediaSource*>(this) : nullptr;
}

HRESULT MediaFoundation::EnumDeviceSources(IMFAttributes*, IMFActivate*** sources, UINT32* count) {
    *sources = nullptr;
    *count = 0;
    if (const uint32_t fault = KivTakeFault("MFEnumDeviceSources")) return static_cast<HRESULT>(fault);
    std::vector<KivPtr<IMFActivate>> found;
    for (const auto& camera : CCamera::List()) {
        // Capture cards, tape and programs that pose as cameras are known to the older system alone.
        const KivTesting::Camera& description = camera->GetDescription();
        if (description.analog || description.tape || !description.software_name.empty()) continue;
        found.push_back(KivAdopt<IMFActivate>(new CActivate(camera)));
    }
    *sources = static_cast<IMFActivate**>(CoTaskMemAlloc(sizeof(IMFActivate*) * (found.size() + 1)));
    if (!*sources) return E_OUTOFMEMORY;
    for (auto& source : found) (*sources)[(*count)++] = source.Detach();
    return S_OK;
}
