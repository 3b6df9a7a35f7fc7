#include <numeric>

#include "CKivH264SvcEncoder.h"
#include "KivMediaUtil.h"
#include "KivPictureLayout.h"

// From a picture to a call of the codec.

namespace torva {
namespace {

constexpr uint32_t kStatisticsPeriodMs = 10000;

void LogFailedConversion(KivResult result, const CKivH264SvcEncoder* encoder) {
    if (result == ZEL_E_OUTOFMEMORY) return;  // nothing was converted
    KivLogEvery(30, 0, "CKivH264SvcEncoder::EncodeFrame, DoConvert failed, lret=", result, KivThis{encoder});
}

}  // namespace

KivResult CKivH264SvcEncoder::EncodeFrame(IKivVideoSample* sample) {
    const KivPtr<IKivEncoder> self(this);  // until the lock is free
    Guard guard(m_EncoderLock);
    if (!m_bHasStreams) return ZEL_S_OK;
    if (!sample) return ZEL_E_INVALIDARG;
    uint8_t* data = nullptr;
    uint32_t length = 1;  // pictures in graphics memory don't tell it
    KivVideoFormat format{};
    sample->GetDataPointer(&data);
    sample->GetDataLength(&length);
    sample->GetVideoFormat(&format);
    if (!data || length == 0) return ZEL_E_INVALIDARG;
    if (!m_pEncoderSink) return ZEL_E_POINTER;
    if (!m_bInitialized) return ZEL_E_FAIL;
    DumpInput(sample, format);

    KivPtr<IKivVideoSample> picture(sample);
    if (format.video_type != zel::ZelI420) {
        const KivResult result = m_pPictureFitter->Convert(sample, zel::ZelI420, picture.Out());
        if (result != ZEL_S_OK) {
            LogFailedConversion(result, this);
            KivLogEvery(30, 0, "CKivH264SvcEncoder::EncodeFrame, ConvertToI420 failed", KivThis{this});
            return result;
        }
    }
    picture = DownsampleFrame(picture);
    picture->GetVideoFormat(&format);
    TrackInputSize(format);
    if (m_Options.m_dwAppType == 0 && !TrackFrameRate(format.timestamp)) return ZEL_S_OK;

    if (m_bReinitPending) UpdateEncodeParam();
    const std::shared_ptr<CodecEncoder> codec = m_pEncoder;
    if (!codec) return ZEL_E_FAIL;

    const CodecSourcePicture source = SourcePicture(KivViewSample(picture.Get()), format.timestamp);
    m_Feedback.ApplyTo(*codec, m_CodedRecord, m_CodedParam.spatial_layer_num, m_Speaker);
    ApplyPendingROI();
    ApplyPendingRect();
    ApplySampleROI(picture.Get(), format.width, format.height);
    const int32_t result = codec->EncodePicture(&source, &m_FrameBSInfo);
    picture.Reset();
    if (result != 0) {
        KivLogEveryOf(m_Failures.pictures, 30, 0, "CKivH264SvcEncoder::EncodeFrame failed, iret=", result, ",",
                      m_Speaker);
        return ZEL_E_FAIL;
    }
    if (m_FrameBSInfo.frame_type == CODEC_FRAME_INVALID) {
        KivLogEveryOf(m_Failures.types, 30, 0, "CKivH264SvcEncoder::EncodeFrame failed, videoFrameTypeInvalid,",
                      m_Speaker);
        return ZEL_E_FAIL;
    }
    if (m_FrameBSInfo.frame_type == CODEC_FRAME_SKIPPED) {
        KivLogThis(3, "CKivH264SvcEncoder::EncodeFrame skip a frame");
        return ZEL_S_OK;
    }
    CaptureStatistics(format.timestamp);
    OnFrameEncoded(*codec, format.timestamp);
    LogEncodedBitrate(m_eCodecType, format.timestamp, m_Options.m_SourceInfo.nType);
    return ZEL_S_OK;
}

void CKivH264SvcEncoder::DumpInput(IKivVideoSample* sample, const KivVideoFormat& format) {
    if (!m_InputDump.IsWanted()) return;
    uint8_t* data = nullptr;
    uint32_t length = 0;
    uint32_t pitch = 0;
    sample->GetDataPointer(&data);
    sample->GetDataLength(&length);
    sample->GetPitch(&pitch);
    KivLogThis(4, "CKivH264SvcEncoder::m_pDataDumpFileRawCapture, ulDataLength = ", length,
               ", ulDataStride =", pitch);
    const uint32_t info[] = {format.video_type, format.timestamp, format.width, format.height};
    const KivDumpBlob blob{sizeof(info), info};
    const std::string name = "Cobh264EncoderInput_" + std::to_string(reinterpret_cast<uintptr_t>(this));
    CKivDataDumpManager::WriteDataDump(m_InputDump.Open(name), data, length, {&blob, 1});
    m_InputDump.EndPicture();
}

// The picture at the size of the top stream, or the picture itself where that is not smaller both ways.
KivPtr<IKivVideoSample> CKivH264SvcEncoder::DownsampleFrame(const KivPtr<IKivVideoSample>& picture) {
    if (!m_pScaler || !m_Options.downsampling) return picture;
    const KivEncodeParam& record = m_Translator.Record();
    const int32_t top = record.mode_num - 1;
    KivVideoFormat format{};
    picture->GetVideoFormat(&format);
    const KivPictureSize whole{format.width & ~1u, format.height & ~1u};
    const KivPictureSize size =
        CKivPictureFitter::FitStream({record.encode_width[top], record.encode_height[top]}, whole);
    if (size == whole) return picture;
    if (size.width == whole.width || size.height == whole.height) {
        KivLogThis(1, "CKivH264SvcEncoder::DownsampleFrame(IKivVideoSample),source frame size: ", format.width,
                   "x", format.height, " is not larger than target frame size: ", size.width, "x", size.height);
        return picture;
    }
    KivPtr<IKivVideoSample> scaled;
    const KivResult result = m_pPictureFitter->Scale(picture.Get(), size, *m_pScaler, scaled.Out());
    if (result == ZEL_S_OK) return scaled;
    if (result == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0,
                    "CKivH264SvcEncoder::DownsampleFrame(IKivVideoSample),Failed to GetSample on "
                    "VideoSampleAllocator!");
    } else {
        KivLogEvery(30, 0,
                    "CKivH264SvcEncoder::DownsampleFrame(IKivVideoSample), I420 downsample failure!, ret=",
                    static_cast<int32_t>(result));
    }
    return picture;
}

