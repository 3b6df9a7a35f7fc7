#include "CMfxEncoder.h"

#include <algorithm>
#include <utility>

#include "CEncodeParam.h"

namespace {

constexpr mfxU16 kKeyPicture = MFX_FRAMETYPE_I | MFX_FRAMETYPE_REF | MFX_FRAMETYPE_IDR;
constexpr mfxU16 kPicture = MFX_FRAMETYPE_P | MFX_FRAMETYPE_REF;
constexpr int64_t kTicksPerMillisecond = 90;

mfxU64 GetRoom(const mfxBitstream& bitstream) {
    const mfxU64 used = mfxU64{bitstream.DataOffset} + bitstream.DataLength;
    return bitstream.Data && used < bitstream.MaxLength ? bitstream.MaxLength - used : 0;
}

}  // namespace

mfxStatus CMfxEncoder::Query(const mfxVideoParam* in, mfxVideoParam* out) {
    if (!in || !out) return MFX_ERR_NULL_PTR;
    CEncodeParam param(*in);
    const mfxStatus status = param.Correct();
    param.Write(*out);
    return status;
}

mfxStatus CMfxEncoder::QueryIOSurf(const mfxVideoParam* param, mfxFrameAllocRequest* request) {
    if (!param || !request) return MFX_ERR_NULL_PTR;
    if (CEncodeParam(*param).Correct() < 0) return MFX_ERR_INVALID_VIDEO_PARAM;
    *request = {};
    request->Info = param->mfx.FrameInfo;
    request->Info.CropX = 0;
    request->Info.CropY = 0;
    request->Type = MFX_MEMTYPE_FROM_ENCODE | MFX_MEMTYPE_EXTERNAL_FRAME | MFX_MEMTYPE_SYSTEM_MEMORY;
    request->NumFrameMin = 1;
    request->NumFrameSuggested = 1;
    return MFX_ERR_NONE;
}

mfxStatus CMfxEncoder::Init(const mfxVideoParam* param) {
    if (!param) return MFX_ERR_NULL_PTR;
    if (m_coder) return MFX_ERR_UNDEFINED_BEHAVIOR;
    m_coder.emplace();
    const mfxStatus status = Configure(*param);
    if (status < 0) m_coder.reset();
    m_width = param->mfx.FrameInfo.Width;
    m_height = param->mfx.FrameInfo.Height;
    return status;
}

mfxStatus CMfxEncoder::Reset(const mfxVideoParam* param) {
    if (!param) return MFX_ERR_NULL_PTR;
    if (!m_coder) return MFX_ERR_NOT_INITIALIZED;
    const mfxFrameInfo& frame = param->mfx.FrameInfo;
    if (frame.Width > m_width || frame.Height > m_height) return MFX_ERR_INCOMPATIBLE_VIDEO_PARAM;
    return Configure(*param);
}

mfxStatus CMfxEncoder::Configure(const mfxVideoParam& given) {
    CEncodeParam param(given);
    const mfxStatus status = param.Correct();
    if (status < 0 || !m_coder->Configure(param.GetCoderSettings())) return MFX_ERR_INVALID_VIDEO_PARAM;
    m_leastRoom = param.Info().BufferSizeInKB * 1000u;
    return status;
}

mfxStatus CMfxEncoder::Close() {
    if (!m_coder) return MFX_ERR_NOT_INITIALIZED;
    m_coder.reset();
    if (std::exchange(pending, false)) --m_surface->Data.Locked;
    return MFX_ERR_NONE;
}

mfxStatus CMfxEncoder::EncodeFrameAsync(mfxEncodeCtrl* control, mfxFrameSurface1* surface,
                                        mfxBitstream* bitstream, mfxSyncPoint* sync_point) {
    if (!bitstream || !sync_point) return MFX_ERR_NULL_PTR;
    if (!m_coder) return MFX_ERR_NOT_INITIALIZED;
    if (pending) return MFX_WRN_DEVICE_BUSY;
    if (!surface) return MFX_ERR_MORE_DATA;  // none waits for its output
    if (GetRoom(*bitstream) < m_leastRoom) return MFX_ERR_NOT_ENOUGH_BUFFER;
    if (!surface->Data.Y || !surface->Data.UV) return MFX_ERR_UNDEFINED_BEHAVIOR;

    m_control = control;
    m_surface = surface;
    m_bitstream = bitstream;
    ++surface->Data.Locked;
    pending = true;
    *sync_point = this;
    return MFX_ERR_NONE;
}

mfxStatus CMfxEncoder::Finish() {
    pending = false;
    --m_surface->Data.Locked;
    const mfxFrameInfo& info = m_surface->Info;
    const mfxFrameData& data = m_surface->Data;
    ReadRegions();
    const bool key = m_control && m_control->FrameType & (MFX_FRAMETYPE_I | MFX_FRAMETYPE_IDR);
    const auto coded =
        m_coder->Encode({data.Y, data.UV, data.Pitch, info.Width, info.Height},
                        static_cast<int64_t>(data.TimeStamp) / kTicksPerMillisecond, key, m_regions);
    return coded ? Write(*coded) : MFX_ERR_DEVICE_FAILED;
}

void CMfxEncoder::ReadRegions() {
    m_regions.clear();
    if (!m_control) return;
    const auto* regions =
        FindBuffer<mfxExtEncoderROI>(m_control->ExtParam, m_control->NumExtParam, MFX_EXTBUFF_ENCODER_ROI);
    if (!regions) return;
    for (const auto& region : std::span(regions->ROI, std::min<size_t>(regions->NumROI, 256))) {
        if (region.DeltaQP >= 0 || region.Left >= region.Right || region.Top >= region.Bottom) continue;
        m_regions.push_back({region.Left, region.Top, region.Right - region.Left, region.Bottom - region.Top});
    }
}

mfxStatus CMfxEncoder::Write(const CNv12Coder::Coded& coded) {
    if (GetRoom(*m_bitstream) < coded.bytes.size()) return MFX_ERR_NOT_ENOUGH_BUFFER;
    std::ranges::copy(coded.bytes, m_bitstream->Data + m_bitstream->DataOffset + m_bitstream->DataLength);
    m_bitstream->DataLength += static_cast<mfxU32>(coded.bytes.size());
    m_bitstream->TimeStamp = m_surface->Data.TimeStamp;
    m_bitstream->FrameType = coded.key ? kKeyPicture : kPicture;
    m_bitstream->PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
    return MFX_ERR_NONE;
}
