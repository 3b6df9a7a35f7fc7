#pragma once

#include "KivEncodeParam.h"

namespace torva {

struct ControlInputs;
struct EncodeDecision;
struct KivVideoEncCapability;

constexpr uint32_t kMaxAV1Side = 8192;
constexpr uint32_t kBitrateForRGB = 4000000;

// A shared screen is one stream. Three generators make it: two under the new control of normal sharing, by
// codec, and one that serves both codecs without it.
void xGenerateShareParamH264ForDS(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                                  EncodeDecision& decision);
void xGenerateShareParamAV1ForDS(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                                 EncodeDecision& decision);
void xGenerateEncodeParamForDSLegacy(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                                     EncodeDecision& decision);

// The rest is common to them. They decide the frame rate, then the highest bitrate, then write the stream.
void DecideShareBitrate(uint32_t width, uint32_t height, const ControlInputs& inputs,
                        const KivVideoEncCapability& subscription, EncodeDecision& decision);
void WriteShareStream(uint32_t width, uint32_t height, const ControlInputs& inputs,
                      const KivVideoEncCapability& subscription, EncodeDecision& decision);
void TurnIntoAV1(uint32_t level, const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                 KivEncodeParam& param);

}  // namespace torva
