#include "KivVideoProcess.h"

#include "VideoProcessTrace.h"

namespace torva {

KivVideoProcessPtr KivCreateVideoProcess(void* owner, int32_t* result) {
    IVideoProcess* created = nullptr;
    const int32_t code = CreateVideoProcess(&created);
    if (result) *result = code;
    KivVideoProcessPtr instance(created);
    if (!instance) return nullptr;

    const int32_t level = GetVideoProcessTraceLevel();
    const VPTraceCallback sink = VideoProcessTraceSink;
    instance->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_LEVEL, &level);
    instance->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_CALLBACK, &sink);
    instance->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_CONTEXT, owner);
    return instance;
}

}  // namespace torva
