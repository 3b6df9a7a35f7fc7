#pragma once

#include <cstdint>

namespace torva {

// Bring the video-processing library's own lines into the log. Every new instance gets the level as parameter
// 44, the sink as parameter 43 and its creator as the context, parameter 49.
int32_t GetVideoProcessTraceLevel();
int32_t MapVideoProcessTraceLevel(uint32_t library_level);
void VideoProcessTraceSink(void* context, uint32_t level, const char* text);

}  // namespace torva
