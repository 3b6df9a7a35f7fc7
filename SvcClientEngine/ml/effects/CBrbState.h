#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "CEffectReports.h"
#include "CFenwaLibrary.h"
#include "KivFenwaModelOutput.h"
#include "KivFenwaParam.h"
#include "KivResult.h"

namespace torva {

// "Be right back": whether the person in front of the camera has left. Settings come from any thread, pictures
// from one. The SDK is called without a lock: a setting never changes its object but puts a new one in place.
class CBrbState {
public:
    CBrbState(CFenwaUse& sdk, CEffectReports& reports) : m_sdk(sdk), m_reports(reports) {}

    // Null: off. ZEL_E_MODULE_LOAD: there is no SDK. ZEL_E_MODULE_INIT: it refused, and what was set before
    // stays.
    KivResult SetMode(const KivBrbParam* param);
    // Begins anew with a person who is there. The host, who wants it, isn't told.
    KivResult Reset();
    void Process(const KivFenwaModelOutput& output, bool report_all);

private:
    using Feature = std::shared_ptr<FenwaBRBFeature>;
    struct Settings {
        bool enabled = false;
        bool away = false;  // as last reported
        FenwaBRBConfiguration configuration{};
        Feature feature;  // null: none was made
    };

    // Puts a new object in place of `replaced`, unless another call was faster; null: whatever is there.
    KivResult Renew(const FenwaBRBConfiguration& configuration, const Feature& replaced);
    bool IsNeeded(const Settings& settings, float scene_confidence);
    bool IsAway(FenwaBRBFeature& feature, const KivFenwaModelOutput& output);

    CFenwaUse& m_sdk;
    CEffectReports& m_reports;
    std::mutex m_mutex;
    Settings m_settings;          // guarded by it; reports are posted under it, to keep their order
    float m_last_confidence = 0;  // the pictures' thread's
};

}  // namespace torva