void CKivH264SvcEncoder::TrackInputSize(const KivVideoFormat& format) {
    if (format.width == m_Input.width && format.height == m_Input.height) return;
    KivLog(2, "CKivH264SvcEncoder::EncodeFrame InputVideoFormat is changed from ", m_Input.width, "x",
           m_Input.height, ",video_type ", zel::ZelI420, " to ", format.width, "x", format.height,
           ",video_type ", format.video_type, ",", m_Speaker);
    m_Input.width = format.width;
    m_Input.height = format.height;
    m_bReinitPending = true;
}

// False: the picture is one too many.
bool CKivH264SvcEncoder::TrackFrameRate(uint32_t time_stamp) {
    KivLogThis(4, "CKivH264SvcEncoder::EncodeFrame capture frame time_stamp = ", time_stamp);
    bool changed = false;
    const float frame_rate = m_FrameRateMonitor.CalcFps(time_stamp, &changed);
    if (changed) {
        KivLog(2, "CKivH264SvcEncoder::EncodeFrame The capturing frame rate is changed from ",
               m_Input.frame_rate, " to ", frame_rate, ",", m_Speaker);
        m_bReinitPending = true;
        m_Input.frame_rate = frame_rate;
        m_pEncoderSink->OnCaptureFrameRateChanged(frame_rate);
    }
    // The filter counts the picture also when a key frame lets it pass.
    return !m_Translator.WantsFrameRateFilter() || m_FrameRateFilter.CheckFrame(time_stamp) ||
           m_Feedback.IsKeyFrameRequested();
}

