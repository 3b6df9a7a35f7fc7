#pragma once

#include "KivEncodeParam.h"

namespace torva {

struct ControlInputs;
struct EncodeDecision;
struct Subscriptions;

// What the subscriptions that share a stream admit together. A generator starts from the most that it makes.
struct StreamDemand {
    uint32_t bitrate = 0;
    uint32_t max_fps = 30;
    uint32_t max_width = 10000;
    uint32_t max_height = 10000;
    // H.264
    uint32_t profile_level_id = 0;
    uint32_t max_mbps = 0;
    uint32_t max_frame_size = 0;
    // AV1
    uint32_t level = 0;
    uint32_t max_pic_size = 0;
    uint64_t max_decode_rate = 0;
};

// Decides size, frame rate and bitrate of a stream, and what else its codec needs, and writes them.
using PictureChoice = void (*)(int32_t stream, const StreamDemand& demand, const ControlInputs& inputs,
                               const Subscriptions& subscriptions, EncodeDecision& decision);

// Makes one stream for each class in which subscriptions end, from the smallest.
void GenerateCameraStreams(KivCodecType codec, const StreamDemand& most, PictureChoice choose_picture,
                           const ControlInputs& inputs, Subscriptions& subscriptions, EncodeDecision& decision);

// Ends a record of `count` streams: each is paced out with its share of the uplink.
void FinishCameraStreams(int32_t count, uint32_t total_bitrate, const ControlInputs& inputs,
                         EncodeDecision& decision);

// Gives the streams from first to last the shape of the source. Which side yields is decided by the last one.
void xFitToSourceAspect(int32_t first, int32_t last, const ControlInputs& inputs, EncodeDecision& decision);

// Compares the largest stream with the subscriptions and finds what holds it back.
void MeasureResolutionLimit(const ControlInputs& inputs, const Subscriptions& subscriptions,
                            EncodeDecision& decision);

}  // namespace torva
