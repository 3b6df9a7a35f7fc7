// A video call over a bad line, in one process: a synthetic camera's pictures are coded in three sizes at once,
// as receivers want them; on the way some units of the middle one get lost; its receiver shows what it can and
// asks for a key frame. Writes a picture of what was seen. Usage: CallLoopback [file.png]

#include <png.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <vector>

#include "CKivEncoderCreateParam.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivEncodeParam.h"
#include "KivEncoderOption.h"
#include "KivSourceInfo.h"
#include "KivVideoDecoderFactory.h"
#include "KivVideoEncoderFactory.h"
#include "SilentDecoderSink.h"
#include "TraceControl.h"

using namespace torva;

namespace {

constexpr int kWidth = 1280;
constexpr int kHeight = 720;
constexpr int kPictures = 90;
constexpr int kFirstLost = 40;
constexpr int kWayBack = 4;       // pictures until the sender hears of a loss
constexpr uint32_t kWatched = 1;  // the stream that the receiver gets

// Milliseconds at 30 pictures a second. Multiplying before dividing keeps the rounding from adding
// up: pictures 0 to 3 get 100, 133, 166 and 200.
uint32_t TimeOf(int picture) {
    return 100 + picture * 100 / 3;
}

KivPtr<IKivVideoSampleAllocator> MakePool() {
    KivPtr<IKivVideoSampleAllocator> pool;
    CreateVideoSampleAllocator(64, pool.Out());
    return pool;
}

// Hills before an evening sky, over which the sun goes.
class Camera {
public:
    KivPtr<IKivVideoSample> Take(int picture) {
        const KivVideoFormat format{zel::ZelNV12, kWidth, kHeight, 30, TimeOf(picture), 0, 0};
        KivPtr<IKivVideoSample> sample;
        m_pool->GetSample(&format, sample.Out(), true);
        std::array<uint8_t*, 2> planes{};
        std::array<uint32_t, 2> strides{};
        for (uint32_t i = 0; i < 2; ++i) {
            sample->GetPlanePointer(&planes[i], i);
            sample->GetPlaneStride(&strides[i], i);
        }
        // Runs from 0 to just under 1. The sun starts at (150, 420), is highest halfway at y = 420
        // - 900 / 4 = 195, and sinks again.
        const float turn = static_cast<float>(picture) / kPictures;
        const float sun_x = 150 + 1000 * turn;
        const float sun_y = 420 - 900 * turn * (1 - turn);
        // The height of the hills depends on the column alone, so it is worked out once per
        // picture. It stays within 500 plus or minus 85, which leaves both sky and hill in every
        // column.
        std::vector<int> ridge(kWidth);
        for (int x = 0; x < kWidth; ++x) {
            const float place = static_cast<float>(x + 4 * picture);
            ridge[x] = static_cast<int>(500 + 60 * std::sin(place / 170) + 25 * std::sin(place / 47));
        }
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const float distance = std::hypot(static_cast<float>(x) - sun_x, static_cast<float>(y) - sun_y);
                const bool hill = y > ridge[x];
                // Slanted bands 16 pixels wide, 0 or 12 brighter. They move left by 4 pixels a
                // picture together with the ridge, which gives the encoder real motion to follow.
                const int stripes = hill ? (x + 4 * picture + 2 * y) / 16 % 2 * 12 : 0;
                // Fits a byte without clamping: the hill gets no darker than 60 - 304 / 8 = 22,
                // the sky no brighter than 90 + 585 / 5 = 207.
                const int light = hill ? 60 + stripes - (y - ridge[x]) / 8 : 90 + y / 5;
                const bool sun = !hill && distance < 60;
                planes[0][y * strides[0] + x] = static_cast<uint8_t>(sun ? 225 : light);
                // NV12 has one colour pair for each 2x2 block, so only pixels with even x and y
                // write one. For even x the pair x / 2 starts at byte x, hence no halving of x
                // below.
                if ((x | y) & 1) continue;
                uint8_t* const color = planes[1] + y / 2 * strides[1] + x;
                color[0] = static_cast<uint8_t>(hill ? 110 : sun ? 60 : 150 - y / 12);
                color[1] = static_cast<uint8_t>(hill ? 105 : sun ? 150 : 110 + y / 10);
            }
        }
        return sample;
    }

private:
    KivPtr<IKivVideoSampleAllocator> m_pool = MakePool();
};

// A red, a green and a blue byte for each pixel.
struct Shot {
    int width = 0;
    int height = 0;
    std::vector<uint8_t> pixels;
};

