/*
 * Makes moving test pictures, sends them through the encoder and decoder of cobh264.dll and
 * measures what comes back. A Picture from MakePicture goes into Encoder::Encode, whose Coded
 * result is cut down to one spatial layer's bytes for Decoder or Judge, and GetLumaPsnr compares
 * the returned picture with its source. Pictures are held as I420 without gaps, so strides matter
 * only where CopyFrom takes in a decoder's output. Encoder and Decoder keep a function pointer
 * into the DLL for their destructors, so the Library must outlive both.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <span>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "cobh264.h"
#include "windows.h"

// What the tests of the H.264 codec library share: moving pictures, both sides of the library, and a decoder of
// someone else's as the judge.
namespace cobh264_test {

using Bytes = std::vector<uint8_t>;

// Copying is deleted because two owners would free the same module handle twice.
class Library {
public:
    Library() : m_module(LoadLibraryW(u"cobh264.dll")) {}
    Library(const Library&) = delete;
    ~Library() { FreeLibrary(m_module); }

    // GetProcAddress knows no types, so Proc must match the exported function exactly; a wrong one
    // would compile all the same.
    template <class Proc>
    Proc Find(const char* name) const {
        return reinterpret_cast<Proc>(GetProcAddress(m_module, name));
    }

private:
    HMODULE m_module;
};

struct Picture {
    int width = 0;
    int height = 0;
    Bytes data;  // I420 without gaps

    Picture() = default;
    Picture(int w, int h) : width(w), height(h), data(w * h * 3 / 2) {}
    // The comparisons count as 0 or 1, so each adds its offset only for the later planes. At 8 by
    // 4 the planes begin at 0, 32 and 32 + 8 = 40. Width and height have to be even for this to
    // fit.
    uint8_t* Plane(int plane) {
        return data.data() + (plane > 0) * width * height + (plane > 1) * width * height / 4;
    }
    const uint8_t* Plane(int plane) const { return const_cast<Picture*>(this)->Plane(plane); }
    // Nothing is allocated here: the picture must already have its final size. Strides are in
    // bytes and may exceed the width; only the visible columns are kept. Both chroma planes share
    // one stride.
    void CopyFrom(const uint8_t* const planes[3], int luma_stride, int chroma_stride) {
        for (int plane = 0; plane < 3; ++plane) {
            const int columns = plane ? width / 2 : width;
            const int stride = plane ? chroma_stride : luma_stride;
            for (int y = 0; y < (plane ? height / 2 : height); ++y) {
                std::copy_n(planes[plane] + y * stride, columns, Plane(plane) + y * columns);
            }
        }
    }
    bool operator==(const Picture&) const = default;
};

// Smooth at three scales, and tileable.
inline Bytes MakeTexture(int size) {
    std::minstd_rand random(1);
    Bytes texture(size * size);
    // Each pass lays a grid of random values over the texture and interpolates between its points.
    // The values stay below step * 2 + 8, so the passes add at most 135, 39 and 15; their sum of
    // 189 fits a byte.
    for (const int step : {64, 16, 4}) {
        const int cells = size / step;
        std::vector<int> grid(cells * cells);
        for (int& value : grid) value = static_cast<int>(random() % (step * 2 + 8));
        // Wrapping at the last cell makes opposite edges meet. That takes a size divisible by 64,
        // so that whole cells of each step fit.
        const auto at = [&](int x, int y) { return grid[y % cells * cells + x % cells]; };
        for (int i = 0; i < size * size; ++i) {
            const int x = i % size / step, y = i / size / step, right = i % size % step, down = i / size % step;
            const int top = at(x, y) * (step - right) + at(x + 1, y) * right;
            const int bottom = at(x, y + 1) * (step - right) + at(x + 1, y + 1) * right;
            texture[i] += static_cast<uint8_t>((top * (step - down) + bottom * down) / (step * step));
        }
    }
    return texture;
}

// A textured scene that pans, something that crosses it, and the noise of a camera.
inline Picture MakePicture(int width, int height, int time) {
    constexpr int kSize = 512;
    static const Bytes texture = MakeTexture(kSize);
    std::minstd_rand random(time + 1);
    Picture picture(width, height);
    // Smaller pictures sample the same scene more coarsely: at a width of 320 the scale is 4, and
    // column 100 shows what column 400 shows at 1280.
    const int scale = std::max(1280 / width, 1);
    for (int y = 0; y < height; ++y) {
        const int row = y * scale;
        for (int x = 0; x < width; ++x) {
            const int column = x * scale;
            // The object moves right by 6 full-size pixels a picture while the ground drifts left
            // by 1.5. The mask also wraps negative numbers: column 0 at time 1 gives -6 & 1023 =
            // 1018, which is outside the object.
            const bool front = ((column - time * 6) & 1023) < 200 && row % 720 > 200 && row % 720 < 500;
            const int u = front ? (column - time * 6) * 2 : column + time * 3 / 2;
            const int v = front ? row * 2 : row + time / 2;
            const int value = texture[(v & (kSize - 1)) * kSize + (u & (kSize - 1))] + (random() >> 8 & 3);
            // Texture and noise reach at most 189 + 3 = 192, so the ground stays within 16 to 208
            // and the inverted object within 43 to 235.
            picture.data[y * width + x] = static_cast<uint8_t>(front ? 235 - value : 16 + value);
        }
    }
    for (const int plane : {1, 2}) {
        for (int i = 0; i < width * height / 4; ++i) {
            const int x = i % (width / 2) * scale * 2 + time * 3 / 2;
            picture.Plane(plane)[i] = static_cast<uint8_t>(128 + x / plane % 64 / 4);
        }
    }
    return picture;
}

// Half as wide and high, each pixel the mean of four.
inline Picture Halve(const Picture& picture) {
    // Width and height must be divisible by 4, or the chroma planes of the half would not line up
    // with the source.
    Picture half(picture.width / 2, picture.height / 2);
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane ? half.width / 2 : half.width;
        const uint8_t* from = picture.Plane(plane);
        for (int i = 0; i < columns * (plane ? half.height / 2 : half.height); ++i) {
            // Source rows are 2 * columns wide, so row r of the half starts 2 * r rows down, at r
            // * columns * 4. The 2 added before dividing rounds: 1, 2, 2 and 2 give 9 / 4 = 2.
            const uint8_t* four = from + i / columns * columns * 4 + i % columns * 2;
            half.Plane(plane)[i] =
                static_cast<uint8_t>((four[0] + four[1] + four[columns * 2] + four[columns * 2 + 1] + 2) / 4);
        }
    }
    return half;
}

// Both pictures are indexed with the width of a, so they must be equally wide, and the area must
// lie inside both. An error of 0 counts as 1 to keep the result finite: equal areas of 320 by 180
// give about 95.7.
inline double GetLumaPsnr(const Picture& a, const Picture& b, CodecRect area) {
    int64_t error = 0;
    for (uint32_t y = area.top; y < area.top + area.height; ++y) {
        for (uint32_t x = area.left; x < area.left + area.width; ++x) {
            const int difference = a.data[y * a.width + x] - b.data[y * a.width + x];
            error += difference * difference;
        }
    }
    return 10 * std::log10(255.0 * 255.0 * area.width * area.height /
                           static_cast<double>(std::max<int64_t>(error, 1)));
}
inline double GetLumaPsnr(const Picture& a, const Picture& b) {
    if (a.width != b.width || a.height != b.height) return 0;
    return GetLumaPsnr(a, b, {0, 0, static_cast<uint32_t>(a.width), static_cast<uint32_t>(a.height)});
}

// FFmpeg's decoder as it is.
class Judge {
public:
    Judge() : m_context(avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264))) {
        // Frame threads would hold pictures back, while Decode expects each one at once. The
        // fields have to be set before avcodec_open2.
        m_context->thread_count = 1;
        m_context->flags |= AV_CODEC_FLAG_LOW_DELAY;
        // Raises the level number of the decoder's messages, an error from 16 to 116, which is
        // beyond what even the most talkative log setting prints.
        m_context->log_level_offset = 100;
        avcodec_open2(m_context, nullptr, nullptr);
    }
    Judge(const Judge&) = delete;
    ~Judge() {
        av_frame_free(&m_frame);
        avcodec_free_context(&m_context);
    }

    // The picture that comes out at once, if it is sound.
    std::optional<Picture> Decode(const Bytes& access_unit) {
        // FFmpeg may read beyond the end of the data and wants zeros there. The resize supplies
        // them, and the packet's size leaves them out.
        Bytes padded = access_unit;
        padded.resize(padded.size() + AV_INPUT_BUFFER_PADDING_SIZE);
        AVPacket* packet = av_packet_alloc();
        packet->data = padded.data();
        packet->size = static_cast<int>(access_unit.size());
        const bool accepted = avcodec_send_packet(m_context, packet) == 0;
        av_packet_free(&packet);
        if (!accepted || avcodec_receive_frame(m_context, m_frame) != 0 || m_frame->decode_error_flags)
            return {};
        Picture picture(m_frame->width, m_frame->height);
        picture.CopyFrom(m_frame->data, m_frame->linesize[0], m_frame->linesize[1]);
        return picture;
    }

private:
    AVCodecContext* m_context;
    AVFrame* m_frame = av_frame_alloc();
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
        // With 3 layers at 1280 by 720 and a bitrate of 1,600,000, layer 0 is 2 halvings down: 320
        // by 180 and 1,600,000 >> 4 = 100,000, with a maximum of 120,000.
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

// The units are copies, so they stay valid when the next Encode overwrites the encoder's output.
struct Group {
    CodecLayerBSInfo info;
    std::vector<Bytes> units;
};

// After a failed Encode only the result tells anything: there are no groups, and the frame type
// stays CODEC_FRAME_INVALID.
struct Coded {
    int32_t result = 0;
    int32_t frame_type = CODEC_FRAME_INVALID;
    std::vector<Group> groups;

    // What a receiver of one layer gets.
    Bytes GetLayer(int layer, bool shared_sets = false) const {
        Bytes access_unit;
        for (const Group& group : groups) {
            // With shared_sets, groups of layer_type 0 are taken from every spatial layer, in the
            // order in which the encoder gave them.
            if (group.info.spatial_id != layer && !(shared_sets && !group.info.layer_type)) continue;
            for (const Bytes& unit : group.units)
                access_unit.insert(access_unit.end(), unit.begin(), unit.end());
        }
        return access_unit;
    }
    // The pointer leads into groups and must not outlive this object. It is null when the layer
    // has no slices, which IsKey counts as no key picture.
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
    // Leaves the encoder unopened, for callers that want to call Open themselves through the
    // arrow.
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
            // Units lie back to back, so their lengths alone tell where each begins: with 10 and
            // 20 the second covers bytes 10 to 29.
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
        // A call without data follows each access unit. The status is read only after both calls,
        // and the states are combined so that an error from either one shows.
        result.state |= m_decoder->DecodeFrame2(nullptr, 0, planes, &info);
        if (info.status != 1) return result;
        result.time_stamp = info.output_time_stamp;
        // The planes are pointers handed out by the decoder, so their contents are copied before
        // another call can change them.
        result.picture.emplace(info.width, info.height).CopyFrom(planes, info.luma_stride, info.chroma_stride);
        return result;
    }
    // GetParam sees only an address, so Value must be the type that the option writes.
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
