#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "CBackground.h"
#include "CFrameRateFilter.h"
#include "CKivFenwaPostNode.h"
#include "CLastMask.h"
#include "CModelTalk.h"
#include "CPersonMask.h"
#include "CPictureExit.h"
#include "CPictureShrinker.h"
#include "CPortraitStatistics.h"
#include "KivGuarded.h"
#include "PortraitSettings.h"

namespace torva {

// All that a portrait filter does with pictures. Events on the filters' thread hold it, so that nobody waits
// for them when the filter goes.
class CPortraitWork {
public:
    // A picture on its way. One that went out already, because nothing was to be changed in it, is only
    // analysed, whatever is wanted by then.
    struct Task {
        KivPtr<IKivVideoSample> picture;  // null: it went out
        KivPtr<IKivVideoSample> small;    // for the models; null: to be made when it is needed
        KivVideoFormat format;            // the picture's
        uint32_t number = 0;
        uint32_t view = 0;
    };

    CPortraitWork(KivPtr<IKivVideoSampleAllocator> pool, std::shared_ptr<IPersonModel> model,
                  CEffectReports::Post post);
    bool IsReady() const;

    // On the filters' thread: what is to go out. Null: nothing.
    KivPtr<IKivVideoSample> Process(const Task& task);

    // What any thread may use
    KivGuarded<PortraitSettings> settings;
    std::atomic<uint32_t> view{0};  // changes with the camera, and with how its pictures lie
    CPictureExit exit;
    CLastMask last_mask;
    CPortraitStatistics statistics;
    CKivFenwaPostNode node;
    struct ModelFacts {
        uint32_t mode = 0;  // that runs
        uint32_t load_time = 0;
        std::string version;
    };
    KivGuarded<ModelFacts> model_facts;

private:
    KivPtr<IKivVideoSample> Work(Task task);
    void Follow(const EffectBudgets& budgets);
    void Analyse(Task& task, const PortraitSettings& wishes);
    void FollowPerson(uint32_t mask);
    void LearnFacts(uint32_t model_changes);
    bool Shrink(Task& task, KivPictureSize size);
    KivResult Relight(KivPtr<IKivVideoSample>& picture, const PortraitSettings& wishes);
    KivResult Replace(Task& task, const PortraitSettings& wishes, CPortraitStatistics::Times& times);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const std::shared_ptr<IPersonModel> m_model;

    // The filters' thread's
    EffectBudgets m_budgets;
    CFrameRateFilter m_model_rate;
    CFrameRateFilter m_analysis_rate;
    uint32_t m_pictures = 0;
    uint32_t m_known_changes = ~0u;  // of the model, that its facts are from
    CPictureShrinker m_shrinker;
    CModelTalk m_talk;
    CBackground m_background;
    CPersonMask m_mask;
    uint32_t m_mask_number = 0;   // the model's mask in use; 0: nobody is shown
    bool m_mask_changed = false;  // since it was fitted to a picture
};

}  // namespace torva
