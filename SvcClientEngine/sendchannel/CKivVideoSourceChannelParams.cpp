#include <cstring>

#include "CKivIntelHWBase.h"
#include "CKivVideoSourceChannel.h"
#include "KivChannelParam.h"
#include "KivContentDetectionResult.h"
#include "KivEncodeRule.h"
#include "KivLog.h"
#include "KivOptionValue.h"
#include "KivParamTable.h"
#include "KivProcessState.h"
#include "KivSourceTag.h"
#include "KivSubscribedStreams.h"

namespace torva {
namespace {

struct MeetingQuality {
    uint32_t quality;
    uint8_t frame_rate;
    uint8_t reserved[3];
};
static_assert(sizeof(MeetingQuality) == 8);

struct OverlapRecord {
    KivOverlapPosition position;
    uint32_t reserved24;
};
static_assert(sizeof(OverlapRecord) == 28);

template <class Record>
constexpr KivParamShape TakesOrPointer() {  // no record is told apart
    KivParamShape shape = KivTakes<Record>();
    shape.no_record = ZEL_E_POINTER;
    return shape;
}
template <class Record>
constexpr KivParamShape TakesQuietly() {
    KivParamShape shape = KivTakes<Record>();
    shape.no_record = shape.wrong_length = ZEL_E_FAIL;
    shape.log_level = -1;
    return shape;
}
template <class Record>
constexpr KivParamShape TakesOrWarns() {
    KivParamShape shape = KivTakes<Record>();
    shape.log_level = 1;
    return shape;
}
template <class Record>
constexpr KivParamShape TakesAtLeast(KivResult no_record) {
    KivParamShape shape = KivTakes<Record>(KivParamRecord::kAtLeastOrUnknown);
    shape.no_record = no_record;
    return shape;
}

// H.264 stands in for an encoder that there isn't, and the record says so.
KivEncodeParam MakeRecord(const KivSourceChannelConfig& config, bool makes_av1) {
    KivEncodeParam param{};
    param.reserved0 = config.kind;
    param.mode_num = param.stream_count = static_cast<int32_t>(config.output_num);
    for (uint32_t i = 0; i < config.output_num; ++i) {
        const KivSourceOutput& output = config.outputs[i];
        param.mode_idx[i] = param.stream_index[i] = static_cast<int32_t>(i);
        param.encode_width[i] = output.width;
        param.encode_height[i] = output.height;
        param.encode_frame_rate[i] = output.frame_rate;
        const auto bitrate = static_cast<int32_t>(output.bitrate);
        param.max_target_bitrate[i] = param.layer_qp[i] = param.max_bitrate[i] = bitrate;
        param.min_qp[i] = static_cast<int32_t>(output.min_qp);
        param.max_qp[i] = static_cast<int32_t>(output.max_qp);
        param.uProfileLevelIdc[i] = output.profile << 16 | output.level;
        // Mode 1 would take the bit rate for a fixed quantiser.
        param.rc_mode = output.rc_mode == 1 ? 2 : static_cast<int32_t>(output.rc_mode);
        param.enable_periodic_intra = output.key_frame_interval != 0;
        param.idr_interval = output.key_frame_interval;
        param.codec_array[i] =
            output.codec_type == KIV_CODEC_AV1 && !makes_av1 ? KIV_CODEC_H264 : output.codec_type;
    }
    param.denoise_mode = -1;
    return param;
}

}  // namespace

// The parameters that hosts set and ask for. A method for each; those that one call answers stand in the table.
struct CKivVideoSourceChannel::Params {
    using Channel = CKivVideoSourceChannel;
    CKivVideoSourceChannel& channel;
    KivSourceSettings& source = channel.m_source;
    CSendEncoder& encoder = channel.m_encoder;

    static const KivParam<Params> kController[];  // feed the encode controller alone
    static const KivParam<Params> kSet[];
    static const KivParam<Params> kGet[];

