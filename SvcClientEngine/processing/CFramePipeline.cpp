#include "CFramePipeline.h"

#include <utility>

#include "CBackSink.h"
#include "KivLog.h"
#include "KivVideoTypes.h"
#include "KoTime.h"

namespace torva {

CFramePipeline::CFramePipeline(KivPtr<IKivVideoSampleAllocator> pool)
    : m_pool(std::move(pool)),
      m_library(KivCreateVideoProcess(this)),
      m_input(m_pool),
      m_stages(m_pool, m_library.get(), this),
      m_shaper(m_pool, m_library.get()),
      m_faces(m_pool, this),
      m_intake(this) {
    StartLibrary();
    KivLogThis(2, "CKivVideoProcessing::Init successfullly. m_pVideoCSC=", static_cast<const void*>(&m_input),
               "m_pVideoProcess=", static_cast<const void*>(m_library.get()));
}

CFramePipeline::~CFramePipeline() {
    for (const VPMethod method :
         {VP_METHOD_SCALE, VP_METHOD_BOOST, VP_METHOD_ADJUST, VP_METHOD_DENOISE, VP_METHOD_SCENE_CHANGE}) {
        if (m_library) m_library->Uninit(method);
    }
    KivLogThis(2, "CKivVideoProcessing::Uninit successfullly.");
}

void CFramePipeline::End() {
    KivLogThis(2, "CKivVideoProcessing::Uninit begin. m_pVideoCSC=", static_cast<const void*>(&m_input),
               "m_pVideoProcess=", static_cast<const void*>(m_library.get()));
    m_ended = true;
    m_notify.Set(nullptr);
    m_slots.Clear();
    m_consumers.RemoveAllVideoDeliverers();
}

void CFramePipeline::StartLibrary() {
    if (!m_library) return;
    const uint32_t keep_memory = 1;
    const VPDenoiseConfiguration denoiser{1280, 720, KivGetVideoType(zel::ZelI420).pixel_format,
                                          VP_DENOISE_ON_MODE};
    m_library->Init(VP_METHOD_SCALE, nullptr, 1);
    m_library->Init(VP_METHOD_ADJUST, nullptr, 0);
    m_library->Init(VP_METHOD_DENOISE, &denoiser, 0);
    m_library->Init(VP_METHOD_SCENE_CHANGE, nullptr, 0);
    m_library->SetOption(VP_METHOD_SCALE, VP_OPTION_SCALE_KEEP_MEMORY, &keep_memory);
}

void CFramePipeline::Deliver(IKivVideoSample* sample) {
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    if (!m_intake.IsDue(format.timestamp) || !m_consumers.HasVideoDeliverer()) return;
    const bool detached = m_settings.Use([](const ProcessingSettings& settings) { return settings.detached; });
    const bool taken = detached ? m_intake.Queue(sample) : m_intake.DropIfBusy();
    if (!taken) ProcessSample(sample);
}

void CFramePipeline::Deliver(const VideoRawDataPack& pack) {
    if (!m_intake.IsDue(pack.format.timestamp) || !m_consumers.HasVideoDeliverer()) return;
    const ProcessingSettings settings = m_settings.Get();
    const CEffectSlots::Filters filters = m_slots.Get();
    KivPtr<IKivVideoSample> i420;
    const uint32_t angle = (pack.rotation + settings.GetAngle()) % 360;
    KivResult result = m_input.Read(pack, angle, &i420);
    if (result == ZEL_S_OK && !ShowToFilters(i420.Get(), filters, angle)) {
        result = Process(std::move(i420), false, settings);
    }
    if (result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoProcessing::Process, VideoRawDataPack Error = ", result);
    }
}

void CFramePipeline::ProcessSample(IKivVideoSample* sample) {
    const ProcessingSettings settings = m_settings.Get();
    const CEffectSlots::Filters filters = m_slots.Get();
    CFrameInput::Pictures pictures;
    const CFrameInput::Wishes wishes{.angle = settings.GetAngle(),
                                     .keeps_type = settings.rgb_encoding,
                                     .i420 = !settings.rgb_encoding || filters.portrait || filters.gesture};
    KivResult result = m_input.Read(sample, wishes, &pictures);
    if (result == ZEL_S_OK && !ShowToFilters(pictures.i420.Get(), filters, wishes.angle)) {
        result = pictures.original ? Process(std::move(pictures.original), pictures.is_shared, settings)
                                   : Process(std::move(pictures.i420), false, settings);
    }
    if (result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoProcessing::Process, IKivVideoSample Error = ", result);
    }
}

// True: the portrait filter has the picture, and hands it back when it is finished.
bool CFramePipeline::ShowToFilters(IKivVideoSample* i420, const CEffectSlots::Filters& filters,
                                   uint32_t angle) {
    if (filters.gesture) filters.gesture->DeliverImage(i420);
    if (!filters.portrait) return false;
    // Where the person was before a half turn, there is the room now.
    if (m_shown_angle.exchange(angle) != angle) {
        filters.portrait->SetOption(KIV_PROCESSING_OPTION_VIDEO_ROTATION, &angle, sizeof(angle));
    }
    filters.portrait->DeliverImage(i420);
    return true;
}

KivResult CFramePipeline::Process(KivPtr<IKivVideoSample> picture, bool is_shared,
                                  const ProcessingSettings& settings,
                                  const KivPtr<IKivPortraitFilter>& portrait) {
    if (m_ended) return ZEL_E_FAIL;
    const KivPtr<IKivVideoSample> given = picture;  // may be a host's: it goes without the lock
    std::function<KivPersonMask()> find_mask;
    if (portrait) {
        find_mask = [filter = portrait.Get()] {
            KivPersonMask mask;
            filter->GetMask(&mask.bytes, &mask.width, &mask.height);
            return mask;
        };
    }

    std::optional<int32_t> scene;
    KivOutputGeometry geometry{};
    KivResult result = ZEL_S_OK;
    {
        const std::lock_guard lock(m_chain_lock);
        scene = m_stages.Process(picture, settings.stages, find_mask);
        // The mask covers the whole picture, and is cut with it. A filter that looks for faces itself, or wants
        // them, answers with a failure.
        const bool find_faces = !portrait || portrait->AttachMask(picture.Get()) != ZEL_S_OK;
        result = m_shaper.Shape(picture, settings.GetWishes(), settings.params.output, &geometry);
        if (result == ZEL_S_OK) Mark(picture, is_shared && picture == given, settings, find_faces);
    }
    if (scene) m_notify.Call([&](IKivVideoProcessingNotifySink& sink) { sink.OnSceneChangeState(*scene); });
    if (result != ZEL_S_OK) return result;
    const KivPtr<IKivPortraitFilter> newest = m_slots.Get().portrait;
    if (newest && newest != portrait) return ZEL_S_OK;  // it may hide what is seen here
    m_consumers.DoDeliverImage(picture.Get());
    TellGeometry(geometry);
    return ZEL_S_OK;
}

// What is told about a picture goes on it, or on a copy if others read it.
void CFramePipeline::Mark(KivPtr<IKivVideoSample>& picture, bool is_shared, const ProcessingSettings& settings,
                          bool find_faces) {
    const auto own = [&] {
        if (is_shared) is_shared = m_shaper.Copy(picture) != ZEL_S_OK;
        return !is_shared;
    };
    if (settings.immersive && own()) picture->SetExtFlag(1);
    if (find_faces) {
        const FaceList faces = DetectFace(picture.Get(), settings.detect);
        if (faces.count > 0 && own()) {
            picture->SetRectListA(faces.rects.data(), static_cast<int32_t>(faces.count), -1);
            picture->SetUserFlag(1);
        }
    }
    const bool changed = m_people.PFProcessRoi(picture.Get()) != CKivVideoProcessPeopleFocus::Change::None;
    if (m_people.Regions().count > 0 && own()) MarkPeople(picture.Get(), changed);
}

FaceList CFramePipeline::DetectFace(IKivVideoSample* picture, const FaceWishes& wishes) {
    if (!m_faces.Prepare(wishes)) {
        m_settings.Use([&](ProcessingSettings& settings) {
            if (settings.detect.changes == wishes.changes) settings.detect.faces = settings.detect.talk = false;
        });
    }
    return m_faces.DetectFace(picture);
}

void CFramePipeline::MarkPeople(IKivVideoSample* picture, bool changed) {
    const KivFocusRegions& people = m_people.Regions();
    picture->SetRecords(people.rects.data(), static_cast<int32_t>(people.count));
    const uint64_t now = KivNowMs();
    if (changed || now - m_people_logged_at <= 8000) return;
    m_people_logged_at = now;
    const auto& [x, y, width, height] = people.rects[0];
    KivLogThis(2, "CKivVideoProcessing::PFSetLocalRoi [SEI_META_INFO Selfview] Timer x=", x, " y=", y,
               " w=", width, " h=", height, " video width=", people.picture.width,
               " video height=", people.picture.height);
}

// Several threads may tell at once, and nobody knows whom the host heard last: then it is told again.
void CFramePipeline::TellGeometry(const KivOutputGeometry& geometry) {
    const std::optional<uint32_t> change = m_told.Use([&](ToldGeometry& told) -> std::optional<uint32_t> {
        if (told.geometry == geometry) return std::nullopt;
        return ++told.changes;
    });
    if (!change) return;
    bool accepted = false;
    m_notify.Call(
        [&](IKivVideoProcessingNotifySink& sink) { accepted = sink.OnOutputGeometry(&geometry) == ZEL_S_OK; });
    m_told.Use([&](ToldGeometry& told) {
        told.geometry = accepted && told.changes == *change ? std::optional(geometry) : std::nullopt;
    });
}

void CFramePipeline::TellGeometryAgain() {
    m_told.Use([](ToldGeometry& told) {
        told.geometry.reset();
        ++told.changes;
    });
}

IKivBgSubSink* CFramePipeline::GetBackSink() {
    std::call_once(m_back_sink_made, [this] {
        m_back_sink = CBackSink::Make([link = weak_from_this()](IKivVideoSample* sample) -> KivResult {
            if (!sample) return ZEL_E_INVALIDARG;
            const auto pipeline = link.lock();
            if (!pipeline) return ZEL_E_FAIL;
            return pipeline->Process(KivPtr(sample), false, pipeline->m_settings.Get(),
                                     pipeline->m_slots.Get().portrait);
        });
    });
    return m_back_sink;
}

}  // namespace torva
