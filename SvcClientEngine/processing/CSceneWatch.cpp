#include "CSceneWatch.h"

#include <utility>

#include "KivLog.h"
#include "KivVideoProcess.h"

namespace torva {
namespace {

constexpr uint32_t kReportMs = 5000;

}  // namespace

CSceneWatch::CSceneWatch(KivPtr<IKivVideoSampleAllocator> pool, const void* pipeline)
    : m_pool(std::move(pool)), m_pipeline(pipeline) {}

std::optional<int32_t> CSceneWatch::Compare(IVideoProcess& library, IKivVideoSample* picture) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    const KivPictureView view = KivViewSample(picture);
    if (view.video_type != zel::ZelI420 || !KivHasPlanes(view)) return std::nullopt;
    m_clean = false;

    const KivPictureView last = m_last ? KivViewSample(m_last.Get()) : KivPictureView{};
    if (last.width != view.width || last.height != view.height) {
        Begin(view, format);
        return std::nullopt;
    }
    const std::optional<int32_t> told = Classify(library, view, last);
    if (told) Report(format.timestamp);
    KivCopyPicture(view, last);
    return told;
}

void CSceneWatch::Begin(const KivPictureView& picture, const KivVideoFormat& format) {
    const bool first = !m_last;
    m_last = nullptr;
    m_pool->GetSample(&format, m_last.Out(), true);
    const KivPictureView copy = m_last ? KivViewSample(m_last.Get()) : KivPictureView{};
    if (!KivHasPlanes(copy) || copy.video_type != zel::ZelI420) {
        m_last = nullptr;
        return;
    }
    KivCopyPicture(picture, copy);
    if (first) {
        ++m_changes;
        KivLog(2,
               "CKivVideoProcessing::SceneChangeDetection(IKivVideoSample), Initialize the first reference "
               "frame",
               " [this=", m_pipeline, "]");
    } else {
        KivLog(2,
               "CKivVideoProcessing::SceneChangeDetection(IKivVideoSample), videosample size has changed, "
               "reassign the reference frame",
               " [this=", m_pipeline, "]");
    }
}

std::optional<int32_t> CSceneWatch::Classify(IVideoProcess& library, const KivPictureView& picture,
                                             const KivPictureView& last) {
    const VPPictureInfo now = KivDescribeForVideoProcess(picture);
    VPPictureInfo before = KivDescribeForVideoProcess(last);
    int32_t result = library.Process(VP_METHOD_SCENE_CHANGE, &now, &before, 0);
    if (result != VP_RET_SUCCESS) {
        KivLogEvery(30, 0, "CKivVideoProcessing::SceneChangeDetection(IKivVideoSample), scd failure!", ", ",
                    "ret", "=", result, " [this=", m_pipeline, "]");
        return std::nullopt;
    }
    int32_t scene_class = kUnknown;
    result = library.GetOption(VP_METHOD_SCENE_CHANGE, VP_OPTION_SCENE_CHANGE_CLASS, &scene_class);
    if (result != VP_RET_SUCCESS) {
        KivLog(0, "CKivVideoProcessing::SceneChangeDetection(IKivVideoSample) failed", ", ", "ret", "=", result,
               " [this=", m_pipeline, "]");
        return std::nullopt;
    }
    m_class = scene_class;
    if (scene_class >= 0 && scene_class < std::ssize(m_counts)) ++m_counts[scene_class];
    if (HasCut()) {
        ++m_changes;
        KivLog(4, "CKivVideoProcessing::SceneChangeDetection(IKivVideoSample), iSceneChangeType = ", m_class,
               " [this=", m_pipeline, "]");
    }
    return m_class;
}

void CSceneWatch::Report(uint32_t timestamp) {
    if (m_reported_at == 0) {
        m_reported_at = timestamp;
        return;
    }
    if (timestamp - m_reported_at <= kReportMs) return;
    KivLog(2, "CKivVideoProcessing::SceneChangeDetection(IKivVideoSample), LargeSceneChange = ", m_counts[3],
           ", MediumSceneChange = ", m_counts[2], ", SmallSceneChange = ", m_counts[1],
           ", StaticScene = ", m_counts[0], " [this=", m_pipeline, "]");
    m_counts = {};
    m_reported_at = timestamp;
}

std::optional<int32_t> CSceneWatch::Reset() {
    if (m_clean) return std::nullopt;
    m_clean = true;
    m_last = nullptr;
    m_class = kUnknown;
    m_counts = {};
    m_reported_at = 0;
    m_changes = -1;
    KivLog(2, "CKivVideoProcessing::ResetSCDParam()", " [this=", m_pipeline, "]");
    return kUnknown;
}

}  // namespace torva