    // Rows that only feed the controller: without one they answer 0.
    template <auto Method>
    KivResult ControllerFlag(uint32_t value, void*) {
        return (channel.m_controller.Get()->*Method)(value != 0);
    }
    template <auto Method>
    KivResult ControllerValue(uint32_t value, void*) {
        return (channel.m_controller.Get()->*Method)(value);
    }
    template <auto Method>
    KivResult ControllerWord(uint32_t, void* record) {
        (channel.m_controller.Get()->*Method)(As<uint32_t>(record));
        return ZEL_S_OK;
    }
    template <auto Method, class Record>
    KivResult ControllerRecord(uint32_t, void* record) {
        return (channel.m_controller.Get()->*Method)(static_cast<Record*>(record));
    }

    // Rows that are kept for every encoder.
    template <auto Member, KivEncoderOption kOption>
    KivResult EncoderFlag(uint32_t value, void*) {
        return Keep<Member>(kOption, static_cast<uint8_t>(value != 0));
    }
    template <auto Member, KivEncoderOption kOption, class T>
    KivResult EncoderRecord(uint32_t, void* record) {
        return Keep<Member>(kOption, As<T>(record));
    }
    template <auto Member, class T>
    KivResult Keep(KivEncoderOption option, const T& value) {
        const std::lock_guard lock(encoder.Lock());
        encoder.Kept().*Member = value;
        return encoder.SetOption(option, &(encoder.Kept().*Member));
    }

    // Rows that other parts read.
    template <auto Member>
    KivResult Flag(uint32_t value, void*) {
        source.*Member = value != 0;
        return ZEL_S_OK;
    }
    template <auto Member>
    KivResult AV1Flag(uint32_t value, void*) {
        source.*Member = value != 0;
        channel.UpdateSendAV1();
        channel.m_new_param = true;  // RGB is chosen with the record
        return ZEL_S_OK;
    }

    KivResult SetP2P(uint32_t value, void*) {
        if (channel.m_controller) channel.m_controller->SetP2Pmode(value != 0);
        return ZEL_S_OK;
    }

    KivResult SetMeetingQuality(uint32_t, void* record) {
        channel.m_controller->SetMeetingVideoQuality(As<MeetingQuality>(record).quality);
        return ZEL_S_OK;
    }

    KivResult SetPeriodicIntra(uint32_t value, void* record) {
        return channel.m_controller->SetOption(static_cast<int32_t>(value), record ? As<uint32_t>(record) : 0);
    }

    // The new controllers for shared screens go by the size that pictures have themselves.
    bool SharesByPictureSize() const {
        return source.IsSharing() &&
               (channel.m_store.GetFeatureToggle(zelStore::EnableNewEncodeControlForNormalSharing) ||
                channel.m_store.GetFeatureToggle(zelStore::Sharing5KOnDesktop));
    }

    KivResult SetSourceInfo(uint32_t, void* record) {
        if (SharesByPictureSize()) channel.m_switch.Flush();
        channel.SetSourceInfo(As<KivSourceInfo>(record));
        return ZEL_S_OK;
    }

    KivResult SetCapturerSourceInfo(uint32_t, void* record) {
        if (SharesByPictureSize()) return ZEL_S_OK;
        const std::lock_guard lock(channel.m_encoder.Lock());
        channel.m_requests.ExpectKeyFrames();  // as in SetSourceInfo
        channel.m_controller->SetCaptureSourceResolution(As<uint32_t>(record));
        return ZEL_S_OK;
    }

    KivResult SetMaxPayloadSize(uint32_t value, void*) {
        const KivResult result = channel.m_controller->SetEncodeMaxPayloadSize(value);
        channel.m_new_param = true;  // no other decision, but another record
        return result;
    }

    KivResult SetStackCodec(uint32_t value, void*) {
        channel.m_packer.SetStackCodec(value);
        return ZEL_S_OK;
    }

    KivResult Subscribe(uint32_t, void* record) {
        auto& streams = *static_cast<KivSubscribedStreams*>(record);
        const uint32_t count = std::min(streams.uNumStreams, kMaxSubscribedStreams);
        const auto with_av1 = std::count_if(streams.stStream, streams.stStream + count, [](const auto& stream) {
            return stream.maxPicSize != 0 && stream.uMaxFS > 60;
        });
        source.all_take_av1 = with_av1 == count;
        source.some_take_av1 = with_av1 > 0;
        KivLog(2, "CKivVideoSourceChannel::SetParams(KIV_SUBSCRIBE_MULTI_STREAM), m_bSubscribeAV1 = ",
               source.IsAV1Subscribed(), " [this=", static_cast<const void*>(&channel), "]");
        channel.UpdateSendAV1();
        const KivResult result =
            channel.m_controller ? channel.m_controller->SetSubscribedStreams(&streams) : ZEL_S_OK;
        channel.m_new_param = true;
        return result;
    }

