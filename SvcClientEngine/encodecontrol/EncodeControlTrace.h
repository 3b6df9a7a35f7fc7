/*
 * Declares functions that take the values behind encode decisions and return nothing, which keeps
 * long log lines out of the code that decides. The structures come in by const reference, so these
 * signatures offer no way to change a subscription or a decision on its way to the log. The H.264
 * camera path calls them at several stages: when a model prediction is used, when a stream's
 * picture has been stored, and when the whole record is finished. A call shows the record as it
 * stands at that moment, so moving a call changes what its line means.
 */
#pragma once

#include <cstdint>

#include "KivLog.h"
#include "KivSourceTag.h"

// Log lines that carry many values. Short ones stand where they are written.
namespace torva {

// Names are enough here because the structures are passed by reference only; a caller that reads
// their members needs the full definitions.
struct AreaLimit;
struct AV1Level;
struct BitrateAllocation;
struct ControlInputs;
struct EncodeDecision;
struct KivEncodeParam;
struct KivVideoEncCapability;
struct PictureFormat;
struct ShareSize;
struct Subscriptions;
struct UplinkLimits;

// Ends in the scope operator so that a method's name can follow directly.
inline constexpr char kLogHead[] = "[Encode Control] CKivEncodeControllerSimul::";

// Subscriptions
void TraceTakenSubscription(int32_t source_type, const KivVideoEncCapability& taken);
void TraceValidatedSubscriptions(const Subscriptions& subscriptions);
void TraceAllocation(bool av1, const ControlInputs& inputs, const Subscriptions& subscriptions,
                     const BitrateAllocation& allocation);

// Camera streams
void TraceModelStep(uint32_t bitrate, int32_t rung, int32_t predicted, uint32_t lowest);
// `format` is the picture before it is capped to the subscribed width and height, while `param`
// holds what was stored, so the two sizes may differ.
void TraceH264Stream(int32_t stream, const KivVideoEncCapability& demand, const PictureFormat& format,
                     const KivEncodeParam& param);
void TraceAV1SimulcastStream(int32_t stream, const KivVideoEncCapability& demand, const KivEncodeParam& param);
void TraceAV1MainVideo(const KivVideoEncCapability& demand, const KivEncodeParam& param);
void TraceAV1HighFpsShare(int32_t stream, uint32_t pixels, bool down_sample, const KivEncodeParam& param);
void xTraceStreamInformation(int32_t source_type, const KivEncodeParam& param);
void TraceHandedOutStream(int32_t stream, int32_t source_type, uint32_t max_payload_size,
                          uint32_t max_nal_unit_size, const KivEncodeParam& param, const void* controller);

// Shared screens
void TraceShareSize(const ShareSize& size, const AreaLimit& area, uint32_t max_width, uint32_t max_height,
                    const ControlInputs& inputs);
void TraceH264ShareLimits(uint32_t max_width, uint32_t max_height, uint32_t max_mbps, uint32_t max_frame_size,
                          const UplinkLimits& uplink, const ControlInputs& inputs,
                          const KivVideoEncCapability& subscription);
void TraceAV1ShareLimits(uint32_t max_width, uint32_t max_height, uint32_t max_pixels, const AV1Level& level,
                         const UplinkLimits& uplink, const ControlInputs& inputs,
                         const KivVideoEncCapability& subscription);
void TraceH264ShareFrameRate(uint32_t max_mbps, const ShareSize& size, const UplinkLimits& uplink,
                             const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                             const EncodeDecision& decision);
void TraceAV1ShareFrameRate(uint32_t max_decode_rate, const ShareSize& size, const UplinkLimits& uplink,
                            const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                            const EncodeDecision& decision);
void TraceLegacyAV1Share(const EncodeDecision& decision);
void TraceShareDecision(const ControlInputs& inputs, const KivVideoEncCapability& subscription,
                        const EncodeDecision& decision);

}  // namespace torva
