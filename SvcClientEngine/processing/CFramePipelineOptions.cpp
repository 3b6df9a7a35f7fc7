#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>
#include <utility>

#include "CFramePipeline.h"
#include "CKivVideoBrightenFilter.h"
#include "CKivVideoRetouchFilter.h"
#include "KivLog.h"

namespace torva {
namespace {

template <class T>
T Read(const void* value) {
    T read;
    std::memcpy(&read, value, sizeof(T));
    return read;
}

// An interface itself takes the place of a value's address.
template <class T>
KivPtr<T> ReadObject(const void* value) {
    return KivPtr(static_cast<T*>(const_cast<void*>(value)));
}

// Both detections may be on, if faces were asked for last.
void WishFaces(FaceWishes& wishes, bool enabled) {
    if (!wishes.talk && enabled != wishes.faces) ++wishes.changes;
    wishes.faces = enabled;
}

void WishTalk(FaceWishes& wishes, bool enabled) {
    if (enabled ? wishes.talk : wishes.faces) return;
    if (enabled) wishes.faces = false;
    wishes.talk = enabled;
    ++wishes.changes;
}

}  // namespace

// An option with a value of one size. Each part may be missing.
struct CFramePipeline::Option {
    int32_t id;
    int32_t size;
    // What holds for the next picture. Answers what the log tells.
    uint32_t (*set)(ProcessingSettings& settings, uint32_t value);
    const char* text;
    // What happens besides.
    KivResult (CFramePipeline::*act)(uint32_t value);
};

const CFramePipeline::Option CFramePipeline::kOptions[] = {
    {KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME, 1,
     [](ProcessingSettings& settings, uint32_t value) { return uint32_t{settings.fit_vertical = value != 0}; },
     nullptr, nullptr},
    {KIV_PROCESSING_OPTION_OUTPUT_VIDEO_TYPE, 4,
     [](ProcessingSettings& settings, uint32_t value) { return settings.params.output.video_type = value; },
     nullptr, nullptr},
    {KIV_PROCESSING_OPTION_FACE_DETECT, 1,
     [](ProcessingSettings& settings, uint32_t value) {
         WishFaces(settings.detect, value != 0);
         return value;
     },
     nullptr, &CFramePipeline::SetFaceDetect},
    {KIV_PROCESSING_OPTION_TALK_DETECT, 1,
     [](ProcessingSettings& settings, uint32_t value) {
         WishTalk(settings.detect, value != 0);
         return value;
     },
     nullptr, nullptr},
    {KIV_PROCESSING_OPTION_VIDEO_ROTATION, 4,
     [](ProcessingSettings& settings, uint32_t value) {
         settings.given_rotation = value;
         return settings.rotation = settings.immersive ? 0 : value;
     },
     "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_VIDEO_ROTATION) m_rotation=", nullptr},
    {KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD, 4,
     [](ProcessingSettings& settings, uint32_t value) { return settings.params.resize_method = value; },
     "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD) process method=", nullptr},
    {KIV_PROCESSING_OPTION_VBG, 1, nullptr, nullptr, nullptr},
    {KIV_PROCESSING_OPTION_FPS_FILTER, 4, nullptr, nullptr, &CFramePipeline::SetFrameRate},
    {KIV_PROCESSING_OPTION_IMMERSIVE, 1,
     [](ProcessingSettings& settings, uint32_t value) {
         settings.immersive = value != 0;
         if (!settings.immersive) settings.rotation = settings.given_rotation;
         return uint32_t{settings.immersive};
     },
     "[immersivesharing] CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_IMMERSIVE) m_bImmersive=",
     nullptr},
    {KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, 4, nullptr, nullptr, &CFramePipeline::SetBoostingMode},
    {KIV_PROCESSING_OPTION_DISABLE_DENOISE, 1,
     [](ProcessingSettings& settings, uint32_t value) {
         settings.stages.denoise = value == 0;
         return value;
     },
     "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_DISABLE_DENOISE) m_bDisableVideoDenoise=",
     &CFramePipeline::ResetDenoiser},
    {KIV_PROCESSING_OPTION_VIRTUAL_CAMERA, 1, [](ProcessingSettings&, uint32_t value) { return value; },
     "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_VIRTUAL_CAMERA) m_bVirtualCamera=", nullptr},
    {KIV_PROCESSING_OPTION_AV1RGBENCODING, 1,
     [](ProcessingSettings& settings, uint32_t value) { return uint32_t{settings.rgb_encoding = value != 0}; },
     "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_AV1RGBENCODING) m_bEnableAV1RGBEncoding=", nullptr},
    {KIV_PROCESSING_OPTION_EXTERNAL_VP, 1, nullptr, nullptr, &CFramePipeline::SetConverter},
    {KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST, 1,
     [](ProcessingSettings& settings, uint32_t value) {
         return uint32_t{settings.stages.adjust_contrast = value != 0};
     },
     "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST):, m_bEnableAdjustContrast "
     "= ",
     nullptr},
    {KIV_PROCESSING_OPTION_DETACH, 1, nullptr, nullptr, &CFramePipeline::SetDetached},
};

KivResult CFramePipeline::SetProcessParams(const KivVideoProcessParams* params) {
    if (!params) return ZEL_E_INVALIDARG;
    const KivVideoFormat& output = params->output;
    const bool valid = output.video_type != 0 && output.width != 0 && output.height != 0;
    KivLogThis(valid ? 2 : 0, "CKivVideoProcessing::SetProcessParams video_type=", output.video_type,
               ",width=", output.width, ",height=", output.height);
    if (!valid) return ZEL_E_INVALIDARG;
    m_settings.Use([&](ProcessingSettings& settings) {
        settings.params = *params;
        settings.stages.source_type = params->source.video_type;
    });
    TellGeometryAgain();
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetNotifySink(IKivVideoProcessingNotifySink* sink) {
    if (!sink) return ZEL_E_POINTER;
    m_notify.Set(sink);
    TellGeometryAgain();
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetOption(int32_t option, const void* value, int32_t size) {
    // Objects are taken in or out whatever size comes with them, and older hosts tell none with some values.
    const KivResult object_result = size == sizeof(value) ? ZEL_S_OK : ZEL_E_INVALIDARG;
    switch (option) {
        case 0:
            return value && size == 1 ? ZEL_E_NOTIMPL : ZEL_E_INVALIDARG;
        case KIV_PROCESSING_OPTION_BACKGROUND_REPLACE:
            SetBackground(value);
            return object_result;
        case KIV_PROCESSING_OPTION_PORTRAIT_FILTER:
            SetPortraitFilter(value);
            return object_result;
        case KIV_PROCESSING_OPTION_GESTURE_FILTER:
            SetGestureFilter(value);
            return object_result;
        case KIV_PROCESSING_OPTION_VIDEO_PROCESSING_PARAM: {
            if (!value || (size > 0 && size < int32_t{sizeof(KivProcessingParam)})) return ZEL_E_INVALIDARG;
            const auto param = Read<KivProcessingParam>(value);
            return SetParam(param.id, param.value);
        }
        case KIV_PROCESSING_OPTION_BRIGHTEN:
        case KIV_PROCESSING_OPTION_RETOUCH: {
            if (!value) return ZEL_E_INVALIDARG;
            const bool enabled = Read<uint8_t>(value) != 0;
            option == KIV_PROCESSING_OPTION_RETOUCH ? SetRetouch(enabled) : SetBrighten(enabled);
            return ZEL_S_OK;
        }
        case 12:
            return ZEL_S_OK;
        case KIV_PROCESSING_OPTION_VIDEOBOOSTING_RESET:
            ResetBoosting();
            return ZEL_S_OK;
    }

    const Option* const row = std::ranges::find(kOptions, option, &Option::id);
    if (row == std::end(kOptions) || !value || size != row->size) return ZEL_E_INVALIDARG;
    const uint32_t given = size == 1 ? Read<uint8_t>(value) : Read<uint32_t>(value);
    if (row->set) {
        const uint32_t holds =
            m_settings.Use([&](ProcessingSettings& settings) { return row->set(settings, given); });
        if (row->text) KivLogThis(2, row->text, holds);
    }
    return row->act ? (this->*row->act)(given) : ZEL_S_OK;
}

KivResult CFramePipeline::GetOption(uint32_t option, void* value, int32_t size) {
    const auto answer = [&](const auto& read) -> KivResult {
        if (!value || size != int32_t{sizeof(read())}) return ZEL_E_INVALIDARG;
        const auto found = read();
        std::memcpy(value, &found, sizeof(found));
        return ZEL_S_OK;
    };
    switch (option) {
        case 0:
            return value && size == 1 ? ZEL_E_NOTIMPL : ZEL_E_INVALIDARG;
        case KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME:
            return answer([&] { return uint8_t{m_settings.Get().fit_vertical}; });
        case KIV_PROCESSING_OPTION_STATISTICS:
            return answer([&] { return GetStatistics(Read<KivProcessingStatistics>(value)); });
        case KIV_PROCESSING_OPTION_VIDEO_ROTATION:
            return answer([&] {
                const uint32_t rotation = m_settings.Get().rotation;
                KivLogThis(2,
                           "CKivVideoProcessing::GetOption(KIV_PROCESSING_OPTION_VIDEO_ROTATION) m_rotation=",
                           rotation);
                return rotation;
            });
        case KIV_PROCESSING_OPTION_NOISE_LEVEL:
            return answer([&] { return m_stages.TakeNoiseLevel(); });
    }
    return ZEL_E_INVALIDARG;
}

KivProcessingStatistics CFramePipeline::GetStatistics(KivProcessingStatistics statistics) {
    if (const auto brighten = m_input.GetBrighten()) brighten->GetStatistics(statistics.brighten);
    statistics.scene_changes = m_stages.GetSceneChanges();
    statistics.dropped_samples = m_intake.GetDropped();
    statistics.denoise_ms = m_stages.TakeDenoiseMilliseconds();
    statistics.boosting_ms = m_stages.TakeBoostingMilliseconds();
    statistics.face_detection_ms = m_faces.GetMeanMilliseconds();
    statistics.faces = m_settings.Get().detect.faces ? m_faces.GetFaces() : -1;
    statistics.face_detection_rate = m_faces.GetSuccessRate();
    return statistics;
}

void CFramePipeline::SetBrighten(bool enabled) {
    if (!m_input.EnableBrighten(enabled)) {
        KivLogThis(1, "CKivVideoProcessing::InitVideoBrightenFilter, m_pVideoBrightenFilter init failed");
    } else if (enabled) {
        KivLogThis(2, "CKivVideoProcessing::InitVideoBrightenFilter, m_pVideoBrightenFilter init successfully");
    }
}

void CFramePipeline::SetRetouch(bool enabled) {
    if (!m_input.EnableRetouch(enabled)) {
        KivLogThis(1, "CKivVideoProcessing::InitVideoRetouchFilter, m_pVideoRetouchFilter init failed");
    } else if (enabled) {
        KivLogThis(2, "CKivVideoProcessing::InitVideoRetouchFilter, m_pVideoRetouchFilter init successfully");
    }
    m_notify.Call([=](IKivVideoProcessingNotifySink& sink) { sink.OnRetouchState(enabled); });
}

KivResult CFramePipeline::SetFaceDetect(uint32_t value) {
    const KivPtr<IKivPortraitFilter> portrait = m_slots.Get().portrait;
    const auto enabled = static_cast<uint8_t>(value);
    return portrait ? portrait->SetOption(KIV_PROCESSING_OPTION_FACE_DETECT, &enabled, 1) : ZEL_S_OK;
}

KivResult CFramePipeline::SetFrameRate(uint32_t value) {
    const auto rate = std::bit_cast<float>(value);
    m_intake.SetFrameRate(rate);
    KivLogThis(2, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_FPS_FILTER) fps=", rate);
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetBoostingMode(uint32_t mode) {
    if (!m_library) return ZEL_E_POINTER;
    if (!m_boosting_started.exchange(true)) m_library->Init(VP_METHOD_BOOST, nullptr, 0);
    m_settings.Use([=](ProcessingSettings& settings) { settings.stages.boosting_mode = mode; });
    if (mode == 1) m_library->SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr);
    KivLogThis(
        2,
        "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE) m_videoboostingMode=", mode);
    return ZEL_S_OK;
}

void CFramePipeline::ResetBoosting() {
    if (!m_library || m_settings.Get().stages.boosting_mode != 1) return;
    m_library->SetOption(VP_METHOD_BOOST, VP_OPTION_BOOST_RESET, nullptr);
    KivLogThis(2, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_VIDEOBOOSTING_RESET)");
}

KivResult CFramePipeline::ResetDenoiser(uint32_t disabled) {
    if (disabled == 0 && m_library) m_library->SetOption(VP_METHOD_DENOISE, VP_OPTION_DENOISE_RESET, nullptr);
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetConverter(uint32_t value) {
    const bool library = value != 0;
    if (library != m_library_converts) {
        bool chosen = m_input.ChooseConverter(library);
        if (chosen) {
            const std::lock_guard lock(m_chain_lock);
            chosen = m_shaper.ChooseConverter(library);
        }
        if (!chosen) {
            m_input.ChooseConverter(!library);
            KivLogThis(0, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_EXTERNAL_VP) failed! ret=", 0);
            return ZEL_S_OK;
        }
        m_library_converts = library;
    }
    KivLogThis(2,
               "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_EXTERNAL_VP) m_bCscUseExternalVp=", value);
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetDetached(uint32_t value) {
    KivLogThis(2, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_DETACH):, m_isDetach = ", value);
    if (value != 0) {
        m_intake.CreateThread([link = weak_from_this()](IKivVideoSample* sample) {
            if (const auto pipeline = link.lock()) pipeline->ProcessSample(sample);
        });
    }
    m_settings.Use([=](ProcessingSettings& settings) { settings.detached = value != 0; });
    if (value == 0) m_intake.DropWaiting();
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetParam(uint32_t id, uint32_t setting) {
    switch (id) {
        case KIV_VIDEO_PROCESSING_BRIGHTEN_AUTOMATIC:
            if (const auto filter = m_input.GetBrighten()) filter->SetBrightenAutomatic(setting != 0);
            break;
        case KIV_VIDEO_PROCESSING_BRIGHTEN_LEVEL:
            if (const auto filter = m_input.GetBrighten()) {
                filter->SetBrightenlevel(static_cast<uint8_t>(setting));
            }
            break;
        case KIV_VIDEO_PROCESSING_RETOUCH_LEVEL:
            if (const auto filter = m_input.GetRetouch()) {
                filter->SetRetouchlevel(static_cast<int32_t>(setting));
            }
            break;
        case KIV_VIDEO_PROCESSING_PORTRAIT_AUX_FLAG:
            return SetPortraitAux(setting == 1);
        case KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_BRIGHTNESS:
        case KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_CONTRAST:
        case KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_SATURATION:
            SetManualBoosting(id, setting);
            break;
        case KIV_VIDEO_PROCESSING_SCENE_CHANGE_DETECTION:
            m_settings.Use(
                [=](ProcessingSettings& settings) { settings.stages.detect_scene_change = setting == 1; });
            KivLogThis(2,
                       "CKivVideoProcessing::SetOption(KIV_VIDEO_PROCESSING_SCENE_CHANGE_DETECTION) "
                       "strategyValue = ",
                       setting);
            break;
        case KIV_VIDEO_PROCESSING_DOWNSAMPLE_ENABLE_LANCZOS_TUNE: {
            if (!m_library) break;
            const uint8_t lanczos = setting != 0;
            m_library->SetOption(VP_METHOD_SCALE, VP_OPTION_SCALE_LANCZOS, &lanczos);
            KivLogThis(2,
                       "CKivVideoProcessing::SetOption(KIV_VIDEO_PROCESSING_DOWNSAMPLE_ENABLE_LANCZOS_TUNE): "
                       "strategyValue ",
                       setting);
            break;
        }
        default:
            break;
    }
    return ZEL_S_OK;
}

KivResult CFramePipeline::SetPortraitAux(bool enabled) {
    m_settings.Use([=](ProcessingSettings& settings) { settings.portrait_aux = enabled; });
    const KivPtr<IKivPortraitFilter> portrait = m_slots.Get().portrait;
    const uint8_t flag = enabled;
    return portrait ? portrait->SetOption(KIV_PORTRAIT_OPTION_AUX_FLAG, &flag, 1) : ZEL_S_OK;
}

void CFramePipeline::SetManualBoosting(uint32_t id, uint32_t value) {
    struct Manual {
        uint32_t KivStageSettings::*setting;
        const char* text;
    };
    static constexpr Manual kManual[] = {
        {&KivStageSettings::brightness,
         "CKivVideoProcessing::SetOption(KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_BRIGHTNESS) brightness = "},
        {&KivStageSettings::contrast,
         "CKivVideoProcessing::SetOption(KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_CONTRAST) contrast = "},
        {&KivStageSettings::saturation,
         "CKivVideoProcessing::SetOption(KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_SATURATION) saturation = "},
    };
    const Manual& manual = kManual[id - KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_BRIGHTNESS];
    const bool is_manual = m_library && m_settings.Use([&](ProcessingSettings& settings) {
        if (settings.stages.boosting_mode != 2) return false;
        settings.stages.*manual.setting = value;
        return true;
    });
    if (is_manual) KivLogThis(2, manual.text, value);
}

void CFramePipeline::SetBackground(const void* object) {
    IKivBgSubSink* const sink = object ? GetBackSink() : nullptr;
    if (m_slots.SetBackground(ReadObject<IKivBgSub>(object), sink, m_pool.Get()) != ZEL_S_OK) {
        KivLogThis(1, "CKivVideoProcessing::InitBgSub m_pBgSub init failed");
    }
    KivLogThis(2, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_BACKGROUND_REPLACE) pValue=", object,
               ",m_pBgSub=", object, ",m_bEnableBgSub=", uint32_t{object != nullptr});
}

void CFramePipeline::SetPortraitFilter(const void* filter) {
    const auto attached = ReadObject<IKivPortraitFilter>(filter);
    m_slots.SetPortrait(attached, attached ? GetBackSink() : nullptr);
    if (attached) {
        KivLogThis(2, "CKivVideoProcessing::InitVideoPortrait successfullly");
        const ProcessingSettings settings = m_settings.Get();
        const uint8_t on = 1;
        if (settings.detect.faces) {
            attached->SetOption(KIV_PROCESSING_OPTION_FACE_DETECT, &on, 1);
        } else if (settings.portrait_aux) {
            attached->SetOption(KIV_PORTRAIT_OPTION_AUX_FLAG, &on, 1);
        }
    }
    KivLogThis(2, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_PORTRAIT_FILTER) pValue=", filter,
               ",m_pVideoPortraitFilter=", filter);
}

void CFramePipeline::SetGestureFilter(const void* filter) {
    m_slots.SetGesture(ReadObject<IKivVideoGestureFilter>(filter));
    KivLogThis(2, "CKivVideoProcessing::SetOption(KIV_PROCESSING_OPTION_GESTURE_FILTER) pValue=", filter,
               ",m_pVideoGestureFilter=", filter);
}

}  // namespace torva
