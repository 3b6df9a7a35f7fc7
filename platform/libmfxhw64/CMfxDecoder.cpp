#include "CMfxDecoder.h"

#include <utility>

#include <libyuv/planar_functions.h>

#include "CCorrector.h"
#include "CReferenceTracker.h"

namespace {

constexpr mfxU16 kSurfaces = 3;  // for the reference, the picture in work and the one that is shown

mfxU16 Align(int32_t side) {
    return static_cast<mfxU16>((side + 15) & ~15);
}

void CorrectDecodeParam(mfxVideoParam& param, CCorrector& correct) {
    mfxFrameInfo& frame = param.mfx.FrameInfo;
    correct.Demand(param.mfx.CodecId, param.mfx.CodecId == MFX_CODEC_AVC);
    correct.Demand(param.IOPattern, param.IOPattern == MFX_IOPATTERN_OUT_SYSTEM_MEMORY);
    correct.Demand(frame.FourCC, frame.FourCC == MFX_FOURCC_NV12);
    correct.Demand(frame.ChromaFormat, frame.ChromaFormat == MFX_CHROMAFORMAT_YUV420);
    correct.Demand(frame.BitDepthLuma, frame.BitDepthLuma <= 8);
    correct.Demand(frame.Width, frame.Width > 0 && frame.Width % 16 == 0);
    correct.Demand(frame.Height, frame.Height > 0 && frame.Height % 16 == 0);
    correct.Limit<mfxU16>(param.AsyncDepth, 0, 1);
}

bool IsValid(const mfxVideoParam& param) {
    CCorrector correct;
    mfxVideoParam copy = param;
    CorrectDecodeParam(copy, correct);
    return correct.Result() >= 0;
}

mfxU16 GetCorruption(int32_t state) {
    if (state == 0) return 0;
    return state & CODEC_STATE_BITSTREAM_ERROR ? MFX_CORRUPTION_MAJOR : MFX_CORRUPTION_REFERENCE_FRAME;
}

}  // namespace

mfxStatus CMfxDecoder::DecodeHeader(const mfxBitstream* bitstream, mfxVideoParam* param) {
    if (!bitstream || !bitstream->Data || !param) return MFX_ERR_NULL_PTR;
    CReferenceTracker headers;
    headers.Read({bitstream->Data + bitstream->DataOffset, bitstream->DataLength});
    const SequenceParameterSet* sps = headers.GetSps();
    if (!sps) return MFX_ERR_MORE_DATA;

    param->mfx.CodecProfile = static_cast<mfxU16>(sps->profile);
    param->mfx.CodecLevel = static_cast<mfxU16>(sps->level);
    mfxFrameInfo& frame = param->mfx.FrameInfo;
    frame = {};
    frame.FourCC = MFX_FOURCC_NV12;
    frame.Width = Align(sps->width);
    frame.Height = Align(sps->height);
    frame.CropW = static_cast<mfxU16>(sps->width);
    frame.CropH = static_cast<mfxU16>(sps->height);
    frame.ChromaFormat = static_cast<mfxU16>(sps->chroma_format);
    frame.BitDepthLuma = static_cast<mfxU16>(sps->luma_bits);
    frame.BitDepthChroma = static_cast<mfxU16>(sps->chroma_bits);
    frame.PicStruct = sps->frames_only ? MFX_PICSTRUCT_PROGRESSIVE : MFX_PICSTRUCT_UNKNOWN;
    frame.FrameRateExtN = 30;
    frame.FrameRateExtD = 1;
    return MFX_ERR_NONE;
}

mfxStatus CMfxDecoder::Query(const mfxVideoParam* in, mfxVideoParam* out) {
    if (!in || !out) return MFX_ERR_NULL_PTR;
    *out = *in;
    CCorrector correct;
    CorrectDecodeParam(*out, correct);
    return correct.Result();
}

mfxStatus CMfxDecoder::QueryIOSurf(const mfxVideoParam* param, mfxFrameAllocRequest* request) {
    if (!param || !request) return MFX_ERR_NULL_PTR;
    if (!IsValid(*param)) return MFX_ERR_INVALID_VIDEO_PARAM;
    *request = {};
    request->Info = param->mfx.FrameInfo;
    request->Type = MFX_MEMTYPE_FROM_DECODE | MFX_MEMTYPE_EXTERNAL_FRAME | MFX_MEMTYPE_SYSTEM_MEMORY;
    request->NumFrameMin = kSurfaces;
    request->NumFrameSuggested = kSurfaces;
    return MFX_ERR_NONE;
}

