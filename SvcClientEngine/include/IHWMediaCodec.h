#pragma once

#include <cstddef>

#include "IPnUnknown.h"
#include "KivViewInfo.h"

// How hosts bring hardware decoders of their own. The engine takes the stream apart and hands over access
// units; pictures come back through the sink, on any thread.
namespace zel {

// A picture answers QueryInterface for this id with an interface like torva::IKivVideoSample.
constexpr torva::KivIid kHWMediaFrameIid{
    0x8ABF343D, 0x0E11, 0x4825, {0xA0, 0xB5, 0xD9, 0xEB, 0x5E, 0x96, 0xA5, 0x29}};

constexpr uint32_t kHWMediaMostPps = 128;
constexpr uint32_t kHWMediaMostSetBytes = 1024;  // of an SPS or PPS

// Each set with its start code; valid during the call.
struct HWMediaCodecParamSets {
    uint32_t width;  // as the SPS says
    uint32_t height;
    const uint8_t (*pps)[kHWMediaMostSetBytes];  // kHWMediaMostPps places
    const uint8_t* sps;
    const uint32_t* pps_lengths;
    uint32_t sps_length;
    uint32_t pps_count;
};
static_assert(sizeof(HWMediaCodecParamSets) == 40);
static_assert(offsetof(HWMediaCodecParamSets, pps) == 8);
static_assert(offsetof(HWMediaCodecParamSets, sps_length) == 32);

// The engine's. Not to be called any more once the decoder's Destroy has returned.
class IHWMediaCodecSink {
public:
    virtual ~IHWMediaCodecSink() = default;
    virtual KivResult OnDecodedFrame(torva::IPnUnknown* frame) = 0;  // the caller keeps its reference
    virtual KivResult OnRequestKeyFrame(uint32_t needed) = 0;        // 0: not
};

// The host's. Calls come from one thread at a time, SetSink(null) and Destroy maybe from another one than those
// before, but never from within a call to a sink.
class IHWMediaCodec {
public:
    virtual KivResult Reserved0() = 0;
    virtual KivResult SetSink(IHWMediaCodecSink* sink) = 0;
    virtual KivResult SetParamSets(const HWMediaCodecParamSets* sets) = 0;
    // The next access unit's views. Both values are the source's, as the receive channel knows them.
    virtual KivResult SetFrameInfo(uint32_t time_stamp, uint32_t csi, uint32_t vid,
                                   const torva::KivViewInfo* view) = 0;
    // NAL units, each with its start code. Not ZEL_S_OK: the sender is asked for a key frame.
    virtual KivResult DecodeFrame(const uint8_t* data, uint32_t length, uint32_t time_stamp) = 0;
    virtual KivResult Reserved5() = 0;
    virtual KivResult Destroy() = 0;  // the last call

protected:
    ~IHWMediaCodec() = default;
};

}  // namespace zel

// Makes a hardware decoder of the host's, which gives its pictures to the sink. *out stays null when there is
// none for that codec. One call at a time in the process, during which registering waits, too: the host may
// hold no lock over a call to the engine that it takes in here.
using HWMediaCodecFactory = void (*)(const char* codec, zel::IHWMediaCodec** out, zel::IHWMediaCodecSink* sink);
