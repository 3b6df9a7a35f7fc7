#pragma once

#include "CPnUnknown.h"
#include "IKivVideoCapDevice.h"

namespace torva {

// A camera as hosts hold it: known to one of the system's two ways, or to both. One thread at a time.
class CKivVideoCapDeviceWrapper final : public CPnUnknown<IKivVideoCapDevice> {
public:
    KivResult GetUniqueName(const char16_t** name) override;
    KivResult GetUniqueNameUTF8(char* name, uint32_t* length) override;
    KivResult GetFriendlyName(char* name, uint32_t* length) override;
    KivResult GetCapCapabilities(int32_t index, KivCameraCapability* capability) override;
    KivResult IsSameDeviceEx(const char*, uint32_t, uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult IsSameDevice(const char* name, uint32_t length) override;
    KivResult IsSameDeviceW(const char16_t* name) override;
    KivResult HasPropertyPage() override;
    KivResult ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) override;
    KivResult Reserved13() override { return ZEL_E_NOTIMPL; }
    KivResult Reserved14() override { return ZEL_E_NOTIMPL; }
    int32_t GetShutter() override { return 0; }
    uint32_t GetCapQueryTime() override;
    KivResult GetDriverVersion(char* first, uint32_t* first_length, char* second,
                               uint32_t* second_length) override;
    KivResult QueryCapDevice(uint32_t framework, IKivVideoCapDevice** device) override;
    void AddCapDevice(uint32_t framework, IKivVideoCapDevice* device) override;
    uint32_t GetVideoCapFramework() override { return m_framework; }
    void SetVideoCapFramework(uint32_t framework) override;
    KivResult SelectCaptureFormat(uint32_t framework, const KivVideoFormat* wanted,
                                  KivVideoFormat* chosen) override;
    KivResult SetDeviceSink(IKivVideoCapDeviceSink* sink) override;
    KivResult SetCapabilities(const std::string&, const char*, int32_t) override { return ZEL_E_NOTIMPL; }

private:
    struct Way {
        uint32_t framework;
        KivPtr<IKivVideoCapDevice> device{};
    };
    bool IsOpen(const Way& way) const {
        return way.device && (m_framework == KIV_CAP_FRAMEWORK_AUTO || m_framework == way.framework);
    }
    template <class Question>
    KivResult Ask(Way& way, Question question);
    template <class Question>
    KivResult AskAll(Question question);
    template <class Question>
    KivResult AskOpen(Question question);

    Way m_ways[2] = {{KIV_CAP_FRAMEWORK_DSHOW},
                     {KIV_CAP_FRAMEWORK_MF}};  // in the order in which they are asked
    uint32_t m_framework = KIV_CAP_FRAMEWORK_AUTO;
};

}  // namespace torva