mfxStatus CMfxDecoder::Init(const mfxVideoParam* param) {
    if (!param) return MFX_ERR_NULL_PTR;
    if (m_decoder) return MFX_ERR_UNDEFINED_BEHAVIOR;
    if (!IsValid(*param)) return MFX_ERR_INVALID_VIDEO_PARAM;
    CodecDecoderOpenRecord record{};
    record.target_layer = UINT8_MAX;
    record.error_concealment = 7;
    m_decoder.emplace();
    if (m_decoder->Open(&record) != CODEC_OK) {
        m_decoder.reset();
        return MFX_ERR_DEVICE_FAILED;
    }
    m_frame = param->mfx.FrameInfo;
    return MFX_ERR_NONE;
}

mfxStatus CMfxDecoder::Close() {
    if (!m_decoder) return MFX_ERR_NOT_INITIALIZED;
    m_decoder.reset();
    m_input.Clear();
    m_picture.reset();
    for (mfxFrameSurface1** surface : {&m_work, &m_reference}) {
        if (*surface) --std::exchange(*surface, nullptr)->Data.Locked;
    }
    pending = false;
    return MFX_ERR_NONE;
}

mfxStatus CMfxDecoder::DecodeFrameAsync(mfxBitstream* bitstream, mfxFrameSurface1* work,
                                        mfxFrameSurface1** output, mfxSyncPoint* sync_point) {
    if (!work || !output || !sync_point) return MFX_ERR_NULL_PTR;
    if (!m_decoder) return MFX_ERR_NOT_INITIALIZED;
    if (pending) return MFX_WRN_DEVICE_BUSY;
    if (work->Data.Locked) return MFX_ERR_MORE_SURFACE;
    if (!work->Data.Y || !work->Data.UV || work->Data.Pitch < m_frame.Width) return MFX_ERR_LOCK_MEMORY;
    if (work->Info.Width < m_frame.Width || work->Info.Height < m_frame.Height) {
        return MFX_ERR_INVALID_VIDEO_PARAM;
    }

    if (bitstream && bitstream->DataLength > 0) {
        m_input.Append({bitstream->Data + bitstream->DataOffset, bitstream->DataLength}, bitstream->TimeStamp);
    }
    const bool found =
        m_picture || FindPicture(!bitstream || bitstream->DataFlag & MFX_BITSTREAM_COMPLETE_FRAME);
    if (found && (m_picture->info.width > m_frame.Width || m_picture->info.height > m_frame.Height)) {
        // The caller has to open the decoder anew, with these very bytes.
        m_input.Clear();
        m_picture.reset();
        return MFX_ERR_INCOMPATIBLE_VIDEO_PARAM;
    }
    if (bitstream) {
        bitstream->DataOffset += std::exchange(bitstream->DataLength, 0);
    }
    if (!found) return MFX_ERR_MORE_DATA;

    const auto width = static_cast<mfxU16>(m_picture->info.width);
    const auto height = static_cast<mfxU16>(m_picture->info.height);
    if (width != m_frame.CropW || height != m_frame.CropH) {
        m_frame.CropW = width;
        m_frame.CropH = height;
        return MFX_WRN_VIDEO_PARAM_CHANGED;
    }
    work->Info = m_frame;
    work->Data.TimeStamp = m_picture->info.output_time_stamp;
    work->Data.Corrupted = m_picture->corrupted;
    ++work->Data.Locked;
    m_work = work;
    pending = true;
    *output = work;
    *sync_point = this;
    return MFX_ERR_NONE;
}

bool CMfxDecoder::FindPicture(bool complete) {
    while (const auto unit = m_input.Take(complete)) {
        if (Decode(*unit)) return true;
    }
    return false;
}

bool CMfxDecoder::Decode(const CAccessUnits::Unit& unit) {
    Picture picture{};
    picture.info.input_time_stamp = unit.time_stamp;
    m_decoder->DecodeFrame2(unit.bytes.data(), static_cast<int32_t>(unit.bytes.size()), picture.planes,
                            &picture.info);
    picture.corrupted = GetCorruption(m_decoder->DecodeFrame2(nullptr, 0, picture.planes, &picture.info));
    if (picture.info.status != 1) return false;
    m_picture = picture;
    return true;
}

mfxStatus CMfxDecoder::Finish() {
    pending = false;
    const auto& [planes, info, corrupted] = *m_picture;
    const mfxFrameData& data = m_work->Data;
    libyuv::CopyPlane(planes[0], info.luma_stride, data.Y, data.Pitch, info.width, info.height);
    libyuv::MergeUVPlane(planes[1], info.chroma_stride, planes[2], info.chroma_stride, data.UV, data.Pitch,
                         (info.width + 1) / 2, (info.height + 1) / 2);
    m_picture.reset();
    if (m_reference) --m_reference->Data.Locked;
    m_reference = std::exchange(m_work, nullptr);
    return MFX_ERR_NONE;
}
