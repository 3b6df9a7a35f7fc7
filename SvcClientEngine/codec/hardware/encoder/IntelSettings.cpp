#include "IntelSettings.h"

#include <algorithm>

#include "IKivVideoSample.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr uint32_t kBlock = 16;

template <class Record>
void SetHeader(Record& record, mfxU32 id) {
    record.Header = {id, sizeof(record)};
}

void SetSize(mfxFrameInfo& info, KivPictureSize size) {
    const auto blocks = [](uint32_t side) { return static_cast<mfxU16>((side + kBlock - 1) & ~(kBlock - 1)); };
    info.Width = blocks(size.width);
    info.Height = blocks(size.height);
    info.CropW = static_cast<mfxU16>(size.width);
    info.CropH = static_cast<mfxU16>(size.height);
}

mfxU16 GetSliceCount(const mfxFrameInfo& info) {
    return info.Height >= 128 ? 4 : 0;
}

}  // namespace

IntelSettings::IntelSettings() {
    SetHeader(m_option, MFX_EXTBUFF_CODING_OPTION);
    SetHeader(m_option2, MFX_EXTBUFF_CODING_OPTION2);
    SetHeader(m_option3, MFX_EXTBUFF_CODING_OPTION3);
    SetHeader(m_layers, MFX_EXTBUFF_AVC_TEMPORAL_LAYERS);
    m_option.MaxDecFrameBuffering = 1;
    m_option.NalHrdConformance = MFX_CODINGOPTION_OFF;
    SetTemporalLayers(2);
    Extend(m_option.Header);
    Extend(m_layers.Header);

    m_param.AsyncDepth = 1;
    m_param.IOPattern = MFX_IOPATTERN_IN_SYSTEM_MEMORY;
    mfxInfoMFX& mfx = m_param.mfx;
    mfx.CodecId = MFX_CODEC_AVC;
    mfx.CodecProfile = MFX_PROFILE_AVC_BASELINE;
    mfx.CodecLevel = MFX_LEVEL_AVC_22;
    mfx.TargetUsage = MFX_TARGETUSAGE_BALANCED;
    mfx.RateControlMethod = MFX_RATECONTROL_CBR;
    mfx.TargetKbps = 1500;
    mfx.MaxKbps = 2000;
    mfx.BufferSizeInKB = 1500;
    mfx.GopPicSize = 10000;
    mfx.GopRefDist = 1;
    mfx.NumRefFrame = 1;
    mfx.FrameInfo.FourCC = MFX_FOURCC_YV12;
    SetSize(mfx.FrameInfo, {1280, 720});
    mfx.FrameInfo.FrameRateExtN = 30000;
    mfx.FrameInfo.FrameRateExtD = 1000;
    mfx.FrameInfo.PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
    mfx.FrameInfo.ChromaFormat = MFX_CHROMAFORMAT_YUV420;
    mfx.NumSlice = GetSliceCount(mfx.FrameInfo);
}

void IntelSettings::Extend(mfxExtBuffer& record) {
    const auto place = std::ranges::find_if(
        m_extensions, [&](const mfxExtBuffer* other) { return !other || other == &record; });
    *place = &record;
    m_param.ExtParam = m_extensions.data();
    m_param.NumExtParam = static_cast<mfxU16>(std::ranges::find(m_extensions, nullptr) - m_extensions.begin());
}

void IntelSettings::SetTemporalLayers(uint32_t count) {
    for (uint32_t i = 0; i < std::size(m_layers.Layer); ++i)
        m_layers.Layer[i].Scale = static_cast<mfxU16>(i < count ? 1 << i : 0);
}

