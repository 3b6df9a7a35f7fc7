#include <cstring>

#include "CKivWinVideoPortraitFilter.h"
#include "IKivVideoProcessing.h"
#include "KivCatchNoMemory.h"
#include "KivFenwaParam.h"
#include "KivLog.h"
#include "KoTime.h"
#include "PortraitTrace.h"

namespace torva {
namespace {

bool IsOn(const void* value, uint32_t size) {
    return value && size == 1 && *static_cast<const uint8_t*>(value) != 0;
}

template <class T>
const T* Read(const void* value, uint32_t size, T& record) {
    if (!value || size != sizeof(T)) return nullptr;
    std::memcpy(&record, value, sizeof(T));
    return &record;
}

}  // namespace

template <class Function>
void CKivWinVideoPortraitFilter::Change(Function function) {
    PortraitSettings before, now;  // backgrounds go without the lock
    m_work->settings.Use([&](PortraitSettings& settings) {
        before = settings;
        function(settings);
        settings.budgets = GetEffectBudgets(settings.effects, settings.high_rate);
        now = settings;
    });
    // Pictures that show the room may still wait for a slow sink.
    if (now.effects.background && !before.effects.background) m_work->exit.DropAll();
    if (!now.effects.ChangePictures()) m_work->statistics.EndWindow();
    if (now.budgets != before.budgets) TraceBudgets(before.budgets, now.budgets, this);
}

KivResult CKivWinVideoPortraitFilter::Init(uint8_t) {
    Change([](PortraitSettings&) {});
    return ZEL_S_OK;
}

void CKivWinVideoPortraitFilter::SetHighRate(bool high) {
    Change([=](PortraitSettings& settings) { settings.high_rate = high; });
}

KivResult CKivWinVideoPortraitFilter::SetBgImg(KivVideoFormatEx* format, const void* data, uint32_t size,
                                               uint32_t extra) {
    if (!format) return ZEL_E_INVALIDARG;
    const bool whole = m_work->settings.Get().option.bMaskOutput != 0;
    if (!whole) {
        KivLogThis(2, "CKivVideoPortraitFilter::SetBgImg, video type = ", format->format.video_type,
                   ", pImageData = ", data, ", width = ", format->format.width,
                   ", height = ", format->format.height);
    }
    // First of all: until there is a background, the room is blurred.
    Change([](PortraitSettings& settings) { settings.effects.background = true; });
    BackgroundSourcePtr background;
    const KivResult result = KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        return LoadBackground(m_pool, format, data, size, extra, whole, &background);
    });
    if (result == ZEL_S_OK) {
        Change([&](PortraitSettings& settings) { settings.background.swap(background); });
    }
    return result;
}

