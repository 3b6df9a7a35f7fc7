#pragma once

#include "CPnUnknown.h"
#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// The capture engine that hosts hold, whichever way it takes to the camera.
class CKivVideoCapEngineWrapper final : public CPnUnknown<IKivVideoCapEngine> {
public:
    // Once, before anything else. Without a format the camera's own is taken.
    KivResult CreateVideoCaptureEngine(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                       IKivVideoSampleAllocator* allocator);

    // Also answers for what only the inner engine has.
    KivResult QueryInterface(const KivIid& iid, void** out) override;

    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer*, uint32_t) override { return ZEL_E_NOTIMPL; }

    KivResult SetSink(IKivVideoCapEngineSink* sink) override;
    KivResult Start(bool synchronous) override;
    KivResult Stop() override;
    KivResult Reserved11() override { return ZEL_E_NOTIMPL; }
    KivResult GetOutputVideoFormat(KivVideoFormat* format) override;
    KivResult IsSameDevice(const char16_t* name) override;
    KivResult HasPropertyPage() override;
    KivResult ShowPropertyPage(const char* title, uint32_t title_length, void* parent_window) override;
    KivResult SetOption(uint32_t option, const void* value, uint32_t size) override;
    KivResult GetOption(uint32_t option, void* value, uint32_t size) override;

private:
    struct Order {
        IKivVideoCapDevice& device;
        const KivVideoFormat* format;
        IKivVideoSampleAllocator* allocator;
    };

    ~CKivVideoCapEngineWrapper() override;
    KivResult CreateDShowCapEngine(const Order& order);
    KivResult CreateMFCapEngine(const Order& order);
    template <class Question>
    KivResult Ask(Question question);

    KivPtr<IKivVideoCapEngine> m_engine;
};

}  // namespace torva