    KivResult SetSimulcastAvc(uint32_t value, void*) {
        return Keep<&CSendEncoder::Settings::simulcast_avc>(ENCDOER_CONFIG_SIMULCAST_AVC,
                                                            static_cast<uint8_t>(value == 0));
    }

    KivResult SetLegacyLandscape(uint32_t, void* record) {
        channel.m_controller->SetLegacyLandscape(As<uint8_t>(record) != 0);
        return ZEL_S_OK;
    }

    KivResult SetDisable90P(uint32_t value, void*) {
        channel.m_controller->SetDisable90P(value != 0);
        return ZEL_S_OK;
    }

    bool SuitsHardware() const {
        if (source.source_type == KIV_SOURCE_AVATAR || source.hardware_failed) return false;
        if (!source.IsSharing()) return KivVideoEncoderFactory::GetInstance()->MakesHardwareEncoders();
        // Of the adapters only Intel's code screens, if their runtime is new enough.
        return KivGetProcessState().intel_runtime_exists && CKivIntelHWBase::IsEncodeSupportForShare();
    }

    KivResult SetHardware(uint32_t value, void*) {
        const bool wanted = value != 0 && SuitsHardware();
        if (source.hardware.exchange(wanted) != wanted) channel.m_content_changed = true;
        if (channel.m_controller) channel.m_controller->ClearResolutionFloor();
        KivLog(2, "CKivVideoSourceChannel::SetParams(KIV_HARDWARE_ACCELERATOR)bEnable = ", value != 0,
               ", m_bHwFatal=", source.hardware_failed.load(), ", EnableHardware=", wanted);
        return ZEL_S_OK;
    }

    KivResult SetRotationInTimeStamp(uint32_t value, void*) {
        source.rotation_in_time_stamp = value != 0;
        channel.m_packer.SetRotationInTimeStamp(value != 0);
        return ZEL_S_OK;
    }

    KivResult SetScreenStrategy(uint32_t value, void*) {
        return Keep<&CSendEncoder::Settings::screen_strategy>(ENCODER_CONFIG_AS_STRATEGY,
                                                              static_cast<int32_t>(value));
    }

    KivResult SetContentDetect(uint32_t value, void*) {
        value != 0 ? channel.m_ai.Begin() : channel.m_ai.End();
        const std::lock_guard lock(encoder.Lock());
        channel.m_content.Enable(value != 0, channel.m_preparation.GetLibrary());
        EncoderFlag<&CSendEncoder::Settings::content_detection, ENCODER_CONFIG_CONTENT_DETECTION>(value,
                                                                                                  nullptr);
        return ZEL_S_OK;
    }

    KivResult SetAV1Speed(uint32_t, void* record) {
        const int32_t speed = As<int32_t>(record);
        source.av1_speed_word = static_cast<uint32_t>(static_cast<int32_t>(source.av1_speed_word) % 10) +
                                10 * static_cast<uint32_t>(speed);
        return Keep<&CSendEncoder::Settings::av1_speed>(ENCODER_CONFIG_AV1_ENCODER_SPEED, speed);
    }

    KivResult SetStrategy(uint32_t, void* record) {
        const KivVideoStrategy strategy = As<KivVideoStrategy>(record);
        const std::lock_guard lock(encoder.Lock());  // the worker carries out what the uplink asks for
        if (strategy.id == KIV_STRATEGY_SHARE_QUALITY) {
            const bool high = strategy.value == KIV_SHARE_HIGH_FIDELITY;
            source.high_fidelity_share = high;
            channel.m_sending_buffer.EndNormalShare();
            channel.m_share_strategy = 0;  // what the uplink asked for is out of date
            if (channel.m_controller) {
                channel.m_controller->SetModelReferenceBitrate(high ? 0x400000 : 0x200000);
            }
        }
        if (strategy.id == KIV_STRATEGY_HIGHER_BITRATE && channel.m_controller)
            channel.m_controller->SetHigherBRforVideo(strategy.value > 0);
        const KivResult result = encoder.SetStrategy(strategy);
        source.wants_encoder_statistics = std::ranges::any_of(encoder.Kept().strategies, [](const auto& entry) {
            return entry.id == KIV_STRATEGY_ADAPTIVE_RESOLUTION && entry.value > 0;
        });
        return encoder.Get() ? result : ZEL_S_OK;
    }

