#include "CPortraitWork.h"

#include <utility>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivSideData.h"
#include "KoTime.h"
#include "ModelChoice.h"

namespace torva {
namespace {

constexpr uint64_t kRelightingDelay = 1000;  // ms

}  // namespace

CPortraitWork::CPortraitWork(KivPtr<IKivVideoSampleAllocator> pool, std::shared_ptr<IPersonModel> model,
                             CEffectReports::Post post)
    : node(std::move(post)),
      m_pool(pool),
      m_model(model),
      m_shrinker(pool),
      m_talk(std::move(model)),
      m_background(std::move(pool)) {
    m_model_rate.Reset(static_cast<float>(m_budgets.infer));
    m_analysis_rate.Reset(static_cast<float>(m_budgets.skip));
}

bool CPortraitWork::IsReady() const {
    return m_shrinker.IsReady() && m_background.IsReady() && m_mask.IsReady();
}

KivPtr<IKivVideoSample> CPortraitWork::Process(const Task& task) {
    return KivCatchNoMemory(KivPtr<IKivVideoSample>(), [&] { return Work(task); });
}

KivPtr<IKivVideoSample> CPortraitWork::Work(Task task) {
    const uint64_t started = KivNowMs();
    const PortraitSettings wishes = settings.Get();
    Follow(wishes.budgets);
    m_talk.Begin({task.format.width, task.format.height}, task.view, task.format.timestamp);
    if (wishes.effects.Any()) Analyse(task, wishes);
    FollowPerson(wishes.AsksModels() ? m_talk.FindMask() : 0);
    if (!task.picture || !wishes.effects.ChangePictures()) return std::move(task.picture);

    CPortraitStatistics::Times times;
    KivResult result = Relight(task.picture, wishes);
    if (result == ZEL_S_OK && wishes.effects.background) result = Replace(task, wishes, times);
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0, "CKivWinVideoPortraitFilter::ProcessWINML, alloc sample failed");
    }
    if (result != ZEL_S_OK) return nullptr;
    statistics.Count(started, times);
    return std::move(task.picture);
}

void CPortraitWork::Follow(const EffectBudgets& budgets) {
    const EffectBudgets before = std::exchange(m_budgets, budgets);
    if (before.infer != budgets.infer) m_model_rate.Reset(static_cast<float>(budgets.infer));
    if (before.skip != budgets.skip) m_analysis_rate.Reset(static_cast<float>(budgets.skip));
}

void CPortraitWork::Analyse(Task& task, const PortraitSettings& wishes) {
    const uint32_t time = task.format.timestamp;
    const bool analysis = wishes.NeedsAnalysis() && m_analysis_rate.CheckFrame(time);
    const bool is_needed = analysis || (wishes.effects.background && m_talk.FindMask() == 0);
    const bool in_turn = m_pictures++ % 2 == 0 || wishes.option.bEnablePEF != 0;
    if (!wishes.AsksModels() || !(in_turn || is_needed)) return;
    // It is asked for each picture, so that it knows the rate; but what is needed goes in any case.
    // Where they are taken in at that rate already, a second choice would now and then leave one to an old
    // mask.
    const bool is_chosen = !wishes.synchronous && wishes.budgets.required <= wishes.budgets.infer;
    const bool in_budget = m_model_rate.CheckFrame(time) || is_chosen || wishes.every_picture;
    if (!(in_budget || is_needed) || !m_talk.IsDue()) return;

    if (!Shrink(task, wishes.model_size)) return;
    const KivPictureView small = KivViewSample(task.small.Get());
    const uint8_t* const bgr = m_shrinker.ToBgr(small);
    if (!bgr || !m_talk.Ask(bgr, {small.width, small.height}, !analysis, wishes.option.bEnableSkipVBG != 0))
        return;
    KivFenwaModelOutput& output = m_talk.GetOutput();
    output.timestamp = time;
    node.Process(output);
    LearnFacts(wishes.model_changes);
}

void CPortraitWork::FollowPerson(uint32_t mask) {
    if (std::exchange(m_mask_number, mask) == mask) return;
    m_mask_changed = true;
    last_mask.Set(mask != 0 ? m_talk.GetMask() : nullptr, m_talk.GetMaskSize());
}

