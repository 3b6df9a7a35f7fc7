#include "CKivWinVideoPortraitFilter.h"

#include <new>
#include <utility>

#include "IKivFenwaFilterSink.h"
#include "KivCatchNoMemory.h"
#include "KivComScope.h"
#include "KivLog.h"
#include "KivMLClient.h"
#include "KoThread.h"

namespace torva {
namespace {

constexpr char kThread[] = "video_portraitfilter";

}  // namespace

struct CKivWinVideoPortraitFilter::Ending final : IKoEvent {
    KivResult OnEventFire() override {
        work.reset();
        intake.reset();
        return AKoThreadSingletonFactory::ResleseSingletonThread(kThread);
    }

    std::shared_ptr<CPortraitWork> work;
    std::shared_ptr<Intake> intake;
};

CKivWinVideoPortraitFilter::CKivWinVideoPortraitFilter(std::shared_ptr<IPersonModel> model)
    : m_model(model), m_ending(std::make_unique<Ending>()), m_setup(std::move(model)) {}

KivResult CKivWinVideoPortraitFilter::Start(const KivPtr<IKivVideoSampleAllocator>& pool) {
    m_pool = pool;
    m_thread = AKoThreadSingletonFactory::GetSingletonThread(kThread);
    if (!m_thread) {
        KivLogThis(0, "CKivWinVideoPortraitFilter::CreateThread(), CreateUserTaskThread() fail.");
        return ZEL_E_FAIL;
    }
    KivLogThis(2, "CKivWinVideoPortraitFilter::CreateThread(), CreateUserTaskThread() success, m_pThread = ",
               static_cast<const void*>(m_thread));
    // The system reads animations and films there. COM ends with the thread.
    KoPostInvoke(m_thread, [] { thread_local const KivComScope com(COINIT_MULTITHREADED); });
    m_intake = std::make_shared<Intake>(pool);
    m_work = std::make_shared<CPortraitWork>(pool, m_model, [thread = m_thread](std::function<void()> report) {
        KoPostInvoke(thread, std::move(report));
    });
    const bool ready = m_work->IsReady() && m_intake->shrinker.IsReady();
    KivLogThis(2, "CKivVideoPortraitFilter::Init finished. Status:", ready);
    if (!ready) return ZEL_E_FAIL;
    m_setup.Start();
    Init(0);
    FollowStore();
    return ZEL_S_OK;
}

CKivWinVideoPortraitFilter::~CKivWinVideoPortraitFilter() {
    m_store.reset();
    SetMLEngineSink(nullptr);
    if (m_work) {
        m_work->exit.SetSink(nullptr);
        m_work->node.SetSink(nullptr);
        StopQueue();
    }
    KivLogThis(2, "CKivWinVideoPortraitFilter::DestroyThread(), begin. m_pThread == ",
               static_cast<const void*>(m_thread));
    // What the thread works with ends there, behind the picture in hand. Nobody waits for that.
    if (m_thread) {
        m_ending->work = std::move(m_work);
        m_ending->intake = std::move(m_intake);
        KoGetEventQueue(m_thread)->PostEvent(m_ending.release());
    }
    KivLogThis(2, "~CKivWinVideoPortraitFilter() end");
}

void CKivWinVideoPortraitFilter::FollowStore() {
    using Event = zelStore::ZelConfigEvent;
    m_store->SetCallId(0);
    const auto set_rate = [this](const Event& event) {
        const bool wanted = static_cast<bool>(event.value);
        const bool high = wanted && m_score >= 105;
        SetHighRate(high);
        KivLogThis(2, "CKivVideoPortraitFilter::Init, SubscribeConfig info highFpsToggleEnabled = ", wanted,
                   ", m_bEnableVbgHighFps = ", high);
    };
    m_store->SubscribeConfig("EnableVbgHighFps", set_rate, 1, nullptr, true);
    const auto set_runtime = [this](const Event& event) {
        const bool wanted = static_cast<bool>(event.value);
        m_setup.WantRuntime(wanted);
        KivLogThis(2, "CKivWinVideoPortraitFilter::Init, SubscribeConfig info EnableVrk = ", wanted);
        if (m_work->settings.Get().option.modeType != 0) UpdateModelType();
    };
    m_store->SubscribeFeatureToggle(zelStore::EnableVrk, set_runtime, nullptr, true);
    const auto find_runtime = [this](const Event& event) {
        if (event.value && m_work->settings.Get().option.modeType != 0) UpdateModelType();
    };
    m_store->SubscribeFeatureToggle(zelStore::VrkLibPath, find_runtime, nullptr, true);
    const auto set_detector = [this](const Event& event) {
        const bool wanted = static_cast<bool>(event.value);
        m_work->node.SetRelightingDetectorMode(wanted);
        KivLogThis(2,
                   "CKivVideoPortraitFilterCoreML::Init, SubscribeConfig info EnableRelitDetector = ", wanted);
    };
    m_store->SubscribeFeatureToggle(zelStore::EnableRelitDetector, set_detector, nullptr, true);
}

KivResult CKivWinVideoPortraitFilter::DeliverImage(IKivVideoSample* sample) {
    if (!sample) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        Process(sample);
        return ZEL_S_OK;
    });
}

