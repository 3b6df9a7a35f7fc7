#pragma once

#include "IPnUnknown.h"

namespace torva {

struct KivTranscoderParam;
struct KivTranscoderStatistics;
struct KivVideoFormat;

// Gets what a transcoder encodes. It is not referenced, and is called without a lock inside a call that the
// host makes to the transcoder: it may call anything there, end it and give back its last reference.
class IKivTranscoderSink {
public:
    virtual ~IKivTranscoderSink() = default;
    // A unit without its start code, as IKivVideoTransport gets it; `kind` is 0.
    virtual KivResult OnTranscodedUnit(uint32_t kind, const KivVideoFormat* format, const uint8_t* data,
                                       uint32_t length, uint32_t flags) = 0;
};

// What SetOption takes, through a pointer to which value.
enum KivTranscoderOption : uint32_t {
    TRASCODER_OPTION_HW_ENC = 1,        // uint8_t: encode in hardware, if there is any
    TRASCODER_OPTION_MULTI_THREAD = 3,  // uint16_t: threads of the encoder
};

// Makes one encoded stream of up to eight, which come encoded or as pictures. They are decoded, composed and
// encoded on the threads that call.
//
// A stream's data come from one thread, in order; other streams', and Process, may come from others. What
// changes something (Init to RemoveInputStream, SetOption) comes from one thread at a time. A host may hold a
// lock of its own in all these calls, and take it in its sink.
class IKivTranscoder : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x24366B2D, 0x73A7, 0x41AD, {0xAA, 0x3C, 0x4F, 0x1D, 0xE4, 0xB1, 0x33, 0x11}};

    // Begins anew, without the streams of before. What comes out goes to the sink until Uninit; null: nowhere.
    virtual KivResult Init(const KivTranscoderParam* param, IKivTranscoderSink* sink) = 0;
    // On return the sink is not called any more, unless another thread's call to it takes more than 1.2 s.
    virtual KivResult Uninit() = 0;
    // The type is a zel::ZelVideoType or zel::ZelEncodedPicture for pictures, zel::ZelRelayedUnit for encoded
    // H.264 units. These are seen from their next key frame on, for which the host asks their sender.
    virtual KivResult AddInputStream(uint32_t stream_id, uint32_t type) = 0;
    virtual KivResult RemoveInputStream(uint32_t stream_id) = 0;
    // A picture without gaps between its rows, or a unit as an IKivVideoTransport gets it, with its format and
    // flags. Flag bit 0: what comes out begins anew with a key frame.
    virtual KivResult FrameDataIndication(uint32_t stream_id, const KivVideoFormat* format, const uint8_t* data,
                                          uint32_t length, uint32_t flags) = 0;
    // Composes and encodes the newest pictures of these streams: see IKivMultiVideoProcessing::Commit.
    virtual KivResult Process(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) = 0;
    virtual KivResult Reserved10() = 0;
    virtual KivResult Reserved11() = 0;
    virtual KivResult Reserved12(void* value) = 0;
    // Fills in the streams whose codec isn't chosen, of as many as the record counts.
    virtual KivResult GetDefaultConfig(KivTranscoderParam* param) = 0;
    virtual KivResult GetStatistics(KivTranscoderStatistics* statistics) = 0;
    virtual KivResult SetOption(uint32_t option, const void* value) = 0;
    virtual KivResult Reserved16() = 0;
};

}  // namespace torva
