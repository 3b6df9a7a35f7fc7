#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "CModelSetup.h"
#include "CPnUnknown.h"
#include "CPortraitWork.h"
#include "IKivPortraitFilter.h"
#include "KoStaticPerformanceScore.h"
#include "ZelConfigHelper.h"

class AKoThread;

namespace torva {

struct KivProcessingStatistics;

// The host's side of a portrait filter: it takes settings, and pictures, which all filters' common thread works
// on. Nothing here waits for that thread but a call that is to be synchronous.
class CKivWinVideoPortraitFilter final : public CPnUnknown<IKivPortraitFilter> {
public:
    explicit CKivWinVideoPortraitFilter(std::shared_ptr<IPersonModel> model = KivGetHostPersonModel());

    // ZEL_E_FAIL: there is no thread, or no pixel framework.
    KivResult Start(const KivPtr<IKivVideoSampleAllocator>& pool);

    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override;
    KivResult Init(uint8_t unused) override;
    KivResult SetFenwaFilterSink(IKivFenwaFilterSink* sink) override;
    KivResult SetBgImg(KivVideoFormatEx* format, const void* data, uint32_t size, uint32_t extra) override;
    KivResult SetBlurSigma(float image_sigma, float edge_sigma) override;
    KivResult Reserved7() override { return ZEL_S_OK; }
    KivResult StopQueue() override;
    KivResult GetParams(uint32_t id, void* value, uint32_t size) override;
    KivResult SetOption(uint32_t id, const void* value, uint32_t size) override;
    KivResult GetMask(const uint8_t** mask, uint32_t* width, uint32_t* height) override;
    KivResult AttachMask(IKivVideoSample* sample) override;
    KivResult SetBgSubSink(IKivBgSubSink* sink) override;
    KivResult SetMLEngineSink(IKivMLEngineSink* sink) override;
    KivResult SetReportAllGestures(bool all) override;
    KivResult SetSyncProcess(uint8_t synchronous) override;
    KivResult SetBypassInferFilter(uint8_t bypass) override;

private:
    struct Intake {
        explicit Intake(KivPtr<IKivVideoSampleAllocator> pool) : shrinker(std::move(pool)) {}

        std::mutex mutex;  // guards the rest
        uint32_t rate = 0;
        CFrameRateFilter filter;
        CPictureShrinker shrinker;
        CPortraitWork::Task task;  // the newest picture, which waits for the thread
        bool is_posted = false;    // an event that will take it
    };
    struct Ending;

    ~CKivWinVideoPortraitFilter() override;

    void FollowStore();
    void Process(IKivVideoSample* sample);
    bool IsWanted(const PortraitSettings& wishes, bool goes_out, CPortraitWork::Task& task);
    void Post(CPortraitWork::Task task);

    template <class Function>
    void Change(Function function);
    void SetHighRate(bool high);
    KivResult TakeOption(uint32_t id, const void* value, uint32_t size);
    void SetVideoEffectOption(const KivVideoEffectOption& option);
    void UpdateModelType();
    KivResult SetBrb(const void* value, uint32_t size);
    KivResult SetTouchup(const void* value, uint32_t size);
    KivResult ResetScene();
    void WriteStatistics(KivProcessingStatistics& record) const;

    const std::shared_ptr<IPersonModel> m_model;
    std::unique_ptr<Ending> m_ending;  // the last event, made early: it must go out also without memory
    const int32_t m_score = KoStaticPerformanceScore::GetStaticPerformanceScore();
    // Set by Start
    KivPtr<IKivVideoSampleAllocator> m_pool;
    AKoThread* m_thread = nullptr;
    std::shared_ptr<Intake> m_intake;
    std::shared_ptr<CPortraitWork> m_work;

    CModelSetup m_setup;
    KivGuarded<IKivMLEngineSink*> m_engine_sink;
    std::optional<zelStore::ZelConfigHelper> m_store{std::in_place};  // goes first: it calls back
};

// ZEL_E_FAIL: it can't work here.
KivResult CreatePortraitFilter(const KivPtr<IKivVideoSampleAllocator>& pool, IKivPortraitFilter** out);

}  // namespace torva
