#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <map>
#include <utility>

#include "H264Judge.h"
#include "IKivEncoder.h"
#include "IKivVideoSample.h"
#include "KivEncodeParam.h"
#include "KivEncoderOption.h"
#include "KivSourceInfo.h"
#include "KivTesting.h"
#include "KivVideoDecoderFactory.h"
#include "KivVideoEncoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

// Both sides of a call as tests play them: an owner that records what an encoder gives, and one of a decoder.
namespace kivtest {

using namespace torva;

struct Stream {
    int width;
    int height;
    int bitrate;
    float frame_rate = 30;
};

// A record as encode control makes it.
inline KivEncodeParam MakeRecord(const std::vector<Stream>& streams, uint32_t codec_type = KIV_CODEC_H264) {
    KivEncodeParam record{};
    record.mode_num = record.stream_count = static_cast<int32_t>(streams.size());
    record.rc_mode = 2;
    record.denoise_mode = -1;
    record.enable_long_term_reference = 1;
    for (size_t i = 0; i < streams.size(); ++i) {
        const Stream& stream = streams[i];
        record.stream_index[i] = static_cast<int32_t>(i);
        record.mode_idx[i] = static_cast<int32_t>(10 + i);
        record.encode_width[i] = stream.width;
        record.encode_height[i] = stream.height;
        record.encode_frame_rate[i] = stream.frame_rate;
        record.max_target_bitrate[i] = stream.bitrate;
        record.max_bitrate[i] = stream.bitrate * 6 / 5;
        record.resolution_idx[i] = KivPackResolution(stream.width, stream.height);
        record.uProfileLevelIdc[i] = 66 << 16 | 31;
        record.vids[i] = {1, {static_cast<uint8_t>(20 + i)}};
        record.codec_array[i] = codec_type;
    }
    return record;
}

inline KivPtr<IKivVideoSample> MakeSample(IKivVideoSampleAllocator& allocator, const Picture& picture,
                                          uint32_t time_stamp) {
    const KivVideoFormat format{zel::ZelI420,
                                static_cast<uint32_t>(picture.width),
                                static_cast<uint32_t>(picture.height),
                                30,
                                time_stamp,
                                0,
                                0};
    KivPtr<IKivVideoSample> sample;
    allocator.GetSample(&format, sample.Out(), false);
    for (uint32_t plane = 0; plane < 3; ++plane) {
        uint8_t* to = nullptr;
        uint32_t stride = 0;
        sample->GetPlanePointer(&to, plane);
        sample->GetPlaneStride(&stride, plane);
        picture.CopyTo(static_cast<int>(plane), to, static_cast<int>(stride));
    }
    return sample;
}

inline Picture ReadSample(IKivVideoSample* sample) {
    KivVideoFormat format{};
    sample->GetVideoFormat(&format);
    Picture picture(format.width, format.height);
    const uint8_t* planes[3];
    uint32_t strides[3];
    for (uint32_t plane = 0; plane < 3; ++plane) {
        uint8_t* data = nullptr;
        sample->GetPlanePointer(&data, plane);
        sample->GetPlaneStride(&strides[plane], plane);
        planes[plane] = data;
    }
    picture.CopyFrom(planes, strides[0], strides[1]);
    return picture;
}

struct AccessUnit {
    uint32_t time_stamp = 0;
    Bytes bytes;
    uint32_t frame_type = 0;  // of the coded picture
    uint32_t temporal_id = 0;
    KivEncodedOutput last{};  // its pointers are stale
};

// Records what encoders deliver, stream by stream.
class EncoderOwner final : public IKivDataSink, public IKivEncoderSink {
public:
    KivResult OnOutputData(const KivEncodedOutput* output) override {
        std::vector<AccessUnit>& units = streams[output->stream_index];
        if (units.empty() || units.back().time_stamp != output->time_stamp) {
            units.push_back({output->time_stamp, {}, 0, 0, {}});
        }
        AccessUnit& unit = units.back();
        if (output->start_code_len == 0 && output->codec_type != KIV_CODEC_AV1)
            unit.bytes.insert(unit.bytes.end(), {0, 0, 0, 1});
        unit.bytes.insert(unit.bytes.end(), output->bs_buf, output->bs_buf + output->nTotalLen);
        if (output->vcl) {
            unit.frame_type = output->frame_type;
            unit.temporal_id = output->temporal_id;
        }
        unit.last = *output;
        if (on_output) on_output(*output);
        return ZEL_S_OK;
    }
    KivResult GetMetadataUnit(uint32_t, const KivEncodedOutput*, KivMetadataUnit*) override { return ZEL_S_OK; }
    // The second size is that of AV1, the other one is 0.
    void OnEncodeParamChanged(uint32_t width, uint32_t height, float frame_rate, uint32_t width2,
                              uint32_t height2, float frame_rate2) override {
        top_stream = {static_cast<int>(std::max(width, width2)), static_cast<int>(std::max(height, height2)), 0,
                      std::max(frame_rate, frame_rate2)};
    }
    void OnCaptureFrameRateChanged(float frame_rate) override { capture_frame_rate = frame_rate; }
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo* info) override { bytes_told += info->nTotalLen; }
    void OnEncoderIDRFrame(uint32_t stream_index, uint32_t length) override {
        idr_lengths[stream_index] = length;
    }
    void OnEncodeContentChanged(uint32_t, uint32_t) override {}

    std::map<uint32_t, std::vector<AccessUnit>> streams;
    std::map<uint32_t, uint32_t> idr_lengths;
    std::function<void(const KivEncodedOutput&)> on_output;
    Stream top_stream{};
    float capture_frame_rate = 0;
    uint64_t bytes_told = 0;
};

