#pragma once

#include <cstdint>

namespace torva {

// Bring the video-processing library's own lines into the log; KivCreateVideoProcess gives them to each
// instance.
int32_t GetVideoProcessTraceLevel();
int32_t MapVideoProcessTraceLevel(uint32_t library_level);
void VideoProcessTraceSink(void* context, uint32_t level, const char* text);

}  // namespace torva
