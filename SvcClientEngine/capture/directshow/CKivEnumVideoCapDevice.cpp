#include "CKivEnumVideoCapDevice.h"

#include <new>

#include "CKivVideoCapDevice.h"
#include "KivCaptureFactories.h"
#include "KivLog.h"

namespace torva {

CKivEnumVideoCapDevice::~CKivEnumVideoCapDevice() {
    KivLogThis(2, "CKivEnumVideoCapDevice::~CKivEnumVideoCapDevice DShow");
}

KivResult CKivEnumVideoCapDevice::Init() {
    ICreateDevEnum* lent = nullptr;  // the hook keeps its reference
    const bool hooked = newHookInterface(&lent, CLSID_SystemDeviceEnum, nullptr, CLSCTX_ALL) == 0;
    KivPtr<ICreateDevEnum> devices(hooked ? lent : nullptr);
    HRESULT result = S_OK;
    if (!devices)
        result =
            CoCreateInstance(CLSID_SystemDeviceEnum, nullptr, CLSCTX_ALL, IID_ICreateDevEnum, KivOut(devices));
    if (SUCCEEDED(result))
        result = devices->CreateClassEnumerator(CLSID_VideoInputDeviceCategory, m_monikers.Out(), 0);
    if (result == S_OK || result == S_FALSE) return ZEL_S_OK;
    KivLogThis(0, "CKivEnumVideoCapDevice::HandleErrorResult hr=", result);
    return ZEL_E_MODULE_INIT;
}

KivResult CKivEnumVideoCapDevice::Next(IKivVideoCapDevice** device) {
    if (!device) return ZEL_E_INVALIDARG;
    KivPtr<IMoniker> moniker;
    while (m_monikers && m_monikers->Next(1, moniker.Out(), nullptr) == S_OK) {
        KivPtr<CKivVideoCapDevice> camera(new (std::nothrow) CKivVideoCapDevice(moniker.Get()));
        if (!camera) return ZEL_E_OUTOFMEMORY;
        if (camera->IsDenylistedDevice()) continue;
        *device = camera.Detach();
        return ZEL_S_OK;
    }
    return ZEL_E_PLATFORM;
}

KivResult CKivEnumVideoCapDevice::Skip(uint32_t count) {
    return m_monikers && SUCCEEDED(m_monikers->Skip(count)) ? ZEL_S_OK : ZEL_E_PLATFORM;
}

KivResult CKivEnumVideoCapDevice::Reset() {
    return !m_monikers || SUCCEEDED(m_monikers->Reset()) ? ZEL_S_OK : ZEL_E_PLATFORM;
}

}  // namespace torva

KivResult KivDirectShow::CreateEnumVideoCapDevice(torva::IKivEnumVideoCapDevice** out) {
    if (!out) return ZEL_E_INVALIDARG;
    KivPtr<torva::CKivEnumVideoCapDevice> cameras(new (std::nothrow) torva::CKivEnumVideoCapDevice);
    if (!cameras) return ZEL_E_OUTOFMEMORY;
    const KivResult result = cameras->Init();
    if (result != ZEL_S_OK) {
        KivLog(2, "KivDirectShow CreateEnumVideoCapDevice() Failed");
        return result;
    }
    *out = cameras.Detach();
    KivLog(2, "KivDirectShow CreateEnumVideoCapDevice() Succeed!");
    return ZEL_S_OK;
}
