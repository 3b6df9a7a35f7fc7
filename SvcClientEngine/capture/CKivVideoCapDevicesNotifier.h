#pragma once

#include <memory>

#include "CKivHostLink.h"
#include "CPnUnknown.h"
#include "IKivVideoCapDevice.h"

namespace torva {

class CKivDevicesWindow;

// Tells a host of cameras that come and go, as long as it holds this. The host's half: the other one lives as
// long as its window, which may still be in the middle of something.
class CKivVideoCapDevicesNotifier final : public CPnUnknown<IPnUnknown> {
public:
    // On a thread that dispatches messages: there the sink is called.
    bool Init(IKivVideoCapDevicesNotifierSink* sink);

private:
    ~CKivVideoCapDevicesNotifier() override;

    const std::shared_ptr<CKivHostLink<IKivVideoCapDevicesNotifierSink>> m_sink =
        std::make_shared<CKivHostLink<IKivVideoCapDevicesNotifierSink>>();
    CKivDevicesWindow* m_window = nullptr;
};

KivResult CreateVideoCapDevicesNotifier(IKivVideoCapDevicesNotifierSink* sink, IPnUnknown** out);

}  // namespace torva
