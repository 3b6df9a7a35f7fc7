#include "KivSourceTag.h"

#include "KivSourceInfo.h"

namespace torva {

const char* KivSourceTag(int32_t source_type) {
    switch (source_type) {
        case KIV_SOURCE_VIDEO:
            return "[Video]";
        case KIV_SOURCE_SVS:
            return "[SVS]";
        case KIV_SOURCE_SHARE:
            return "[ScreenShare]";
        case KIV_SOURCE_AVATAR:
            return "[Avatar]";
        case KIV_SOURCE_FILE:
            return "[File]";
        case KIV_SOURCE_SHARE_HIGH_FPS:
            return "[ScreenShare][HighFpsShare]";
        default:
            return "[Unknown]";
    }
}

}  // namespace torva
