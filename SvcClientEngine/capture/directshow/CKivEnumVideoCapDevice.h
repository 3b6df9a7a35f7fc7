#pragma once

#include "CPnUnknown.h"
#include "IKivVideoCapDevice.h"
#include "KivComScope.h"
#include "dshow.h"

namespace torva {

// The cameras that the system listed when this was made.
class CKivEnumVideoCapDevice final : public CPnUnknown<IKivEnumVideoCapDevice> {
public:
    KivResult Init();  // first

    KivResult Next(IKivVideoCapDevice** device) override;
    KivResult Skip(uint32_t count) override;
    KivResult Reset() override;
    KivResult FindDevice(const char*, uint32_t, IKivVideoCapDevice**) override { return ZEL_E_PLATFORM; }
    KivResult Reserved8() override { return ZEL_E_PLATFORM; }

private:
    ~CKivEnumVideoCapDevice() override;

    const KivComScope m_com{COINIT_APARTMENTTHREADED};  // the thread is the host's
    KivPtr<IEnumMoniker> m_monikers;                    // null: there is no camera
};

}  // namespace torva
