#pragma once

#include <optional>

#include "CBoxFilter.h"
#include "CContentJudge.h"
#include "CPnUnknown.h"
#include "CScreenRoITracker.h"
#include "IContentModels.h"
#include "IKivAIBasedContentDetectionEngine.h"

namespace torva {

// The engine as its interface tells. One of its filters asks what a picture shows, and CContentJudge makes a
// wish for another type of it; the other asks where things happen.
//
// Its end waits for a running callback, so its last reference mustn't go under a lock that the callback takes.
class CKivAIBasedContentDetectionWrapper final : public CPnUnknown<IKivAIBasedContentDetectionEngine> {
public:
    CKivAIBasedContentDetectionWrapper(CContentJudge::Callback callback, uint32_t call_id,
                                       std::shared_ptr<IContentModels> models = KivGetHostModels());

    KivResult Init() override;  // ZEL_E_FAIL: there are no models
    KivResult ContentAIDetection(IKivVideoSample* picture) override;
    KivResult ScreenRoIDetection(IKivVideoSample* picture) override;

    // It must hear what the stream is coded for: from its owner, or from the store, which tells one screen's
    // changes to all engines of the call.
    CContentJudge& Judge() { return *m_judge; }
    void FollowStore();

    // Any thread
    bool IsSilent() const { return m_contents.IsSilent(); }  // for seconds the models haven't answered
    // The wish for another type comes only when it was seen for long enough.
    bool IsSwitchThresholdConfigEnabled() const { return m_judge->IsSwitchThresholdConfigEnabled(); }
    KivRect GetScreenRoI() const { return m_region->GetRect(); }  // no size: none
    uint32_t GetMeanDetectionMs() const { return m_contents.GetMeanMs(); }

private:
    ~CKivAIBasedContentDetectionWrapper() override;

    const std::shared_ptr<IContentModels> m_models;
    const std::shared_ptr<CContentJudge> m_judge;
    const std::shared_ptr<CScreenRoITracker> m_region = std::make_shared<CScreenRoITracker>();
    CBoxFilter m_contents;
    CBoxFilter m_regions;
    zelStore::ZelConfigHelper m_store;

    // The feeding thread's
    CModelPictures m_pictures;
    std::optional<uint64_t> m_region_asked_at;  // ms
};

}  // namespace torva