// One end of a stream: joins the units of a picture, decodes it and keeps what it shows.
class Receiver final : public kivtest::SilentDecoderSink {
public:
    // The decoder gets m_pool and a pointer to this receiver, so m_pool has to be declared before
    // m_decoder, and the receiver must stay where it was built. The array in Line sees to that.
    Receiver()
        : m_decoder(KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
              zel::ZelRGB24, KIV_CODEC_H264, 0, this, m_pool.Get(), 0))) {}

    void Receive(const uint8_t* unit, uint32_t length) {
        m_picture.insert(m_picture.end(), unit, unit + length);
    }
    // Called once for each picture, after its units have come in through Receive. Missing units
    // are simply absent from the bytes; clearing them afterwards keeps one picture from running
    // into the next.
    void Show(uint32_t time) {
        uint8_t shown = 0;
        m_decoder->DecodeFrame(time, m_picture.data(), static_cast<int32_t>(m_picture.size()), &shown, 1);
        m_picture.clear();
    }

    Shot last;
    Shot damaged;  // the latest that was
    int shown = 0;
    int shown_damaged = 0;
    bool wants_key_frame = false;

private:
    KivResult OnDecoded(IKivVideoSample* sample, uint8_t with_errors) override {
        KivVideoFormat format{};
        uint8_t* data = nullptr;
        uint32_t pitch = 0;
        sample->GetVideoFormat(&format);
        sample->GetDataPointer(&data);
        sample->GetPitch(&pitch);
        // Replaces the whole shot, so the rows below are added to an empty vector.
        last = {static_cast<int>(format.width), static_cast<int>(format.height), {}};
        for (uint32_t y = 0; y < format.height; ++y) {
            // Takes width * 3 bytes of each row and steps by pitch, which drops any padding. Write
            // relies on rows lying end to end in a Shot.
            last.pixels.insert(last.pixels.end(), data + y * pitch, data + y * pitch + format.width * 3);
        }
        ++shown;
        if (with_errors) {
            ++shown_damaged;
            // A copy of its own, so later pictures that arrive whole don't overwrite it.
            damaged = last;
        }
        return ZEL_S_OK;
    }
    KivResult OnKeyFrameLost() override {
        wants_key_frame = true;
        return ZEL_S_OK;
    }

    const KivPtr<IKivVideoSampleAllocator> m_pool = MakePool();
    const KivPtr<IKivDecoder> m_decoder;
    std::vector<uint8_t> m_picture;
};

// The sender's end of the line. When told to, it loses the lower half of one stream's pictures.
class Line final : public IKivDataSink, public IKivEncoderSink {
public:
    KivResult OnOutputData(const KivEncodedOutput* output) override {
        // Counts what the encoder put out, lost units included, so the printed rate is that of the
        // sender.
        bytes[output->stream_index] += output->nTotalLen;
        // Once set it stays set until main clears it, however many outputs one picture brings.
        // Other streams' key frames don't count.
        key_frame |= output->stream_index == kWatched && output->frame_type == KIV_FRAME_IDR;
        const uint8_t* unit = output->bs_buf;
        // The step to the next unit is in the loop header, so it is also taken past a lost unit
        // and the following one still starts at the right byte.
        for (int32_t i = 0; i < output->nal_count; unit += output->nal_lengths[i++]) {
            // With four units in an output, 0 and 1 pass and 2 and 3 are dropped. Outputs without
            // the vcl flag always pass.
            const bool lost = loses && output->stream_index == kWatched && output->vcl && i >= 2;
            if (!lost) receivers[output->stream_index].Receive(unit, output->nal_lengths[i]);
        }
        return ZEL_S_OK;
    }
    KivResult GetMetadataUnit(uint32_t, const KivEncodedOutput*, KivMetadataUnit*) override { return ZEL_S_OK; }
    void OnEncodeParamChanged(uint32_t, uint32_t, float, uint32_t, uint32_t, float) override {}
    void OnCaptureFrameRateChanged(float) override {}
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo*) override {}
    void OnEncoderIDRFrame(uint32_t, uint32_t) override {}
    void OnEncodeContentChanged(uint32_t, uint32_t) override {}

    std::array<Receiver, 3> receivers;
    std::array<uint64_t, 3> bytes{};
    bool loses = false;
    bool key_frame = false;
};

// Three streams, each half as wide and high as the next.
KivEncodeParam MakeRecord() {
    KivEncodeParam record{};
    record.mode_num = record.stream_count = 3;
    record.rc_mode = 2;
    for (int i = 0; i < 3; ++i) {
        record.stream_index[i] = i;
        // Gives 320x180, 640x360 and 1280x720 for i = 0, 1 and 2. kWatched is the middle one.
        record.encode_width[i] = kWidth >> (2 - i);
        record.encode_height[i] = kHeight >> (2 - i);
        record.encode_frame_rate[i] = 30;
        // The product and quotient bind tighter than the shifts: 150000, then 150000 << 2 =
        // 600000, then 150000 << 4 >> 1 = 1200000.
        record.max_target_bitrate[i] = 150000 << 2 * i >> i / 2;
        // The H.264 profile in the upper 16 bits, the level in the lower: 66 is Baseline, 31 is
        // level 3.1.
        record.uProfileLevelIdc[i] = 66 << 16 | 31;
    }
    return record;
}

