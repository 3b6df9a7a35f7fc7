#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "CDelivererMgr.h"
#include "CEffectSlots.h"
#include "CFaceFinder.h"
#include "CFrameInput.h"
#include "CFrameIntake.h"
#include "CFrameShaper.h"
#include "CKivHostLink.h"
#include "CKivVideoProcessPeopleFocus.h"
#include "CPictureStages.h"
#include "KivVideoProcess.h"
#include "ProcessingSettings.h"

namespace torva {

// The pipeline itself: the order of the steps, and the host's settings. Any thread may call it at any time.
//
//   intake -> input -> a portrait filter, which hands the picture back -> stages, shape, marks -> consumers
//
// No lock is held while consumers, sinks or filters are called, but for a filter's mask. Whoever has a picture
// in it shares it, so a host may end it in any call that it gets.
class CFramePipeline final : public std::enable_shared_from_this<CFramePipeline> {
public:
    explicit CFramePipeline(KivPtr<IKivVideoSampleAllocator> pool);
    ~CFramePipeline();

    // The host has let go. On return its sink and the consumers aren't called any more, nor kept, but for a
    // call that this is made in, or that takes more than 1.2 s.
    void End();

    void Deliver(const VideoRawDataPack& pack);  // never waits for the pipeline's thread
    void Deliver(IKivVideoSample* sample);
    KivResult SetProcessParams(const KivVideoProcessParams* params);
    KivResult SetOption(int32_t option, const void* value, int32_t size);
    KivResult GetOption(uint32_t option, void* value, int32_t size);
    KivResult SetNotifySink(IKivVideoProcessingNotifySink* sink);
    CDelivererMgr& GetConsumers() { return m_consumers; }

private:
    struct Option;
    static const Option kOptions[];

    void StartLibrary();

    void ProcessSample(IKivVideoSample* sample);
    bool ShowToFilters(IKivVideoSample* i420, const CEffectSlots::Filters& filters, uint32_t angle);
    // `portrait`: the filter that the picture comes from.
    KivResult Process(KivPtr<IKivVideoSample> picture, bool is_shared, const ProcessingSettings& settings,
                      const KivPtr<IKivPortraitFilter>& portrait = {});
    void Mark(KivPtr<IKivVideoSample>& picture, bool is_shared, const ProcessingSettings& settings,
              bool find_faces);
    FaceList DetectFace(IKivVideoSample* picture, const FaceWishes& wishes);
    void MarkPeople(IKivVideoSample* picture, bool changed);
    void TellGeometry(const KivOutputGeometry& geometry);
    void TellGeometryAgain();

    KivResult SetFaceDetect(uint32_t value);
    KivResult SetFrameRate(uint32_t value);  // a float's bits
    KivResult SetBoostingMode(uint32_t mode);
    KivResult ResetDenoiser(uint32_t disabled);
    KivResult SetConverter(uint32_t value);
    KivResult SetDetached(uint32_t value);
    KivResult SetParam(uint32_t id, uint32_t setting);
    void SetBrighten(bool enabled);
    void SetRetouch(bool enabled);
    void ResetBoosting();
    KivResult SetPortraitAux(bool enabled);
    void SetManualBoosting(uint32_t id, uint32_t value);
    void SetBackground(const void* object);
    void SetPortraitFilter(const void* filter);
    void SetGestureFilter(const void* filter);
    KivProcessingStatistics GetStatistics(KivProcessingStatistics statistics);
    IKivBgSubSink* GetBackSink();

    std::atomic<bool> m_ended{false};
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const KivVideoProcessPtr m_library;  // null: there is none, and what needs it has no effect
    KivGuarded<ProcessingSettings> m_settings;
    std::atomic<bool> m_library_converts{false};
    std::atomic<bool> m_boosting_started{false};
    CKivHostLink<IKivVideoProcessingNotifySink> m_notify;
    CDelivererMgr m_consumers;
    CEffectSlots m_slots;
    std::atomic<uint32_t> m_shown_angle{0};  // by which the portrait filter's last picture was turned
    std::once_flag m_back_sink_made;
    IKivBgSubSink* m_back_sink = nullptr;
    KivGuarded<ToldGeometry> m_told;

    CFrameInput m_input;
    std::mutex m_chain_lock;  // guards the work of the next five, whoever has the picture
    CPictureStages m_stages;  // its statistics need no lock
    CFrameShaper m_shaper;
    CFaceFinder m_faces;  // its statistics need no lock
    CKivVideoProcessPeopleFocus m_people;
    uint64_t m_people_logged_at = 0;  // ms

    CFrameIntake m_intake;  // ends first, and its thread with it
};

}  // namespace torva