// Keeps what a decoder gives and tells; pictures of other types than I420 are only counted.
class DecoderOwner final : public SilentDecoderSink {
public:
    struct Shown {
        uint32_t time_stamp;
        Picture picture;
        bool with_errors;
    };

    KivResult OnDecoded(IKivVideoSample* sample, uint8_t with_errors) override {
        KivVideoFormat format{};
        sample->GetVideoFormat(&format);
        const bool readable = format.video_type == zel::ZelI420;
        pictures.push_back({format.timestamp, readable ? ReadSample(sample) : Picture(), with_errors != 0});
        if (on_picture) on_picture(sample);
        return ZEL_S_OK;
    }
    KivResult OnParsedNalUnit(const KivVideoFormat* format, const uint8_t* unit, uint32_t length,
                              uint8_t last) override {
        units.push_back({*format, Bytes(unit, unit + length), last != 0});
        return ZEL_S_OK;
    }
    KivResult OnKeyFrameLost() override {
        ++key_frames_lost;
        return ZEL_S_OK;
    }
    KivResult OnErrorConcealment() override {
        ++concealed;
        return ZEL_S_OK;
    }
    KivResult OnDataNotSupported() override {
        ++not_supported;
        return ZEL_S_OK;
    }
    KivResult OnLTRMarking(const uint8_t* marking) override {
        marks.emplace_back(marking, marking + 12);
        return ZEL_S_OK;
    }
    KivResult OnDecodeContentChange(int32_t content, uint32_t, uint32_t) override {
        contents += content == 1 ? "sharp " : "motion ";
        return ZEL_S_OK;
    }
    KivResult OnDecodedSize(const KivDecodedSize* decoded) override {
        size = *decoded;
        return ZEL_S_OK;
    }
    KivResult ApplySuperResolutionStrategy(const CodecPictureInfo*, uint8_t* const*, uint32_t* width,
                                           uint32_t* height, VPPictureInfo* larger) override {
        if (enlarge) enlarge(width, height, larger);
        return ZEL_S_OK;
    }
    KivResult OnDecodeColorInfo(const KivColorDescription* told) override {
        colors = *told;
        return ZEL_S_OK;
    }

    struct Parsed {
        KivVideoFormat format;
        Bytes unit;
        bool last;
    };
    std::vector<Shown> pictures;
    std::function<void(IKivVideoSample*)> on_picture;
    std::vector<Parsed> units;
    std::vector<Bytes> marks;
    KivDecodedSize size{};
    KivColorDescription colors{};
    std::function<void(uint32_t* width, uint32_t* height, VPPictureInfo* larger)> enlarge;
    int key_frames_lost = 0;
    int concealed = 0;  // pictures with errors
    int not_supported = 0;
    std::string contents;  // as they changed
};

inline void SetSource(IKivEncoder& encoder, KivVideoSourceType type) {
    const KivSourceInfo source{type, 1280, 720, 30};
    encoder.SetOption(ENCODER_CONFIG_SOURCE_INFO, &source);
}

inline KivPtr<IKivEncoder> MakeEncoder(const KivEncodeParam& record, EncoderOwner& owner) {
    uint32_t ware_type = KIV_ENCODER_SOFTWARE;
    KivPtr<IKivEncoder> encoder = KivAdopt(
        KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &owner, nullptr));
    if (encoder) {
        encoder->SetDataSink(&owner);
        SetSource(*encoder, KIV_SOURCE_VIDEO);
    }
    return encoder;
}

inline KivPtr<IKivDecoder> MakeDecoder(DecoderOwner& owner, uint32_t video_type = zel::ZelI420,
                                       uint32_t codec_type = KIV_CODEC_H264) {
    return KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(video_type, codec_type, 0, &owner,
                                                                              MakeAllocator().Get(), 0));
}

inline KivResult Decode(IKivDecoder& decoder, const AccessUnit& unit) {
    uint8_t picture_out = 0;
    const KivResult result = decoder.DecodeFrame(unit.time_stamp, unit.bytes.data(),
                                                 static_cast<int32_t>(unit.bytes.size()), &picture_out, 1);
    EXPECT_TRUE(result == ZEL_S_OK || !picture_out);
    return result;
}

// The last picture as FFmpeg shows it; an empty one when that is damaged.
inline Picture DecodeLast(const std::vector<AccessUnit>& stream) {
    Judge judge;
    Picture last;
    for (const AccessUnit& unit : stream) last = judge.Decode(unit.bytes).value_or(Picture());
    return last;
}

// Longer runs are ordered by the environment.
inline int PictureCount(int everyday) {
    const char* ordered = std::getenv("KIV_TEST_PICTURES");
    return ordered ? std::atoi(ordered) : everyday;
}

// A camera at 30 Hz before an encoder.
class CallTest : public testing::Test {
protected:
    static uint32_t TimeOf(int picture) { return 100 + picture * 100 / 3; }
    KivResult Encode(IKivEncoder& encoder, const Picture& picture, int time) {
        return encoder.EncodeFrame(MakeSample(*m_allocator, picture, TimeOf(time)).Get());
    }
    // `count` pictures from where the last call ended.
    void Run(IKivEncoder& encoder, int count, int width = 640, int height = 360) {
        for (const int end = m_time + count; m_time < end; ++m_time) {
            ASSERT_EQ(Encode(encoder, MakePicture(width, height, m_time), m_time), ZEL_S_OK) << m_time;
        }
    }

    KivTestScope m_scope;
    KivPtr<IKivVideoSampleAllocator> m_allocator = MakeAllocator();
    EncoderOwner m_owner;
    int m_time = 0;
};

}  // namespace kivtest
