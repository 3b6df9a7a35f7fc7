/*
 * Feeds shared screens to two filters and passes their answers on. ContentAIDetection makes a
 * small luma picture whose boxes go to the judge, and ScreenRoIDetection makes a BGR picture whose
 * boxes go to the region tracker. Init starts the models before the filters. Pictures that come
 * too early or find no room are dropped with ZEL_S_OK, so the caller needn't tell them from those
 * that were fed.
 */
#include "CKivAIBasedContentDetectionWrapper.h"

#include "KivLog.h"

namespace torva {
namespace {

constexpr uint64_t kMsBetweenRegions = 2000;

CBoxFilter::Kind g_contents{
    .name = "CKivWinMLContentDetectFilter", .thread = "ContentDetectFilter", .divisor = 3, .dumps = true};
CBoxFilter::Kind g_regions{
    .name = "CKivWinMLScreenROIFilter", .thread = "ScreenROIFilter", .divisor = 1, .dumps = false};

// Null: it isn't a shared picture as both filters take it.
std::optional<KivPictureView> ViewShared(IKivVideoSample* sample) {
    const KivPictureView view = KivViewSample(sample);
    return view.video_type == zel::ZelI420 ? std::optional(view) : std::nullopt;
}

// From the model's picture to the one that it shows.
void ScaleToSource(const ModelPicture& picture, std::vector<ContentBox>& boxes) {
    // Each direction has its own factor, as rounding changes the proportions a little. A screen of
    // 1366x768 becomes 512x286 for the regions, so x grows by about 2.668 and y by about 2.685.
    const auto across = static_cast<float>(picture.source.width) / static_cast<float>(picture.size.width);
    const auto down = static_cast<float>(picture.source.height) / static_cast<float>(picture.size.height);
    for (ContentBox& box : boxes) {
        for (float* x : {&box.x1, &box.x2}) *x *= across;
        for (float* y : {&box.y1, &box.y2}) *y *= down;
    }
}

}  // namespace

// The lambdas hold the models, the judge and the region by shared pointers of their own and don't
// touch this object. Those members must stay declared before the filters, as they are copied while
// the filters are constructed.
CKivAIBasedContentDetectionWrapper::CKivAIBasedContentDetectionWrapper(CContentJudge::Callback callback,
                                                                       uint32_t call_id,
                                                                       std::shared_ptr<IContentModels> models)
    : m_models(std::move(models)),
      m_judge(std::make_shared<CContentJudge>(std::move(callback), call_id)),
      m_contents(
          g_contents,
          [models = m_models](const ModelPicture& picture, std::string* answer) {
              return models->FindContent(picture, answer);
          },
          [judge = m_judge](const ModelPicture& picture, std::vector<ContentBox>& boxes) {
              judge->OnContentDetectionResult(picture, boxes);
          }),
      m_regions(
          g_regions,
          [models = m_models](const ModelPicture& picture, std::string* answer) {
              return models->FindRegions(picture, answer);
          },
          [region = m_region](const ModelPicture& picture, std::vector<ContentBox>& boxes) {
              // The tracker wants pixels of the screen. The judge gets its boxes unscaled,
              // together with the picture that tells both sizes.
              ScaleToSource(picture, boxes);
              region->OnScreenRoIResult(boxes, KivNowMs());
          }) {
    m_store.SetCallId(call_id);
    constexpr const char* kMetrics = "Metrics_videoslide_content_detection";
    if (m_store.BindConfig(
            kMetrics, [judge = m_judge](const zelStore::ZelConfigEvent&) { return judge->CollectMetrics(); },
            2) == 0) {
        KivLogThis(0, "torva::CKivAIBasedContentDetectionWrapper::InitForAIDetectionSwitchThresholdConfig",
                   kMetrics, " bind failed");
    }
}

CKivAIBasedContentDetectionWrapper::~CKivAIBasedContentDetectionWrapper() {
    // The filters and the store hold the judge too, so it may outlive this object, and its
    // callback has to be ended explicitly.
    m_judge->EndCallback();
}

void CKivAIBasedContentDetectionWrapper::FollowStore() {
    const auto listen = [&](const char* key, auto method) {
        m_store.SubscribeConfig(
            key,
            [judge = m_judge, method](const zelStore::ZelConfigEvent& event) {
                // std::invoke takes both the member functions and the plain lambda that listen is
                // given.
                std::invoke(method, *judge, static_cast<uint32_t>(event.value.ToUint64()));
            },
            6, nullptr, true);
    };
    listen("VideoContentDetectionTypeInit", &CContentJudge::OnInitialType);
    listen("VideoContentDetectionTypeSwitch", &CContentJudge::OnSwitched);
    listen("VideoContentDetectionEnd", [](CContentJudge& judge, uint32_t) { judge.OnEnd(); });
}

KivResult CKivAIBasedContentDetectionWrapper::Init() {
    // Stops at the first failure, so no filter is initialised without models.
    const bool ready = m_models->Start() && m_contents.Init() == ZEL_S_OK && m_regions.Init() == ZEL_S_OK;
    if (ready) return ZEL_S_OK;
    KivLogThis(0, "CKivAIBasedContentDetectionWrapper::Init, InitContentDetectionFilter failed.");
    return ZEL_E_FAIL;
}

KivResult CKivAIBasedContentDetectionWrapper::ContentAIDetection(IKivVideoSample* picture) {
    if (!picture) return ZEL_E_INVALIDARG;
    // Asked before any scaling, so that a picture that isn't due costs next to nothing.
    if (!m_judge->MayFeed()) return ZEL_S_OK;
    const std::optional<KivPictureView> view = ViewShared(picture);
    if (!view) return ZEL_E_INVALIDARG;
    ModelPicture* const luma = m_contents.GetRoom();
    if (!luma) return ZEL_S_OK;
    if (!m_pictures.MakeLuma(*view, luma)) return ZEL_E_PLATFORM;
    // The picture comes back with its answer, which lets the judge see which share the boxes
    // belong to.
    luma->share = m_judge->GetShare();
    if (!m_contents.Feed(luma)) return ZEL_E_PLATFORM;
    // Reached just when the filter took the picture, so a dropped or failed one isn't reported as
    // fed.
    m_judge->OnFed();
    return ZEL_S_OK;
}

KivResult CKivAIBasedContentDetectionWrapper::ScreenRoIDetection(IKivVideoSample* picture) {
    if (!picture) return ZEL_E_INVALIDARG;
    const uint64_t now = KivNowMs();
    if (m_region_asked_at && now - *m_region_asked_at < kMsBetweenRegions) return ZEL_S_OK;
    const std::optional<KivPictureView> view = ViewShared(picture);
    if (!view) return ZEL_E_INVALIDARG;
    ModelPicture* const bgr = m_regions.GetRoom();
    // The time is noted only after all three steps worked. Otherwise the next picture tries again
    // at once instead of waiting two seconds.
    if (bgr && m_pictures.MakeBgr(*view, bgr) && m_regions.Feed(bgr)) m_region_asked_at = now;
    return ZEL_S_OK;
}

}  // namespace torva
