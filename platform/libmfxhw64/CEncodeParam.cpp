#include "CEncodeParam.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

#include "CCorrector.h"
#include "MfxVersion.h"

namespace {

constexpr mfxU16 kProfileMask = 0xFF;  // the rest are constraints

// What this runtime takes, and since which version of the interface.
struct KnownBuffer {
    mfxU32 id;
    mfxU32 size;
    mfxU16 minor;
};
constexpr std::array<KnownBuffer, 5> kBuffers = {{
    {MFX_EXTBUFF_CODING_OPTION, sizeof(mfxExtCodingOption), 0},
    {MFX_EXTBUFF_AVC_TEMPORAL_LAYERS, sizeof(mfxExtAvcTemporalLayers), 3},
    {MFX_EXTBUFF_CODING_OPTION2, sizeof(mfxExtCodingOption2), 6},
    {MFX_EXTBUFF_ENCODER_ROI, sizeof(mfxExtEncoderROI), 8},
    {MFX_EXTBUFF_CODING_OPTION3, sizeof(mfxExtCodingOption3), 11},
}};

bool IsKnown(const mfxExtBuffer* buffer) {
    const mfxU16 minor = GetMfxVersion().Minor;
    return buffer && std::ranges::any_of(kBuffers, [&](const KnownBuffer& known) {
               return known.id == buffer->BufferId && known.size == buffer->BufferSz && known.minor <= minor;
           });
}

template <class Buffer>
void ReadBuffer(const mfxVideoParam& param, mfxU32 id, Buffer& buffer) {
    if (const auto* found = FindBuffer<Buffer>(param.ExtParam, param.NumExtParam, id)) buffer = *found;
}

template <class Buffer>
void WriteBuffer(const Buffer& buffer, const mfxVideoParam& param) {
    auto* found = FindBuffer<Buffer>(param.ExtParam, param.NumExtParam, buffer.Header.BufferId);
    if (found) *found = buffer;
}

void CorrectFrame(mfxFrameInfo& frame, CCorrector& correct) {
    correct.Demand(frame.Width, frame.Width >= 16 && frame.Width % 16 == 0);
    correct.Demand(frame.Height, frame.Height >= 16 && frame.Height % 16 == 0);
    correct.Demand(frame.ChromaFormat, frame.ChromaFormat == MFX_CHROMAFORMAT_YUV420);
    correct.Demand(frame.PicStruct, frame.PicStruct <= MFX_PICSTRUCT_PROGRESSIVE);
    correct.Set<mfxU16>(frame.CropX, 0);
    correct.Set<mfxU16>(frame.CropY, 0);
    correct.Set<mfxU16>(frame.CropW, std::min(frame.CropW, frame.Width) & ~1);
    correct.Set<mfxU16>(frame.CropH, std::min(frame.CropH, frame.Height) & ~1);
}

// Each layer has twice the pictures of the one below.
void CorrectLayers(mfxExtAvcTemporalLayers& layers, CCorrector& correct) {
    bool ended = false;
    for (int32_t i = 0; i < std::ssize(layers.Layer); ++i) {
        mfxU16& scale = layers.Layer[i].Scale;
        ended |= scale == 0 || i == kMaxTemporalLayers;
        correct.Demand(scale, scale == (ended ? 0 : 1 << i));
        ended |= scale == 0;
    }
}

void CorrectQuantisers(mfxExtCodingOption2& option, CCorrector& correct) {
    const auto limit = [&](mfxU8& least, mfxU8& most) {
        correct.Limit<mfxU8>(most, 0, 51);
        correct.Limit<mfxU8>(least, 0, most ? most : 51);
    };
    limit(option.MinQPI, option.MaxQPI);
    limit(option.MinQPP, option.MaxQPP);
    limit(option.MinQPB, option.MaxQPB);
}

}  // namespace

CEncodeParam::CEncodeParam(const mfxVideoParam& param)
    : m_param(param), m_known(std::all_of(param.ExtParam, param.ExtParam + param.NumExtParam, IsKnown)) {
    ReadBuffer(param, MFX_EXTBUFF_AVC_TEMPORAL_LAYERS, m_layers);
    ReadBuffer(param, MFX_EXTBUFF_CODING_OPTION2, m_quantisers);
}

mfxStatus CEncodeParam::Correct() {
    CCorrector correct;
    mfxInfoMFX& mfx = m_param.mfx;
    correct.Demand(m_param.IOPattern, m_param.IOPattern == MFX_IOPATTERN_IN_SYSTEM_MEMORY);
    correct.Demand(mfx.CodecId, mfx.CodecId == MFX_CODEC_AVC);
    const int32_t profile = mfx.CodecProfile & kProfileMask;
    correct.Demand(mfx.CodecProfile, profile == 0 || profile == MFX_PROFILE_AVC_BASELINE ||
                                         profile == MFX_PROFILE_AVC_MAIN || profile == MFX_PROFILE_AVC_HIGH);
    CorrectFrame(mfx.FrameInfo, correct);

    correct.Limit<mfxU16>(m_param.AsyncDepth, 0, 1);
    correct.Limit<mfxU16>(mfx.TargetUsage, 0, MFX_TARGETUSAGE_BEST_SPEED);
    correct.Limit<mfxU16>(mfx.GopRefDist, 0, 1);
    correct.Limit<mfxU16>(mfx.NumSlice, 0, mfx.FrameInfo.Height / 16);
    if (mfx.RateControlMethod != MFX_RATECONTROL_VBR) {
        correct.Set<mfxU16>(mfx.RateControlMethod, MFX_RATECONTROL_CBR);
    }
    if (mfx.MaxKbps) correct.Set(mfx.MaxKbps, std::max(mfx.MaxKbps, mfx.TargetKbps));

    CorrectLayers(m_layers, correct);
    CorrectQuantisers(m_quantisers, correct);
    return m_known ? correct.Result() : MFX_ERR_UNSUPPORTED;
}

void CEncodeParam::Write(mfxVideoParam& param) const {
    const std::span buffers(param.ExtParam, param.NumExtParam);
    param = m_param;
    param.ExtParam = buffers.data();
    param.NumExtParam = static_cast<mfxU16>(buffers.size());
    WriteBuffer(m_layers, param);
    WriteBuffer(m_quantisers, param);
}

Nv12CoderSettings CEncodeParam::GetCoderSettings() const {
    const mfxInfoMFX& mfx = m_param.mfx;
    const mfxFrameInfo& frame = mfx.FrameInfo;
    Nv12CoderSettings settings;
    settings.width = frame.CropW ? frame.CropW : frame.Width;
    settings.height = frame.CropH ? frame.CropH : frame.Height;
    settings.bitrate = mfx.TargetKbps * 1000;
    if (frame.FrameRateExtN && frame.FrameRateExtD) {
        settings.frame_rate = static_cast<double>(frame.FrameRateExtN) / frame.FrameRateExtD;
    }
    const auto layers =
        std::ranges::count_if(m_layers.Layer, [](const auto& layer) { return layer.Scale > 0; });
    settings.temporal_layers = std::max<int32_t>(static_cast<int32_t>(layers), 1);
    settings.slices = std::max<int32_t>(mfx.NumSlice, 1);
    settings.key_interval = mfx.GopPicSize;
    settings.min_qp = m_quantisers.MinQPP;
    if (m_quantisers.MaxQPP) settings.max_qp = m_quantisers.MaxQPP;
    if (mfx.CodecProfile) settings.profile = mfx.CodecProfile & kProfileMask;
    return settings;
}
