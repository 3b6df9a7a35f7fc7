#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "H264Judge.h"
#include "cobh264.h"
#include "windows.h"

// What the tests of the H.264 codec library share: both sides of the library.
namespace cobh264_test {

using namespace kivtest;

class Library {
public:
    Library() : m_module(LoadLibraryW(u"cobh264.dll")) {}
    Library(const Library&) = delete;
    ~Library() { FreeLibrary(m_module); }

    template <class Proc>
    Proc Find(const char* name) const {
        return reinterpret_cast<Proc>(GetProcAddress(m_module, name));
    }

private:
    HMODULE m_module;
};

// Parameters as the engine makes them for camera video, the layers halving from the top.
inline CodecEncodeParam MakeParam(int width, int height, int layers, int temporal_layers, int bitrate) {
    CodecEncodeParam param{};
    param.width = width;
    param.height = height;
    param.frame_rate = 30;
    param.temporal_layer_num = temporal_layers;
    param.spatial_layer_num = layers;
    param.rc_mode = CODEC_RC_REALTIME;
    param.enable_frame_skip = 1;
    param.enable_long_term_reference = 1;
    param.iMultipleThreadIdc = 1;
    for (int i = 0; i < layers; ++i) {
        CodecLayerParam& layer = param.layers[i];
        const int halvings = layers - 1 - i;
        layer.width = width >> halvings;
        layer.height = height >> halvings;
        layer.frame_rate = 30;
        layer.spatial_bitrate = bitrate >> 2 * halvings;
        layer.max_layer_bitrate = layer.spatial_bitrate * 6 / 5;
        layer.uiProfileIdc = 66;
        layer.uiLevelIdc = 31;
        layer.slice_mode = CODEC_SLICE_COUNT;
        layer.slice_count = 4;
    }
    return param;
}

struct Group {
    CodecLayerBSInfo info;
    std::vector<Bytes> units;
};

struct Coded {
    int32_t result = 0;
    int32_t frame_type = CODEC_FRAME_INVALID;
    std::vector<Group> groups;

    // What a receiver of one layer gets.
    Bytes GetLayer(int layer, bool shared_sets = false) const {
        Bytes access_unit;
        for (const Group& group : groups) {
            if (group.info.spatial_id != layer && !(shared_sets && !group.info.layer_type)) continue;
            for (const Bytes& unit : group.units)
                access_unit.insert(access_unit.end(), unit.begin(), unit.end());
        }
        return access_unit;
    }
    const Group* GetSlices(int layer) const {
        const auto found = std::ranges::find_if(groups, [&](const Group& group) {
            return group.info.layer_type && group.info.spatial_id == layer;
        });
        return found == groups.end() ? nullptr : &*found;
    }
    bool IsKey(int layer) const {
        const Group* slices = GetSlices(layer);
        return slices && slices->info.frame_type == CODEC_FRAME_IDR;
    }
};

class Encoder {
public:
    explicit Encoder(const Library& library)
        : m_destroy(library.Find<BrovDestroySVCEncoderProc>("BrovDestroySVCEncoder")) {
        library.Find<BrovCreateSVCEncoderProc>("BrovCreateSVCEncoder")(&m_encoder);
    }
    Encoder(const Library& library, const CodecEncodeParam& param) : Encoder(library) {
        m_encoder->Open(&param);
    }
    Encoder(const Encoder&) = delete;
    ~Encoder() { m_destroy(m_encoder); }

    Coded Encode(const Picture& picture, int64_t time_stamp) {
        const CodecSourcePicture source = {CODEC_FORMAT_I420,
                                           {picture.width, picture.width / 2, picture.width / 2, 0},
                                           {picture.Plane(0), picture.Plane(1), picture.Plane(2), nullptr},
                                           picture.width,
                                           picture.height,
                                           time_stamp};
        Coded coded;
        coded.result = m_encoder->EncodePicture(&source, m_output.get());
        if (coded.result != CODEC_OK) return coded;
        coded.frame_type = m_output->frame_type;
        for (const CodecLayerBSInfo& info : std::span(m_output->layers, m_output->layer_count)) {
            Group& group = coded.groups.emplace_back(Group{info, {}});
            const uint8_t* unit = info.bs_buf;
            for (const int32_t length : std::span(info.nal_lengths, info.nal_count)) {
                group.units.emplace_back(unit, unit + length);
                unit += length;
            }
        }
        return coded;
    }
    CodecEncoder* operator->() const { return m_encoder; }

private:
    CodecEncoder* m_encoder = nullptr;
    BrovDestroySVCEncoderProc m_destroy;
    std::unique_ptr<CodecFrameBSInfo> m_output = std::make_unique<CodecFrameBSInfo>();
};

class Decoder {
public:
    explicit Decoder(const Library& library, bool parse_only = false)
        : m_destroy(library.Find<BrovDestroyDecoderProc>("BrovDestroyDecoder")) {
        library.Find<BrovCreateDecoderProc>("BrovCreateDecoder")(&m_decoder);
        const CodecDecoderOpenRecord record = {nullptr, 0, 255, parse_only ? 0u : 7u, parse_only, 8, 1};
        m_decoder->Open(&record);
    }
    Decoder(const Decoder&) = delete;
    ~Decoder() { m_destroy(m_decoder); }

    struct Result {
        int32_t state = 0;
        std::optional<Picture> picture;
        uint64_t time_stamp = 0;
    };

    Result Decode(const Bytes& access_unit, uint64_t time_stamp = 0) {
        uint8_t* planes[3];
        CodecPictureInfo info{};
        info.input_time_stamp = time_stamp;
        Result result;
        result.state = m_decoder->DecodeFrame2(access_unit.data(), static_cast<int32_t>(access_unit.size()),
                                               planes, &info);
        result.state |= m_decoder->DecodeFrame2(nullptr, 0, planes, &info);
        if (info.status != 1) return result;
        result.time_stamp = info.output_time_stamp;
        result.picture.emplace(info.width, info.height).CopyFrom(planes, info.luma_stride, info.chroma_stride);
        return result;
    }
    void Parse(const Bytes& access_unit) const {
        CodecParseInfo info{};
        m_decoder->DecodeParser(access_unit.data(), static_cast<int32_t>(access_unit.size()), &info);
        m_decoder->DecodeParser(nullptr, 0, &info);
    }
    template <class Value>
    Value Get(CodecDecoderOption option) const {
        Value value{};
        m_decoder->GetParam(option, &value);
        return value;
    }
    CodecDecoder* operator->() const { return m_decoder; }

private:
    CodecDecoder* m_decoder = nullptr;
    BrovDestroyDecoderProc m_destroy;
};

}  // namespace cobh264_test