CodecSourcePicture CKivH264SvcEncoder::SourcePicture(const KivPictureView& picture, uint32_t time_stamp) {
    CodecSourcePicture source{};
    source.format = CODEC_FORMAT_I420;
    for (int i = 0; i < 3; ++i) {
        source.planes[i] = picture.planes[i];
        source.strides[i] = static_cast<int32_t>(picture.strides[i]);
    }
    source.width = static_cast<int32_t>(picture.width);
    source.height = static_cast<int32_t>(picture.height);
    source.time_stamp = time_stamp;
    return source;
}

void CKivH264SvcEncoder::ApplyPendingROI() {
    if (std::exchange(m_PendingROI.waiting, false)) {
        m_pEncoder->SetParam(ENCODER_OPTION_REGIONS, &m_PendingROI.record);
    }
}

void CKivH264SvcEncoder::ApplyPendingRect() {
    const uint32_t kind = std::exchange(m_PendingRect.kind, 0);
    if (kind == 0) return;
    const CodecImmersiveRecord record{kind, &m_PendingRect.position, &m_PendingRect.mask};
    m_pEncoder->SetParam(ENCODER_OPTION_IMMERSIVE_RECORD, &record);
}

void CKivH264SvcEncoder::ApplySampleROI(IKivVideoSample* sample, uint32_t width, uint32_t height) {
    uint8_t has_regions = 0;
    sample->GetUserFlag(&has_regions);
    if (!has_regions) return;
    KivRect regions[kKivMaxSampleRects];
    uint32_t count = kKivMaxSampleRects;
    uint32_t tag = 0;
    if (sample->GetRectListA(regions, &count, &tag) != ZEL_S_OK) return;

    CodecRect rects[kCodecMaxRegions];
    uint64_t area = 0;
    for (uint32_t i = 0; i < count; ++i) {
        rects[i] = {static_cast<uint32_t>(regions[i].x), static_cast<uint32_t>(regions[i].y),
                    static_cast<uint32_t>(regions[i].width), static_cast<uint32_t>(regions[i].height)};
        area += uint64_t{rects[i].width} * rects[i].height;
    }
    m_uMaxRoiCount = std::max(m_uMaxRoiCount, count);
    const CodecROIRecord record{count, rects, tag, 0, 0, 0};
    if (m_pEncoder->SetParam(ENCODER_OPTION_REGIONS, &record) != 0) return;
    m_uRoiCount = count;
    const uint64_t whole = uint64_t{width} * height;
    if (area != 0 && whole != 0)
        m_uRoiAreaPercent = static_cast<uint32_t>(std::max<uint64_t>(area * 100 / whole, 1));
}

void CKivH264SvcEncoder::CaptureStatistics(uint32_t time_stamp) {
    const CodecEncodeParam& codec = m_CodedParam;
    // The codec keeps the switch when the strategies are cleared.
    const bool capture = codec.adaptive_resolution && WantsAdaptiveResolution();
    if (!codec.m_bSetAdapFpsToCodec && !capture) return;
    if (m_uStatisticsTime == 0) m_uStatisticsTime = time_stamp;
    if (time_stamp - m_uStatisticsTime <= kStatisticsPeriodMs) return;
    m_uStatisticsTime = time_stamp;

    CodecFrameRateSuggestion suggestions[kCodecMaxSpatialLayers]{};
    m_pEncoder->GetParam(ENCODER_OPTION_FRAME_RATE_SUGGESTIONS, suggestions);
    for (int32_t i = 0; i < codec.spatial_layer_num; ++i) {
        if (codec.m_bSetAdapFpsToCodec && m_Translator.GetSuggestFPS(suggestions[i], i))
            m_bReinitPending = true;
        if (capture) {
            std::copy(std::begin(suggestions[i].measurements), std::end(suggestions[i].measurements),
                      m_Statistics.layers[i].measurements);
        }
    }
}

