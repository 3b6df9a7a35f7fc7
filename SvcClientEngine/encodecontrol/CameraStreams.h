#pragma once

#include "KivEncodeParam.h"

namespace torva {

struct ControlInputs;
struct EncodeDecision;
struct KivVideoEncCapability;
struct Subscriptions;

// Decides size, frame rate and what else the codec of a stream needs, and writes it. `demand` is what the
// subscriptions that share the stream admit together; its uMaxBitRate is what the stream gets.
using PictureChoice = void (*)(int32_t stream, const KivVideoEncCapability& demand, const ControlInputs& inputs,
                               const Subscriptions& subscriptions, EncodeDecision& decision);

// Makes one stream for each class in which subscriptions end, from the smallest. `most` is what the codec
// gives.
void GenerateCameraStreams(KivCodecType codec, const KivVideoEncCapability& most, PictureChoice choose_picture,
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
