// Ann and Ben see each other over a bad line. Each picture has a number; the call is good when new ones kept
// arriving on both sides.

#include <png.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <thread>

#include "Participant.h"

namespace {

struct Options {
    uint32_t seconds = 10;
    double loss = 0.02;
    bool hang_up = false;
    std::string folder = ".";
};

bool Read(int count, char** texts, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string_view name = texts[i];
        if (name == "--hang-up") {
            options.hang_up = true;
            continue;
        }
        if (i + 1 == count) return false;
        const char* value = texts[++i];
        if (name == "--seconds") {
            options.seconds = static_cast<uint32_t>(std::atoi(value));
        } else if (name == "--loss") {
            options.loss = std::atof(value) / 100;
        } else if (name == "--folder") {
            options.folder = value;
        } else {
            return false;
        }
    }
    return options.seconds > 0;
}

// One side, and what was told of it so far.
struct Side {
    const char* name;
    Participant& participant;
    RtpLink& incoming;
    Window::Seen seen{};
    RtpLink::Traffic traffic{};

    // The last second in 36 columns.
    std::string Tell() {
        const Window::Seen before = std::exchange(seen, participant.GetSeen());
        const RtpLink::Traffic sent = std::exchange(traffic, incoming.GetTraffic());
        const uint32_t pictures = seen.new_pictures - before.new_pictures;
        const double units = std::max<double>(traffic.units - sent.units, 1);
        char text[64];
        std::snprintf(text, sizeof(text), "%4ux%-4u%2u/s %4.0fk %5.1f%% %4.0f ms", seen.format.width,
                      seen.format.height, pictures, (traffic.bytes - sent.bytes) * 8 / 1000.0,
                      (traffic.lost - sent.lost) * 100 / units,
                      pictures ? double(seen.delays_ms - before.delays_ms) / pictures : 0);
        return text;
    }

    // New pictures kept arriving until the end, and most of them did.
    bool IsGood(uint64_t end) const {
        const uint64_t standstill = std::max(seen.longest_standstill_ms, end - seen.last_time);
        if (standstill < 1000 && seen.new_pictures * 2000ull > end * Camera::kFrameRate) return true;
        std::printf("bad: %s saw %u new pictures, and none for %.1f s\n", name, seen.new_pictures,
                    standstill / 1000.0);
        return false;
    }

    bool Save(const std::string& path) const {
        if (!seen.picture) return false;
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.format = PNG_FORMAT_RGBA;
        image.width = seen.format.width;
        image.height = seen.format.height;
        uint32_t size = image.width * image.height * 4;
        std::vector<uint8_t> pixels(size);
        if (seen.picture->ConvertToRGB32(zel::ZelRGBA32, pixels.data(), &size) != ZEL_S_OK) return false;
        for (uint32_t i = 3; i < size; i += 4) pixels[i] = 255;  // pictures from the engine aren't opaque
        return png_image_write_to_file(&image, path.c_str(), 0, pixels.data(), 0, nullptr);
    }
};

bool Call(const Options& options) {
    const RtpLink::Line line{.loss = options.loss};
    const KivPtr to_ben(new RtpLink(1, 100, line)), to_ann(new RtpLink(2, 200, line));
    Participant ann(Camera(170), to_ben, to_ann), ben(Camera(90), to_ann, to_ben);
    ann.SendFor(1280, 720);
    ben.SendFor(1280, 720);
    Side sides[]{{"Ann", ann, *to_ann}, {"Ben", ben, *to_ben}};

    std::printf("time  %-37s%s\n", "Ann sees", "Ben sees");
    const auto start = std::chrono::steady_clock::now();
    const uint64_t end = options.seconds * uint64_t{1000};
    uint64_t now = 0;
    for (uint64_t second = 1; now < end;) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        now = (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
        ann.Run(now);
        ben.Run(now);
        if (now < second * 1000) continue;
        const std::string anns = sides[0].Tell(), bens = sides[1].Tell();
        std::printf("%3llu s %-37s%s\n", static_cast<unsigned long long>(second), anns.c_str(), bens.c_str());
        if (second % 5 == 0 && now < end) {
            const bool smaller = second % 10 != 0;
            std::printf("      %37sBen makes his window %s\n", "", smaller ? "smaller" : "larger");
            ann.SendFor(smaller ? 640 : 1280, smaller ? 360 : 720);
        }
        if (options.hang_up && second == (options.seconds + 1) / 2) ann.StopSending();
        std::fflush(stdout);
        ++second;
    }

    bool good = true;
    for (const Side& side : sides) good &= side.IsGood(now);
    const std::string anns = options.folder + "/ann-sees.png", bens = options.folder + "/ben-sees.png";
    const bool saved = sides[0].Save(anns) & sides[1].Save(bens);
    std::printf("%s: %u of %llu pictures arrived", good ? "good" : "bad",
                sides[0].seen.new_pictures + sides[1].seen.new_pictures,
                static_cast<unsigned long long>(2 * now * Camera::kFrameRate / 1000));
    std::printf(saved ? "; see %s, %s\n" : "; not all could be saved\n", anns.c_str(), bens.c_str());
    return good && saved;
}

}  // namespace

int main(int count, char** texts) {
    Options options;
    if (!Read(count, texts, options)) {
        std::puts("usage: Call [--seconds N] [--loss PERCENT] [--hang-up] [--folder FOR_PICTURES]");
        return 2;
    }
    if (TorvaKivInit(0) != ZEL_S_OK) return 1;
    const bool good = Call(options);
    TorvaKivUninit();
    return good ? 0 : 1;
}