KivResult CKivWinVideoPortraitFilter::SetBlurSigma(float image_sigma, float edge_sigma) {
    KivLogThis(2, "CKivVideoPortraitFilter::SetBlurSigma, imageSigma = ", image_sigma,
               ", edgeSigma = ", edge_sigma);
    const uint32_t level = GetBlurLevel(image_sigma);
    Change([=](PortraitSettings& settings) { settings.blur_level = level; });
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::SetReportAllGestures(bool all) {
    m_work->node.SetReportAll(all);
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::SetSyncProcess(uint8_t synchronous) {
    Change([=](PortraitSettings& settings) { settings.synchronous = synchronous != 0; });
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::SetBypassInferFilter(uint8_t bypass) {
    Change([=](PortraitSettings& settings) { settings.every_picture = bypass != 0; });
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::SetOption(uint32_t id, const void* value, uint32_t size) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [=, this] { return TakeOption(id, value, size); });
}

KivResult CKivWinVideoPortraitFilter::TakeOption(uint32_t id, const void* value, uint32_t size) {
    const bool on = IsOn(value, size);
    switch (id) {
        case KIV_PROCESSING_OPTION_FACE_DETECT:
        case KIV_PORTRAIT_OPTION_AUX_FLAG:
            if (!value || size != 1) return ZEL_E_INVALIDARG;
            Change([=](PortraitSettings& settings) {
                (id == KIV_PORTRAIT_OPTION_AUX_FLAG ? settings.aux : settings.wants_faces) = on;
            });
            return ZEL_S_OK;
        case KIV_PORTRAIT_OPTION_EFFECTS: {
            KivVideoEffectOption option;
            if (!Read(value, size, option)) return ZEL_E_INVALIDARG;
            SetVideoEffectOption(option);
            return ZEL_S_OK;
        }
        case KIV_PORTRAIT_OPTION_TAG: {
            uint32_t tag = 0;
            if (!Read(value, size, tag)) return ZEL_E_INVALIDARG;
            Change([=](PortraitSettings& settings) { settings.tag = tag; });
            return ZEL_S_OK;
        }
        case KIV_PROCESSING_OPTION_VIDEO_ROTATION:
            ++m_work->view;
            return ZEL_S_OK;
        case KIV_PROCESSING_OPTION_GESTURE_FILTER:
            m_work->node.SetGestureMode(on);
            Change([=](PortraitSettings& settings) { settings.effects.gestures = on; });
            KivLogThis(2, "CKivVideoPortraitFilter:::SetOption, KIV_PROCESSING_OPTION_GESTURE_FILTER ", on);
            return ZEL_S_OK;
        case KIV_PROCESSING_OPTION_VBG:
            Change([=](PortraitSettings& settings) { settings.effects.background = on; });
            KivLogThis(2, "CKivVideoPortraitFilter:::SetOption, KIV_PROCESSING_OPTION_VBG ", on);
            return ZEL_S_OK;
        case KIV_PROCESSING_OPTION_BRB:
            return SetBrb(value, size);
        case KIV_PROCESSING_OPTION_RESET_BRB:
            if (!m_work->settings.Get().effects.be_right_back) return ZEL_S_OK;
            m_work->node.ResetBrbStatus();
            KivLogThis(2, "CKivVideoPortraitFilter:::SetOption, KIV_PROCESSING_OPTION_RESET_BRB");
            return ZEL_S_OK;
        case KIV_PROCESSING_OPTION_RESET_FENWA:
            return ResetScene();
        case KIV_PROCESSING_OPTION_RELIGHTING: {
            Change([=](PortraitSettings& settings) { settings.effects.relighting = on; });
            UpdateModelType();
            KivLogThis(2, "CKivVideoPortraitFilter:::SetOption, KIV_PROCESSING_OPTION_RELIGHTING ", on);
            return m_work->node.SetRelightingMode(on);
        }
        case KIV_PROCESSING_OPTION_TOUCHUP:
            return SetTouchup(value, size);
        default:
            return ZEL_E_INVALIDARG;
    }
}

void CKivWinVideoPortraitFilter::SetVideoEffectOption(const KivVideoEffectOption& given) {
    const PortraitSettings before = m_work->settings.Get();
    TraceEffectOption(given, before.option, this);
    KivVideoEffectOption option = given;
    m_setup.SetOption(option, before.effects.relighting);
    const KivPictureSize size =
        m_setup.LikesLargePictures() ? KivPictureSize{640, 360} : KivPictureSize{256, 144};
    Change([&](PortraitSettings& settings) {
        settings.option = option;
        if (option.bEnableIPC != 0) settings.model_size = size;
        ++settings.model_changes;
    });
    TraceEffectOptionSet(m_work->settings.Get(), m_setup.LikesLargePictures(), this);
}

void CKivWinVideoPortraitFilter::UpdateModelType() {
    m_setup.UpdateModelType(m_work->settings.Get().effects.relighting);
    const uint32_t mode = m_setup.GetMode();
    Change([=](PortraitSettings& settings) {
        if (settings.option.modeType != mode) ++settings.model_changes;
        settings.option.modeType = mode;
    });
}

KivResult CKivWinVideoPortraitFilter::SetBrb(const void* value, uint32_t size) {
    KivBrbParam record;
    const KivBrbParam* const param = Read(value, size, record);
    const KivResult result = m_work->node.SetBrbMode(param);
    const bool on = param && param->enabled != 0;
    Change([=](PortraitSettings& settings) { settings.effects.be_right_back = on; });
    KivLogThis(2, "CKivVideoPortraitFilter:::SetOption, KIV_PROCESSING_OPTION_BRB ", on);
    return result;
}

KivResult CKivWinVideoPortraitFilter::SetTouchup(const void* value, uint32_t size) {
    KivTouchupParam record;
    const KivTouchupParam* const param = Read(value, size, record);
    const bool on = param && param->mode != 0;
    Change([=](PortraitSettings& settings) { settings.effects.touch_up = on; });
    UpdateModelType();
    KivLogThis(2, "CKivVideoPortraitFilter::SetOption, KIV_PROCESSING_OPTION_TOUCHUP ", on);
    return m_work->node.SetTouchupMode(param);
}

KivResult CKivWinVideoPortraitFilter::ResetScene() {
    const PortraitEffects effects = m_work->settings.Get().effects;
    if (effects.be_right_back) m_work->node.ResetBrbStatus();
    if (effects.relighting) m_work->node.ResetRelighting();
    Change([](PortraitSettings& settings) { settings.scene_since = KivNowMs(); });
    KivLogThis(2, "CKivVideoPortraitFilter:::SetOption, KIV_PROCESSING_OPTION_RESET_FENWA");
    return ZEL_S_OK;
}

KivResult CKivWinVideoPortraitFilter::GetParams(uint32_t id, void* value, uint32_t size) {
    if (!value) return ZEL_E_INVALIDARG;
    const CPortraitWork::ModelFacts facts = m_work->model_facts.Get();
    switch (id) {
        case KIV_PORTRAIT_PARAM_STATISTICS:
            if (size != sizeof(KivProcessingStatistics)) return ZEL_E_INVALIDARG;
            WriteStatistics(*static_cast<KivProcessingStatistics*>(value));
            return ZEL_S_OK;
        case KIV_PORTRAIT_PARAM_MODEL_VERSION:
            if (size <= facts.version.size()) return ZEL_E_INVALIDARG;
            std::memcpy(value, facts.version.c_str(), facts.version.size() + 1);
            return ZEL_S_OK;
        case KIV_PORTRAIT_PARAM_FRAMEWORK: {
            const uint32_t framework = GetFrameworkType(facts.mode);
            std::memcpy(value, &framework, sizeof(framework));
            return ZEL_S_OK;
        }
        default:
            return ZEL_E_INVALIDARG;
    }
}

void CKivWinVideoPortraitFilter::WriteStatistics(KivProcessingStatistics& record) const {
    const CPortraitStatistics::Report report = m_work->statistics.Get();
    const KivFenwaStatistics effects = m_work->node.GetStatistics();
    const PortraitEffects on = m_work->settings.Get().effects;
    record.brighten[0] = report.pictures;
    record.portrait_ms = report.mean_ms;
    record.relighting_ms = effects.relighting_ms;
    record.model_load_ms = m_work->model_facts.Get().load_time;
    record.be_right_back = on.be_right_back;
    record.relighting = on.relighting;
    record.touchup_mode = effects.touchup_mode;
    record.touchup_blend_factor = effects.touchup_blend_factor;
    record.portrait_rate = report.rate;
    record.relit_frames = effects.relit_frames;
    record.other_frames = effects.other_frames;
    record.light_score = effects.detector_score;
}

}  // namespace torva
