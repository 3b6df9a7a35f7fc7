// Shows how sharp a camera and a shared page arrive, what that takes, and what the encoders below the codec
// libraries make of the same pictures. Usage: Sharpness

#include <aom/aom_encoder.h>
#include <aom/aomcx.h>

#include <cstdio>
#include <ctime>
#include <deque>
#include <memory>
#include <optional>

#include "AV1Judge.h"
#include "CodecSession.h"
#include "Letters.h"
#include "TextPage.h"

extern "C" {
#include <x264.h>
}

using namespace kivtest;

namespace {

// Measures bits, coding time and likeness for four encoders: the engine's for H.264 and AV1, and
// x264 and libaom used bare. For each measurement main builds a Road around a new Coder.
// ShowCamera and ShowPage draw pictures, pass them to Road::Send, which encodes and decodes them,
// and compare what is shown with what was drawn. Empty Bytes from a Coder mean that the picture
// was left out, and the older one then stays on show. Coders keep state between pictures, so these
// must come in order of time.
constexpr double kSharp = 35;  // dB
constexpr Stream kCamera{640, 360, 600000, 30};
// DrawPage takes its size from the first entry, so the sizes of both must agree. The heading in
// main names these bit rates in this order.
constexpr Stream kPages[]{{1280, 720, 1000000, 15}, {1280, 720, 4000000, 15}};

class Coder {
public:
    virtual ~Coder() = default;
    // Only EngineCoder uses time_ms. The bare coders number their pictures and rely on the
    // stream's frame rate.
    virtual Bytes Encode(const Picture& picture, int time_ms) = 0;
};

class EngineCoder final : public Coder {
public:
    EngineCoder(const Stream& stream, bool page, uint32_t codec) {
        const KivEncodeParam record = MakeRecord({stream}, codec);
        m_encoder = MakeEncoder(record, m_owner);
        m_encoder->SetEncodeParam(&record);  // only now with its rate control
        SetSource(*m_encoder, page ? KIV_SOURCE_SHARE : KIV_SOURCE_VIDEO);
    }
    Bytes Encode(const Picture& picture, int time_ms) override {
        // Without this, a picture that is left out would return the bytes of the one before. The
        // result is read right after EncodeFrame, so the owner must have it by then.
        m_owner.streams.clear();
        m_encoder->EncodeFrame(MakeSample(*m_allocator, picture, time_ms + 1).Get());
        const std::vector<AccessUnit>& units = m_owner.streams[0];
        return units.empty() ? Bytes() : units[0].bytes;
    }

private:
    const KivPtr<IKivVideoSampleAllocator> m_allocator = MakeAllocator();
    // Declared before m_encoder, so it is destroyed after the encoder that was made with it.
    EncoderOwner m_owner;
    KivPtr<IKivEncoder> m_encoder;
};

class X264Coder final : public Coder {
public:
    explicit X264Coder(const Stream& stream) {
        x264_param_t param;
        // Fills in the whole struct, so it has to come before the settings below.
        x264_param_default_preset(&param, "superfast", "zerolatency");
        param.i_width = stream.width;
        param.i_height = stream.height;
        param.i_fps_num = static_cast<uint32_t>(stream.frame_rate);
        param.i_threads = 1;
        param.i_keyint_max = X264_KEYINT_MAX_INFINITE;
        param.i_log_level = X264_LOG_NONE;
        param.rc.i_rc_method = X264_RC_ABR;
        // x264 counts in kilobits, so 600000 bit/s gives 600 for all three. A buffer as large as
        // the rate holds one second.
        param.rc.i_bitrate = param.rc.i_vbv_max_bitrate = param.rc.i_vbv_buffer_size = stream.bitrate / 1000;
        // Comes after the other settings because it limits them to what the profile allows.
        x264_param_apply_profile(&param, "baseline");
        m_encoder = x264_encoder_open(&param);
    }
    ~X264Coder() override { x264_encoder_close(m_encoder); }
    Bytes Encode(const Picture& picture, int) override {
        x264_picture_t input, coded;
        x264_picture_init(&input);
        input.i_pts = m_next++;
        input.img = {X264_CSP_I420, 3, {picture.width, picture.width / 2, picture.width / 2}, {}};
        for (int i = 0; i < 3; ++i) input.img.plane[i] = const_cast<uint8_t*>(picture.Plane(i));
        x264_nal_t* units = nullptr;
        int count = 0;
        const int size = x264_encoder_encode(m_encoder, &units, &count, &input, &coded);
        // x264 lays the payloads of a picture's units one after another, so the first pointer and
        // the total size cover them. They are copied, as the encoder reuses its memory at the next
        // call.
        return {units->p_payload, units->p_payload + size};
    }

private:
    x264_t* m_encoder;
    int64_t m_next = 0;
};

class AomCoder final : public Coder {
public:
    AomCoder(const Stream& stream, bool page) {
        aom_codec_enc_cfg_t config;
        aom_codec_enc_config_default(aom_codec_av1_cx(), &config, AOM_USAGE_REALTIME);
        config.g_w = stream.width;
        config.g_h = stream.height;
        // One tick is one picture, so Encode can pass a plain count as the time and 1 as the
        // duration.
        config.g_timebase = {1, static_cast<int>(stream.frame_rate)};
        // Without lag, a picture's packet is there right after aom_codec_encode, where Encode
        // looks for it.
        config.g_lag_in_frames = 0;
        config.kf_mode = AOM_KF_DISABLED;
        config.rc_end_usage = AOM_CBR;
        config.rc_target_bitrate = stream.bitrate / 1000;
        aom_codec_enc_init(&m_codec, aom_codec_av1_cx(), &config, 0);
        // Controls need an initialised codec, so they follow aom_codec_enc_init. A higher number
        // is faster and codes less carefully.
        aom_codec_control(&m_codec, AOME_SET_CPUUSED, page ? 9 : 6);
        aom_codec_control(&m_codec, AV1E_SET_TUNE_CONTENT, page ? AOM_CONTENT_SCREEN : AOM_CONTENT_DEFAULT);
        aom_codec_control(&m_codec, AV1E_SET_AQ_MODE, 3);
    }
    ~AomCoder() override { aom_codec_destroy(&m_codec); }
    Bytes Encode(const Picture& picture, int) override {
        aom_image_t image;
        auto* pixels = const_cast<uint8_t*>(picture.data.data());
        // Wraps the pixels without copying. With an alignment of 1, the three planes must lie one
        // after another without gaps.
        aom_img_wrap(&image, AOM_IMG_FMT_I420, picture.width, picture.height, 1, pixels);
        aom_codec_encode(&m_codec, &image, m_next++, 1, 0);
        aom_codec_iter_t position = nullptr;
        const aom_codec_cx_pkt_t* packet = aom_codec_get_cx_data(&m_codec, &position);
        if (!packet) return {};
        const auto* bytes = static_cast<const uint8_t*>(packet->data.frame.buf);
        return {bytes, bytes + packet->data.frame.sz};
    }

private:
    aom_codec_ctx_t m_codec;
    int64_t m_next = 0;
};

// Small print, scrolled down by so many pixels. A point of a letter takes one and a half, so edges are soft.
Picture DrawPage(int number, int top) {
    constexpr int kLineHeight = 18, kLetters = 138, kLeft = 12, kPoint = 3;
    Picture fine = MakeEmptyPage(kPages->width * 2, kPages->height * 2);
    for (int line = top / kLineHeight; line * kLineHeight < top + kPages->height; ++line) {
        // The seed depends on page and line alone, so a line keeps its text while it scrolls. The
        // pages would share seeds only from 1000 lines on, and scrolling reaches about 60.
        std::minstd_rand random(number * 1000 + line + 1);
        // The first number is 48271 times the seed and so grows evenly from line to line; two
        // steps later the products have wrapped around.
        random.discard(2);
        std::string text(kLetters, ' ');
        for (char& letter : text) {
            if (random() % 6) letter = static_cast<char>('a' + random() % 26);
        }
        DrawLetters(text, [&](uint32_t column, uint32_t row) {
            const int y = (line * kLineHeight - top) * 2 + static_cast<int>(row) * kPoint;
            for (int i = std::max(y, 0); i < std::min(y + kPoint, fine.height); ++i) {
                std::fill_n(fine.Plane(0) + i * fine.width + kLeft + column * kPoint, kPoint, uint8_t{30});
            }
        });
    }
    return Halve(fine);
}

// The mean over blocks of 8x8 pixels.
double GetSsim(const Picture& a, const Picture& b) {
    constexpr int kSide = 8, kPixels = kSide * kSide;
    // The squares of 0.01 * 255 and 0.03 * 255, as is usual for SSIM. They keep flat blocks, which
    // have no variance, from ending in 0 / 0.
    constexpr double kSteadyMean = 6.5025, kSteadyVariance = 58.5225;
    double sum = 0;
    int blocks = 0;
    // Steps of 4 make the blocks overlap by half. Only brightness is read, and both pictures must
    // have the same size, at least 8x8.
    for (int top = 0; top + kSide <= a.height; top += kSide / 2) {
        for (int left = 0; left + kSide <= a.width; left += kSide / 2, ++blocks) {
            double sum_a = 0, sum_b = 0, squares = 0, products = 0;
            for (int i = 0; i < kPixels; ++i) {
                const int at = (top + i / kSide) * a.width + left + i % kSide;
                const double x = a.data[at], y = b.data[at];
                sum_a += x, sum_b += y, squares += x * x + y * y, products += x * y;
            }
            const double means = sum_a * sum_b / kPixels / kPixels;
            const double mean_squares = (sum_a * sum_a + sum_b * sum_b) / kPixels / kPixels;
            // Means times covariance, over squared means times variances. Flat blocks of 100 and
            // 110 give means = 11000 and mean_squares = 22100, so the result is 22006.5 / 22106.5,
            // about 0.995.
            sum += (2 * means + kSteadyMean) * (2 * (products / kPixels - means) + kSteadyVariance) /
                   ((mean_squares + kSteadyMean) * (squares / kPixels - mean_squares + kSteadyVariance));
        }
    }
    return sum / blocks;
}

// Codes pictures and decodes them at once; adds up what that takes.
class Road {
public:
    Road(std::unique_ptr<Coder> coder, bool av1) : m_coder(std::move(coder)), m_av1(av1) {}

