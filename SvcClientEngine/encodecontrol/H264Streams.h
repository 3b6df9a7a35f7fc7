#pragma once

namespace torva {

struct ControlInputs;
struct EncodeDecision;
struct Subscriptions;

// H.264 simulcast of a camera or of a screen shared at a high frame rate.
void xGenerateEncodeParam(const ControlInputs& inputs, Subscriptions& subscriptions, EncodeDecision& decision);

}  // namespace torva
