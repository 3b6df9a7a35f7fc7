#include "CKivEnumVideoCapDeviceWrapper.h"

#include "KivCaptureFactories.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivProcessState.h"
#include "KoTime.h"

namespace torva {

namespace {

void PublishOnce(std::atomic<uint32_t>& published, uint32_t ms) {
    uint32_t none = 0;
    published.compare_exchange_strong(none, ms);
}

}  // namespace

KivResult CKivEnumVideoCapDeviceWrapper::CreateEnumVideoCaptureDevice() {
    KivResult result = ZEL_E_PLATFORM;
    switch (m_framework) {
        case KIV_CAP_FRAMEWORK_AUTO:
            result = CreateDShowEnumCapDevice();
            if (result == ZEL_S_OK) break;
            result = CreateMFEnumCapDevice();
            if (result == ZEL_S_OK) m_framework = KIV_CAP_FRAMEWORK_MF;
            break;
        case KIV_CAP_FRAMEWORK_DSHOW:
            result = CreateDShowEnumCapDevice();
            break;
        case KIV_CAP_FRAMEWORK_MF:
            result = CreateMFEnumCapDevice();
            break;
        case KIV_CAP_FRAMEWORK_BEST:
            result = CreateBest();
            break;
        default:
            break;
    }
    KivLog(2, "CKivEnumVideoCapDeviceWrapper::CreateEnumVideoCaptureDevice m_eVideoCapFramework ", m_framework);
    return result;
}

KivResult CKivEnumVideoCapDeviceWrapper::CreateBest() {
    const bool created = CreateMFEnumCapDevice() == ZEL_S_OK && m_mf;
    if (created && m_mf->GetDeviceCount() != 0 && m_mf->HasDeviceName()) {
        m_framework = KIV_CAP_FRAMEWORK_MF;
        return ZEL_S_OK;
    }
    if (created) {
        KivLog(
            1,
            "CKivEnumVideoCapDeviceWrapper::CreateEnumVideoCaptureDevice MF enumerate 0 device or no name, try "
            "dshow!");
    }
    m_framework = KIV_CAP_FRAMEWORK_DSHOW;
    return CreateDShowEnumCapDevice();
}

KivResult CKivEnumVideoCapDeviceWrapper::CreateDShowEnumCapDevice() {
    const uint64_t begin = KivNowMs();
    const KivResult result = KivDirectShow::CreateEnumVideoCapDevice(m_dshow.Out());
    m_dshow_ms = static_cast<uint32_t>(KivNowMs() - begin);
    if (result == ZEL_S_OK) return result;
    KivLog(0,
           "CKivEnumVideoCapDeviceWrapper::CreateEnumVideoCaptureDevice Created Faield! (DIRECT "
           "SHOW),m_ulDShowEnumTime: ",
           m_dshow_ms);
    m_dshow.Reset();
    m_dshow_ms = 0;
    return result;
}

KivResult CKivEnumVideoCapDeviceWrapper::CreateMFEnumCapDevice() {
    if (m_mf) {
        if (m_mf->GetDeviceCount() != 0) return ZEL_S_OK;
        KivLog(
            2,
            "CKivEnumVideoCapDeviceWrapper::CreateMFEnumCapDevice MF Enum exists, but device num is 0 need to "
            "reinit");
        return m_mf->Init();
    }
    const uint64_t begin = KivNowMs();
    KivPtr<IKivEnumVideoCapDevice> devices;
    const KivResult result = KivMediaFoundation::CreateEnumVideoCapDevice(devices.Out());
    m_mf_ms = static_cast<uint32_t>(KivNowMs() - begin);
    if (result == ZEL_S_OK) {
        m_mf = KivAdopt(static_cast<CKivMFEnumVideoCaptureDevice*>(devices.Detach()));
        return result;
    }
    KivLog(0,
           "CKivEnumVideoCapDeviceWrapper::CreateEnumVideoCaptureDevice Created Faield! (MEDIA FOUNDATION) "
           "m_ulMFEnumTime: ",
           m_mf_ms);
    m_mf_ms = 0;
    return result;
}

void CKivEnumVideoCapDeviceWrapper::PublishEnumTime() const {
    PublishOnce(KivGetProcessState().dshow_enum_ms, m_dshow_ms);
    PublishOnce(KivGetProcessState().mf_enum_ms, m_mf_ms);
}

KivResult CKivEnumVideoCapDeviceWrapper::Next(IKivVideoCapDevice** device) {
    if (!device) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return FindNext(device); });
}