    KivResult SetAdaptiveFps(uint32_t value, void* record) {
        const KivResult result =
            EncoderFlag<&CSendEncoder::Settings::adaptive_fps, ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT>(
                value, record);
        return encoder.Exists() ? result : ZEL_S_OK;
    }

    KivResult EnableAV1(uint32_t value, void*) {
        if (source.enable_av1.exchange(value != 0) != (value != 0)) {
            channel.UpdateSendAV1();
            channel.m_content_changed = true;
        }
        return ZEL_S_OK;
    }

    KivResult SetIdentity(uint32_t, void* record) {
        zel::ZELIdentity identity;
        identity.SetIdentity(As<uint64_t>(record));
        channel.SetIdentity(identity);
        KivLog(2,
               "CKivVideoSourceChannel::SetOption, KIV_ZEL_IDENTITY, Identity=", identity.IdentityToString());
        return channel.m_statistics.createVendraEntity();
    }

    KivResult SetDetectByAI(uint32_t value, void*) {
        if (!channel.m_ai.Enable(value != 0)) {
            KivLog(0,
                   "CKivVideoSourceChannel::SetParams(KIV_VIDEO_CONTENT_DETECT_BY_AI): "
                   "m_pCKivAIBasedContentDetectionWrapper failed, fall back to VP content detection");
        }
        return ZEL_S_OK;
    }

    KivResult SetRoiDetectByAI(uint32_t value, void*) {
        channel.m_ai.EnableRegions(value != 0);
        return ZEL_S_OK;
    }

    KivResult SetSceneChangeType(uint32_t, void* record) {
        source.scene_change_type = As<uint32_t>(record);
        return ZEL_S_OK;
    }

    KivResult SetEncodeBuffer(uint32_t value, void*) {
        channel.m_switch.SetLimit(value > 0 ? CDataSwitch::kMaxPictures : 1);
        KivLog(2, "CKivVideoSourceChannel::SetOption, KIV_ENABLE_ENCODE_BUFFER, dwValue=", value,
               ", m_dataSwitchSize=", channel.m_switch.GetLimit());
        return ZEL_S_OK;
    }

    KivResult SetSourceType(uint32_t, void* record) {
        const int32_t type = As<int32_t>(record);
        if (type != source.source_type) channel.SetSourceType(type);
        return ZEL_S_OK;
    }

    KivResult SetResolutionFollowsUplink(uint32_t value, void*) {
        source.resolution_follows_uplink = value != 0;
        channel.updateEnableChangeSharingResolutionForUplink();
        return ZEL_S_OK;
    }

    KivResult SetContentType(uint32_t value, void*) {
        channel.m_content.SetType(value);
        return ZEL_S_OK;
    }

    KivResult SetOverlapPosition(uint32_t, void* record) {
        const std::lock_guard lock(encoder.Lock());
        channel.m_mask.SetPosition(As<OverlapRecord>(record).position);
        return ZEL_S_OK;
    }

    KivResult SetFrameRateRules(uint32_t, void* record) {
        channel.m_controller->SetEncodeRules(static_cast<KivEncodeRuleList*>(record));
        return ZEL_S_OK;
    }

    KivResult EnableImmersive(uint32_t value, void*) {
        const std::lock_guard lock(encoder.Lock());
        channel.m_mask.Enable(value != 0);
        return ZEL_S_OK;
    }

    KivResult SetDetectFromShareEngine(uint32_t value, void* record) {
        const std::lock_guard lock(encoder.Lock());
        channel.m_content.EnableByShareEngine(value != 0, static_cast<uint32_t*>(record),
                                              channel.m_preparation.GetLibrary());
        return ZEL_S_OK;
    }

    KivResult SetShareDpcStatus(uint32_t, void* record) {
        source.share_dpc_time = KivNowMs();
        source.share_dpc_status = As<uint32_t>(record);
        return ZEL_S_OK;
    }