// The shots side by side, the first one large enough for all.
bool Write(const char* path, const std::vector<const Shot*>& shots) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.format = PNG_FORMAT_RGB;
    image.height = shots[0]->height;
    for (const Shot* shot : shots) image.width += shot->width;
    std::vector<uint8_t> pixels(size_t{image.width} * image.height * 3);
    size_t left = 0;
    for (const Shot* shot : shots) {
        for (int y = 0; y < shot->height; ++y) {
            std::copy_n(&shot->pixels[size_t{3} * y * shot->width], 3 * shot->width,
                        &pixels[3 * (y * size_t{image.width} + left)]);
        }
        left += shot->width;
    }
    // A row stride of 0 tells libpng that the rows are packed. It answers with nonzero on success.
    return png_image_write_to_file(&image, path, 0, pixels.data(), 0, nullptr) != 0;
}

}  // namespace

int main(int argc, char** argv) {
    const char* path = argc > 1 ? argv[1] : "call-loopback.png";
    KoSetTraceMask(0);  // the log tells failures only
    // Declared ahead of the encoder, which holds pointers to it until it is released below.
    Line line;
    const KivEncodeParam record = MakeRecord();
    const CKivEncoderCreateParam software_only{};
    uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
    KivVideoEncoderFactory& factory = *KivVideoEncoderFactory::GetInstance();
    IKivEncoder* encoder = factory.CreateVideoEncoder(&record, &ware_type, &line, &software_only);
    if (!encoder) {
        std::fprintf(stderr, "no encoder: is cobh264.dll beside this program?\n");
        return 1;
    }
    const KivSourceInfo source{KIV_SOURCE_VIDEO, kWidth, kHeight, 30};
    encoder->SetOption(ENCODER_CONFIG_SOURCE_INFO, &source);
    encoder->SetDataSink(&line);
    std::printf("a camera gives %d pictures of %dx%d, 30 a second\n", kPictures, kWidth, kHeight);

    Camera camera;
    Receiver& watched = line.receivers[kWatched];
    // -1 matches no picture, so no key frame is asked for until a loss has been reported.
    int key_frame_due = -1;
    bool waiting = false;
    for (int picture = 0; picture < kPictures; ++picture) {
        line.loses = picture >= kFirstLost && picture < kFirstLost + 3;
        if (line.loses) std::printf("picture %d: two of its four units get lost\n", picture);
        // Comes before EncodeFrame, so that the request can apply to this very picture.
        if (picture == key_frame_due) encoder->EncodeKeyFrame(1, kWatched);
        // Cleared before encoding, so that after it the flag speaks of this picture alone. The
        // loop counts on OnOutputData having run by the time EncodeFrame returns, since the
        // receivers decode right after.
        line.key_frame = false;
        encoder->EncodeFrame(camera.Take(picture).Get());
        for (Receiver& receiver : line.receivers) receiver.Show(TimeOf(picture));
        // One request at a time: a loss reported at picture 40 makes the key frame due at 44, and
        // reports from 41 on change nothing while it is awaited.
        if (waiting && line.key_frame) {
            std::printf("picture %d: a key frame arrives, all is well again\n", picture);
            waiting = false;
        } else if (watched.wants_key_frame && !waiting) {
            std::printf("picture %d: the receiver asks for a key frame\n", picture);
            key_frame_due = picture + kWayBack;
            waiting = true;
        }
        // Also cleared while waiting, or an old report would start a second request once the key
        // frame is there.
        watched.wants_key_frame = false;
    }
    factory.ReleaseVideoEncoder(&encoder);

    for (size_t i = 0; i < line.receivers.size(); ++i) {
        const Receiver& receiver = line.receivers[i];
        // The 90 pictures stand for 3 seconds: 450000 bytes make 450000 * 8 * 30 / 90 / 1000 =
        // 1200 kbit/s.
        std::printf("%4dx%-3d %5.0f kbit/s, %d pictures shown, %d of them damaged\n", receiver.last.width,
                    receiver.last.height, static_cast<double>(line.bytes[i]) * 8 * 30 / kPictures / 1000,
                    receiver.shown, receiver.shown_damaged);
    }
    // The two middle-stream shots are 640x360 and the smallest 320x180, so the sheet is 1600 wide
    // with a damaged shot and 960 without.
    if (!Write(path, {&watched.last, &watched.damaged, &line.receivers[0].last})) return 1;
    std::printf("%s shows the receiver's last picture, a damaged one, and the smallest stream\n", path);
    return 0;
}
