#pragma once

#include "IPnUnknown.h"
#include "KivEncodedOutput.h"
#include "KivVideoFormat.h"

namespace torva {

class IKivVideoSample;
struct KivEncodeParam;

enum KivMetadataKind : uint32_t {
    KIV_METADATA_SHARPNESS = 0,
    KIV_METADATA_SOURCE_INFO = 1,
};

// Takes the encoded bitstream. Calls arrive on the thread that calls EncodeFrame, before it returns.
class IKivDataSink {
public:
    virtual KivResult OnOutputData(const KivEncodedOutput* output) = 0;
    // Asked before the first record of each picture for a unit to send ahead of it.
    virtual KivResult GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) = 0;

protected:
    ~IKivDataSink() = default;
};

// Takes an encoder's events and statistics.
class IKivEncoderSink {
public:
    virtual void OnEncodeParamChanged(uint32_t width, uint32_t height, float frame_rate, uint32_t width2,
                                      uint32_t height2, float frame_rate2) = 0;
    virtual void OnCaptureFrameRateChanged(float frame_rate) = 0;
    virtual void OnEncoderOutputBytesInfo(const KivOutputBytesInfo* info) = 0;
    virtual void OnEncoderIDRFrame(uint32_t stream_index, uint32_t length) = 0;
    virtual void OnEncodeContentChanged(uint32_t content_type, uint32_t value) = 0;

protected:
    ~IKivEncoderSink() = default;
};

// Told by the sending side what it dropped, so that the codec can adapt.
class IDataDropNotifySink {
public:
    virtual KivResult OnDataDropped(uint32_t frame_idc, uint32_t drop_priority, uint32_t drop_size,
                                    uint32_t extra) = 0;

protected:
    ~IDataDropNotifySink() = default;
};

// Every encoder, software or hardware, of one codec or several. The owner serialises its calls, except for
// NotifyDataDropped and the two feedback messages, which may come from any thread, and EncodeKeyFrame, which
// may come while a picture is coded. What an encoder does not support answers ZEL_E_NOTIMPL.
class IKivEncoder : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xEA97D2E1, 0x6702, 0x45B0, {0xA5, 0x8E, 0x36, 0xE8, 0x3C, 0x11, 0x21, 0xB6}};

    virtual KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) = 0;
    virtual KivResult Uninit() = 0;
    virtual KivResult GetCodecType(uint32_t* codec_type) = 0;
    virtual KivResult SetDataSink(IKivDataSink* sink) = 0;  // not referenced; null detaches
    virtual KivResult SetEncodeParam(const KivEncodeParam* param) = 0;
    virtual KivResult Reserved9() = 0;
    virtual KivResult SetStatistics(const KivEncoderStatistics* statistics) = 0;
    virtual KivResult GetStatistics(KivEncoderStatistics* statistics) = 0;
    virtual KivResult EncodeFrame(IKivVideoSample* sample) = 0;
    // Codes one picture as a key frame of all layers. The bitstream is valid until the next call.
    virtual KivResult GetPauseFrame(const KivVideoFormat* format, const uint8_t* data, int32_t length,
                                    const uint8_t** bitstream, uint32_t* bitstream_length) = 0;
    virtual KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) = 0;  // layer -1: all
    virtual KivResult OnLTRRecoveryRequest(const uint8_t* request) = 0;  // 16 bytes
    virtual KivResult OnLTRMarkFeedback(const uint8_t* feedback) = 0;    // 12 bytes
    virtual KivResult SetOption(uint32_t option, const void* value) = 0;
    virtual KivResult GetOption(uint32_t option, void* value) = 0;
    virtual KivResult NotifyDataDropped(uint32_t frame_idc, uint32_t drop_priority, uint32_t drop_size,
                                        uint32_t extra) = 0;
};

}  // namespace torva
