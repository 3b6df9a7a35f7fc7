/*
 * Runs small synthetic pictures through FFmpeg's encoders and decoders. CodeStream draws moving
 * gradients and returns the packets; DecodeStream feeds such packets to a decoder and collects
 * luma, unregistered SEI data and log lines. The log lines pass through a global list, filled by a
 * callback that CodeStream installs, so DecodeStream reports warnings only after CodeStream has
 * run in the same process.
 */
#include "FFmpegStream.h"

#include <cstdarg>
#include <cstdio>
#include <memory>
#include <stdexcept>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/dict.h>
}

namespace {

constexpr int kWidth = 128;
constexpr int kHeight = 96;
constexpr int kPictures = 5;

// The free functions take the address of a pointer to null it; here that is just the local copy.
struct Release {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

void Check(int result) {
    if (result < 0) throw std::runtime_error("FFmpeg call failed");
}

// The list has no lock, so the codecs below run with one thread.
std::vector<std::string> g_warnings;

void KeepWarnings(void*, int level, const char* format, va_list arguments) {
    char line[200];
    // FFmpeg's levels fall with severity: errors lie below AV_LOG_WARNING and are kept,
    // information lies above it.
    if (level > AV_LOG_WARNING) return;
    // Longer messages are cut to 199 characters.
    vsnprintf(line, sizeof(line), format, arguments);
    g_warnings.push_back(line);
}

}  // namespace

std::vector<ByteVector> CodeStream(const char* encoder, const char* options) {
    av_log_set_callback(KeepWarnings);
    const AVCodec* codec = avcodec_find_encoder_by_name(encoder);
    Owned<AVCodecContext> context(avcodec_alloc_context3(codec));
    context->width = kWidth;
    context->height = kHeight;
    context->pix_fmt = AV_PIX_FMT_YUV420P;
    context->time_base = {1, 30};
    // Without B-frames the packets come in the order of the pictures.
    context->max_b_frames = 0;
    context->thread_count = 1;
    AVDictionary* values = nullptr;
    Check(av_dict_parse_string(&values, options, "=", ":", 0));
    Check(avcodec_open2(context.get(), codec, &values));
    // avcodec_open2 leaves the options it didn't use in the dictionary, which therefore still has
    // to be freed.
    av_dict_free(&values);

    Owned<AVFrame> frame(av_frame_alloc());
    frame->width = kWidth;
    frame->height = kHeight;
    frame->format = context->pix_fmt;
    Check(av_frame_get_buffer(frame.get(), 0));
    Owned<AVPacket> packet(av_packet_alloc());
    std::vector<ByteVector> stream;
    const auto take_packets = [&] {
        while (avcodec_receive_packet(context.get(), packet.get()) == 0) {
            stream.emplace_back(packet->data, packet->data + packet->size);
        }
    };
    for (int i = 0; i < kPictures; ++i) {
        // The encoder may still hold a reference to the last picture's buffer; drawing into it
        // directly would change a picture already sent.
        Check(av_frame_make_writable(frame.get()));
        for (int plane = 0; plane < 3; ++plane) {
            const int shift = plane > 0;
            for (int y = 0; y < kHeight >> shift; ++y) {
                for (int x = 0; x < kWidth >> shift; ++x) {
                    // The slope down the picture grows with i, so the pictures differ. Values wrap
                    // at 256: in picture 3, x = 100 and y = 40 give 200 + 120 = 320, stored as 64.
                    // Rows are linesize apart, which can exceed the width.
                    frame->data[plane][y * frame->linesize[plane] + x] =
                        static_cast<uint8_t>(x * 2 + y * i + plane);
                }
            }
        }
        frame->pts = i;
        Check(avcodec_send_frame(context.get(), frame.get()));
        take_packets();
    }
    // A null frame starts draining; without it, pictures that the encoder holds back would be
    // lost.
    Check(avcodec_send_frame(context.get(), nullptr));
    take_packets();
    return stream;
}

DecodedStream DecodeStream(const char* decoder, const std::vector<ByteVector>& stream) {
    const AVCodec* codec = avcodec_find_decoder_by_name(decoder);
    Owned<AVCodecContext> context(avcodec_alloc_context3(codec));
    context->thread_count = 1;
    Check(avcodec_open2(context.get(), codec, nullptr));
    // Drops what coding and opening logged, so that the result covers decoding alone.
    g_warnings.clear();

    DecodedStream decoded;
    Owned<AVFrame> frame(av_frame_alloc());
    Owned<AVPacket> packet(av_packet_alloc());
    const auto take_pictures = [&] {
        while (avcodec_receive_frame(context.get(), frame.get()) == 0) {
            ByteVector& luma = decoded.pictures.emplace_back();
            for (int y = 0; y < frame->height; ++y) {
                const uint8_t* row = frame->data[0] + y * frame->linesize[0];
                luma.insert(luma.end(), row, row + frame->width);
            }
            // Added even when a picture has no messages, so that its index matches the one in
            // pictures.
            auto& user_data = decoded.user_data.emplace_back();
            for (int i = 0; i < frame->nb_side_data; ++i) {
                const AVFrameSideData& data = *frame->side_data[i];
                if (data.type == AV_FRAME_DATA_SEI_UNREGISTERED)
                    user_data.emplace_back(data.data, data.data + data.size);
            }
        }
    };
    for (const ByteVector& unit : stream) {
        // Allocates the zeroed padding behind the data that FFmpeg's bitstream readers may run
        // into.
        Check(av_new_packet(packet.get(), static_cast<int>(unit.size())));
        std::copy(unit.begin(), unit.end(), packet->data);
        Check(avcodec_send_packet(context.get(), packet.get()));
        // The decoder holds its own reference by now, and the packet is needed for the next unit.
        av_packet_unref(packet.get());
        take_pictures();
    }
    Check(avcodec_send_packet(context.get(), nullptr));
    take_pictures();
    decoded.warnings = std::move(g_warnings);
    return decoded;
}
