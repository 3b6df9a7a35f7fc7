#include "CSvcDecoder.h"

#include <algorithm>
#include <utility>

#include "Guard.h"
#include "MetadataKind.h"
#include "Microseconds.h"
#include "NalUnits.h"

namespace {

constexpr int64_t kMaxPixels = 1 << 25;
constexpr int kSilent = 100;  // levels above whatever is shown
constexpr uint32_t kAveragedPictures = 32;

// Forged parameter sets may promise it and mean another format to the codec.
bool IsI420(const AVFrame& picture) {
    return picture.format == AV_PIX_FMT_YUV420P || picture.format == AV_PIX_FMT_YUVJ420P;
}

}  // namespace

int32_t CSvcDecoder::Open(const CodecDecoderOpenRecord* record) {
    return GuardCall("CodecDecoder::Open", [&]() -> int32_t {
        if (!record || m_open) return CODEC_E_INVALID;
        m_parseOnly = record->parse_only != 0;
        m_conceal = record->error_concealment != 0;
        if (!OpenCodec()) return CODEC_E_FAILED;
        m_open = true;
        return CODEC_OK;
    });
}

bool CSvcDecoder::OpenCodec() {
    const AVCodec* codec = avcodec_find_decoder(AV_CODEC_ID_H264);
    m_codec.reset(avcodec_alloc_context3(codec));
    m_frame.reset(av_frame_alloc());
    m_packet.reset(av_packet_alloc());
    if (!m_codec || !m_frame || !m_packet) return false;
    m_codec->thread_count = 1;
    m_codec->flags |= AV_CODEC_FLAG_LOW_DELAY | AV_CODEC_FLAG_OUTPUT_CORRUPT;
    m_codec->err_recognition |= AV_EF_AGGRESSIVE;
    m_codec->max_pixels = kMaxPixels;
    m_codec->log_level_offset = kSilent;
    // Whoever only parses wants to know whether a picture is whole, not what it shows.
    if (m_parseOnly) m_codec->skip_idct = m_codec->skip_loop_filter = AVDISCARD_ALL;
    return avcodec_open2(m_codec.get(), codec, nullptr) == 0;
}

int32_t CSvcDecoder::Close() {
    return GuardCall("CodecDecoder::Close", [&]() -> int32_t {
        m_packet.reset();
        m_frame.reset();
        m_codec.reset();
        m_tracker = {};
        m_inputSize = 0;
        m_lastIntact = -1;
        m_marked = false;
        m_open = false;
        return CODEC_OK;
    });
}

void CSvcDecoder::Dispose(int32_t destroy) {
    if (destroy) delete this;
}

int32_t CSvcDecoder::KeepInput(const uint8_t* data, int32_t length, uint64_t time_stamp) {
    if (length <= 0) return CODEC_STATE_BITSTREAM_ERROR;
    if (m_frame) av_frame_unref(m_frame.get());
    m_input.resize(size_t(length) + AV_INPUT_BUFFER_PADDING_SIZE);
    std::fill(std::copy_n(data, length, m_input.begin()), m_input.end(), 0);
    m_inputSize = length;
    m_inputTimeStamp = time_stamp;
    return 0;
}

int32_t CSvcDecoder::DecodeFrame2(const uint8_t* data, int32_t length, uint8_t* planes[3],
                                  CodecPictureInfo* info) {
    if (info) info->status = 0;
    return GuardCall("CodecDecoder::DecodeFrame2", [&]() -> int32_t {
        if (!m_open || m_parseOnly || !planes || !info) return CODEC_STATE_BITSTREAM_ERROR;
        std::fill_n(planes, 3, nullptr);
        if (data) return KeepInput(data, length, info->input_time_stamp);
        return m_inputSize > 0 ? Report(Decode(planes, *info)) : 0;
    });
}

int32_t CSvcDecoder::Decode(uint8_t* planes[3], CodecPictureInfo& info) {
    const int64_t start = GetMicroseconds();
    const std::span<const uint8_t> access_unit(m_input.data(), std::exchange(m_inputSize, 0));
    m_marked = false;
    if (const int32_t state = m_tracker.Read(access_unit)) return state;

    const auto [has_picture, broken] = Feed(access_unit);
    if (has_picture && !IsI420(*m_frame)) return CODEC_STATE_DATA_NOT_SUPPORTED;
    if (!m_tracker.GetPicture().coded) return 0;

    // Streams with reordered pictures give the first ones later.
    const int32_t state = JudgePicture(broken);
    if (has_picture) {
        ReportContent();
        UpdateStatistics(GetMicroseconds() - start);
        if (state == 0 || m_conceal) OutputPicture(planes, info);
    }
    return state;
}

CSvcDecoder::Outcome CSvcDecoder::Feed(std::span<const uint8_t> access_unit) {
    m_packet->data = m_input.data();
    m_packet->size = static_cast<int>(access_unit.size());
    m_packet->pts = static_cast<int64_t>(m_inputTimeStamp);
    const bool accepted = avcodec_send_packet(m_codec.get(), m_packet.get()) == 0;
    const bool has_picture = avcodec_receive_frame(m_codec.get(), m_frame.get()) == 0;
    return {has_picture, !accepted || (has_picture && m_frame->decode_error_flags != 0)};
}

