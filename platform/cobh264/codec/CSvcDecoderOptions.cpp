#include "CSvcDecoder.h"
#include "Guard.h"

int32_t CSvcDecoder::SetParam(int32_t option, const void* value) {
    return GuardCall("CodecDecoder::SetParam",
                     [&] { return value ? ApplyOption(option, value) : CODEC_E_INVALID; });
}

int32_t CSvcDecoder::GetParam(int32_t option, void* value) {
    return GuardCall("CodecDecoder::GetParam",
                     [&] { return value ? ReadOption(option, value) : CODEC_E_INVALID; });
}

int32_t CSvcDecoder::ApplyOption(int32_t option, const void* value) {
    switch (option) {
        case DECODER_OPTION_FRAME_NUM:
        case DECODER_OPTION_PARSER_FIRST:
        case DECODER_OPTION_PARSER_FIRST + 1:
        case DECODER_OPTION_PARSER_LAST:
            return CODEC_OK;
        case DECODER_OPTION_ERROR_CON_IDC:
            m_conceal = *static_cast<const uint32_t*>(value) != 0;
            return CODEC_OK;
        case DECODER_OPTION_TRACE_LEVEL:
            m_trace.SetMask(*static_cast<const int32_t*>(value));
            return CODEC_OK;
        case DECODER_OPTION_TRACE_CALLBACK:
            m_trace.SetCallback(*static_cast<const CodecTraceCallback*>(value));
            return CODEC_OK;
        case DECODER_OPTION_EXTERNAL_TRACE_THIS_SINK:
            m_trace.SetContext(const_cast<void*>(value));
            return CODEC_OK;
        case DECODER_OPTION_SHARP_INFO_CALLBACK:
            m_content = *static_cast<const CodecContentCallback*>(value);
            return CODEC_OK;
        default:
            return CODEC_E_INVALID;
    }
}

int32_t CSvcDecoder::ReadOption(int32_t option, void* value) const {
    const CReferenceTracker::Picture& picture = m_tracker.GetPicture();
    const SequenceParameterSet* sps = m_tracker.GetSps();
    switch (option) {
        case DECODER_OPTION_LOSS_STATE:
            *static_cast<int32_t*>(value) = m_tracker.GetLossState();
            return CODEC_OK;
        case DECODER_OPTION_FRAME_NUM:
            *static_cast<int32_t*>(value) = m_lastIntact;
            return CODEC_OK;
        case DECODER_OPTION_IDR_PIC_ID:
            *static_cast<uint32_t*>(value) = picture.idr_pic_id;
            return CODEC_OK;
        case DECODER_OPTION_LTR_MARKING_FLAG:
            *static_cast<uint32_t*>(value) = m_marked;
            return CODEC_OK;
        case DECODER_OPTION_LTR_MARKED_FRAME_NUM:
            *static_cast<int32_t*>(value) = m_marked ? static_cast<int32_t>(picture.frame_num) : -1;
            return CODEC_OK;
        case DECODER_OPTION_STATISTICS:
            *static_cast<CodecDecoderStatistics*>(value) = m_statistics;
            return CODEC_OK;
        case DECODER_OPTION_PICTURE_EXTENSION:
            *static_cast<CodecPictureExtension*>(value) = {picture.frame_num, picture.idr_pic_id, picture.key};
            return CODEC_OK;
        case DECODER_OPTION_PROFILE:
            *static_cast<uint32_t*>(value) = sps ? sps->profile << 8 | sps->level : 0;
            return CODEC_OK;
        case DECODER_OPTION_KEY_PICTURE_LOST:
            *static_cast<int32_t*>(value) = picture.damaged && m_tracker.GetLossState() != CODEC_LOSS_CONTAINED;
            return CODEC_OK;
        case DECODER_OPTION_SIDE_DATA:
            *static_cast<uint64_t*>(value) = 0;
            return CODEC_OK;
        case DECODER_OPTION_VIDEO_SIGNAL:
            *static_cast<CodecVideoSignal*>(value) = sps ? sps->signal : CodecVideoSignal{};
            return CODEC_OK;
        default:
            return CODEC_E_INVALID;
    }
}
