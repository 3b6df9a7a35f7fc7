#include "KivVideoProcess.h"

#include <algorithm>

#include "KivLog.h"
#include "KivVideoTypes.h"
#include "VideoProcessTrace.h"

namespace torva {

KivVideoProcessPtr KivCreateVideoProcess(void* owner, int32_t* result) {
    IVideoProcess* created = nullptr;
    const int32_t code = CreateVideoProcess(&created);
    if (result) *result = code;
    KivVideoProcessPtr instance(created);
    if (!instance || code != VP_RET_SUCCESS) {
        if (!result) KivLog(0, "CreateVideoProcess failed, ret=", code, " [this=", owner, "]");
        return nullptr;
    }

    const int32_t level = GetVideoProcessTraceLevel();
    const VPTraceCallback sink = VideoProcessTraceSink;
    instance->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_LEVEL, &level);
    instance->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_CALLBACK, &sink);
    instance->SetOption(VP_METHOD_INSTANCE, VP_OPTION_TRACE_CONTEXT, owner);
    return instance;
}

VPPictureInfo KivDescribeForVideoProcess(const KivPictureView& picture) {
    const KivPictureView whole = KivRepeatPlanes(picture);
    VPPictureInfo record{};
    std::copy_n(whole.planes, 3, record.planes);
    std::copy_n(whole.strides, 3, record.strides);
    // Of pairs the second sample.
    const KivVideoType& type = KivGetVideoType(picture.video_type);
    if (type.IsPlanar() && type.planes[2].bytes == 0) ++record.planes[2];
    record.width = static_cast<int32_t>(picture.width);
    record.height = static_cast<int32_t>(picture.height);
    record.format = type.pixel_format;
    return record;
}

KivPictureView KivViewAnswer(uint32_t video_type, const VPPictureInfo& answer) {
    uint32_t strides[3];
    std::ranges::copy(answer.strides, strides);
    return KivViewPlanes(video_type, static_cast<uint32_t>(answer.width), static_cast<uint32_t>(answer.height),
                         answer.planes, strides);
}

}  // namespace torva
