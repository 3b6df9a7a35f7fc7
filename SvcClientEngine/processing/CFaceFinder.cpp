#include "CFaceFinder.h"

#include <utility>

#include "CKivVideoReframing.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint64_t kFacePause = 2000, kTalkPause = 50;  // ms
constexpr uint64_t kMemory = 12000;                     // as long as people stay in focus unseen
constexpr int32_t kMeasured = 30;

bool BringsRegions(IKivVideoSample* picture) {
    uint8_t flag = 0;
    picture->GetUserFlag(&flag);
    KivRect rect;
    uint32_t count = 1, tag = 0;
    return flag != 0 || (picture->GetRectListA(&rect, &count, &tag) == ZEL_S_OK && count > 0);
}

}  // namespace

CFaceFinder::CFaceFinder(KivPtr<IKivVideoSampleAllocator> pool, const void* pipeline,
                         std::shared_ptr<IFaceModel> model)
    : m_pool(std::move(pool)), m_pipeline(pipeline), m_model(std::move(model)) {}

bool CFaceFinder::Prepare(const FaceWishes& wishes) {
    const bool changed = wishes.changes != m_wishes.changes;
    m_wishes = wishes;
    if (!changed) return true;
    m_reframing.reset();
    m_seen.count = m_faces.count = 0;
    if (wishes.faces || wishes.talk) {
        auto reframing = std::make_unique<CKivVideoReframing>(m_model);
        const char* complaint = nullptr;
        if (reframing->SetForScalor(m_pool.Get(), 1) != ZEL_S_OK) {
            complaint =
                "CKivVideoProcessing::DetectFace m_pReframing SetForScalor fail; Set all detection false";
        } else if (reframing->Start(0, wishes.faces, wishes.talk, 0) != ZEL_S_OK) {
            complaint = "CKivVideoProcessing::DetectFace m_pReframing init fail; Set all detection false";
        }
        if (complaint) {
            KivLog(1, complaint, " [this=", m_pipeline, "]");
            return false;
        }
        m_reframing = std::move(reframing);
    }
    KivLog(2, "CKivVideoProcessing::DetectFace Detection config changed! Currently faceDetect =", wishes.faces,
           ", MLFaceDetect =", false, ", talkDetect=", wishes.talk, " [this=", m_pipeline, "]");
    return true;
}

FaceList CFaceFinder::DetectFace(IKivVideoSample* picture) {
    KivVideoFormat format;
    if (!m_reframing || picture->GetVideoFormat(&format) != ZEL_S_OK || BringsRegions(picture)) return {};
    const KivPictureSize size{format.width, format.height};
    const uint64_t now = KivNowMs();
    if (m_wishes.talk && now - m_talk_at > kTalkPause) {
        m_talk_at = now;
        Detect(picture, size, true);
    } else if (m_wishes.faces && now - m_faces_at > kFacePause) {
        m_faces_at = now;
        ++m_attempts;
        if (Detect(picture, size, false)) {
            m_found = static_cast<int32_t>(m_seen.count);
            if (m_seen.count > 0) ++m_successes;
        }
        UpdateFaceDetectStatistics();
    }
    if (m_faces.count == 0 || KivNowMs() - m_answered_at > kMemory) return {};
    return ScaleFaces(m_faces, m_size, size);
}

// False: there is no answer, and the last faces stay.
bool CFaceFinder::Detect(IKivVideoSample* picture, KivPictureSize size, bool talk) {
    KivPtr<IKivVideoSample> i420(picture);  // the only type in which they are looked for
    if (const KivPictureView view = KivViewSample(picture); view.video_type != zel::ZelI420) {
        m_maker.Make(view, {.video_type = zel::ZelI420}, &i420);
    }
    if (m_reframing->Process(i420.Get(), nullptr) != ZEL_S_OK) {
        if (!talk) KivLog(1, "CKivVideoProcessing::DetectFace failed!", " [this=", m_pipeline, "]");
        return false;
    }
    int32_t count = kKivMaxSampleRects;
    FaceList seen;
    m_reframing->GetFaceRects(seen.rects.data(), &count);
    seen.count = static_cast<uint32_t>(count);
    Keep(seen, size);
    uint32_t cost = 0;
    m_reframing->GetCostTime(&cost);
    if (!talk) Count(cost);
    const KivRect face = count > 0 ? seen.rects[0] : KivRect{};
    KivLog(2,
           talk ? "CKivVideoProcessing::DetectFace(Lip) Detection found! Currently m_iRoiNum ="
                : "CKivVideoProcessing::DetectFace found! Currently m_iRoiNum =",
           count, " faceRect[0]: [", face.x, " ", face.y, " ", face.width, " ", face.height,
           "], From Image:", size.width, "x", size.height, ", Cost Time(ms):", cost, " [this=", m_pipeline,
           "]");
    return true;
}

// Models miss a face now and then, and the region around all people would jump: who was seen the last time is
// kept for one answer.
void CFaceFinder::Keep(const FaceList& seen, KivPictureSize size) {
    const FaceList before = m_seen.count > 0 ? ScaleFaces(m_seen, m_size, size) : FaceList{};
    m_seen = m_faces = seen;
    m_size = size;
    m_answered_at = KivNowMs();
    for (const KivRect& face : before.All()) {
        if (m_faces.count == m_faces.rects.size()) break;
        if (FindAgain(face, seen) < 0) m_faces.rects[m_faces.count++] = face;
    }
}

void CFaceFinder::Count(uint32_t cost) {
    if (!std::exchange(m_measured, true)) m_mean_cost = static_cast<int32_t>(cost);
    m_cost_sum += static_cast<int32_t>(cost);
    ++m_costs;
}

void CFaceFinder::UpdateFaceDetectStatistics() {
    if (m_costs >= kMeasured) {
        m_mean_cost = std::exchange(m_cost_sum, 0) / std::exchange(m_costs, 0);
        KivLog(2, "CKivVideoProcessing::DetectFace m_iFaceDetectMeanMillis=", m_mean_cost.load(),
               " [this=", m_pipeline, "]");
    }
    if (m_attempts >= kMeasured) {
        m_success_rate = static_cast<float>(std::exchange(m_successes, 0)) /
                         static_cast<float>(std::exchange(m_attempts, 0));
        KivLog(2, "CKivVideoProcessing::DetectFace m_fFaceDetectSuccessRate=", m_success_rate.load(),
               " [this=", m_pipeline, "]");
    }
}

}  // namespace torva
