#pragma once

#include "IKivTorvaInterface.h"

namespace torva {

// The cameras of this machine.
class CKivTorvaInterface final : public IKivTorvaInterface {
public:
    CKivTorvaInterface();
    ~CKivTorvaInterface() override;

    int init() override { return 0; }
    KivResult CreateVideoCapDevicesNotifier(uint32_t kind, IKivVideoCapDevicesNotifierSink* sink,
                                            IPnUnknown** out) override;
    KivResult CreateEnumVideoCapDevice(uint32_t reserved, IKivEnumVideoCapDevice** out) override;
    KivResult CreateVideoCapEngine(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                   IKivVideoSampleAllocator* allocator, IKivVideoCapEngine** out) override;
};

}  // namespace torva
