#pragma once

#include "CameraHost.h"
#include "KivMFPlatform.h"

namespace kivtest {

inline constexpr Framework kMediaFoundation{&KivMediaFoundation::CreateEnumVideoCapDevice,
                                            &KivMediaFoundation::CreateVideoCapEngine, ZEL_S_OK};

// Media Foundation as start-up brings it up, over the stand-ins as they are at first.
class MediaFoundationScope {
public:
    MediaFoundationScope() { EXPECT_EQ(torva::KivMFInit(), ZEL_S_OK); }
    ~MediaFoundationScope() {
        KivTesting::SetTime(UINT64_MAX);  // the work queue ends by the real clock
        torva::KivMFUninit();
    }

private:
    KivTestScope m_scope;
};

}  // namespace kivtest