// The last release may come in the sink: from there on only what is held here is used.
void CKivWinVideoPortraitFilter::Process(IKivVideoSample* sample) {
    const std::shared_ptr<CPortraitWork> work = m_work;
    const uint32_t number = work->exit.TakeNumber();
    const PortraitSettings wishes = work->settings.Get();
    const KivVideoFormat format = KivGetFormat(sample);
    KivLogEvery(900, 2, "CKivWinVideoPortraitFilter::Process(), pSample = ", static_cast<const void*>(sample));
    if (!wishes.effects.Any()) return work->exit.Deliver(number, KivPtr(sample));

    const bool lacks_model =
        wishes.effects.relighting && !wishes.effects.background && wishes.option.modeType == 0;
    if (lacks_model) {
        KivLogEvery(300, 0, "CWinKivVideoPortraitFilter::Process, only relighting enabled, but model not set");
        return work->exit.Deliver(number, KivPtr(sample));
    }
    const bool goes_out = !wishes.effects.ChangePictures();
    if (format.video_type != zel::ZelI420) {
        KivLogEvery(300, 0,
                    "CKivWinVideoPortraitFilter::ProcessWINML, video format is not right. video type = ",
                    format.video_type);
        if (goes_out) work->exit.Deliver(number, KivPtr(sample));
        return;
    }
    CPortraitWork::Task task{KivPtr(sample), nullptr, format, number, work->view};
    if (IsWanted(wishes, goes_out, task)) {
        if (wishes.synchronous) {
            // The caller delivers: a host may wait for it with a lock that its sink takes. So may a report that
            // the thread is in: then the picture gives way.
            const CKoTimeValue longest(1, 0);
            KivPtr<IKivVideoSample> finished;
            const auto process = [&] { finished = work->Process(task); };
            const KivResult result =
                KoGetEventQueue(m_thread)->SendEvent(new CKoInvokeEvent(process), &longest);
            if (result == ZEL_S_OK && finished) work->exit.Deliver(number, std::move(finished));
        } else {
            Post(std::move(task));
        }
    }
    if (goes_out) work->exit.Deliver(number, KivPtr(sample));
}

// A picture that goes out at once belongs to others from then on: the models get a small copy.
bool CKivWinVideoPortraitFilter::IsWanted(const PortraitSettings& wishes, bool goes_out,
                                          CPortraitWork::Task& task) {
    const std::lock_guard lock(m_intake->mutex);
    if (std::exchange(m_intake->rate, wishes.budgets.required) != wishes.budgets.required) {
        m_intake->filter.Reset(static_cast<float>(wishes.budgets.required));
    }
    if (!m_intake->filter.CheckFrame(task.format.timestamp) && !wishes.synchronous) return false;
    if (!goes_out) return true;
    if (!wishes.AsksModels()) return false;
    task.small = m_intake->shrinker.Shrink(task.picture.Get(), wishes.model_size);
    task.picture.Reset();
    return static_cast<bool>(task.small);
}

