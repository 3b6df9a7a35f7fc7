#include "MediaFiles.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <stdexcept>

#include "LocalFiles.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
#include <libavutil/opt.h>
}

namespace kivtest {
namespace {

constexpr int kBits = 8;  // of a number, as black and white columns from the left

struct Release {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFormatContext* format) const { avformat_free_context(format); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <class T>
using Owned = std::unique_ptr<T, Release>;

void Check(int result) {
    if (result < 0) throw std::runtime_error("FFmpeg call failed: " + std::to_string(result));
}

void PaintScene(AVFrame& frame, int number, const Film& film) {
    const uint32_t type = frame.format == AV_PIX_FMT_RGBA    ? zel::ZelRGBA32
                          : frame.format == AV_PIX_FMT_RGB32 ? zel::ZelBGRA32
                                                             : zel::ZelI420;
    PictureAccess picture(type, film.width, film.height);
    std::copy_n(frame.data, 3, picture.planes);
    std::copy_n(frame.linesize, 3, picture.strides);
    if (type != zel::ZelI420) std::fill_n(frame.data[0], frame.linesize[0] * film.height, uint8_t{255});
    for (uint32_t y = 0; y < picture.height; y++) {
        for (uint32_t x = 0; x < picture.width; x++) picture.Set(x, y, film.scene(x, y, number));
    }
}

void Paint(AVFrame& frame, int number, const Film& film) {
    Check(av_frame_make_writable(&frame));
    const int bytes = frame.format == AV_PIX_FMT_RGBA || frame.format == AV_PIX_FMT_RGB32 ? 4 : 1;
    if (film.scene) return PaintScene(frame, number, film);
    for (int y = 0; y < frame.height; y++) {
        for (int x = 0; x < frame.width * bytes; x++) {
            const bool white = (number >> (x / bytes * kBits / frame.width)) & 1;
            frame.data[0][y * frame.linesize[0] + x] = bytes == 4 ? (white ? 255 : 0) : (white ? 235 : 16);
            if (x % bytes == 3) frame.data[0][y * frame.linesize[0] + x] = static_cast<uint8_t>(film.alpha);
        }
    }
    for (int plane = 1; plane < 3 && frame.data[plane]; plane++) {
        for (int y = 0; y < (frame.height + 1) / 2; y++) {
            uint8_t* const row = frame.data[plane] + y * frame.linesize[plane];
            std::fill_n(row, (frame.width + 1) / 2, uint8_t{128});
            if (plane == 2) std::fill_n(row, frame.width / 4, static_cast<uint8_t>(film.red));
        }
    }
}

}  // namespace

std::string WriteFilm(const Film& film) {
    static int files = 0;
    const std::string path = KivPlatformHome() + "/film " + std::to_string(files++) + "." + film.container;
    av_log_set_level(AV_LOG_QUIET);
    AVFormatContext* made = nullptr;
    Check(avformat_alloc_output_context2(&made, nullptr, film.container, path.c_str()));
    const Owned<AVFormatContext> format(made);
    const AVCodec* const codec = avcodec_find_encoder_by_name(film.encoder);
    const Owned<AVCodecContext> context(avcodec_alloc_context3(codec));
    context->width = film.width;
    context->height = film.height;
    context->pix_fmt = codec->pix_fmts ? codec->pix_fmts[0] : AV_PIX_FMT_YUV420P;
    if (context->pix_fmt == AV_PIX_FMT_RGB24) context->pix_fmt = AV_PIX_FMT_RGBA;
    context->time_base = {1, film.rate};
    context->framerate = {film.rate, 1};
    context->colorspace = static_cast<AVColorSpace>(film.color_space);
    if (film.full_range) context->color_range = AVCOL_RANGE_JPEG;
    context->thread_count = 1;
    context->flags |= AV_CODEC_FLAG_BITEXACT;
    if (format->oformat->flags & AVFMT_GLOBALHEADER) context->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    AVDictionary* options = nullptr;
    Check(av_dict_parse_string(&options, film.options, "=", ":", 0));
    Check(avcodec_open2(context.get(), codec, &options));
    av_dict_free(&options);

    AVStream* const stream = avformat_new_stream(format.get(), nullptr);
    stream->time_base = context->time_base;
    stream->avg_frame_rate = context->framerate;
    Check(avcodec_parameters_from_context(stream->codecpar, context.get()));
    if (film.counterclockwise != 0) {
        auto* const matrix = reinterpret_cast<int32_t*>(
            av_stream_new_side_data(stream, AV_PKT_DATA_DISPLAYMATRIX, 9 * sizeof(int32_t)));
        av_display_rotation_set(matrix, film.counterclockwise);
    }
    format->flags |= AVFMT_FLAG_BITEXACT;
    Check(avio_open(&format->pb, path.c_str(), AVIO_FLAG_WRITE));
    Check(avformat_write_header(format.get(), nullptr));

    const Owned<AVFrame> frame(av_frame_alloc());
    frame->width = film.width;
    frame->height = film.height;
    frame->format = context->pix_fmt;
    Check(av_frame_get_buffer(frame.get(), 0));
    const Owned<AVPacket> packet(av_packet_alloc());
    const auto write = [&](AVFrame* next) {
        Check(avcodec_send_frame(context.get(), next));
        while (avcodec_receive_packet(context.get(), packet.get()) == 0) {
            if (packet->duration == 0) packet->duration = 1;
            av_packet_rescale_ts(packet.get(), context->time_base, stream->time_base);
            packet->stream_index = stream->index;
            Check(av_interleaved_write_frame(format.get(), packet.get()));
        }
    };
    int64_t time = 0;
    for (int number = 0; number < film.count; number++) {
        Paint(*frame, film.first + number, film);
        frame->pts = time;
        frame->pkt_duration = film.durations.empty() ? 1 : film.durations[number];
        time += frame->pkt_duration;
        write(frame.get());
    }
    write(nullptr);
    Check(av_write_trailer(format.get()));
    Check(avio_closep(&format->pb));
    return path;
}

std::string WriteFile(const std::string& name, const std::vector<uint8_t>& bytes) {
    const std::string path = KivPlatformHome() + "/" + name;
    std::filesystem::remove(path);  // some file systems wait for the disk when a file is written anew
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return path;
}

std::vector<uint8_t> ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

int ReadNumber(torva::IKivVideoSample* sample) {
    if (!sample) return -1;
    const PictureAccess picture(sample);
    int number = 0;
    for (uint32_t bit = 0; bit < kBits; bit++) {
        if (picture.Get((2 * bit + 1) * picture.width / (2 * kBits), picture.height / 2).green > 127)
            number |= 1 << bit;
    }
    return number;
}

}  // namespace kivtest