uint32_t CKivH264SvcEncoder::LayerLength(const CodecLayerBSInfo& layer) {
    return std::accumulate(layer.nal_lengths, layer.nal_lengths + layer.nal_count, 0u);
}

uint32_t CKivH264SvcEncoder::GetTotalBitstreamLength(const CodecFrameBSInfo& info) {
    uint32_t total = 0;
    for (int32_t i = 0; i < info.layer_count; ++i) total += LayerLength(info.layers[i]);
    return total;
}

KivResult CKivH264SvcEncoder::GetPauseFrame(const KivVideoFormat* format, const uint8_t* data, int32_t length,
                                            const uint8_t** bitstream, uint32_t* bitstream_length) {
    if (!format || !data || length < 1 || !bitstream || !bitstream_length) return ZEL_E_INVALIDARG;
    const uint64_t size = KivCalcVideoFrameSize(*format);
    if (size == 0 || size > static_cast<uint64_t>(length)) return ZEL_E_INVALIDARG;
    Guard guard(m_EncoderLock);
    if (!m_bInitialized || !m_bHasStreams) return ZEL_E_FAIL;

    KivPictureView picture{format->video_type, format->width, format->height, {}, {}};
    if (const KivResult result =
            KivGetVideoPlanes(*format, const_cast<uint8_t*>(data), picture.planes, picture.strides);
        result != ZEL_S_OK) {
        return result;
    }
    KivPtr<IKivVideoSample> i420;
    if (format->video_type != zel::ZelI420) {
        const KivResult result = m_pPictureFitter->Convert(picture, *format, zel::ZelI420, i420.Out());
        if (result != ZEL_S_OK) {
            LogFailedConversion(result, this);
            KivLog(0, "CKivH264SvcEncoder::EncodeFrame, ConvertToI420 failed,", m_Speaker);
            return result;
        }
        picture = KivViewSample(i420.Get());
    }
    if (picture.width != m_Input.width || picture.height != m_Input.height) {
        KivLog(2, "CKivH264SvcEncoder::GetPauseFrame Input video size is changed from ", m_Input.width, "x",
               m_Input.height, " to ", picture.width, "x", picture.height, ",video_type=", format->video_type);
        m_Input.width = picture.width;
        m_Input.height = picture.height;
    }
    UpdateEncodeParam();
    if (!m_pEncoder) return ZEL_E_FAIL;

    const CodecSourcePicture source = SourcePicture(picture, format->timestamp);
    m_pEncoder->ForceIntraPicture(1, -1);
    if (m_pEncoder->EncodePicture(&source, &m_FrameBSInfo) != 0) return ZEL_E_FAIL;
    m_pEncoder->ForceIntraPicture(1, -1);  // the stream that goes on doesn't refer to the pause frame

    m_PauseFrame.clear();
    m_PauseFrame.reserve(GetTotalBitstreamLength(m_FrameBSInfo));
    for (int32_t i = 0; i < m_FrameBSInfo.layer_count; ++i) {
        const CodecLayerBSInfo& layer = m_FrameBSInfo.layers[i];
        const uint32_t layer_length = LayerLength(layer);
        if (layer_length == 0) {
            KivLogThis(1, "CKivH264SvcEncoder::GetPauseFrame Layer len is invalid, iLayerLen=", layer_length,
                       ", layer_index=", i);
        } else if (!layer.bs_buf) {
            KivLogThis(1, "CKivH264SvcEncoder::GetPauseFrame Layer buffer is invalid, pLayerBuffer=",
                       static_cast<const void*>(layer.bs_buf), ", layer_index=", i);
        } else if (layer.bs_buf[0] != 0) {
            KivLogThis(1, "CKivH264SvcEncoder::GetPauseFrame WRONG BIT STREAM(pLayerBuffer[0] != 0)");
        } else {
            m_PauseFrame.insert(m_PauseFrame.end(), layer.bs_buf, layer.bs_buf + layer_length);
        }
    }
    *bitstream = m_PauseFrame.data();
    *bitstream_length = static_cast<uint32_t>(m_PauseFrame.size());
    return ZEL_S_OK;
}

}  // namespace torva
