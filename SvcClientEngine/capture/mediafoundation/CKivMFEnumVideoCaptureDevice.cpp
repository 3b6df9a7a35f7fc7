#include "CKivMFEnumVideoCaptureDevice.h"

#include <algorithm>
#include <new>

#include "KivCaptureFactories.h"
#include "KivLog.h"
#include "KivMFPlatform.h"
#include "KivTaskMemory.h"

namespace torva {

CKivMFEnumVideoCaptureDevice::~CKivMFEnumVideoCaptureDevice() {
    KivLogThis(2, "CKivMFEnumVideoCaptureDevice::~CKivMFEnumVideoCaptureDevice");
}

KivResult CKivMFEnumVideoCaptureDevice::Init() {
    KivLogThis(2, "CKivMFEnumVideoCaptureDevice::Init()");
    const KivMFPlatform platform = KivGetMF();
    if (!platform->CreateAttributes) {
        KivLogThis(0, "CKivMFEnumVideoCaptureDevice::Init() KivMFCreateAttributes = NULL! ");
        return ZEL_E_NOINTERFACE;
    }
    m_devices.clear();
    m_has_nameless = false;
    if (!platform->EnumDeviceSources) {
        KivLogThis(0, "CKivMFEnumVideoCaptureDevice::Init() KivMFEnumDeviceSources = NULL ");
        return ZEL_E_NOINTERFACE;
    }
    const HRESULT result = ListDevices(*platform);
    KivLogThis(2, "CKivMFEnumVideoCaptureDevice::Init() Result = ", result);
    return KivMFResultToCode(result);
}

HRESULT CKivMFEnumVideoCaptureDevice::ListDevices(const KivMFFunctions& platform) {
    KivPtr<IMFAttributes> attributes;
    HRESULT result = platform.CreateAttributes(attributes.Out(), 1);
    if (SUCCEEDED(result)) {
        result = attributes->SetGUID(MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE,
                                     MF_DEVSOURCE_ATTRIBUTE_SOURCE_TYPE_VIDCAP_GUID);
    }
    if (FAILED(result)) return result;
    IMFActivate** sources = nullptr;
    UINT32 count = 0;
    KivLogThis(2, "CKivMFEnumVideoCaptureDevice::Init() Enum devices");
    result = platform.EnumDeviceSources(attributes.Get(), &sources, &count);
    if (FAILED(result)) {
        KivLogThis(0, "CKivMFEnumVideoCaptureDevice::Init() Enum devices failed, hr=", result);
        return result;
    }
    KivLogThis(2, "CKivMFEnumVideoCaptureDevice::Init() Enum devices udevicecount=", count);
    const KivTaskMemory<IMFActivate*> owned(sources);
    std::vector<KivPtr<IMFActivate>> found(count);
    for (UINT32 i = 0; i < count; ++i) found[i] = KivAdopt(sources[i]);
    for (const auto& source : found) {
        const KivPtr device(new CKivMFVideoCaptureDevice(source));
        const HRESULT named = device->Init(static_cast<int32_t>(m_devices.size()));
        if (SUCCEEDED(named)) {
            m_devices.push_back(device);
            continue;
        }
        // It may be being pulled out: the others stay.
        KivLogThis(2, "CKivMFEnumVideoCaptureDevice::Init() initialize video capture failed ");
        m_has_nameless = true;
        result = named;
    }
    return m_devices.empty() ? result : S_OK;
}

bool CKivMFEnumVideoCaptureDevice::HasDeviceName() const {
    const bool named =
        !m_has_nameless && std::all_of(m_devices.begin(), m_devices.end(), [](const auto& device) {
            char name[512];
            uint32_t length = sizeof(name);
            return device->GetFriendlyName(name, &length) == ZEL_S_OK && length != 0;
        });
    if (!named) KivLogThis(1, "CKivMFEnumVideoCaptureDevice::HasDeviceName() -- device no name!");
    return named;
}

KivResult CKivMFEnumVideoCaptureDevice::Next(IKivVideoCapDevice** device) {
    if (!device) return ZEL_E_INVALIDARG;
    if (m_devices.empty()) return ZEL_E_POINTER;
    if (m_next >= m_devices.size()) return ZEL_E_PLATFORM;
    *device = KivPtr(m_devices[m_next++]).Detach();
    return ZEL_S_OK;
}

KivResult CKivMFEnumVideoCaptureDevice::Reset() {
    m_next = 0;
    return ZEL_S_OK;
}

KivResult CKivMFEnumVideoCaptureDevice::FindDevice(const char* name, uint32_t length,
                                                   IKivVideoCapDevice** device) {
    if (!device) return ZEL_E_INVALIDARG;
    if (m_devices.empty()) return ZEL_E_POINTER;
    const auto found = std::find_if(m_devices.begin(), m_devices.end(), [&](const auto& one) {
        return one->IsSameDeviceEx(name, length, 1) == ZEL_S_OK;
    });
    if (found == m_devices.end()) return ZEL_E_PLATFORM;
    *device = KivPtr(*found).Detach();
    return ZEL_S_OK;
}

}  // namespace torva

KivResult KivMediaFoundation::CreateEnumVideoCapDevice(torva::IKivEnumVideoCapDevice** out) {
    KivLog(2, " KivMediaFoundation CreateEnumVideoCapDevice()");
    if (!out) {
        KivLog(2, "KivMediaFoundation CreateEnumVideoCapDevice() Invalid Arg");
        return ZEL_E_INVALIDARG;
    }
    try {
        KivPtr devices(new torva::CKivMFEnumVideoCaptureDevice);
        if (const KivResult result = devices->Init(); result != ZEL_S_OK) {
            KivLog(2, "KivMediaFoundation CreateEnumVideoCapDevice() Failed");
            return result;
        }
        *out = devices.Detach();
    } catch (const std::bad_alloc&) {
        return ZEL_E_OUTOFMEMORY;
    }
    KivLog(2, "KivMediaFoundation CreateEnumVideoCapDevice() Succeed!");
    return ZEL_S_OK;
}
