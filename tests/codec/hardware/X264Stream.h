/*
 * Encodes a run of generated pictures with libx264 through libavcodec and returns the packets as
 * access units. Each pass points one reused frame at a new picture's planes, sends it and drains
 * the packets that are ready. A last pass sends null, which makes the encoder give out what it
 * still holds.
 */
#pragma once

#include <string>

#include "CodecSession.h"

extern "C" {
#include <libavutil/opt.h>
}

namespace kivtest {

// Streams as other senders may make them, by x264 with its own parameters ("bframes=2:slices=4").
inline std::vector<AccessUnit> EncodeX264(int width, int height, int count, const std::string& params = "",
                                          uint32_t first_time = 100) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_encoder_by_name("libx264"));
    context->width = width;
    context->height = height;
    context->pix_fmt = AV_PIX_FMT_YUV420P;
    context->time_base = {1, 1000};
    context->framerate = {30, 1};
    context->log_level_offset = 100;
    context->max_b_frames = 0;
    av_opt_set(context->priv_data, "preset", "ultrafast", 0);
    av_opt_set(context->priv_data, "tune", "zerolatency", 0);
    // The caller's parameters stand last, so a repeated key such as scenecut replaces the value
    // set here.
    av_opt_set(context->priv_data, "x264-params", ("scenecut=0:" + params).c_str(), 0);
    EXPECT_EQ(avcodec_open2(context, nullptr, nullptr), 0);
    AVFrame* frame = av_frame_alloc();
    frame->format = context->pix_fmt;
    frame->width = width;
    frame->height = height;
    AVPacket* packet = av_packet_alloc();
    std::vector<AccessUnit> stream;
    for (int i = 0; i <= count; ++i) {
        Picture picture = MakePicture(width, height, i);
        for (int plane = 0; plane < 3; ++plane) {
            // The frame borrows the picture's memory without a reference-counted buffer, so the
            // encoder must copy what it keeps beyond this pass.
            frame->data[plane] = picture.Plane(plane);
            frame->linesize[plane] = plane ? width / 2 : width;
        }
        // With a time base of 1/1000 the default stamps run 100, 133, 166.
        frame->pts = first_time + i * 33;
        avcodec_send_frame(context, i < count ? frame : nullptr);
        while (avcodec_receive_packet(context, packet) == 0) {
            stream.push_back({.time_stamp = static_cast<uint32_t>(packet->pts),
                              .bytes = Bytes(packet->data, packet->data + packet->size)});
            av_packet_unref(packet);
        }
    }
    av_packet_free(&packet);
    std::fill_n(frame->data, 3, nullptr);
    av_frame_free(&frame);
    avcodec_free_context(&context);
    EXPECT_EQ(stream.size(), static_cast<size_t>(count));
    return stream;
}

}  // namespace kivtest