void IntelSettings::Set(const KivHWSettings& settings, uint16_t version) {
    const bool share = settings.source_type == KIV_SOURCE_SHARE;
    mfxInfoMFX& mfx = m_param.mfx;
    SetSize(mfx.FrameInfo, settings.size);
    mfx.NumSlice = GetSliceCount(mfx.FrameInfo);
    mfx.TargetKbps = mfx.MaxKbps = static_cast<mfxU16>(std::clamp(settings.bitrate / 1000, 0, 0xFFFF));
    mfx.CodecProfile = settings.profile_level_idc >> 16 & 0xFF;
    mfx.RateControlMethod = share ? MFX_RATECONTROL_VBR : MFX_RATECONTROL_CBR;
    // Cameras' encoders reckon with 30 pictures a second, whatever comes.
    mfx.FrameInfo.FrameRateExtN = share ? std::max(static_cast<mfxU32>(settings.frame_rate), 1u) : 30000;
    mfx.FrameInfo.FrameRateExtD = share ? 1 : 1000;
    SetTemporalLayers(settings.temporal_layers);

    if (version < 9) return;
    SetQuantisers(settings);
    if (share && version >= 16) {
        m_option3.ContentInfo = MFX_CONTENT_NON_VIDEO_SCREEN;
        Extend(m_option3.Header);
    }
    Extend(m_option2.Header);
}

void IntelSettings::SetQuantisers(const KivHWSettings& settings) {
    const auto set = [&](mfxU8 least, mfxU8 most) {
        m_option2.MinQPI = m_option2.MinQPP = m_option2.MinQPB = least;
        m_option2.MaxQPI = m_option2.MaxQPP = m_option2.MaxQPB = most;
    };
    switch (settings.source_type) {
        case KIV_SOURCE_VIDEO:
            return set(settings.temporal_layers == 3 ? 18 : 22, 35);
        case KIV_SOURCE_SVS:
            return set(26, 36);
        case KIV_SOURCE_SHARE:
            return set(settings.finer ? 10 : 22, 31);
        case KIV_SOURCE_SHARE_HIGH_FPS:
            return set(22, 38);
        default:
            return;
    }
}

void IntelSettings::Trace(const char* event, float frame_rate, uint32_t temporal_layers, uint16_t version,
                          const void* speaker) const {
    const mfxInfoMFX& mfx = m_param.mfx;
    KivLog(2, event, ", width = ", mfx.FrameInfo.Width, ", height = ", mfx.FrameInfo.Height,
           ", fps = ", frame_rate, ", bitrate = ", mfx.TargetKbps, ", profile = ", mfx.CodecProfile,
           ", level = ", mfx.CodecLevel, ", max-br = ", mfx.MaxKbps, ", temporalLayer = ", temporal_layers,
           ", numslice = ", mfx.NumSlice, ", MaxQPP = ", uint32_t{m_option2.MaxQPP},
           ", MinQPP = ", uint32_t{m_option2.MinQPP}, ", m_minVersion = ", version,
           ", m_EncExtParams size = ", m_param.NumExtParam, KivThis{speaker});
}

void SetIntelRegions(mfxExtEncoderROI& regions, IKivVideoSample* source, uint32_t source_width,
                     const mfxFrameInfo& coded) {
    KivRect rects[kKivMaxSampleRects];
    uint32_t count = kKivMaxSampleRects;
    uint32_t tag = 0;
    if (source->GetRectListA(rects, &count, &tag) != ZEL_S_OK) count = 0;
    SetHeader(regions, MFX_EXTBUFF_ENCODER_ROI);
    regions.NumROI = static_cast<mfxU16>(count);
    regions.ROIMode = MFX_ROI_MODE_QP_DELTA;
    const float scale = static_cast<float>(static_cast<double>(coded.Width) / source_width);
    const auto place = [&](int64_t edge, mfxU16 side) {
        const float scaled = std::clamp<float>(static_cast<float>(edge) * scale, 0, side);
        return (static_cast<mfxU32>(scaled) + kBlock - 1) & ~(kBlock - 1);
    };
    for (uint32_t i = 0; i < count; ++i) {
        const KivRect& rect = rects[i];
        auto& region = regions.ROI[i];
        region.Left = std::min(place(rect.x, coded.Width), coded.Width - kBlock);
        region.Top = std::min(place(rect.y, coded.Height), coded.Height - kBlock);
        region.Right = std::max(place(int64_t{rect.x} + rect.width, coded.Width), region.Left + kBlock);
        region.Bottom = std::max(place(int64_t{rect.y} + rect.height, coded.Height), region.Top + kBlock);
        region.DeltaQP = -2;
    }
}

}  // namespace torva