// After an answer, when the process has nothing to be waited for.
void CPortraitWork::LearnFacts(uint32_t model_changes) {
    ModelFacts facts = model_facts.Get();
    const bool is_new = std::exchange(m_known_changes, model_changes) != model_changes;
    if (!is_new && !facts.version.empty() && facts.load_time != 0) return;
    facts.version = m_model->GetVersion();
    facts.load_time = m_model->GetLoadTime();
    if (is_new) {
        facts.mode = m_model->GetMode();
        KivLogThis(2, "CKivWinVideoPortraitFilter::getModeType modeltype = ", facts.mode,
                   ", m_eVbgFrameworkType = ", GetFrameworkType(facts.mode));
    }
    model_facts.Set(facts);
}

bool CPortraitWork::Shrink(Task& task, KivPictureSize size) {
    if (!task.small && task.picture) task.small = m_shrinker.Shrink(task.picture.Get(), size);
    return static_cast<bool>(task.small);
}

KivResult CPortraitWork::Relight(KivPtr<IKivVideoSample>& picture, const PortraitSettings& wishes) {
    const bool relights = wishes.effects.relighting && KivNowMs() - wishes.scene_since > kRelightingDelay;
    if (!relights && !wishes.effects.touch_up) return ZEL_S_OK;
    const KivVideoFormat format = KivGetFormat(picture.Get());
    KivPtr<IKivVideoSample> finished;
    if (m_pool->GetSample(&format, finished.Out(), true) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    const KivPictureView from = KivViewSample(picture.Get()), to = KivViewSample(finished.Get());
    // The host may switch the effect off at this moment: then the node writes nothing.
    KivCopyPicture(from, to);
    KivFenwaModelOutput& output = m_talk.GetOutput();
    output.width = from.width;
    output.height = from.height;
    for (int i = 0; i < 3; ++i) {
        output.planes[i] = from.planes[i];
        output.strides[i] = from.strides[i];
    }
    output.timestamp = format.timestamp;
    output.video_type = zel::ZelI420;
    if (node.ProcessPAR(output, to) != ZEL_S_OK) return ZEL_S_OK;
    KivCopySideData(picture.Get(), finished.Get());
    picture = std::move(finished);
    return ZEL_S_OK;
}

KivResult CPortraitWork::Replace(Task& task, const PortraitSettings& wishes,
                                 CPortraitStatistics::Times& times) {
    if (m_talk.IsInDoubt()) return ZEL_E_PLATFORM;  // the last picture stays meanwhile
    const KivPictureView picture = KivViewSample(task.picture.Get());
    const KivPictureSize size{picture.width, picture.height};
    const uint64_t begin = KivNowMs();
    if (std::exchange(m_mask_changed, false) || !(m_mask.GetSize() == size)) {
        const uint8_t* const mask = m_mask_number != 0 ? m_talk.GetMask() : nullptr;
        const KivResult result = m_mask.Fit(mask, m_talk.GetMaskSize(), size);
        if (result != ZEL_S_OK) return result;
    }
    const uint64_t masked = KivNowMs();
    m_background.Use(wishes.background);
    if (!m_background.IsBlur()) {
        if (const KivResult result = m_background.Fit(size); result != ZEL_S_OK) return result;
    } else if (m_background.NeedsBlur(size) || m_mask_number == 0 || !m_talk.IsStill()) {
        if (!Shrink(task, wishes.model_size)) return ZEL_E_OUTOFMEMORY;
        const KivPictureView small = KivViewSample(task.small.Get());
        const KivResult result = m_background.Blur(small, wishes.blur_level, size);
        if (result != ZEL_S_OK) return result;
    }
    const uint64_t fitted = KivNowMs();
    const KivResult result = m_mask.Blend(picture, m_background.GetView());
    times = {masked - begin, fitted - masked, KivNowMs() - fitted};
    const KivRect none{};
    if (result == ZEL_S_OK) task.picture->SetRectListA(&none, 0, static_cast<int32_t>(wishes.tag + 1));
    return result;
}

}  // namespace torva
