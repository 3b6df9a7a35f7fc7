#include "VideoProcessTrace.h"

#include "CZelDebugFileConfig.h"
#include "KivLog.h"

namespace torva {

int32_t GetVideoProcessTraceLevel() {
    int32_t level = 0;
    if (CZelDebugFileConfig::instance().GetValueInt("zel_trace_level", level) != 0) return 2;
    return level == 5 ? 4 : MapVideoProcessTraceLevel(level);
}

int32_t MapVideoProcessTraceLevel(uint32_t library_level) {
    return library_level <= 4 ? static_cast<int32_t>(library_level) : -1;
}

void VideoProcessTraceSink(void* context, uint32_t level, const char* text) {
    KivLogTag(MapVideoProcessTraceLevel(level), "VideoProcess", text, ",", ",this=", context);
}

}  // namespace torva
