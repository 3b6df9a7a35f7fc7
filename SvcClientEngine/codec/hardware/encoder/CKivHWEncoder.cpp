#include "CKivHWEncoder.h"

#include <algorithm>
#include <utility>

#include "KivEncoderOption.h"
#include "KivOptionValue.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr uint32_t kSampleAlignment = 64;
constexpr uint32_t kMostInWork = 3;  // pictures that a driver may hold back

}  // namespace

CKivHWEncoder::CKivHWEncoder(const CKivHWDriver::Traits& vendor)
    : m_traits(vendor),
      m_metadata(vendor.name, this),
      m_output([this](const KivEncodedOutput& output) { Deliver(output); }) {}

KivResult CKivHWEncoder::Init(const KivEncodeParam* param, IKivEncoderSink* sink) {
    KivLogThis(2, m_traits.name, "::Init begin, pEncodeParam = ", static_cast<const void*>(param),
               ", pSink = ", static_cast<const void*>(sink));
    if (m_bInitialized) return ZEL_S_OK;
    if (m_ended) return ZEL_E_POINTER;
    KivResult result = CKivVideoEncoder::Init(param, sink);
    if (result == ZEL_S_OK) result = Start(*param);
    if (result != ZEL_S_OK) return result;
    m_bInitialized = true;
    KivLogThis(2, m_traits.name, "::Init end");
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::Start(const KivEncodeParam& param) {
    KivPtr<IKivVideoSampleAllocator> pool;
    if (CreateVideoSampleAllocator(kSampleAlignment, pool.Out()) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    m_picture = std::make_unique<CKivHWPicture>(std::move(pool), m_traits.block);
    m_metadata.Start();
    std::unique_ptr<CKivHWDriver> driver = m_traits.make();
    m_driver = driver.get();
    m_driver->record = param;
    m_thread = std::make_unique<CKivDriverThread>(std::move(driver));
    const KivResult result = Run(&CKivHWDriver::Start) ? m_driver->GetAnswer().result : ZEL_E_FAIL;
    if (result != ZEL_S_OK) {
        End();
        return result;
    }
    m_record = param;
    m_changed = true;
    return ZEL_S_OK;
}

// False: the driver doesn't answer any more.
bool CKivHWEncoder::Run(void (CKivHWDriver::*step)()) {
    if (!m_thread->Run(step)) {
        m_failure = ZEL_E_VIDEO_HW_ENCODE;
        return false;
    }
    m_failure = m_driver->GetAnswer().failure;
    return true;
}

void CKivHWEncoder::End() {
    m_thread.reset();
    m_metadata.End();
    m_picture.reset();
    ResetSinks();
}

KivResult CKivHWEncoder::Uninit() {
    KivLogThis(2, m_traits.name, "::Uninit begin");
    if (!std::exchange(m_bInitialized, false)) return ZEL_S_OK;
    End();
    m_ended = true;
    KivLogThis(2, m_traits.name, "::Uninit end");
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::SetEncodeParam(const KivEncodeParam* param) {
    if (!param || !IsValid(*param)) return ZEL_E_INVALIDARG;
    UpdateParamInfo(*param);
    if (!m_bInitialized) return ZEL_E_POINTER;
    m_record = *param;
    m_changed = true;
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::EncodeKeyFrame(uint32_t, int32_t) {
    m_key_requested = true;
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::SetOption(uint32_t option, const void* value) {
    if (option == ENCODER_CONFIG_VIDEO_STRATEGY && m_traits.has_strategies)
        return value ? SetStrategy(As<KivVideoStrategy>(value)) : ZEL_E_INVALIDARG;
    if (option != ENCODER_CONFIG_SOURCE_INFO && option != ENCDOER_CONFIG_TEMPORAL_LAYER_NUM)
        return m_metadata.SetOption(option, value);
    if (!value) return ZEL_E_INVALIDARG;
    if (option == ENCDOER_CONFIG_TEMPORAL_LAYER_NUM) return SetTemporalLayers(As<uint32_t>(value));
    const int32_t old_type = std::exchange(m_source, As<KivSourceInfo>(value)).nType;
    if (m_source.nType != old_type) m_changed = true;
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::SetTemporalLayers(uint32_t count) {
    if (count == 0 || count > m_traits.max_temporal_layers) {
        KivLogThis(2, m_traits.name,
                   "::SetOption ENCDOER_CONFIG_TEMPORAL_LAYER_NUM wrong uTemporalLayerNum=", count);
        return ZEL_E_INVALIDARG;
    }
    if (std::exchange(m_temporal_layers, count) != count) m_changed = true;
    KivLogThis(2, m_traits.name, "::SetOption ENCDOER_CONFIG_TEMPORAL_LAYER_NUM,m_uTemporalLayerNum=", count);
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::SetStrategy(KivVideoStrategy strategy) {
    if (!CKivVideoEncoder::SetStrategy(m_VideoStrategies, strategy)) return ZEL_S_OK;
    KivLog(2, "CKivAV1Encoder::SetOption ENCODER_CONFIG_VIDEO_STRATEGY", ",id = ", strategy.id,
           ",value = ", strategy.value);
    m_changed = true;
    return ZEL_S_OK;
}

KivResult CKivHWEncoder::EncodeFrame(IKivVideoSample* sample) {
    const KivPtr<IKivEncoder> self(this);
    if (!sample) return ZEL_E_INVALIDARG;
    if (!m_bInitialized) return ZEL_E_POINTER;
    if (m_failure) return *m_failure;
    if (!m_bHasStreams) return ZEL_S_OK;
    const KivVideoFormat format = KivGetFormat(sample);
    if (!TrackFrameRate(format.timestamp)) return ZEL_S_OK;
    TrackInput(format);
    if (m_changed) {
        if (const KivResult result = Update(); result != ZEL_S_OK) return result;
    }
    return Encode(sample, format.timestamp);
}

// False: the picture is one too many.
bool CKivHWEncoder::TrackFrameRate(uint32_t time_stamp) {
    bool changed = false;
    const float frame_rate = m_frame_rate_monitor.CalcFps(time_stamp, &changed);
    if (changed && m_pEncoderSink) {
        KivLogThis(2, m_traits.encode_frame, " The capturing frame rate is changed to ", frame_rate);
        m_pEncoderSink->OnCaptureFrameRateChanged(frame_rate);
    }
    // The filter counts the picture also when a key frame lets it pass.
    return m_frame_rate_filter.CheckFrame(time_stamp) || m_key_requested;
}

void CKivHWEncoder::TrackInput(const KivVideoFormat& format) {
    if (format.width != m_input.width || format.height != m_input.height) {
        KivLogThis(2, m_traits.encode_frame, " InputVideoFormat is changed from ", m_input.width, "x",
                   m_input.height, " to ", format.width, "x", format.height);
        m_changed = true;
    }
    m_input = format;
}

// Fits the driver to the record, the options and the pictures that arrive.
KivResult CKivHWEncoder::Update() {
    const KivPictureSize input{m_input.width, m_input.height};
    const KivPictureSize size =
        CKivHWPicture::GetCodedSize({m_record.encode_width[0], m_record.encode_height[0]}, input);
    if (size.width == 0 || size.height == 0) return ZEL_E_INVALIDARG;
    const float frame_rate = m_record.encode_frame_rate[0];
    m_size = size;
    m_changed = false;  // whoever hears of the settings may change them again
    m_frame_rate_filter.Reset(frame_rate);
    m_frame_rate_monitor.SetFps(frame_rate);
    m_output.SetStream(m_record, size, m_temporal_layers);
    m_driver->settings = {.size = size,
                          .frame_rate = frame_rate,
                          .bitrate = m_record.max_target_bitrate[0],
                          .profile_level_idc = m_record.uProfileLevelIdc[0],
                          .temporal_layers = m_temporal_layers,
                          .source_type = m_source.nType,
                          .input_type = m_input.video_type,
                          .input = input,
                          .finer = std::ranges::any_of(m_VideoStrategies, [](const KivVideoStrategy& pair) {
                              return pair.id == KIV_STRATEGY_SHARE_QUALITY &&
                                     pair.value == KIV_SHARE_HIGH_FIDELITY;
                          })};
    const KivResult result = Run(&CKivHWDriver::Update) ? m_driver->GetAnswer().result : ZEL_E_VIDEO_HW_ENCODE;
    if (result == ZEL_S_OK && m_pEncoderSink)
        m_pEncoderSink->OnEncodeParamChanged(size.width, size.height, frame_rate, 0, 0, 0);
    return result;
}

KivResult CKivHWEncoder::Encode(IKivVideoSample* sample, uint32_t time_stamp) {
    KivPtr<IKivVideoSample> nv12;
    if (const KivResult result = m_picture->Prepare(sample, m_size, nv12); result != ZEL_S_OK) return result;
    const bool key = m_key_requested.exchange(false);
    const KivPictureView picture = KivViewSample(nv12.Get());
    m_driver->input = {KivPtr(sample), std::move(nv12), picture, time_stamp, key};
    if (!Run(&CKivHWDriver::Encode)) return ZEL_E_VIDEO_HW_ENCODE;
    m_driver->input = {};
    if (m_driver->GetAnswer().needs_key) m_key_requested = true;
    const std::optional<KivHWCodedPicture> coded = m_driver->GetAnswer().coded;
    CheckSilence(time_stamp, coded.has_value());
    if (coded) {
        const bool intra = coded->frame_type == KIV_FRAME_IDR || coded->frame_type == KIV_FRAME_I;
        m_output.Deliver(*coded,
                         m_metadata.TakeUnits(m_traits.view_info_always || intra, m_traits.encode_frame));
    }
    return m_failure ? ZEL_E_VIDEO_HW_ENCODE : ZEL_S_OK;
}

// A driver may refuse each picture without calling its device lost.
void CKivHWEncoder::CheckSilence(uint32_t time_stamp, bool coded) {
    if (coded) {
        m_silent_pictures = 0;
        return;
    }
    if (m_silent_pictures++ == 0) m_silent_since = time_stamp;
    if (m_failure || m_silent_pictures <= kMostInWork || time_stamp - m_silent_since < kKivHardwareWaitMs)
        return;
    KivLogThis(0, m_traits.encode_frame, " no coded picture since ", m_silent_since);
    m_failure = ZEL_E_VIDEO_HW_ENCODE;
}

void CKivHWEncoder::Deliver(const KivEncodedOutput& output) {
    DeliverEncodedFrame(output);
    if (output.vcl && output.frame_type == KIV_FRAME_IDR && m_pEncoderSink)
        m_pEncoderSink->OnEncoderIDRFrame(output.stream_index, output.nTotalLen);
}

}  // namespace torva
