#pragma once

#include "IPnUnknown.h"
#include "KivContentType.h"
#include "KivVideoFormat.h"

struct CodecPictureInfo;
struct VPPictureInfo;

namespace torva {

class IKivVideoSample;

// How a stream codes its colours; the three codes are those of the stream, 2 where it carries none.
struct KivColorDescription {
    uint8_t signal_present;
    uint8_t full_range;
    uint8_t description_present;
    uint8_t primaries;
    uint8_t transfer;
    uint8_t matrix;
};
static_assert(sizeof(KivColorDescription) == 6);

struct KivDecodedSize {
    uint32_t width;
    uint32_t height;
};

// Takes a decoder's pictures and events, on the thread that calls DecodeFrame.
class IKivVideoDecoderSink {
public:
    virtual KivResult OnDecoded(IKivVideoSample* sample, uint8_t with_errors) = 0;
    virtual KivResult OnDecodedAndRendered(uint32_t value1, uint32_t value2, uint32_t value3) = 0;
    // Parse-only decoders hand over each NAL unit with its start code.
    virtual KivResult OnParsedNalUnit(const KivVideoFormat* format, const uint8_t* unit, uint32_t length,
                                      uint8_t last_of_picture) = 0;
    virtual KivResult Reserved3() = 0;
    virtual KivResult OnKeyFrameLost() = 0;
    virtual KivResult LTRrecoveryRequest(const uint8_t* request) = 0;  // 16 bytes
    virtual KivResult OnLTRMarking(const uint8_t* marking) = 0;        // 12 bytes
    virtual KivResult OnErrorConcealment() = 0;
    virtual KivResult OnDataNotSupported() = 0;
    virtual KivResult OnCodecXWareTypeChange(uint32_t ware_type) = 0;
    // `content`: a KivContentType
    virtual KivResult OnDecodeContentChange(int32_t content, uint32_t value1, uint32_t value2) = 0;
    virtual KivResult OnDecodedSize(const KivDecodedSize* size) = 0;
    virtual KivResult OnDecodeSEIImmersiveSharingVideoPos(const uint32_t position[7]) = 0;
    virtual KivResult Reserved13() = 0;
    virtual KivResult SetSuperResSideData(uint64_t side_data) = 0;
    // May fill `picture` with a larger picture and change width and height.
    virtual KivResult ApplySuperResolutionStrategy(const CodecPictureInfo* info, uint8_t* const planes[3],
                                                   uint32_t* width, uint32_t* height,
                                                   VPPictureInfo* picture) = 0;
    virtual KivResult OnDecodeColorInfo(const KivColorDescription* color) = 0;

protected:
    ~IKivVideoDecoderSink() = default;
};

// What IKivDecoder::SetOption takes, and through a pointer to which value. Every decoder knows its own subset.
enum KivDecoderOption : uint32_t {
    DECODER_CONFIG_FRAME_NUM = 3,      // uint32_t, as KIV_DECODER_CODEC_OPTION sets it
    DECODER_CONFIG_ERROR_CON_IDC = 4,  // uint32_t; 0: damaged pictures are kept back
    DECODER_CONFIG_VIDEO_TYPE = 5,     // uint32_t, of the pictures that come out
    DECODER_CONFIG_CONTENT_SEI = 6,    // uint8_t
    DECODER_CONFIG_IDENTITY = 7,       // uint64_t, as ZELIdentity::SetIdentity takes it
    DECODER_CONFIG_PARSER_FIRST = 8,   // uint32_t
    DECODER_CONFIG_PARSER_LAST = 10,   // those of parse-only decoders
    DECODER_CONFIG_VIEW_INFO = 11,     // KivViewInfo
};

// What IKivDecoder::GetOption gives.
enum KivDecoderValue : uint32_t {
    DECODER_VALUE_STATISTICS = 1,  // CodecDecoderStatistics
    DECODER_VALUE_PROFILE = 2,     // uint32_t
};

// As a decoder's video type: hand out units, decode nothing.
constexpr uint32_t kKivParseOnly = zel::ZelRelayedUnit;

// Every decoder, software or hardware. What a decoder does not support answers ZEL_E_NOTIMPL.
class IKivDecoder : public IPnUnknown {
public:
    virtual KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                           IKivVideoDecoderSink* sink) = 0;  // the sink is not referenced
    virtual KivResult Uninit() = 0;
    virtual KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) = 0;
    virtual KivResult SetOption(uint32_t option, const void* value) = 0;
    virtual KivResult GetOption(uint32_t option, void* value) = 0;
    // H.264: one access unit, each NAL unit behind a 4-byte start code. AV1: one received unit behind a 4-byte
    // prefix; the last of its temporal unit is flagged, or the next one has another time stamp. *picture_out: a
    // picture or parsed units came out.
    virtual KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length,
                                  uint8_t* picture_out, uint8_t last_unit) = 0;
    virtual KivResult SetP2Pmode(uint8_t on) = 0;
    virtual KivResult GetCodecType(uint32_t* codec_type) = 0;
    virtual KivResult IsHWDecoder(uint32_t* hardware) = 0;
    virtual KivResult SetDecoderFlag(uint8_t on) = 0;
    virtual KivResult SetExternalDecoder(uint8_t on) = 0;
    virtual KivResult SetHWDecoderParams(uint32_t value1, uint32_t value2) = 0;
};

}  // namespace torva