void CKivWinVideoPortraitFilter::Post(CPortraitWork::Task task) {
    {
        const std::lock_guard lock(m_intake->mutex);
        std::swap(m_intake->task, task);
        if (std::exchange(m_intake->is_posted, true)) return;
    }
    const auto take = [work = m_work, intake = m_intake] {
        CPortraitWork::Task next;
        {
            const std::lock_guard lock(intake->mutex);
            std::swap(intake->task, next);
            intake->is_posted = false;
        }
        if (!next.picture && !next.small) return;  // the queue was stopped
        if (KivPtr<IKivVideoSample> finished = work->Process(next)) {
            next.picture.Reset();
            work->exit.Deliver(next.number, std::move(finished));
        }
    };
    try {
        if (KoPostInvoke(m_thread, take) == ZEL_S_OK) return;
    } catch (const std::bad_alloc&) {
    }
    const std::lock_guard lock(m_intake->mutex);
    m_intake->is_posted = false;  // the next picture tries again
}

KivResult CKivWinVideoPortraitFilter::StopQueue() {
    CPortraitWork::Task task;
    {
        const std::lock_guard lock(m_intake->mutex);
        std::swap(m_intake->task, task);
    }
    ++m_work->view;
    m_work->statistics.Clear();
    KivLogThis(
        2, "CKivWinVideoPortraitFilter::StopQueue, m_pSample = ", static_cast<const void*>(task.picture.Get()));
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::GetMask(const uint8_t** mask, uint32_t* width, uint32_t* height) {
    if (!mask || !width || !height) return ZEL_E_INVALIDARG;
    if (!m_work->settings.Get().effects.background) return ZEL_E_PLATFORM;
    KivPictureSize size{};
    *mask = m_work->last_mask.Get(&size);
    *width = size.width;
    *height = size.height;
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::AttachMask(IKivVideoSample* sample) {
    if (!sample) return ZEL_E_INVALIDARG;
    const PortraitSettings wishes = m_work->settings.Get();
    if (wishes.option.bMaskOutput != 0) m_work->last_mask.Attach(sample);
    return wishes.wants_faces || wishes.aux ? ZEL_E_SAMPLE_SLOT : ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::SetBgSubSink(IKivBgSubSink* sink) {
    ++m_work->view;
    m_work->exit.SetSink(sink);
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::SetFenwaFilterSink(IKivFenwaFilterSink* sink) {
    m_work->node.SetSink(sink);
    KivLogThis(2, "CKivVideoPortraitFilter::SetFenwaFilterSink:", static_cast<const void*>(sink));
    return ZEL_S_OK;
}

// One at a time: the host takes back the one before.
KivResult CKivWinVideoPortraitFilter::SetMLEngineSink(IKivMLEngineSink* sink) {
    IKivMLEngineSink* const before = m_engine_sink.Use(
        [=](IKivMLEngineSink*& current) { return !sink || !current ? std::exchange(current, sink) : current; });
    KivMLClient* const client = before || sink ? KivMLClient::Instance() : nullptr;
    if (before && !sink) client->removeMLEngineSink(before);
    if (before || !sink) return ZEL_S_OK;
    client->addMLEngineSink(sink);
    const std::string version = m_model->GetVersion();
    if (!version.empty()) sink->OnModelVersion(version.c_str());
    return ZEL_S_OK;
}

KivResult CreatePortraitFilter(const KivPtr<IKivVideoSampleAllocator>& pool, IKivPortraitFilter** out) {
    KivPtr filter(new CKivWinVideoPortraitFilter);
    if (filter->Start(pool) != ZEL_S_OK) return ZEL_E_FAIL;
    *out = filter.Detach();
    return ZEL_S_OK;
}

}  // namespace torva
