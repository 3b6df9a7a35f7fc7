#include <algorithm>

#include "CKivAV1Encoder.h"
#include "KivAV1Callbacks.h"
#include "KivSpeaker.h"
#include "KoTime.h"
#include "MetadataObu.h"

// From a picture to the library's jobs.

namespace torva {
namespace {

constexpr uint32_t kTicksPerMs = 90;
constexpr uint8_t kSharpContent = 100;

}  // namespace

KivResult CKivAV1Encoder::EncodeFrame(IKivVideoSample* sample) {
    const KivPtr<IKivEncoder> self(this);  // until the lock is free
    Guard guard(m_ApiLock);
    if (!m_bHasStreams) return ZEL_S_OK;
    if (!sample) return ZEL_E_INVALIDARG;
    if (!m_pEncoderSink) return ZEL_E_POINTER;
    if (!m_bInitialized) return ZEL_E_FAIL;
    KivVideoFormat format{};
    sample->GetVideoFormat(&format);
    KivLogEvery(300, 2, "CKivAV1Encoder::EncodeFrame, format.width=", format.width,
                ", format.height=", format.height, KivThis{this});
    TrackInputSize(format);
    if (!TrackFrameRate(format.timestamp)) return ZEL_S_OK;

    if (std::exchange(m_bParamChanged, false) && UpdateEncodeParam() != ZEL_S_OK) {
        m_bParamChanged = true;
        return ZEL_E_VIDEO_AV1_ENCODE;
    }
    if (!m_Library.HasEncoder()) return ZEL_S_OK;  // a sink ended it; the next picture makes another one

    const KivEncodeParam& record = m_Translator.FittedRecord();
    const CKivAV1Input::Target target{
        {record.encode_width[0], record.encode_height[0]},
        m_Options.m_bEnableAV1RGBEncoding && m_Options.m_SourceInfo.nType == KIV_SOURCE_SHARE,
        m_Options.m_bAV1VideoSimulcast};
    KivPtr<IKivVideoSample> picture;
    if (m_pInput->Prepare(sample, target, picture) != ZEL_S_OK) return ZEL_E_VIDEO_AV1_ENCODE;
    if (!picture) return ZEL_S_OK;
    m_Dumps.DumpInput(picture.Get());
    AV1Picture* const wrapped = KivWrapSampleAsAV1Picture(picture.Get());
    if (!wrapped) {
        KivLogEvery(30, 0, "CKivAV1Encoder::EncodeFrame failed allocating encode frame", KivThis{this});
        return ZEL_E_VIDEO_AV1_ENCODE;
    }
    picture.Reset();

    const AV1Picture size = *wrapped;  // the library frees the picture
    const bool key_frame = m_bKeyFrameRequested.exchange(false);
    if (!Code(wrapped, format.timestamp, key_frame)) {
        // The library may refer to what nobody gets.
        m_bKeyFrameRequested = true;
        return ZEL_E_VIDEO_AV1_ENCODE;
    }
    const uint32_t source_type = m_Options.m_SourceInfo.nType;
    if (!OnPictureCoded(size, format.timestamp, key_frame)) m_bKeyFrameRequested = true;
    LogEncodedBitrate(m_eCodecType, format.timestamp, source_type);
    return ZEL_S_OK;
}

KivResult CKivAV1Encoder::EncodeKeyFrame(uint32_t, int32_t) {
    m_bKeyFrameRequested = true;
    return ZEL_S_OK;
}

void CKivAV1Encoder::TrackInputSize(const KivVideoFormat& format) {
    if (format.width == m_Source.width && format.height == m_Source.height) return;
    KivLogThis(2, "CKivAV1Encoder::EncodeFrame InputVideoFormat is changed from ", m_Source.width, "x",
               m_Source.height, ",video_type ", m_uLastVideoType, " to ", format.width, "x", format.height,
               ",video_type ", format.video_type);
    m_Source.width = format.width;
    m_Source.height = format.height;
    m_bParamChanged = true;
}

// False: the picture isn't wanted.
bool CKivAV1Encoder::TrackFrameRate(uint32_t time_stamp) {
    KivLogThis(4, "CKivAV1Encoder::EncodeFrame capture frame time_stamp = ", time_stamp);
    bool changed = false;
    const float frame_rate = m_FrameRateMonitor.CalcFps(time_stamp, &changed);
    if (changed) {
        KivLogThis(2, "CKivAV1Encoder::EncodeFrame The capturing frame rate is changed from ",
                   m_Source.frame_rate, " to ", frame_rate);
        m_bParamChanged = true;
        m_Source.frame_rate = frame_rate;
        m_pEncoderSink->OnCaptureFrameRateChanged(frame_rate);
        if (!m_bInitialized) return false;
    }
    // The filter counts the picture also when a key frame lets it pass.
    return m_FrameRateFilter.CheckFrame(time_stamp) || m_bKeyFrameRequested;
}

void CKivAV1Encoder::FillPictureParams(AV1Picture* picture, uint32_t time_stamp, bool key_frame) {
    const KivEncodeParam& record = m_Translator.FittedRecord();
    const bool rgb = picture->format == AV1_FORMAT_RGB_PLANAR;
    m_uLastVideoType = rgb ? zel::ZelRGBPlanar : zel::ZelI420;
    m_Param.picture = picture;
    m_Param.width = std::max(record.encode_width[0], m_Source.width);
    m_Param.height = std::max(record.encode_height[0], m_Source.height);
    m_Param.key_frame = key_frame;
    m_Param.profile = rgb ? 1 : record.uProfile[0];
    m_Param.rgb_input = rgb;
    m_Param.time_stamp = uint64_t{time_stamp} * kTicksPerMs;
    // These don't stay as the library presets them.
    m_Param.reserved32[0] = m_Param.reserved48 = m_Param.reserved60[0] = m_Param.reserved60[1] = 0;
    m_Param.reserved176[0] = m_Param.reserved256[0] = 0;
    m_Param.tile_rows = 1;
    m_Param.tile_cols = std::min((m_Source.width + kAV1BlockWidth - 1) / kAV1BlockWidth, CKivAV1Jobs::kThreads);
    m_Param.preset68 = 1;
    m_Param.preset72 = 32;
    m_Param.preset84 = 32;
    m_Param.preset172 = 1.0f;
    m_Param.preset188 = 5000;
    m_Param.output_frame = OnOutputFrame;
    m_Param.output_bitstream = [](void* encoder, const AV1BitstreamInfo* info) {
        static_cast<CKivAV1Encoder*>(encoder)->m_Output.Add(*info);
    };
    m_Param.clock = [](void*) { return timer_fact<tick_policy>::now(); };
    m_Param.output_context = this;
}

void CKivAV1Encoder::AddMetadata(bool key_frame) {
    const int32_t source_type = m_Options.m_SourceInfo.nType;
    if (key_frame || source_type != m_ContentSourceType) {
        m_ContentSourceType = source_type;
        m_uContentValue = source_type == KIV_SOURCE_SHARE ? kSharpContent : 0;
        const int32_t result = m_Library.AddMetadata(0, kMetadataTypeContent, {&m_uContentValue, 1});
        if (result != 0) {
            KivLogEvery(30, 0, "CKivAV1Encoder::set MetaData failed, iret=", result, KivThis{this});
        }
    }
    if (!m_PeopleFocus.empty()) {
        const int32_t result = m_Library.AddMetadata(1, kMetadataTypeUserData, m_PeopleFocus);
        if (result != 0) {
            KivLogEvery(30, 0, "CKivAV1Encoder::set people-focus MetaData failed, iret=", result,
                        KivThis{this});
        }
    }
    if (!m_Immersive.empty()) {
        const int32_t result = m_Library.AddMetadata(1, kMetadataTypeUserData, m_Immersive);
        if (result != 0) {
            KivLogEvery(30, 0, "CKivAV1Encoder::set immersive MetaData failed, iret=", result, KivThis{this});
        }
    }
}

// Returns when no job runs any more. False: there is no whole picture.
bool CKivAV1Encoder::Code(AV1Picture* picture, uint32_t time_stamp, bool key_frame) {
    const uint64_t start = KivNowMs();
    FillPictureParams(picture, time_stamp, key_frame);
    AddMetadata(key_frame);
    m_Output.Clear();
    m_Jobs.Prepare();
    const int32_t refused = m_Library.Encode(m_Param);
    if (refused != 0) {
        KivLogEvery(30, 0, "CKivAV1Encoder::EncodeFrame av1_encoder_encode failed, iret=", refused,
                    KivThis{this});
        KivFreeAV1Picture(std::exchange(m_Param.picture, nullptr));
        return false;
    }
    const int32_t failure = m_Jobs.Run();
    m_Param.picture = nullptr;  // jobs may still read the record
    if (failure != 0) {
        KivLogEvery(30, 0, "CKivAV1Encoder::EncodeFrame av1_encoder_run failed, m_EncStatus=", failure,
                    KivThis{this});
    }
    if (failure != 0 || !m_Output.IsWhole()) return false;
    m_PeopleFocus.clear();
    m_Immersive.clear();
    KivLogEvery(300, 2, "CKivAV1Encoder::EncodeFrame encoding one frame time=", KivNowMs() - start,
                KivThis{this});
    return true;
}

}  // namespace torva
