#pragma once

#include "CKivMFEnumVideoCaptureDevice.h"
#include "CKivVideoCapDeviceWrapper.h"

namespace torva {

// The list of cameras that hosts hold. It chooses between the system's two ways to them, or takes from each
// what the other lacks. One thread at a time.
class CKivEnumVideoCapDeviceWrapper final : public CPnUnknown<IKivEnumVideoCapDevice> {
public:
    void InitVideoCapFramework(uint32_t framework) { m_framework = framework; }  // first
    KivResult CreateEnumVideoCaptureDevice();
    void PublishEnumTime() const;  // for the process, unless it has one
    uint32_t GetVideoCapFramework() const { return m_framework; }

    KivResult Next(IKivVideoCapDevice** device) override;
    KivResult Skip(uint32_t count) override;
    KivResult Reset() override;
    KivResult FindDevice(const char*, uint32_t, IKivVideoCapDevice**) override { return ZEL_E_PLATFORM; }
    KivResult Reserved8() override { return ZEL_E_PLATFORM; }

private:
    KivResult CreateDShowEnumCapDevice();
    KivResult CreateMFEnumCapDevice();
    KivResult CreateBest();

    KivResult FindNext(IKivVideoCapDevice** device);
    KivResult EnumVideoDeviceByBoth(CKivVideoCapDeviceWrapper& device);
    KivResult EnumVideoDeviceByDShow(CKivVideoCapDeviceWrapper& device);
    KivResult EnumVideoDeviceByMF(CKivVideoCapDeviceWrapper& device);
    KivResult FindTwin(CKivVideoCapDeviceWrapper& device, const std::string& name);
    template <class Call>
    KivResult CallBoth(const char* name, Call call);

    KivPtr<IKivEnumVideoCapDevice> m_dshow;
    KivPtr<CKivMFEnumVideoCaptureDevice> m_mf;
    uint32_t m_framework = KIV_CAP_FRAMEWORK_AUTO;
    uint32_t m_dshow_ms = 0;
    uint32_t m_mf_ms = 0;
    uint32_t m_dshow_count = 0;  // cameras that were given out under their DirectShow names
};

}  // namespace torva