    KivResult SetPreferredContentType(uint32_t value, void*) {
        const std::lock_guard lock(encoder.Lock());
        channel.m_content.SetPreferred(value, channel.m_preparation.GetLibrary());
        channel.m_ai.End();
        if (value == KIV_CONTENT_UNKNOWN) channel.m_ai.Begin();
        return ZEL_S_OK;
    }

    // What can be asked for
    KivResult GetSourceInfo(uint32_t, void* record) {
        auto& info = *static_cast<KivSourceInfo*>(record);
        if (info.nType != KIV_SOURCE_SHARE) return ZEL_E_NOTIMPL;
        return channel.m_controller ? channel.m_controller->GetSourceInfo(&info) : ZEL_E_FAIL;
    }

    template <auto Method, class Record>
    KivResult AskController(uint32_t, void* record) {
        if (!channel.m_controller) return ZEL_E_FAIL;
        return (channel.m_controller.Get()->*Method)(static_cast<Record*>(record));
    }

    KivResult GetDetectionResult(uint32_t, void* record) {
        if (channel.m_content.IsEnabled()) {
            const KivPtr<CAIDetector::Engine> detector = channel.m_ai.Get();
            static_cast<KivContentDetectionResult*>(record)->mean_detection_ms =
                detector ? detector->GetMeanDetectionMs() : channel.m_content.GetMeanDetectionMs();
        }
        return ZEL_S_OK;
    }

    KivResult GetEncodeParam(uint32_t, void* record) {
        auto& param = *static_cast<KivEncodeParam*>(record);
        if (source.IsAV1Subscribed()) {
            param = encoder.Param().Get();
            return ZEL_S_OK;
        }
        return AskController<&IKivEncodeController::GetEncodeConfiguration, KivEncodeParam>(0, record);
    }

    KivResult GetMaxShareFps(uint32_t, void* record) {
        return channel.m_controller ? channel.m_controller->GetMaxOutputFps(static_cast<uint32_t*>(record))
                                    : ZEL_S_OK;
    }