    // The picture that comes out; none: it was left out.
    std::optional<Picture> Send(const Picture& picture, int time_ms) {
        // Only the encoding lies between the two readings of the clock; drawing and decoding stay
        // out.
        const std::clock_t start = std::clock();
        const Bytes bytes = m_coder->Encode(picture, time_ms);
        m_clocks += std::clock() - start;
        // Pictures that are left out count too, so they lower the mean time.
        ++m_pictures;
        m_bits += last_bits = static_cast<double>(bytes.size()) * 8;
        if (bytes.empty()) return {};
        // The judge gets the coded pictures in order and without gaps, since later ones build on
        // earlier ones.
        return m_av1 ? m_av1_judge.Decode(bytes) : m_h264_judge.Decode(bytes);
    }
    void Print(double seconds, double psnr, double ssim) const {
        std::printf("| %5.0f %5.1f %5.1f %6.3f ", m_bits / 1000 / seconds,
                    m_clocks * 1000. / CLOCKS_PER_SEC / m_pictures, psnr, ssim);
    }

    // ShowPage reads this after Send to reckon the arrival; it is 0 for a picture that was left
    // out.
    double last_bits = 0;

private:
    // A const unique_ptr can be neither copied nor moved, and so neither can a Road; main builds
    // it in place as the argument.
    const std::unique_ptr<Coder> m_coder;
    const bool m_av1;
    Judge m_h264_judge;
    AV1Judge m_av1_judge;
    std::clock_t m_clocks = 0;
    int m_pictures = 0;
    double m_bits = 0;
};

// A street: people with much contrast pass over a pavement with little.
Picture DrawStreet(int time) {
    constexpr int kTexture = 512, kPeople = 8, kWidth = 30, kHeight = 70;
    static const Bytes texture = MakeTexture(kTexture);
    // Made once, so its noise stands still, while the noise added at the end is asked for anew
    // with each time.
    static const Picture pavement = AddNoise(Dim(MakeEmptyPage(kCamera.width, kCamera.height), 0.6), 3, 0);
    Picture street = pavement;
    for (int person = 0; person < kPeople; ++person) {
        // People move 1, 2 or 3 pixels a picture and start again at the left before they would
        // cross the right edge. Person 7 at time 149 stands at (581 + 298) % 610 = 269.
        const int left = (person * 83 + time * (person % 3 + 1)) % (street.width - kWidth), top = person * 40;
        for (int i = 0; i < kWidth * std::min(kHeight, street.height - top); ++i) {
            const int x = i % kWidth, y = i / kWidth;
            // Takes every third pixel of the texture. The largest row is 69 * 3 = 207 and the
            // largest column 87 + 210 = 297, both inside 512.
            street.data[(top + y) * street.width + left + x] = texture[y * 3 * kTexture + x * 3 + person * 30];
        }
    }
    return AddNoise(std::move(street), 1, time);
}

void ShowCamera(Road road) {
    constexpr int kPictures = 150;
    double psnr = 0, ssim = 0;
    Picture shown(kCamera.width, kCamera.height);
    for (int i = 0; i < kPictures; ++i) {
        const Picture picture = DrawStreet(i);
        // If nothing comes, shown keeps the older picture and is measured against the new one, so
        // left-out pictures cost quality. The 30 must match kCamera's frame rate.
        if (auto sent = road.Send(picture, i * 1000 / 30)) shown = std::move(*sent);
        psnr += GetLumaPsnr(shown, picture) / kPictures;
        ssim += GetSsim(shown, picture) / kPictures;
    }
    road.Print(kPictures / kCamera.frame_rate, psnr, ssim);
}

// A page is turned, read, and scrolled for a second. What is sent arrives over a line that carries the bit
// rate.
void ShowPage(Road road, const Stream& stream, bool once_a_second) {
    const int rate = static_cast<int>(stream.frame_rate);
    // At 15 pictures a second the page is turned at 60 and scrolled from 120 to 134, and the end
    // is 180.
    const int turned = 4 * rate, scrolled = 8 * rate, stopped = 9 * rate, end = 12 * rate;
    std::deque<std::pair<double, Picture>> line;  // with the time when it arrives
    Picture page, shown(stream.width, stream.height);
    double line_free = 0, sharp = 0, psnr = 0, ssim = 0;
    for (int i = 0; i < end; ++i) {
        const double now = i / stream.frame_rate;
        const bool moves = i == 0 || i == turned || (i >= scrolled && i < stopped);
        // Scrolling goes from 24 pixels at picture 120 to 360 at 134. Afterwards the page isn't
        // drawn again and stays there.
        if (moves) page = DrawPage(i >= turned, std::max(i + 1 - scrolled, 0) * 24);
        if (moves || !once_a_second || i % rate == 0) {
            std::optional<Picture> sent = road.Send(page, static_cast<int>(now * 1000));
            // A picture waits until the line is free. At 1 Mbit/s, 500000 bits sent at 4.0 s
            // arrive at 4.5; 100000 more sent at 4.2 arrive at 4.6.
            line_free = std::max(line_free, now) + road.last_bits / stream.bitrate;
            if (sent) line.emplace_back(line_free, std::move(*sent));
        }
        // line_free never falls, so the queue is in order of arrival. If several have arrived, the
        // last is shown.
        for (; !line.empty() && line.front().first <= now; line.pop_front()) {
            shown = std::move(line.front().second);
        }
        // 0 stands for not yet sharp, so the picture of the turning itself is left out: its time
        // would be 0 as well.
        if (i > turned && i < scrolled && sharp == 0 && GetLumaPsnr(shown, page) > kSharp) {
            sharp = now - turned / stream.frame_rate;
        }
        if (i == stopped + rate / 2) {
            psnr = GetLumaPsnr(shown, page);
            ssim = GetSsim(shown, page);
        }
    }
    road.Print(end / stream.frame_rate, psnr, ssim);
    std::printf("%4.1f ", sharp);
}

// The bare x264 isn't told whether it gets a page; the other coders are.
std::unique_ptr<Coder> MakeCoder(const Stream& stream, bool page, bool av1, bool bare) {
    if (!bare) return std::make_unique<EngineCoder>(stream, page, av1 ? KIV_CODEC_AV1 : KIV_CODEC_H264);
    if (av1) return std::make_unique<AomCoder>(stream, page);
    return std::make_unique<X264Coder>(stream);
}

}  // namespace

int main() {
    const KivTestScope scope;
    KivTesting::KeepLog(-1);
    std::puts(
        "Pages: half a second after scrolling; last, the seconds until a turned one is sharp (0: never)\n"
        "       | camera, 600 kbit/s       | page, 1 Mbit/s                | page, 4 Mbit/s\n"
        "       | kbit/s   ms    dB   SSIM | kbit/s   ms    dB   SSIM    s | kbit/s   ms    dB   SSIM    s");
    for (const bool av1 : {false, true}) {
        for (const bool bare : {false, true}) {
            // A row of the table is printed in pieces, so the camera and then kPages must follow
            // in the heading's order.
            std::printf("%-7s", bare ? av1 ? "libaom" : "x264" : av1 ? "AV1" : "H.264");
            ShowCamera({MakeCoder(kCamera, false, av1, bare), av1});
            for (const Stream& page : kPages) {
                // Bare encoders count on the frame rate, so at rest they get the same picture again.
                ShowPage({MakeCoder(page, true, av1, bare), av1}, page, !bare);
            }
            std::puts("");
        }
    }
}
