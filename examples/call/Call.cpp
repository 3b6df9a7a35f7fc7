// Ann and Ben see each other, or Ben sees Ann's screen, over a bad line. Each picture has a number; the call is
// good when new ones kept arriving on both sides.

#include <png.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <thread>

#include "Camera.h"
#include "KivHardware.h"
#include "LiveCamera.h"
#include "Participant.h"
#include "Screen.h"
#include "ZelConfigHelper.h"

using namespace std::string_view_literals;

namespace {

struct Options {
    uint32_t seconds = 10;
    double loss = 0.02;
    bool av1 = false;
    bool share = false;
    bool background = false;
    bool hang_up = false;
    const char* graphics = nullptr;  // the runtime of this machine's adapter
    std::string folder = ".";
};

bool Read(int count, char** texts, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string_view name = texts[i];
        bool* const flag = name == "--av1"          ? &options.av1
                           : name == "--share"      ? &options.share
                           : name == "--background" ? &options.background
                           : name == "--hang-up"    ? &options.hang_up
                                                    : nullptr;
        if (flag) {
            *flag = true;
            continue;
        }
        if (i + 1 == count) return false;
        const char* value = texts[++i];
        if (name == "--seconds") {
            options.seconds = static_cast<uint32_t>(std::atoi(value));
        } else if (name == "--loss") {
            options.loss = std::atof(value) / 100;
        } else if (name == "--hardware") {
            options.graphics = value == "intel"sv ? "libmfxhw64.dll"
                               : value == "amd"sv ? "amfrt64.dll"
                                                  : nullptr;
            if (!options.graphics) return false;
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
    const PictureSource& source;  // of what he sees
    RtpLink& incoming;
    Viewer::Seen seen{};
    RtpLink::Traffic traffic{};

    // The last second in 36 columns.
    std::string Tell() {
        const Viewer::Seen before = std::exchange(seen, participant.GetSeen());
        const RtpLink::Traffic sent = std::exchange(traffic, incoming.GetTraffic());
        const uint32_t pictures = seen.new_pictures - before.new_pictures;
        const double packets = std::max<double>(traffic.packets - sent.packets, 1);
        char text[64];
        std::snprintf(text, sizeof(text), "%4ux%-4u%2u/s %4.0fk %5.1f%% %4.0f ms", seen.format.width,
                      seen.format.height, pictures, (traffic.bytes - sent.bytes) * 8 / 1000.0,
                      (traffic.lost - sent.lost) * 100 / packets,
                      pictures ? double(seen.delays_ms - before.delays_ms) / pictures : 0);
        return text;
    }

    // New pictures kept arriving until the end, and most of them did.
    bool IsGood(uint64_t end) const {
        const uint64_t standstill = std::max(seen.longest_standstill_ms, end - seen.last_time);
        if (standstill < 1000 + source.GetLongestPause() && seen.new_pictures * 2 > source.GetTaken())
            return true;
        std::printf("bad: %s saw %u of %u pictures, and no new one for %.1f s\n", name, seen.new_pictures,
                    source.GetTaken(), standstill / 1000.0);
        return false;
    }

    void TellWares() const {
        const auto ware = [](bool hardware) { return hardware ? "hardware" : "software"; };
        std::printf("%s codes in %s and decodes in %s\n", name, ware(participant.SendsInHardware()),
                    ware(participant.ReceivesInHardware()));
    }

    bool Save(const std::string& path) const {
        VideoWindow::Picture picture = participant.GetWindow().Take();
        for (uint32_t& pixel : picture.pixels) pixel |= 0xFF000000;
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.format = PNG_FORMAT_BGRA;
        image.width = picture.width;
        image.height = picture.height;
        return !picture.pixels.empty() &&
               png_image_write_to_file(&image, path.c_str(), 0, picture.pixels.data(), 0, nullptr);
    }
};

// Both sides' lives until the call ends, told by the second. Returns how long it took.
uint64_t Converse(const Options& options, Participant& ann, Participant& ben, Side (&sides)[2]) {
    std::printf("time  %-37s%s\n", "Ann sees", "Ben sees");
    const auto start = std::chrono::steady_clock::now();
    uint64_t now = 0;
    for (uint32_t second = 1; second <= options.seconds;) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        now = (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
        ann.Run(now);
        ben.Run(now);
        if (now < second * 1000ull) continue;
        const std::string anns = sides[0].Tell(), bens = sides[1].Tell();
        std::printf("%3u s %-37s%s\n", second, anns.c_str(), bens.c_str());
        if (second % 4 == 0 && second < options.seconds) {
            const bool smaller = second % 8 != 0;
            std::printf("      %37sBen makes his window %s\n", "", smaller ? "smaller" : "larger");
            const uint32_t width = smaller ? 640 : 1280, height = smaller ? 360 : 720;
            ben.GetWindow().Resize(width, height);
            ann.SendFor(width, height);
        }
        if (options.hang_up && second == options.seconds / 2) ann.StopSending();
        std::fflush(stdout);
        ++second;
    }
    return now;
}

bool Call(const Options& options) {
    LiveCamera camera;
    Camera anns_double(170), bens_double(90);  // this machine has one camera at most
    // Another background takes the pictures' numbers away unless somebody sits behind them.
    const bool is_live = camera.Exists() && !options.background;
    Screen screen;
    PictureSource& bens_source = bens_double;
    PictureSource& anns_source = options.share ? static_cast<PictureSource&>(screen)
                                 : is_live     ? static_cast<PictureSource&>(camera)
                                               : anns_double;

    // H.264 decoders guess the lost parts of a camera's picture, and encoders in software heal them. All else
    // needs every packet.
    const RtpLink::Line fast{.loss = options.loss}, safe{.loss = options.loss, .resends = 5};
    const bool heals = !options.av1 && !options.graphics;
    const KivPtr to_ben(new RtpLink(1, 100, heals && !options.share ? fast : safe)),
        to_ann(new RtpLink(2, 200, heals ? fast : safe));

    Participant ann(anns_source, bens_source.GetType(), to_ben, to_ann),
        ben(bens_source, anns_source.GetType(), to_ann, to_ben);
    for (Participant* side : {&ann, &ben}) {
        if (options.av1) side->SendAV1();
        if (options.graphics) side->UseHardware();
        side->SendFor(1280, 720);
    }
    if (options.background) {
        ann.SetBackground(Background::kPicture);
        ben.SetBackground(Background::kBlurred);
    }
    Side sides[]{{"Ann", ann, bens_source, *to_ann}, {"Ben", ben, anns_source, *to_ben}};
    const uint64_t end = Converse(options, ann, ben, sides);

    bool good = true;
    for (const Side& side : sides) good &= side.IsGood(end);
    if (options.graphics) {
        for (const Side& side : sides) side.TellWares();
    }
    const std::string anns = options.folder + "/ann-sees.png", bens = options.folder + "/ben-sees.png";
    const bool saved = sides[0].Save(anns) & sides[1].Save(bens);
    std::printf("%s: %u of %u pictures arrived", good ? "good" : "bad",
                sides[0].seen.new_pictures + sides[1].seen.new_pictures,
                sides[0].source.GetTaken() + sides[1].source.GetTaken());
    std::printf(saved ? "; see %s, %s\n" : "; not all could be saved\n", anns.c_str(), bens.c_str());
    return good && saved;
}

}  // namespace

int main(int count, char** texts) {
    Options options;
    if (!Read(count, texts, options)) {
        std::puts(
            "usage: Call [--av1] [--share] [--background] [--hardware intel|amd] [--seconds N] [--loss "
            "PERCENT]\n"
            "            [--hang-up] [--folder FOR_PICTURES]");
        return 2;
    }
    // Cameras send AV1 only where the host's configuration says so.
    zelStore::ZelConfigHelper configuration(zelStore::ZelConfigHelper::kToggles);
    configuration.SetZelConfig(std::to_string(zelStore::EnableAV1MainVideo), options.av1,
                               configuration.kOwnGroup, true, false);
    if (options.graphics) KivTesting::InstallRuntime(options.graphics);  // the engine looks for it at its start
    if (TorvaKivInit(0) != ZEL_S_OK) return 1;
    const bool good = Call(options);
    TorvaKivUninit();
    KivTesting::RemoveRuntimes();
    return good ? 0 : 1;
}
