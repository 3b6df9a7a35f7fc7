#pragma once

#include <optional>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "MovingPicture.h"

namespace kivtest {

// FFmpeg's decoder as it is.
class Judge {
public:
    Judge() : m_context(avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264))) {
        m_context->thread_count = 1;
        m_context->flags |= AV_CODEC_FLAG_LOW_DELAY;
        m_context->log_level_offset = 100;
        avcodec_open2(m_context, nullptr, nullptr);
    }
    Judge(const Judge&) = delete;
    ~Judge() {
        av_frame_free(&m_frame);
        avcodec_free_context(&m_context);
    }

    // The picture that comes out at once, if it is intact.
    std::optional<Picture> Decode(const Bytes& access_unit) {
        Bytes padded = access_unit;
        padded.resize(padded.size() + AV_INPUT_BUFFER_PADDING_SIZE);
        AVPacket* packet = av_packet_alloc();
        packet->data = padded.data();
        packet->size = static_cast<int>(access_unit.size());
        const bool accepted = avcodec_send_packet(m_context, packet) == 0;
        av_packet_free(&packet);
        if (!accepted || avcodec_receive_frame(m_context, m_frame) != 0 || m_frame->decode_error_flags)
            return {};
        Picture picture(m_frame->width, m_frame->height);
        picture.CopyFrom(m_frame->data, m_frame->linesize[0], m_frame->linesize[1]);
        return picture;
    }

    // As the stream declares them: with how many references, and the level.
    int References() const { return m_context->refs; }
    int Level() const { return m_context->level; }

private:
    AVCodecContext* m_context;
    AVFrame* m_frame = av_frame_alloc();
};

}  // namespace kivtest