    KivResult GetShareDpcStatus(uint32_t, void* record) {
        *static_cast<uint32_t*>(record) = source.share_dpc_status;
        return ZEL_S_OK;
    }
};

using enum KivParamRecord;

constexpr KivParamShape kWithInterval{.kind = kWithValue, .length = sizeof(uint32_t), .reads_value = true};
constexpr KivParamShape kMaybeType{.kind = kOptional, .length = sizeof(uint32_t), .reads_value = true};
constexpr KivParamShape kDetectionResult{.kind = kAtLeast, .length = 744};

#define KIV_ROW(id, shape, ...) \
    { id, #id, shape, &Params::__VA_ARGS__ }

constexpr KivParam<CKivVideoSourceChannel::Params> CKivVideoSourceChannel::Params::kController[] = {
    KIV_ROW(KIV_VIDEO_MEETING_QUALITY, KivTakes<MeetingQuality>(), SetMeetingQuality),
    KIV_ROW(KIV_PERIAD_INTRA_CODING, kWithInterval, SetPeriodicIntra),
    KIV_ROW(KIV_MAX_PAYLOAD_SIZE, kKivValue, SetMaxPayloadSize),
    KIV_ROW(KIV_MAX_ENCODER_CAPABILITY, KivTakes<KivVideoEncCapability>(),
            ControllerRecord<&IKivEncodeController::SetMaxEncoderCapability, KivVideoEncCapability>),
    KIV_ROW(KIV_SOURCE_LANDSCAPE_FOR_LEGACY, TakesOrPointer<uint8_t>(), SetLegacyLandscape),
    KIV_ROW(KIV_DISABLE_90P, kKivValue, SetDisable90P),
    KIV_ROW(KIV_ENABLE_1080P, kKivValue, ControllerFlag<&IKivEncodeController::Enable1080p>),
    KIV_ROW(KIV_VIDEO_DYNAMIC_PERF, kKivValue, ControllerValue<&IKivEncodeController::SetDynamicPerformance>),
    KIV_ROW(KIV_VIDEO_DPC_ENCODER_CAPABILITY, KivTakes<KivVideoEncCapability>(),
            ControllerRecord<&IKivEncodeController::SetDPCEncoderCapability, KivVideoEncCapability>),
    KIV_ROW(KIV_HIGH_FIDELITY_HFPS, kKivValue, ControllerFlag<&IKivEncodeController::EnableHighFidelityHfps>),
    KIV_ROW(KIV_VIDEO_ENABLE_4KP, kKivValue, ControllerFlag<&IKivEncodeController::Enable4Kp>),
    KIV_ROW(KIV_SOURCE_DOWN_SAMPLE_MIN_HEIGHT, TakesOrPointer<uint32_t>(),
            ControllerWord<&IKivEncodeController::SetDownSampleMinHeight>),
    KIV_ROW(KIV_SOURCE_DOWN_SAMPLE_MAX_HEIGHT, TakesOrPointer<uint32_t>(),
            ControllerWord<&IKivEncodeController::SetDownSampleMaxHeight>),
    KIV_ROW(KIV_SOURCE_CAPTURER_SOURCE_INFO, TakesOrPointer<uint32_t>(), SetCapturerSourceInfo),
    KIV_ROW(KIV_SOURCE_DOWN_SAMPLE_MAX_FS, TakesOrPointer<uint32_t>(),
            ControllerWord<&IKivEncodeController::SetDownSampleMaxFS>),
    KIV_ROW(KIV_SHARE_SPC_FPS_INFO, TakesAtLeast<KivEncodeRuleList>(ZEL_E_POINTER), SetFrameRateRules),
    KIV_ROW(KIV_SET_MAX_RESOLUTION, TakesOrPointer<uint32_t>(),
            ControllerWord<&IKivEncodeController::SetConfigMaxResolution>),
};

constexpr KivParam<CKivVideoSourceChannel::Params> CKivVideoSourceChannel::Params::kSet[] = {
    KIV_ROW(KIV_P2P_PARAM, kKivValue, SetP2P),
    KIV_ROW(KIV_SOURCE_INFO, TakesAtLeast<KivSourceInfo>(ZEL_E_POINTER), SetSourceInfo),
    KIV_ROW(KIV_EXTERNAL_CODEC_TYPE, kKivValue, SetStackCodec),
    KIV_ROW(KIV_ENTROPY_MODE, kKivValue,
            EncoderFlag<&CSendEncoder::Settings::entropy_mode, ENCODER_CONFIG_ENTROPY_MODE>),
    KIV_ROW(KIV_SUBSCRIBE_MULTI_STREAM, KivTakes<KivSubscribedStreams>(), Subscribe),
    KIV_ROW(KIV_VIDEO_ENCODE_SIMULCAST_AVC, kKivValue, SetSimulcastAvc),
    KIV_ROW(KIV_HARDWARE_ACCELERATOR, kKivValue, SetHardware),
    KIV_ROW(KIV_ROTATION_IN_TIMESTAMP, kKivValue, SetRotationInTimeStamp),
    KIV_ROW(KIV_SCREEN_CONTENT_STRATEGY, kKivValue, SetScreenStrategy),
    KIV_ROW(KIV_SUSPEND_INPUT, kKivValue, Flag<&KivSourceSettings::suspended>),
    KIV_ROW(KIV_VIDEO_CONTENT_DETECT, kKivValue, SetContentDetect),
    KIV_ROW(
        KIV_VIDEO_TEMPORAL_LAYER_NUM, TakesOrWarns<uint32_t>(),
        EncoderRecord<&CSendEncoder::Settings::temporal_layers, ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, uint32_t>),
    KIV_ROW(KIV_VIDEO_ENCODER_MULTI_THREAD, TakesOrWarns<uint16_t>(),
            EncoderRecord<&CSendEncoder::Settings::threads, ENCDOER_CONFIG_MULTI_THREAD, uint16_t>),
    KIV_ROW(KIV_VIDEO_AV1_ENCODER_SPEED, TakesOrWarns<int32_t>(), SetAV1Speed),
    KIV_ROW(KIV_VIDEO_STRATEGY, TakesAtLeast<KivVideoStrategy>(ZEL_E_INVALIDARG), SetStrategy),
    KIV_ROW(KIV_VIDEO_ADAPTIVE_FPS, kKivValue, SetAdaptiveFps),
    KIV_ROW(KIV_VIDEO_ENABLE_AV1, kKivValue, EnableAV1),
    KIV_ROW(KIV_SPC_DISABLE_AV1_SHARE, kKivValue, AV1Flag<&KivSourceSettings::av1_share_vetoed>),
    KIV_ROW(KIV_DISABLE_DENOISE, kKivValue, Flag<&KivSourceSettings::denoise_disabled>),
    KIV_ROW(KIV_ZEL_IDENTITY, TakesQuietly<uint64_t>(), SetIdentity),
    KIV_ROW(KIV_VIDEO_CONTENT_DETECT_BY_AI, kKivValue, SetDetectByAI),
    KIV_ROW(KIV_DPC_DISABLE_AV1, kKivValue, AV1Flag<&KivSourceSettings::av1_vetoed>),
    KIV_ROW(KIV_SCENE_CHANGE_TYPE, KivTakes<uint32_t>(), SetSceneChangeType),
    KIV_ROW(KIV_ENABLE_LANCZOS_TUNE, kKivValue, Flag<&KivSourceSettings::lanczos>),
    KIV_ROW(KIV_CONTENT_ROI_DETECT_BY_AI, kKivValue, SetRoiDetectByAI),
    KIV_ROW(KIV_ENABLE_ENCODE_BUFFER, kKivValue, SetEncodeBuffer),
    KIV_ROW(KIV_SCREEN_SET_SOURCE_TYPE, KivTakes<int32_t>(), SetSourceType),
    KIV_ROW(KIV_CHANGE_SHARING_RESOLUTION_FOR_UPLINK, kKivValue, SetResolutionFollowsUplink),
    KIV_ROW(KIV_CHANGE_SHARING_CONTENT_TYPE, kKivValue, SetContentType),
    KIV_ROW(KIV_SET_IMMERSIVE_OVERLAP_POS, KivTakes<OverlapRecord>(), SetOverlapPosition),
    KIV_ROW(KIV_SET_IMMERSIVE_ENABLE_SEI, kKivValue, EnableImmersive),
    KIV_ROW(KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, kKivValue, AV1Flag<&KivSourceSettings::av1_rgb_wanted>),
    KIV_ROW(KIV_VIDEO_CONTENT_DETECT_FROM_SHARE_ENGINE, kMaybeType, SetDetectFromShareEngine),
    KIV_ROW(KIV_NEW_SHARE_DPC_STATUS_INFO, TakesQuietly<uint32_t>(), SetShareDpcStatus),
    KIV_ROW(KIV_CHANGE_SHARING_CONTENT_TYPE_PREFERRED, kKivValue, SetPreferredContentType),
};

constexpr KivParam<CKivVideoSourceChannel::Params> CKivVideoSourceChannel::Params::kGet[] = {
    KIV_ROW(KIV_SOURCE_INFO, KivTakes<KivSourceInfo>(), GetSourceInfo),
    KIV_ROW(KIV_MAX_ENCODER_CAPABILITY, KivTakes<KivVideoEncCapability>(),
            AskController<&IKivEncodeController::GetMaxEncoderCapability, KivVideoEncCapability>),
    KIV_ROW(KIV_VIDEO_CONTENT_DETECT_RESULT, kDetectionResult, GetDetectionResult),
    KIV_ROW(KIV_SUBSCRIBE_MULTI_STREAM, KivTakes<KivSubscribedStreams>(),
            AskController<&IKivEncodeController::GetSubscribedStreams, KivSubscribedStreams>),
    KIV_ROW(KIV_VIDEO_ENCODE_PARAM, KivTakes<KivEncodeParam>(), GetEncodeParam),
    KIV_ROW(KIV_VIDEO_DYNAMIC_PERF, TakesAtLeast<uint32_t>(ZEL_E_INVALIDARG),
            AskController<&IKivEncodeController::GetPerformanceStatus, uint32_t>),
    KIV_ROW(KIV_MAX_SHARE_SPC_FPS, KivTakes<uint32_t>(), GetMaxShareFps),
    KIV_ROW(KIV_NEW_SHARE_DPC_STATUS_INFO, KivTakes<uint32_t>(), GetShareDpcStatus),
};

#undef KIV_ROW

KivResult CKivVideoSourceChannel::SetParams(uint32_t id, const uint32_t* value, void* record, uint32_t length) {
    return Answer([&] {
        constexpr const char* kCall = "CKivVideoSourceChannel::SetParams";
        Params params{*this};
        KivResult result = ZEL_S_OK;
        if (!m_controller ||
            !KivRunParam(Params::kController, kCall, params, id, value, record, length, &result)) {
            KivRunParam(Params::kSet, kCall, params, id, value, record, length, &result);
        }
        // What kept the encoder from being made may be over.
        if (m_source.started && !m_encoder.Exists()) m_content_changed = true;
        return result;
    });
}

KivResult CKivVideoSourceChannel::GetParams(uint32_t id, uint32_t* value, void* record, uint32_t length) {
    if (id == KIV_HARDWARE_ACCELERATOR) {
        if (!value) return ZEL_E_INVALIDARG;
        *value = m_encoder.DecideCodecXWareType().bHW && !m_statistics.IsSoftwareAtWork();
        return ZEL_S_OK;
    }
    Params params{*this};
    KivResult result = ZEL_S_OK;
    KivRunParam(Params::kGet, "CKivVideoSourceChannel::GetParams", params, id, value, record, length, &result);
    return result;
}

KivResult CKivVideoSourceChannel::SetConfigParams(KivSourceChannelConfig* config) {
    if (!config) return ZEL_E_POINTER;
    KivLogThis(2, "CKivVideoSourceChannel::SetConfigParams, pParam->output_num = ", config->output_num);
    if (config->output_num == 0 || config->output_num > kMaxSourceOutputs) return ZEL_E_INVALIDARG;
    config->output_num = std::min<uint32_t>(config->output_num, kMaxEncodeStreams);
    if (config->kind == zel::ZelEncodedStream) return ZEL_S_OK;
    m_config.Set(*config);
    m_source.config_kind = config->kind;
    m_source.output_kind = config->outputs[0].kind;
    return Answer([&] {
        if (config->kind != zel::ZelRelayedUnit) SetEncodeParam(MakeRecord(*config, MakesAV1()));
        const std::lock_guard lock(m_encoder.Lock());
        m_encoder.BuildDataFlow();
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::GetConfigParams(KivSourceChannelConfig* config) {
    if (!config) return ZEL_E_POINTER;
    KivSourceChannelConfig kept = m_config.Get();
    std::memcpy(kept.reserved20, config->reserved20, sizeof(kept.reserved20));
    *config = kept;
    return ZEL_S_OK;
}

void CKivVideoSourceChannel::SetIdentity(const zel::ZELIdentity& identity) {
    const uint64_t number = identity.GetIdentity();
    const std::lock_guard lock(m_encoder.Lock());
    m_source.identity = number;
    m_encoder.SetOption(ENCODER_CONFIG_IDENTITY, &number);
}

KivResult CKivVideoSourceChannel::InitCallID(uint32_t call_id) {
    return Try([&] {
        zel::ZELIdentity identity = m_source.Identity();
        identity.SetCallID(call_id);
        SetIdentity(identity);
        m_store.SetCallId(call_id);
        const auto read = [&](zelStore::ZelFeatureToggleID id, auto take) {
            if (m_store.HaveFeatureToggle(id)) take(static_cast<bool>(m_store.GetFeatureToggle(id)));
        };
        read(zelStore::EnableAutoDetectionInitialContentTypeVideo,
             [&](bool motion) { m_content.BeginWithMotion(motion); });
        read(zelStore::EnableAIContentRoIDetect, [&](bool on) { m_ai.EnableRegions(on); });
        read(zelStore::DisableQStar, [&](bool disable) {
            const std::lock_guard lock(m_encoder.Lock());
            m_encoder.Kept().disable_qstar = disable;
            m_encoder.SetOption(ENCODER_CONFIG_DISABLE_QSTAR, &m_encoder.Kept().disable_qstar);
        });
        KivLog(2, "torva::CKivVideoSourceChannel::InitCallID, m_eKivVideoContentType=",
               m_source.content_type.load(), " [cid=", call_id);
        return ZEL_S_OK;
    });
}

}  // namespace torva
