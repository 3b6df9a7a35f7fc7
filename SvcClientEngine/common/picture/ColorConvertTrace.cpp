#include "ColorConvertTrace.h"

#include <atomic>

#include "KivLog.h"

namespace torva {
namespace {

struct TypeNames {
    const char* type;
    const char* routine;  // that makes it
};

const TypeNames& GetNames(uint32_t video_type) {
    static constexpr TypeNames kNames[] = {{"", ""},
                                           {"I420", "convert2I420"},
                                           {"YV12", "convert2YV12"},
                                           {"NV12", "convert2NV12"},
                                           {"NV21", ""},
                                           {"YUY2", "convert2YUY2"},
                                           {"UYVY", "convert2UYVY"},
                                           {"RGB24", "convert2RGB24"},
                                           {"BGR24", "convert2BGR24"},
                                           {"RGB24Flip", "convert2RGB24VFlip"},
                                           {"BGR24Flip", "convert2BGR24VFlip"},
                                           {"RGBA32", "convert2RGBA32"},
                                           {"BGRA32", "convert2BGRA32"},
                                           {"ARGB32", ""},
                                           {"ABGR32", ""},
                                           {"RGBA32Flip", ""},
                                           {"BGRA32Flip", ""},
                                           {"ARGB32Flip", ""},
                                           {"ABGR32Flip", ""},
                                           {"MJPG", ""},
                                           {"RGBPlanar", "convert2RGBP"}};
    return kNames[video_type < std::size(kNames) ? video_type : zel::ZelI420];
}

class Throttle {
public:
    bool IsDue(uint32_t video_type) {
        return m_counts[video_type % std::size(m_counts)].fetch_add(1, std::memory_order_relaxed) % 30 == 0;
    }

private:
    std::atomic<uint32_t> m_counts[32]{};
};

bool IsPacked422(uint32_t video_type) {
    return video_type == zel::ZelYUY2 || video_type == zel::ZelUYVY;
}

}  // namespace

void TraceUnsupportedTarget(uint32_t target_type) {
    KivLogEvery(30, 0,
                "CKivVideoColorspaceConverter::DoConvert, not support output format, type = ", target_type);
}

void TraceUnsupportedSource(uint32_t target_type, const KivPictureView& source) {
    static Throttle throttle;
    if (!throttle.IsDue(target_type)) return;
    KivLog(0, "CKivVideoColorspaceConverter::", GetNames(target_type).routine,
           ", not support source format, type = ", source.video_type);
}

void TraceDirectFailure(uint32_t target_type, int32_t result, const KivPictureView& source) {
    static Throttle throttle;
    if (!throttle.IsDue(target_type)) return;
    KivLog(0, "CKivVideoColorspaceConverter::", GetNames(target_type).routine, " , colorspace process failed!",
           target_type == zel::ZelRGBPlanar ? ", ret=" : " ret = ", result, ",type = ", source.video_type,
           ",width = ", source.width, ",height = ", source.height);
}

void TraceStepFailure(uint32_t target_type, bool second, int32_t result, const KivPictureView& source) {
    static Throttle throttles[2];
    if (!throttles[second].IsDue(target_type)) return;
    const char* const from = GetNames(source.video_type).type;
    const char* const to = IsPacked422(target_type) ? GetNames(target_type).type : "RGB24";
    KivLog(0, "CKivVideoColorspaceConverter::", GetNames(target_type).routine, " , colorspace process (",
           IsPacked422(target_type) ? to : from, ") failed(", second ? "I420" : from, " -> ",
           second ? to : "I420", ")! ret = ", result, ",width = ", source.width, ",height = ", source.height);
}

// The blanks are those that readers of logs look for.
void TracePackFailure(int32_t result, const KivPictureView& source) {
    static Throttle throttle;
    const uint32_t type = source.video_type;
    if (!throttle.IsDue(type)) return;
    const bool blank_first =
        type == zel::ZelBGR24Flip || type == zel::ZelRGBA32 || type == zel::ZelARGB32 || type == zel::ZelABGR32;
    const bool blank_last = type == zel::ZelI420 || type == kKivSeparateChroma || IsPacked422(type) ||
                            type == zel::ZelBGR24 || type == zel::ZelRGBA32 || type == zel::ZelABGR32;
    KivLog(0, "CKivVideoColorspaceConverter::convert2I420Rotation", blank_first ? " " : "",
           ", colorspace process failed! ret = ", result, ",type = zel::Zel", GetNames(type).type, ",",
           blank_last ? " " : "", "width = ", source.width, ",height = ", source.height);
}

}  // namespace torva
