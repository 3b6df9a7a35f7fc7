#pragma once

namespace torva {

struct ControlInputs;
struct EncodeDecision;
struct Subscriptions;

// One AV1 stream for the single subscription of a camera.
void GenerateEncodeParamAV1MainVideo(const ControlInputs& inputs, Subscriptions& subscriptions,
                                     EncodeDecision& decision);
// AV1 simulcast of a camera.
void GenerateEncodeParamAV1VideoSimul(const ControlInputs& inputs, Subscriptions& subscriptions,
                                      EncodeDecision& decision);
// Turns the largest H.264 stream of a screen shared at a high frame rate into an AV1 stream, unless the
// receivers take only a picture in AV1 that is smaller than the next stream's.
void GenerateEncodeParamAV1HFPS(const ControlInputs& inputs, const Subscriptions& subscriptions,
                                EncodeDecision& decision);

}  // namespace torva
