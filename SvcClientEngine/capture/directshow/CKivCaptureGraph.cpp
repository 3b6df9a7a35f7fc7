#include "CKivCaptureGraph.h"

#include <algorithm>

#include "CMyNullVideoRenderer.h"
#include "CMyVideoSampleGrabber.h"
#include "DShowPins.h"
#include "DriverGuard.h"
#include "FormatNegotiation.h"
#include "KivLog.h"

namespace torva {

namespace {

constexpr uint32_t kAnyType[] = {zel::ZelBGR24Flip, zel::ZelI420, zel::ZelYUY2, zel::ZelYV12,
                                 zel::ZelMJPG,      zel::ZelNV12, zel::ZelUYVY};
constexpr float kUnknownRate = 30;

// The type that the camera is set to, if the engine can read it.
std::optional<GUID> GetCurrentSubtype(IAMStreamConfig* config) {
    AM_MEDIA_TYPE* found = nullptr;
    if (!config || FAILED(config->GetFormat(&found)) || !found) return std::nullopt;
    const KivMediaType type(found);
    if (KivGetVideoType(type->subtype, 0) == zel::ZelVideoTypeNone) return std::nullopt;
    return type->subtype;
}

// The camera may have taken the size in another type than the asked one; that one fits too.
void SetGrabberMediaTypes(IMyVideoSampleGrabber& grabber, const KivVideoFormat* accepted,
                          IAMStreamConfig* config) {
    std::vector<GUID> subtypes;
    if (accepted && accepted->video_type != zel::ZelVideoTypeNone) {
        subtypes.push_back(KivGetSubtype(accepted->video_type));
    } else {
        for (const uint32_t type : kAnyType) subtypes.push_back(KivGetSubtype(type));
    }
    const std::optional<GUID> current = GetCurrentSubtype(config);
    if (current && std::ranges::find(subtypes, *current) == subtypes.end()) subtypes.push_back(*current);
    grabber.SetAcceptedMediaType(accepted ? accepted->width : 0, accepted ? accepted->height : 0, subtypes);
}

std::optional<KivVideoFormat> ReadOutputFormat(IBaseFilter* filter, IAMStreamConfig* config) {
    const auto grabber = KivQueryObject<IMyVideoSampleGrabber>(filter, IID_IMyVideoSampleGrabber);
    REFERENCE_TIME interval = 0;
    GUID subtype{};
    KivVideoFormat format;
    if (!grabber || grabber->GetAcceptedMediaType(&format.width, &format.height, &interval, &subtype) != S_OK)
        return std::nullopt;
    format.video_type = KivGetVideoType(subtype, 0);
    AM_MEDIA_TYPE* found = nullptr;
    const HRESULT result = config ? config->GetFormat(&found) : S_OK;
    if (FAILED(result))
        KivLog(0, "CKivVideoCapEngine::GetOutputVideoFormat m_pAMStreamConfig->GetFormat failed!  hr=", result);
    if (const KivMediaType type(found); type) {
        const KivPictureInfo picture(*type);
        if (picture.interval && *picture.interval != 0) interval = *picture.interval;
    }
    format.frame_rate = interval > 0 ? 10000000.0f / static_cast<float>(interval) : kUnknownRate;
    return format;
}

}  // namespace

KivResult CKivCaptureGraph::Start() {
    const KivResult result = InitGraph();
    return result != ZEL_S_OK ? result : KivMapDShowResult(Play());
}

void CKivCaptureGraph::TearDown() {
    Stop();
    Answers ended;
    {
        std::lock_guard lock(m_mutex);
        std::swap(m_answers, ended);
    }
    ended = {};
    ReleaseGraph();
}

KivResult CKivCaptureGraph::InitGraph() {
    const HRESULT result = CreateGraph();
    if (FAILED(result)) return KivMapDShowResult(result);
    KivLog(2, "CKivVideoCapEngine::InitGraph --- create graph builder OK... [cid=0]");
    Filters filters;
    KivResult built = AddCamera(filters);
    if (built != ZEL_S_OK) return built;

    const KivVideoFormat* wanted = m_plan.format ? &*m_plan.format : nullptr;
    filters.is_tape = KivIsTape(filters.camera.Get());
    if (filters.is_tape) {
        KivLog(2, "Device is DV!");
    } else {
        KivLog(2, "CKivVideoCapEngine::InitGraph Device is not a DV! [cid=0]");
        filters.config = FindStreamConfig(filters.camera.Get());
        const HRESULT set = wanted ? SetVideoProperties(filters.config.Get(), *wanted) : S_OK;
        if (FAILED(set)) {
            KivLog(0, "CKivVideoCapEngine::InitGraph Failed to SetVideoProperties.   hr=", set);
            KivLog(0, "CKivVideoCapEngine::InitGraph use not strict WH.");
            wanted = nullptr;
        }
    }
    built = AddOwnFilters(filters, wanted);
    if (built == ZEL_S_OK) built = filters.is_tape ? JoinTape(filters) : Join(filters);
    if (built != ZEL_S_OK) return built;
    const Answers answers{ReadOutputFormat(filters.grabber.Get(), filters.config.Get()),
                          CKivCrossbar::ProcessCrossBar(filters.camera.Get())};
    std::lock_guard lock(m_mutex);
    m_answers = answers;
    return ZEL_S_OK;
}

KivResult CKivCaptureGraph::AddCamera(Filters& filters) {
    HRESULT result = S_OK;
    filters.camera = m_plan.device->GetBaseFilter_i(true, &result);
    if (!filters.camera) {
        KivLog(0,
               "CKivVideoCapEngine::InitGraph "
               "(IBaseFilter*)((CKivVideoCapDevice*)m_pVideoCapDevice)->GetBaseFilter_i() Failed!");
        return KivMapDShowResult(result);
    }
    bool broke = false;
    result = SafeAddFilter(*m_pGraph, filters.camera.Get(), m_plan.device->GetFriendlyNameW(), &broke);
    if (broke) {
        KivLog(0, "CKivVideoCapEngine::InitGraph(),SafeAddFilter() meet an exception!");
        return ZEL_E_VIDEO_CAMERA;
    }
    if (FAILED(result)) {
        KivLog(0, "CKivVideoCapEngine::InitGraph --- Failed to Add Capture Filter hr=", result);
        return KivMapDShowResult(result);
    }
    KivLog(2, "CKivVideoCapEngine::InitGraph --- src filter has been add to graph... [cid=0]");
    return ZEL_S_OK;
}

KivPtr<IAMStreamConfig> CKivCaptureGraph::FindStreamConfig(IBaseFilter* camera) {
    KivPtr<IAMStreamConfig> config;
    HRESULT result = E_FAIL;
    for (const GUID& type : {MEDIATYPE_Interleaved, MEDIATYPE_Video}) {
        result =
            m_builder->FindInterface(&PIN_CATEGORY_CAPTURE, &type, camera, IID_IAMStreamConfig, KivOut(config));
        if (result == S_OK) return config;
    }
    KivLog(0, "CKivVideoCapEngine::InitGraph FindInterface(IID_IAMStreamConfig) failed.   hr=", result);
    return config;
}

// `accepted`: the format that the camera took, or null for any.
KivResult CKivCaptureGraph::AddOwnFilters(Filters& filters, const KivVideoFormat* accepted) {
    HRESULT result = CMyVideoSampleGrabber::CreateInstance(m_pGraph.Get(), filters.grabber.Out());
    if (FAILED(result)) return KivMapDShowResult(result);
    const auto grabber =
        KivQueryObject<IMyVideoSampleGrabber>(filters.grabber.Get(), IID_IMyVideoSampleGrabber);
    if (!grabber) {
        KivLog(0, "CKivVideoCapEngine::InitGraph Failed to QI IMyVideoSampleGrabber hr=", E_NOINTERFACE);
        return KivMapDShowResult(E_NOINTERFACE);
    }
    const auto tell = [&](const char* step) {
        KivLog(2, "CKivVideoCapEngine::", filters.is_tape ? "InitDVGraph" : "InitGraph", " --- ", step,
               "... [cid=0]");
    };
    tell("sample grabber filter has been add to graph");
    SetGrabberMediaTypes(*grabber, accepted, filters.config.Get());
    grabber->SetVideoSampleAllocator(m_plan.allocator.Get());
    grabber->SetCallback(m_plan.callback);
    tell("sample grabber filter has been properly set");
    result = CMyNullVideoRenderer::CreateInstance(m_pGraph.Get(), filters.renderer.Out());
    if (FAILED(result)) return KivMapDShowResult(result);
    tell("null render has been add to graph");
    return ZEL_S_OK;
}

KivResult CKivCaptureGraph::Join(const Filters& filters) {
    bool broke = false;
    HRESULT result = JoinCapturePin(filters, &broke);
    if (broke) return ZEL_E_VIDEO_CAMERA;
    if (SUCCEEDED(result)) return ZEL_S_OK;
    KivLog(1, "CKivVideoCapEngine::InitGraph --- try the backup plan(capture pin for video type)");
    result = SaveRenderStream(*m_builder, &PIN_CATEGORY_CAPTURE, &MEDIATYPE_Video, filters.camera.Get(),
                              filters.grabber.Get(), filters.renderer.Get(), &broke);
    if (broke) return ZEL_E_VIDEO_CAMERA;
    if (FAILED(result))
        KivLog(0,
               "CKivVideoCapEngine::InitGraph Failed to RenderStream Src -> Grabber -> Renderer hr=", result);
    return KivMapDShowResult(result);
}

HRESULT CKivCaptureGraph::JoinCapturePin(const Filters& filters, bool* broke) {
    KivPtr<IPin> pin;
    HRESULT result = m_builder->FindPin(filters.camera.Get(), PINDIR_OUTPUT, &PIN_CATEGORY_CAPTURE,
                                        &MEDIATYPE_Video, TRUE, 0, pin.Out());
    if (result != S_OK || !pin) {
        KivLog(1, "CKivVideoCapEngine::InitGraph Failed to FindPin capturefilter's capturepin.hr=", result);
        return E_FAIL;
    }
    for (const GUID* category : {&PIN_CATEGORY_CAPTURE, static_cast<const GUID*>(nullptr)}) {
        result = SaveRenderStream(*m_builder, category, nullptr, pin.Get(), filters.grabber.Get(),
                                  filters.renderer.Get(), broke);
        if (*broke) return result;
        if (result != E_INVALIDARG) break;
    }
    if (SUCCEEDED(result)) {
        KivLog(2,
               "CKivVideoCapEngine::InitGraph --- output pin of src filter has been connectted to null render, "
               "through grabber [cid=0]");
        return result;
    }
    KivLog(1, "CKivVideoCapEngine::InitGraph, Failed to RenderStream CapturePin -> Grabber -> Renderer.hr=",
           result);
    KivLog(1, "CKivVideoCapEngine::InitGraph, NukeDownstream...");
    NukeDownstream(m_pGraph.Get(), filters.camera.Get());
    RemoveNeedlessFilters(filters);
    return result;
}

// Those that a failed attempt has left behind.
void CKivCaptureGraph::RemoveNeedlessFilters(const Filters& filters) {
    KivLog(1, "CKivVideoCapEngine::InitGraph, Remove needless filters...");
    KivPtr<IEnumFilters> all;
    if (FAILED(m_pGraph->EnumFilters(all.Out())) || !all) return;
    std::vector<KivPtr<IBaseFilter>> needless;
    KivPtr<IBaseFilter> filter;
    while (all->Next(1, filter.Out(), nullptr) == S_OK) {
        const bool own = filter == filters.camera || filter == filters.grabber || filter == filters.renderer;
        if (!own && !IsFilterConnected(filter.Get())) needless.push_back(filter);
    }
    for (const auto& one : needless) {
        FILTER_INFO info{};
        const bool known = SUCCEEDED(one->QueryFilterInfo(&info));
        const KivPtr<IFilterGraph> graph = KivAdopt(info.pGraph);
        KivLog(1, "remove needless filter,name = ", known ? KivWStringToString(info.achName) : "unknown!");
        m_pGraph->RemoveFilter(one.Get());
    }
    KivLog(1, "CKivVideoCapEngine::InitGraph, Remove needless filters...done");
}

KivResult CKivCaptureGraph::JoinTape(const Filters& filters) {
    KivPtr<IPin> pin;
    HRESULT result = m_builder->FindPin(filters.camera.Get(), PINDIR_OUTPUT, &PIN_CATEGORY_CAPTURE,
                                        &MEDIATYPE_Video, TRUE, 0, pin.Out());
    if (FAILED(result) || !pin) {
        KivLog(0,
               "CKivVideoCapEngine::InitDVGraph --- Failed to FindPin Microsoft DV Camera and VCR's pure video "
               "outputpin hr=",
               result);
        return KivMapDShowResult(FAILED(result) ? result : E_FAIL);
    }
    bool broke = false;
    result = SaveRenderStream(*m_builder, nullptr, &MEDIATYPE_Video, pin.Get(), filters.grabber.Get(),
                              filters.renderer.Get(), &broke);
    if (broke) return ZEL_E_VIDEO_CAMERA;
    if (FAILED(result)) {
        KivLog(
            0,
            "CKivVideoCapEngine::InitDVGraph --- Failed to RenderStream CapturePin -> Grabber -> Renderer hr=",
            result);
        return KivMapDShowResult(result);
    }
    KivLog(2,
           "CKivVideoCapEngine::InitDVGraph --- output pin of src filter has been connectted to null render, "
           "through grabber");
    return ZEL_S_OK;
}

std::shared_ptr<CKivCrossbar> CKivCaptureGraph::GetCrossbar() const {
    std::lock_guard lock(m_mutex);
    return m_answers.crossbar;
}

KivResult CKivCaptureGraph::GetOutputVideoFormat(KivVideoFormat* format) const {
    std::lock_guard lock(m_mutex);
    if (!m_answers.output) return ZEL_E_FAIL;
    *format = *m_answers.output;
    return ZEL_S_OK;
}

}  // namespace torva
