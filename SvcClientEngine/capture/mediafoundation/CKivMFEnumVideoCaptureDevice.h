#pragma once

#include <vector>

#include "CKivMFVideoCaptureDevice.h"

namespace torva {

// The cameras that Media Foundation knows.
class CKivMFEnumVideoCaptureDevice final : public CPnUnknown<IKivEnumVideoCapDevice> {
public:
    KivResult Init();  // again: looks for them anew
    size_t GetDeviceCount() const { return m_devices.size(); }
    bool HasDeviceName() const;  // all cameras have one, also those that were left out for it

    KivResult Next(IKivVideoCapDevice** device) override;
    KivResult Skip(uint32_t) override { return ZEL_E_NOTIMPL; }
    KivResult Reset() override;
    KivResult FindDevice(const char* name, uint32_t length, IKivVideoCapDevice** device) override;
    KivResult Reserved8() override { return ZEL_E_PLATFORM; }

private:
    ~CKivMFEnumVideoCaptureDevice() override;
    HRESULT ListDevices(const KivMFFunctions& platform);

    std::vector<KivPtr<CKivMFVideoCaptureDevice>> m_devices;
    bool m_has_nameless = false;  // that aren't listed
    size_t m_next = 0;
};

}  // namespace torva
