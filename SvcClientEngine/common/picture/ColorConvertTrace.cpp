/*
 * Builds the log lines for failed colour conversions and thins them out. The functions that know
 * the source each ask a static Throttle of their own first, and return before any text is put
 * together when the call isn't due. GetRoutine and the type table then supply the names, and the
 * wording varies with the type.
 */
#include "ColorConvertTrace.h"

#include <atomic>

#include "KivLog.h"

namespace torva {
namespace {

// What the routine that makes a type is called, behind "convert2".
const char* GetRoutine(uint32_t video_type) {
    switch (video_type) {
        case zel::ZelRGB24Flip:
            return "RGB24VFlip";
        case zel::ZelBGR24Flip:
            return "BGR24VFlip";
        case zel::ZelRGBPlanar:
            return "RGBP";
        default:
            return KivGetVideoType(video_type).name;
    }
}

// Lets the calls 1, 31, 61 and so on through for each slot. Types are spread over 32 slots by
// remainder, so types 3 and 35 would share a count.
class Throttle {
public:
    bool IsDue(uint32_t video_type) {
        // Relaxed order is enough: the count guards no other data, and two threads still get
        // different numbers.
        return m_counts[video_type % std::size(m_counts)].fetch_add(1, std::memory_order_relaxed) % 30 == 0;
    }

private:
    std::atomic<uint32_t> m_counts[32]{};
};

}  // namespace

void TraceUnsupportedTarget(uint32_t target_type) {
    KivLogEvery(30, 0,
                "CKivVideoColorspaceConverter::DoConvert, not support output format, type = ", target_type);
}

void TraceUnsupportedSource(uint32_t target_type, const KivPictureView& source) {
    static Throttle throttle;
    // Sources with the same target share a count, so a source that fails for the first time may go
    // unlogged until the next turn.
    if (!throttle.IsDue(target_type)) return;
    KivLog(0, "CKivVideoColorspaceConverter::convert2", GetRoutine(target_type),
           ", not support source format, type = ", source.video_type);
}

void TraceDirectFailure(uint32_t target_type, int32_t result, const KivPictureView& source) {
    static Throttle throttle;
    if (!throttle.IsDue(target_type)) return;
    KivLog(0, "CKivVideoColorspaceConverter::convert2", GetRoutine(target_type),
           " , colorspace process failed!", target_type == zel::ZelRGBPlanar ? ", ret=" : " ret = ", result,
           ",type = ", source.video_type, ",width = ", source.width, ",height = ", source.height);
}

void TraceStepFailure(uint32_t target_type, bool second, int32_t result, const KivPictureView& source) {
    // Counted apart, so that failures of the first step don't use up the turns of the second.
    static Throttle throttles[2];
    if (!throttles[second].IsDue(target_type)) return;
    const char* const from = KivGetVideoType(source.video_type).name;
    const KivVideoType& target = KivGetVideoType(target_type);
    // A target that isn't packed 4:2:2 is called RGB24, whatever its byte order. For a source S
    // its second step reads "(S) failed(I420 -> RGB24)", while a packed 4:2:2 target T gives "(T)
    // failed(I420 -> T)".
    const char* const to = target.IsPacked422() ? target.name : "RGB24";
    KivLog(0, "CKivVideoColorspaceConverter::convert2", GetRoutine(target_type), " , colorspace process (",
           target.IsPacked422() ? to : from, ") failed(", second ? "I420" : from, " -> ", second ? to : "I420",
           ")! ret = ", result, ",width = ", source.width, ",height = ", source.height);
}

// The blanks are those that readers of logs look for.
void TracePackFailure(int32_t result, const KivPictureView& source) {
    static Throttle throttle;
    const uint32_t type = source.video_type;
    // Goes by the source, unlike the others, as the routine named in this message has a fixed
    // target.
    if (!throttle.IsDue(type)) return;
    const KivVideoType& description = KivGetVideoType(type);
    const bool blank_first =
        type == zel::ZelBGR24Flip || type == zel::ZelRGBA32 || type == zel::ZelARGB32 || type == zel::ZelABGR32;
    const bool blank_last = type == zel::ZelI420 || type == zel::ZelSeparateChroma ||
                            description.IsPacked422() || type == zel::ZelBGR24 || type == zel::ZelRGBA32 ||
                            type == zel::ZelABGR32;
    KivLog(0, "CKivVideoColorspaceConverter::convert2I420Rotation", blank_first ? " " : "",
           ", colorspace process failed! ret = ", result, ",type = zel::Zel", description.name, ",",
           blank_last ? " " : "", "width = ", source.width, ",height = ", source.height);
}

}  // namespace torva