int32_t CSvcDecoder::Report(int32_t state) {
    if (std::exchange(m_lastState, state) != state) {
        m_trace.Write(CTrace::kInfo, "picture %u of period %u: state %d", m_tracker.GetPicture().frame_num,
                      m_tracker.GetPicture().idr_pic_id, state);
    }
    return state;
}

int32_t CSvcDecoder::JudgePicture(bool broken) {
    if (broken) m_tracker.MarkDamaged();
    const CReferenceTracker::Picture& picture = m_tracker.GetPicture();
    if (!picture.damaged) {
        m_lastIntact = static_cast<int32_t>(picture.frame_num);
        m_marked = picture.key || picture.long_term;
        return 0;
    }
    if (picture.key) m_lastIntact = -1;
    if (m_tracker.GetLossState() == CODEC_LOSS_CONTAINED) return CODEC_STATE_PASSING_DAMAGE;
    return broken ? CODEC_STATE_BITSTREAM_ERROR : CODEC_STATE_REFERENCE_LOST;
}

void CSvcDecoder::OutputPicture(uint8_t* planes[3], CodecPictureInfo& info) {
    std::copy_n(m_frame->data, 3, planes);
    info.status = 1;
    info.output_time_stamp = static_cast<uint64_t>(m_frame->pts);
    info.width = m_frame->width;
    info.height = m_frame->height;
    info.format = CODEC_FORMAT_I420;
    info.luma_stride = m_frame->linesize[0];
    info.chroma_stride = m_frame->linesize[1];
}

void CSvcDecoder::ReportContent() const {
    if (!m_content.function) return;
    const torva::MetadataIdentifier& wanted = torva::GetMetadataIdentifier(torva::SEI_CONTENT_INFO);
    for (const AVFrameSideData* side : std::span(m_frame->side_data, m_frame->nb_side_data)) {
        const std::span data(side->data, side->size);
        if (side->type != AV_FRAME_DATA_SEI_UNREGISTERED || data.size() < wanted.size() + 2) continue;
        if (!std::equal(wanted.begin(), wanted.end(), data.begin())) continue;
        // Four bits that say nothing, then the value.
        const uint8_t* payload = &data[wanted.size()];
        m_content.function(m_content.context, (payload[0] & 0x0Fu) << 4 | payload[1] >> 4);
    }
}

void CSvcDecoder::UpdateStatistics(int64_t microseconds) {
    const CReferenceTracker::Picture& picture = m_tracker.GetPicture();
    m_statistics.width = static_cast<uint32_t>(m_frame->width);
    m_statistics.height = static_cast<uint32_t>(m_frame->height);
    m_statistics.damaged_pictures += picture.damaged;
    m_statistics.key_pictures += picture.key;
    m_statistics.luma_qp = picture.quantiser;
    const int64_t pictures = std::min(++m_statistics.decoded_pictures, kAveragedPictures);
    const int64_t average = m_statistics.average_decode_us;
    m_statistics.average_decode_us = static_cast<uint32_t>(average + (microseconds - average) / pictures);
}

int32_t CSvcDecoder::DecodeParser(const uint8_t* data, int32_t length, CodecParseInfo* info) {
    if (info) info->nal_count = 0;
    return GuardCall("CodecDecoder::DecodeParser", [&]() -> int32_t {
        if (!m_open || !m_parseOnly || !info) return CODEC_STATE_BITSTREAM_ERROR;
        if (data) return KeepInput(data, length, info->input_time_stamp);
        return m_inputSize > 0 ? Report(Parse(*info)) : 0;
    });
}

int32_t CSvcDecoder::Parse(CodecParseInfo& info) {
    std::span<const uint8_t> access_unit(m_input.data(), std::exchange(m_inputSize, 0));
    m_marked = false;
    if (const int32_t state = m_tracker.Read(access_unit)) return state;
    const bool broken = Feed(access_unit).broken;
    if (m_tracker.GetPicture().coded) {
        if (const int32_t state = JudgePicture(broken)) return state;
    }

    m_units.clear();
    m_unitLengths.clear();
    for (auto unit = TakeNalUnit(access_unit); !unit.empty(); unit = TakeNalUnit(access_unit)) {
        m_units.insert(m_units.end(), kStartCode.begin(), kStartCode.end());
        m_units.insert(m_units.end(), unit.begin(), unit.end());
        m_unitLengths.push_back(static_cast<int32_t>(kStartCode.size() + unit.size()));
    }
    info.nal_count = static_cast<int32_t>(m_unitLengths.size());
    info.nal_lengths = m_unitLengths.data();
    info.nal_units = m_units.data();
    info.output_time_stamp = m_inputTimeStamp;
    if (const SequenceParameterSet* sps = m_tracker.GetSps()) {
        info.iSpsWidthInPixel = sps->width;
        info.iSpsHeightInPixel = sps->height;
    }
    return 0;
}
