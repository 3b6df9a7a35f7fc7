#include "CKivVideoListenChannel.h"
#include "KivChannelParam.h"
#include "KivLog.h"
#include "KivOptionValue.h"
#include "KivParamTable.h"

namespace torva {
namespace {

constexpr KivParamShape kIdentity{.kind = KivParamRecord::kExact,
                                  .length = 8,
                                  .no_record = ZEL_E_FAIL,
                                  .wrong_length = ZEL_E_FAIL,
                                  .log_level = -1};
constexpr KivParamShape kNothing{};

}  // namespace

struct CKivVideoListenChannel::Params {
    using Settings = KivListenSettings;
    CKivVideoListenChannel& channel;
    CListenParts& parts = *channel.m_parts;
    Settings& settings = parts.settings;

    static const KivParam<Params> kSet[];

    template <auto Member>
    KivResult Flag(uint32_t value, void*) {
        settings.*Member = value != 0;
        return ZEL_S_OK;
    }
    template <auto Member>
    KivResult DecoderFlag(uint32_t value, void*) {
        settings.*Member = value != 0;
        settings.TellDecoder();
        return ZEL_S_OK;
    }
    KivResult SetBlockTimeout(uint32_t value, void*) {
        if (value != 0) settings.render_block_timeout = value;
        return ZEL_S_OK;
    }
    KivResult ResetRenderBlock(uint32_t, void*) {
        parts.notifier.ResetRenderBlock();
        return ZEL_S_OK;
    }
    KivResult SetCodecOption(uint32_t value, void*) {
        settings.codec_option = value;
        settings.TellDecoder();
        return ZEL_S_OK;
    }
    KivResult SetErrorConcealment(uint32_t value, void*) {
        settings.error_concealment = value;
        settings.concealment_by_host = true;
        settings.concealment_mode = value != 0 ? 7 : 0;
        settings.TellDecoder();
        return ZEL_S_OK;
    }
    KivResult SetIdentity(uint32_t, void* record) {
        settings.identity = As<uint64_t>(record);
        settings.TellDecoder();
        KivLog(2, "CKivVideoListenChannel::SetOption, KIV_ZEL_IDENTITY, Identity=",
               settings.Identity().IdentityToString());
        return ZEL_S_OK;
    }
    KivResult EnableFlickerDetection(uint32_t value, void*) {
        if (parts.flicker.IsWanted() != (value != 0)) parts.flicker.Enable(value != 0, channel.m_store);
        return ZEL_S_OK;
    }
};

#define KIV_ROW(id, shape, ...) \
    { id, #id, shape, &Params::__VA_ARGS__ }

constexpr KivParam<CKivVideoListenChannel::Params> CKivVideoListenChannel::Params::kSet[] = {
    KIV_ROW(KIV_P2P_PARAM, kKivValue, DecoderFlag<&Settings::p2p>),
    KIV_ROW(KIV_RENDER_BLOCK_TIMEOUT, kKivValue, SetBlockTimeout),
    KIV_ROW(KIV_RESET_RENDER_BLOCK_STATUS, kNothing, ResetRenderBlock),
    KIV_ROW(KIV_DECODER_CODEC_OPTION, kKivValue, SetCodecOption),
    KIV_ROW(KIV_IS_APPLICATION_SHARING, kKivValue, Flag<&Settings::is_share>),
    KIV_ROW(KIV_ERROR_CONCEALMENT, kKivValue, SetErrorConcealment),
    KIV_ROW(KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION, kKivValue, Flag<&Settings::super_resolution>),
    KIV_ROW(KIV_ZEL_IDENTITY, kIdentity, SetIdentity),
    KIV_ROW(KIV_ENABLE_FLICKER_DETECTION, kKivValue, EnableFlickerDetection),
    KIV_ROW(KIV_ENABLE_SUPERRES_1PT5, kKivValue, Flag<&Settings::super_resolution_1pt5>),
    KIV_ROW(KIV_SHARING_DECODE_TYPE_SEI, kKivValue, DecoderFlag<&Settings::content_sei>),
};

#undef KIV_ROW

KivResult CKivVideoListenChannel::SetParams(uint32_t id, const uint32_t* value, const void* record,
                                            uint32_t length) {
    return Run([&](CListenParts&) {
        Params params{*this};
        KivResult result = ZEL_E_FAIL;
        if (!KivRunParam(Params::kSet, "CKivVideoListenChannel::SetParams", params, id, value,
                         const_cast<void*>(record), length, &result)) {
            KivLogThis(1, "CKivVideoListenChannel::SetParams, Unimplemented or Unsupported parameter - ", id);
        }
        return result;
    });
}

KivResult CKivVideoListenChannel::GetParams(uint32_t id, uint32_t* value, void* record, uint32_t length) {
    if (!value) return ZEL_E_INVALIDARG;
    const KivListenSettings& settings = m_parts->settings;
    switch (id) {
        case KIV_P2P_PARAM:
            *value = settings.p2p;
            return ZEL_S_OK;
        case KIV_RENDER_BLOCK_TIMEOUT:
            *value = settings.render_block_timeout;
            return ZEL_S_OK;
        case KIV_ERROR_CONCEALMENT:
            *value = settings.error_concealment;
            return ZEL_S_OK;
        case KIV_LISTEN_CHANNEL_STATISTICS: {
            const bool delta = std::exchange(*value, 0) == 1;
            if (!record || length != sizeof(KivListenStatistics)) return ZEL_S_OK;
            FillStatistics(*static_cast<KivListenStatistics*>(record), delta);
            *value = 1;
            return ZEL_S_OK;
        }
        case KIV_LAST_DECODED_TIME_STAMP:
            *value = m_parts->pictures.GetLastIntactTimestamp();
            return ZEL_S_OK;
        case KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION:
            *value = settings.super_resolution;
            return ZEL_S_OK;
        default:
            KivLogThis(1, "CKivVideoListenChannel::GetParams, Unimplemented or Unsupported parameter - ", id);
            return ZEL_E_FAIL;
    }
}

void CKivVideoListenChannel::FillStatistics(KivListenStatistics& statistics, bool delta) {
    CListenParts& parts = *m_parts;
    statistics = {};
    if (const std::shared_ptr<KivVideoReceivingBuffer> buffer = GetBuffer()) {
        statistics.drop_ratio = buffer->GetDropRatio();
        statistics.missing_frames = buffer->GetDroppedTotal();
        const uint32_t capacity = buffer->GetMaxFrameCount();
        statistics.buffer_percent = capacity != 0 ? buffer->GetFrameCount() * 100 / capacity : 0;
    }
    parts.metrics.Fill(statistics, delta);

    const CPictureStep::Picture picture = parts.pictures.GetPicture();
    const bool hardware = parts.settings.ware_type == 1;
    const bool told = picture.told.width != 0 && picture.told.height != 0 && !hardware;
    statistics.width = told ? picture.told.width : picture.format.width;
    statistics.height = told ? picture.told.height : picture.format.height;
    statistics.hardware_decoder = hardware;
    statistics.decoded_width = picture.format.width;
    statistics.decoded_height = picture.format.height;
    statistics.decoded_area = picture.format.width * picture.format.height;
    statistics.source_kind = static_cast<uint8_t>(picture.format.extra);
    statistics.color = picture.color;
    statistics.motion_content = parts.settings.motion_content;

    const CDecodeStep::Statistics decoder = parts.decoding.GetStatistics();
    statistics.decode_us = decoder.decode_us;
    statistics.decoder_profile = decoder.profile;
    statistics.decoder_qp = decoder.luma_qp;

    const KivPictureSize window = parts.enlarger.GetRenderSize();
    statistics.render_width = window.width;
    statistics.render_height = window.height;
    statistics.render_area = window.width * window.height;
    const uint32_t type = parts.enlarger.GetType();
    const bool small = statistics.decoded_area != 0 && statistics.render_area > statistics.decoded_area;
    statistics.super_resolution = type == CPictureEnlarger::kByTwo           ? 2
                                  : type == CPictureEnlarger::kByOneAndAHalf ? 5
                                                                             : small;
    if (type == CPictureEnlarger::kNone) statistics.super_resolution_ms = 0;

    const MediaSourceInfo source = parts.metadata.GetSourceInfo();
    statistics.remote_client_type = source.remoteClientType;
    statistics.remote_os_type = source.remoteOsType;
    statistics.remote_down_sampler = source.remoteDownSampler;
    KivLogThis(3, "CKivVideoListenChannel::KIV_LISTEN_CHANNEL_STATISTICS: m_ulOutofSyncTimeGap=",
               statistics.out_of_sync_ms, " m_ulInSyncTimeGap=", statistics.in_sync_ms);
}

KivResult CKivVideoListenChannel::SetOption(uint32_t option, const void* value) {
    if (!value) return ZEL_E_INVALIDARG;
    const std::shared_ptr<CListenParts> parts = m_parts;
    KivListenSettings& settings = parts->settings;
    switch (option) {
        case ListenChannelOption_RecvBufferSize:
            settings.buffer_frames = As<uint32_t>(value);
            if (const auto buffer = GetBuffer()) buffer->SetMaxFrameCount(settings.buffer_frames);
            KivLogThis(
                2, "CKivVideoListenChannel::SetOption(ListenChannelOption_RecvBufferSize), m_iRecvBufferSize =",
                settings.buffer_frames.load());
            break;
        case ListenChannelOption_MinBufferTime:
            settings.min_buffer_ms = As<uint32_t>(value);
            if (const auto buffer = GetBuffer()) buffer->SetMinBufferTime(settings.min_buffer_ms);
            break;
        case ListenChannelOption_EnableFaceDetect:
            settings.roi = As<uint8_t>(value) != 0;
            settings.TellDecoder();
            KivLogThis(
                2, "CKivVideoListenChannel::SetOption(ListenChannelOption_EnableFaceDetect), m_bEnableROI = ",
                settings.roi.load());
            break;
        case ListenChannelOption_ConcealmentMetricStatus:
            parts->metrics.SetConcealmentMetricStatus(As<uint32_t>(value));
            break;
        case ListenChannelOption_RequestIDR:
            settings.force_key_frames = As<uint8_t>(value) != 0;
            KivLogThis(
                2, "CKivVideoListenChannel::SetOption(ListenChannelOption_RequestIDR), m_bForceRequestIDR = ",
                settings.force_key_frames.load());
            break;
        case ListenChannelOption_OutputType: {
            const uint32_t type = As<uint32_t>(value);
            const bool is_made = KivVideoTypeToPixelFormat(type) != kKivNoPixelFormat;
            if (!is_made && type != kKivParseOnly) return ZEL_E_NOTIMPL;
            const uint32_t before = settings.video_type.exchange(type);
            settings.TellDecoder();
            KivLogThis(2, "CKivVideoListenChannel::SetOption(ListenChannelOption_OutputType), type = ", type);
            // Only decoders of H.264 pictures change their type while they run.
            const bool parses = type == kKivParseOnly || before == kKivParseOnly;
            if (type != before && (parses || settings.codec_type == KIV_CODEC_AV1))
                parts->decoding.ResetOwnDecoder();
            break;
        }
        case ListenChannelOption_ExternalDecoder:
            settings.external_decoder = As<uint8_t>(value) != 0;
            KivLogThis(
                2, "CKivVideoListenChannel::SetOption(ListenChannelOption_ExternalDecoder),m_bExternalDecoder=",
                settings.external_decoder.load());
            break;
        case ListenChannelOption_HardwareDecoderSupports: {
            // Both kinds of H.264 go together.
            constexpr uint32_t kH264 = 1 << KIV_CODEC_H264 | 1 << KIV_CODEC_H264_SCALABLE;
            const uint32_t mask = As<uint32_t>(value) & 15;
            settings.hardware_codecs = (mask & kH264) != 0 ? mask | kH264 : mask;
            KivLogThis(2, "CKivVideoListenChannel::SetOption(ListenChannelOption_HardwareDecoderSupports) = ",
                       mask, ",m_CodecType=", settings.codec_type.load());
            const bool wanted = settings.WantsHardware();
            if (wanted == (settings.ware_type == 1)) break;
            KivLogThis(2, "CKivVideoListenChannel::SetOption(ListenChannelOption_DecodeMode), turn to ",
                       wanted ? "HW" : "SW",
                       " decoder, m_bExternalDecoder = ", settings.external_decoder.load());
            ResetDecoderState();
            break;
        }
        default:
            break;
    }
    return ZEL_S_OK;
}

KivResult CKivVideoListenChannel::GetOption(uint32_t option, void* value) {
    if (!value) return ZEL_S_OK;
    const KivListenSettings& settings = m_parts->settings;
    switch (option) {
        case ListenChannelOption_DecoderWareType:
            if (m_parts->decoding.GetDecoder()) *static_cast<uint32_t*>(value) = settings.ware_type;
            break;
        case ListenChannelOption_BufferFill: {
            const std::shared_ptr<KivVideoReceivingBuffer> buffer = GetBuffer();
            const uint32_t capacity = buffer ? buffer->GetMaxFrameCount() : 0;
            *static_cast<float*>(value) =
                capacity != 0 ? static_cast<float>(buffer->GetFrameCount()) / static_cast<float>(capacity) : 0;
            break;
        }
        case ListenChannelOption_EnableFaceDetect:
            *static_cast<uint8_t*>(value) = settings.roi;
            break;
        case ListenChannelOption_HardwareDecoderSupports:
            *static_cast<uint32_t*>(value) = settings.hardware_codecs;
            break;
        default:
            break;
    }
    return ZEL_S_OK;
}

}  // namespace torva
