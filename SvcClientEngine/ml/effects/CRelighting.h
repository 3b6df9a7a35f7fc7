#pragma once

#include "CRelightingPreparation.h"
#include "CRelightingTables.h"
#include "KivFenwaParam.h"
#include "KivPictureView.h"

namespace torva {

struct KivFenwaStatistics {
    uint32_t relighting_ms;  // for a picture, on average
    uint32_t touchup_mode;
    float touchup_blend_factor;
    uint32_t relit_frames;  // since the last question; both count only while the detector decides
    uint32_t other_frames;
    float detector_score;  // the last
};
static_assert(sizeof(KivFenwaStatistics) == 24);

// Relighting and touch-up. Settings come from any thread, pictures from one.
class CRelighting {
public:
    explicit CRelighting(CFenwaUse& sdk) : m_sdk(sdk) {}

    // Both: ZEL_E_MODULE_LOAD, when there is no SDK. Until it is ready pictures fail.
    KivResult SetRelightingMode(bool enable);
    KivResult SetTouchupMode(const KivTouchupParam* param);  // null: off
    void SetRelightingDetectorMode(bool enable);             // it switches relighting on and off by the light
    void Reset();                                            // the scene is another one
    KivFenwaStatistics GetStatistics();

    void OnAnswer(const KivFenwaModelOutput& output);
    // Writes the picture in work into `picture`, which has its size and type. Without any effect it does
    // nothing.
    KivResult Process(const KivFenwaModelOutput& output, const KivPictureView& picture);

private:
    struct Settings {
        bool relighting = false;
        bool detector = false;
        uint32_t touchup_mode = 0;
        float touchup_blend_factor = 0;
        // What the next picture begins with.
        bool switched = false;
        bool new_detector = false;
        bool new_tables = false;
    };

    KivResult Prepare(const char* failure);
    Settings TakeSettings();
    void CountRun(uint64_t microseconds);

    CFenwaUse& m_sdk;
    std::mutex m_mutex;
    Settings m_settings;                                   // guarded by it
    KivFenwaStatistics m_statistics{0, 0, 0, 0, 0, 0.4f};  // so is this

    // The pictures' thread's
    bool m_active = false;
    CLightDetector m_detector;
    CRelightingTables m_tables;

    CRelightingPreparation m_preparation;
};

}  // namespace torva
