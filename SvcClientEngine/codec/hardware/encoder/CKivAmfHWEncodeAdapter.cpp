#include "CKivAmfHWEncodeAdapter.h"

#include <utility>

#include "CKivHwProtectionGuard.h"
#include "KivSpeaker.h"
#include "KivString.h"

using namespace amf;

namespace torva {
namespace {

constexpr int32_t kUsage = 3;
constexpr int32_t kBaselineProfile = 66;
constexpr int32_t kForceIdr = 2;
constexpr uint32_t kHasDirect3D11 = 13;  // the first version of the system where pictures may lie there

// As encoders say that they take no picture now.
constexpr bool IsInputFull(AMF_RESULT result) {
    return result == 6 || result == AMF_INPUT_FULL || result == 35;
}

constexpr KivFrameType ToFrameType(int64_t output_type) {
    if (output_type == 0) return KIV_FRAME_IDR;
    return output_type == 1 ? KIV_FRAME_I : KIV_FRAME_P;
}

}  // namespace

const CKivHWDriver::Traits CKivAmfHWEncodeAdapter::kTraits{
    .name = "CKivAmfHWEncodeAdapter",
    .encode_frame = "CKivAmfHWEncodeAdapter::EncodeFrame()",
    .protection = "CKivAmfHwProtection",
    .make = []() -> std::unique_ptr<CKivHWDriver> { return std::make_unique<CKivAmfHWEncodeAdapter>(); },
    .max_temporal_layers = 2,
    .block = {2, 2},
    .view_info_always = true,
    .has_strategies = false};

KivResult CKivAmfHWEncodeAdapter::Open(const KivEncodeParam& param) {
    m_settings = {};
    m_settings.bitrate = param.max_target_bitrate[0];
    m_memoryType = VmrGetOSVersion() >= kHasDirect3D11 ? AMF_MEMORY_DX11 : AMF_MEMORY_HOST;
    if (const KivResult result = m_runtime.InitFactory()) return result;
    if (const KivResult result = m_runtime.CreateContext(m_pAmfContext.Out())) return result;
    if (const KivResult result = m_runtime.ContextInit(m_pAmfContext.Get(), m_memoryType)) return result;
    if (const KivResult result = CreateEncoder("Init")) return result;
    if (const KivResult result = ReadCapabilities()) return result;
    const KivResult result = StartEncoder("init");
    if (result != ZEL_S_OK) KivLogThis(0, "CKivAmfHWEncodeAdapter::Init lRet = ", result);
    return result;
}

CKivAmfHWEncodeAdapter::~CKivAmfHWEncodeAdapter() {
    TerminateEncoder();
    if (m_pAmfContext) m_runtime.ContextTerminate(m_pAmfContext.Get());
}

KivResult CKivAmfHWEncodeAdapter::CreateEncoder(const char* caller) {
    if (const KivResult result = m_runtime.CreateComponent(m_pAmfContext.Get(), KIV_W("AMFVideoEncoderVCE_SVC"),
                                                           m_pAmfEncoder.Out())) {
        return result;
    }
    SetNumber(KIV_W("Usage"), kUsage);
    SetNumber(KIV_W("Profile"), kBaselineProfile);
    if (const KivResult result = SetNumber(KIV_W("IDRPeriod"), 0)) return result;  // only when asked for
    if (const KivResult result = SetNumber(KIV_W("SlicesPerFrame"), m_settings.slices)) {
        KivLogThis(0, "CKivAmfHWEncodeAdapter::", caller,
                   " AMF_VIDEO_ENCODER_SLICES_PER_FRAME sliceNum = ", m_settings.slices, " lRet = ", result);
    }
    SetNumber(KIV_W("RateControlMethod"), m_settings.rate_control);
    return ZEL_S_OK;
}

KivResult CKivAmfHWEncodeAdapter::ReadCapabilities() {
    KivAmfPtr<AMFCaps> capabilities;
    if (const KivResult result = m_runtime.ComponentGetCaps(m_pAmfEncoder.Get(), capabilities.Out())) {
        return result;
    }
    m_runtime.GetProperty(capabilities.Get(), KIV_W("ROIMap"), m_isRoiSupported);
    m_runtime.GetProperty(capabilities.Get(), KIV_W("MaxTemporalLayers"), m_maxTemporalLayers);
    return ZEL_S_OK;
}

KivResult CKivAmfHWEncodeAdapter::StartEncoder(const char* caller) {
    m_settings.temporal_layers = LimitLayers(caller, m_settings.temporal_layers);
    if (const KivResult result = SetTemporalLayers(m_settings)) return result;
    SetNumber(KIV_W("MinQP"), m_settings.min_qp);
    SetNumber(KIV_W("MaxQP"), m_settings.max_qp);
    if (const KivResult result = SetFrameRate(m_settings)) return result;
    return m_runtime.ComponentInit(m_pAmfEncoder.Get(), AMF_SURFACE_NV12,
                                   static_cast<int32_t>(m_settings.size.width),
                                   static_cast<int32_t>(m_settings.size.height));
}

KivResult CKivAmfHWEncodeAdapter::TerminateEncoder() {
    m_pAmfOutput.Reset();
    m_inputFull = false;
    if (!m_pAmfEncoder) return ZEL_S_OK;
    m_runtime.ComponentFlush(m_pAmfEncoder.Get());
    const KivResult result = m_runtime.ComponentTerminate(m_pAmfEncoder.Get());
    m_pAmfEncoder.Reset();
    return result;
}

KivResult CKivAmfHWEncodeAdapter::TerminateAndInit() {
    if (const KivResult result = TerminateEncoder()) return result;
    const CKivHwProtectionGuard guard(m_traits.protection);
    if (!guard.IsAllowed()) return ZEL_E_FAIL;
    if (const KivResult result = CreateEncoder("TerminateAndInit")) return result;
    const KivResult result = StartEncoder("TerminateAndInit");
    KivLogThis(2, "CKivAmfHWEncodeAdapter::TerminateAndInit, m_pAmfEncoder = ",
               static_cast<void*>(m_pAmfEncoder.Get()), ". lRet =", result);
    return result;
}

KivResult CKivAmfHWEncodeAdapter::Apply(const KivHWSettings& wanted) {
    const AmdSettings settings = GetAmdSettings(wanted, m_settings);
    if (settings.size != m_settings.size) {
        m_settings = settings;
        if (const KivResult result = TerminateAndInit()) {
            KivLogThis(0, "CKivAmfHWEncodeAdapter::updateEncodeParam, TerminateAndInit lRet = ", result);
            Fail(ZEL_E_VIDEO_HW_ENCODE);
            return ZEL_E_VIDEO_HW_ENCODE;
        }
    } else if (const KivResult result = Change(settings)) {
        return result;
    }
    KivLogThis(
        2, "CKivAmfHWEncodeAdapter::UpdateEncodeParam , m_InputVideoFormat: video_type = ", wanted.input_type,
        ", memType = ", m_memoryType, ", inW = ", wanted.input.width, ", inH = ", wanted.input.height,
        "; m_amfEncodeParam.w = ", m_settings.size.width, ", h = ", m_settings.size.height,
        ", fps = ", m_settings.frame_rate, ", targetBitrate = ", m_settings.bitrate,
        ", MaxQP = ", m_settings.max_qp, ", MinQP = ", m_settings.min_qp, ", sliceNum = ", m_settings.slices,
        ", temporalLayerNums = ", m_settings.temporal_layers, ", isRoiSupported = ", m_isRoiSupported);
    return ZEL_S_OK;
}

// Whatever doesn't need a new encoder.
KivResult CKivAmfHWEncodeAdapter::Change(AmdSettings settings) {
    settings.temporal_layers = LimitLayers("UpdateEncodeParam", settings.temporal_layers);
    if (settings.rate_control != m_settings.rate_control || settings.min_qp != m_settings.min_qp ||
        settings.max_qp != m_settings.max_qp) {
        SetNumber(KIV_W("RateControlMethod"), settings.rate_control);
        SetNumber(KIV_W("MinQP"), settings.min_qp);
        if (const KivResult result = SetNumber(KIV_W("MaxQP"), settings.max_qp)) {
            KivLogThis(0, "CKivAmfHWEncodeAdapter::updateEncodeParam, reset qp & fps lRet = ", result);
            return result;
        }
    }
    if (settings.frame_rate != m_settings.frame_rate) {
        if (const KivResult result = SetFrameRate(settings)) return result;
    }
    if (settings.temporal_layers != m_settings.temporal_layers) {
        if (const KivResult result = SetTemporalLayers(settings)) return result;
    } else if (settings.bitrate != m_settings.bitrate) {
        if (const KivResult result = SetTLBitrate(settings)) return result;
    }
    m_settings = settings;
    return ZEL_S_OK;
}

int32_t CKivAmfHWEncodeAdapter::LimitLayers(const char* caller, int32_t wanted) const {
    if (m_maxTemporalLayers >= wanted) return wanted;
    KivLogThis(1, "CKivAmfHWEncodeAdapter::", caller, ", max supported layers= ", m_maxTemporalLayers,
               ", cannot encode desired layers = ", wanted);
    return static_cast<int32_t>(m_maxTemporalLayers);
}

KivResult CKivAmfHWEncodeAdapter::SetNumber(const WCHAR* name, int64_t value) {
    return m_runtime.StorageSetProperty(m_pAmfEncoder.Get(), name, value);
}

KivResult CKivAmfHWEncodeAdapter::SetFrameRate(const AmdSettings& settings) {
    return m_runtime.StorageSetProperty(m_pAmfEncoder.Get(), KIV_W("FrameRate"),
                                        AMFRate{static_cast<uint32_t>(settings.frame_rate), 1});
}

KivResult CKivAmfHWEncodeAdapter::SetTemporalLayers(const AmdSettings& settings) {
    // The runtime's own spelling.
    const KivResult result = SetNumber(KIV_W("NumOfTemporalEnhancmentLayers"), settings.temporal_layers);
    return result == ZEL_S_OK ? SetTLBitrate(settings) : result;
}

// Each layer may have it all. Only the lowest one's answer counts.
KivResult CKivAmfHWEncodeAdapter::SetTLBitrate(const AmdSettings& settings) {
    const auto names = GetAmdBitrateNames(settings.temporal_layers);
    if (names.empty()) {
        KivLogThis(1,
                   "CKivAmfHWEncodeAdapter::setTLBitrate, invalid temporary layers=", settings.temporal_layers);
        return ZEL_E_PLATFORM;
    }
    KivResult result = ZEL_S_OK;
    for (const WCHAR* name : names) result = SetNumber(name, settings.bitrate);
    return result;
}

bool CKivAmfHWEncodeAdapter::Submit(const KivHWPictureInput& input) {
    if (std::exchange(m_inputFull, false)) return false;
    KivAmfPtr<AMFSurface> surface;
    if (const AMF_RESULT result = m_runtime.ContextCreateSurfaceFromSample(
            m_pAmfContext.Get(), m_memoryType, input.picture, input.time_stamp, surface.Out())) {
        KivLogThis(
            0, "CKivAmfHWEncodeAdapter::EncodeFrame() ContextCreateSurfaceFromSample FAILED! status=", result);
        Fail(ZEL_E_VIDEO_HW_ENCODE);
        return false;
    }
    m_runtime.StorageSetProperty(surface.Get(), KIV_W("ForcePictureType"), input.key ? kForceIdr : 0);
    const AMF_RESULT result = m_runtime.ComponentSubmitInput(m_pAmfEncoder.Get(), surface.Get());
    m_inputFull = IsInputFull(result);
    if (m_inputFull) {
        KivLogEveryOf(m_fullInputs, 30, 1,
                      "CKivAmfHWEncodeAdapter::EncodeFrame() INPUT FULL. ComponentSubmitInput status = ",
                      result, KivThis{this});
    } else if (result != AMF_OK) {
        KivLogEveryOf(m_refusedInputs, 30, 0,
                      "CKivAmfHWEncodeAdapter::EncodeFrame() ComponentSubmitInput status = ", result,
                      KivThis{this});
    }
    return result == AMF_OK;
}

std::optional<KivHWCodedPicture> CKivAmfHWEncodeAdapter::Collect() {
    KivAmfPtr<AMFData> data;
    const AMF_RESULT result = m_runtime.ComponentQueryOutput(m_pAmfEncoder.Get(), data.Out());
    if (result != AMF_OK && result != AMF_REPEAT) {
        KivLogThis(0, "CKivAmfHWEncodeAdapter::EncodeFrame() error reported by hw status = ", result);
        Fail(ZEL_E_VIDEO_HW_ENCODE);
        return {};
    }
    if (!data) return {};
    m_inputFull = false;
    CKivAmfHWBase::Coded coded{};
    if (m_runtime.ReadOutput(data.Get(), m_pAmfOutput.Out(), coded) != AMF_OK) {
        RequestKeyFrame();  // the next pictures refer to this one
        return {};
    }
    int64_t type = 0;
    const bool is_known = m_runtime.GetProperty(data.Get(), KIV_W("OutputDataType"), type) == AMF_OK;
    return KivHWCodedPicture{coded.bytes, coded.time_stamp, is_known ? ToFrameType(type) : 0u};
}

}  // namespace torva