KivResult CKivEnumVideoCapDeviceWrapper::FindNext(IKivVideoCapDevice** device) {
    KivPtr found(new CKivVideoCapDeviceWrapper);
    found->SetVideoCapFramework(m_framework);
    KivResult result = ZEL_E_PLATFORM;
    switch (m_framework) {
        case KIV_CAP_FRAMEWORK_AUTO:
            result = EnumVideoDeviceByBoth(*found);
            break;
        case KIV_CAP_FRAMEWORK_DSHOW:
            result = EnumVideoDeviceByDShow(*found);
            break;
        case KIV_CAP_FRAMEWORK_MF:
            result = EnumVideoDeviceByMF(*found);
            break;
        default:
            KivLog(0, "CKivEnumVideoCapDeviceWrapper::Next unknown framework type=", m_framework);
            break;
    }
    if (result != ZEL_S_OK) return ZEL_E_PLATFORM;
    *device = found.Detach();
    return ZEL_S_OK;
}

KivResult CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByDShow(CKivVideoCapDeviceWrapper& device) {
    if (!m_dshow) {
        KivLog(0, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByDShow DShwo enumerate null");
        return ZEL_E_PLATFORM;
    }
    KivPtr<IKivVideoCapDevice> found;
    const KivResult result = m_dshow->Next(found.Out());
    if (result == ZEL_S_OK) {
        device.AddCapDevice(KIV_CAP_FRAMEWORK_DSHOW, found.Detach());
    } else {
        KivLog(2, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByDShow failed, ret=", result);
    }
    return result;
}

KivResult CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByMF(CKivVideoCapDeviceWrapper& device) {
    CreateMFEnumCapDevice();
    if (!m_mf) {
        KivLog(0, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByMF MF enumerate null");
        return ZEL_E_PLATFORM;
    }
    KivPtr<IKivVideoCapDevice> found;
    const KivResult result = m_mf->Next(found.Out());
    if (result == ZEL_S_OK) {
        device.AddCapDevice(KIV_CAP_FRAMEWORK_MF, found.Detach());
    } else {
        KivLog(2, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByMF failed, ret=", result);
    }
    return result;
}

// DirectShow's list, where a camera without a name is replaced by the one that Media Foundation has in its
// place.
KivResult CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth(CKivVideoCapDeviceWrapper& device) {
    const KivResult result = EnumVideoDeviceByDShow(device);
    if (result != ZEL_S_OK) {
        if (m_dshow_count != 0) {
            KivLog(1, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth DShow end, need not try Mf");
            return result;
        }
        KivLog(2, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth DShow failed, try Mf");
        m_framework = KIV_CAP_FRAMEWORK_MF;
        return EnumVideoDeviceByMF(device);
    }
    char name[2048] = {};
    uint32_t length = sizeof(name);
    if (device.GetUniqueNameUTF8(name, &length) != ZEL_S_OK) {
        KivLog(1, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth get DShow unique failed");
        return ZEL_E_PLATFORM;
    }
    char friendly_name[1024];
    uint32_t friendly_length = sizeof(friendly_name);
    if (device.GetFriendlyName(friendly_name, &friendly_length) == ZEL_S_OK) {
        ++m_dshow_count;
        return ZEL_S_OK;
    }
    device.AddCapDevice(KIV_CAP_FRAMEWORK_DSHOW, nullptr);
    return FindTwin(device, std::string(name, length));
}

KivResult CKivEnumVideoCapDeviceWrapper::FindTwin(CKivVideoCapDeviceWrapper& device, const std::string& name) {
    CreateMFEnumCapDevice();
    if (!m_mf) {
        KivLog(0, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth create MF Enum failed");
        return ZEL_E_PLATFORM;
    }
    KivPtr<IKivVideoCapDevice> twin;
    if (m_mf->FindDevice(name.data(), static_cast<uint32_t>(name.size()), twin.Out()) != ZEL_S_OK) {
        KivLog(0,
               "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth can not find MF device by DShow unique");
        return ZEL_E_PLATFORM;
    }
    device.AddCapDevice(KIV_CAP_FRAMEWORK_MF, twin.Detach());
    KivLog(2, "CKivEnumVideoCapDeviceWrapper::EnumVideoDeviceByBoth find MF device by DShow unique");
    return ZEL_S_OK;
}

template <class Call>
KivResult CKivEnumVideoCapDeviceWrapper::CallBoth(const char* name, Call call) {
    const KivResult dshow = m_dshow ? call(*m_dshow) : ZEL_E_PLATFORM;
    const KivResult mf = m_mf ? call(*m_mf) : ZEL_E_PLATFORM;
    if (dshow == ZEL_S_OK || mf == ZEL_S_OK) return ZEL_S_OK;
    KivLog(0, "CKivEnumVideoCapDeviceWrapper::", name, " retDShow ", dshow, " retMF ", mf);
    return ZEL_E_PLATFORM;
}

KivResult CKivEnumVideoCapDeviceWrapper::Skip(uint32_t count) {
    return CallBoth("Skip", [=](IKivEnumVideoCapDevice& devices) { return devices.Skip(count); });
}

KivResult CKivEnumVideoCapDeviceWrapper::Reset() {
    m_dshow_count = 0;
    return CallBoth("Reset", [](IKivEnumVideoCapDevice& devices) { return devices.Reset(); });
}

}  // namespace torva
