// Shows a person before other backgrounds than his own, in frames of several shapes, as a contact sheet. The
// balls of the backgrounds are round and drift to the right where pictures move. Usage: PortraitSheet
// [file.png]

#include <chrono>
#include <cstdio>
#include <stdexcept>
#include <thread>
#include <utility>

#include "ContactSheet.h"
#include "DrawnPerson.h"
#include "IKivImageDecoder.h"
#include "IKivPortraitFilter.h"
#include "IKivVideoProcessing.h"
#include "KivClient.h"
#include "KivTesting.h"
#include "KivVideoEffectOption.h"
#include "MediaFiles.h"

using namespace torva;

namespace {

// Draws a scene for each shape and puts it on a contact sheet, first as drawn and then as it
// leaves a pipeline with a portrait filter, one row for each background. MakeSheet leads: it sets
// a background on its Studio, then calls Show for the three shapes. Show pushes samples into the
// pipeline, which passes its results to the Consumer, and takes the last one from there. One
// Studio serves the filtered rows, so its filter, clock and consumer carry over from row to row. A
// failed Check throws, and main prints the reason and returns 1.
struct Shape {
    const char* name;
    int width, height;
};
constexpr Shape kShapes[] = {{"WIDE", 640, 360}, {"4 TO 3", 480, 360}, {"UPRIGHT", 216, 384}};

void Check(bool done, const char* what) {
    if (!done) throw std::runtime_error(std::string("failed: ") + what);
}

// Somebody at home, beside a window.
kivtest::BgrPicture DrawCamera(const Shape& shape) {
    // Drawn three times as large and brought to the shape's size by Shrink at the end. Lengths
    // below come out at a third: the window's frame of 20 ends up near 7 pixels.
    constexpr int kFiner = 3;
    const int width = shape.width * kFiner, height = shape.height * kFiner;
    kivtest::BgrPicture scene(width, height, {150, 140, 125});
    scene.Fill(width * 2 / 3, height / 10, width / 4, height / 2, {240, 240, 235});
    scene.Fill(width * 2 / 3 + 20, height / 10 + 20, width / 4 - 40, height / 2 - 40, {150, 190, 230});
    for (int y = 0; y < height; y += height / 6) scene.Fill(0, y, width / 5, height / 12, {110, 70, 45});
    // The smaller limit wins, so the head fits narrow frames too. WIDE gives min(302.4, 691.2),
    // where the height decides; UPRIGHT gives min(322.6, 233.3), where the width does.
    const double face = std::min(height * 0.28, width * 0.36);
    kivtest::Draw(scene,
                  {width * 0.48, height * 0.42, face, 2.6, {224, 172, 130}, {60, 40, 30}, {40, 90, 150}});
    return kivtest::Shrink(scene, kFiner);
}

// Rows of balls before a sky.
kivtest::Film MakeScene(const Color& sky) {
    kivtest::Film film{.width = 1280, .height = 720, .count = 8, .rate = 4, .color_space = 6};
    film.scene = [sky](uint32_t x, uint32_t y, int number) -> Color {
        constexpr int kApart = 160, kRadius = 48;
        // The pattern moves 160 / 8 = 20 pixels with each picture, so eight pictures move it by
        // one whole spacing and a repeated film goes on without a jump. The added 1280 keeps the
        // number above zero, as % would give negative rests below it and spoil the balls.
        const int from_left = static_cast<int>(x) + kApart * 8 - number * kApart / 8;
        const double across = from_left % kApart - kApart / 2, down = static_cast<int>(y) % kApart - kApart / 2;
        if (std::hypot(across, down) < kRadius) return {250, 240, 220};
        // Grows to 719 / 8 = 89 at the bottom, so a part of the sky's colour may be 166 at most
        // before the sum passes 255.
        const int light = static_cast<int>(y) / 8;
        return {sky.red + light, sky.green + light, sky.blue + light};
    };
    return film;
}

// Each delivery replaces the picture before, so Show finds the newest result and not the first.
class Consumer final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        last = KivPtr(sample);
        return ZEL_S_OK;
    }
    KivPtr<IKivVideoSample> last;
};

// A camera's pipeline with a portrait filter.
class Studio {
public:
    Studio() {
        // The pool comes first: the pipeline is created with it, and Deliver takes its samples
        // from it.
        CreateVideoSampleAllocator(64, m_pool.Out());
        Check(TorvaKivCreatePortraitFilter(m_filter.Out(), false) == ZEL_S_OK, "TorvaKivCreatePortraitFilter");
        Check(TorvaKivCreateVideoProcessing(zel::ZelI420, m_pool.Get(), m_pipeline.Out(), false) == ZEL_S_OK,
              "TorvaKivCreateVideoProcessing");
        KivQuery<IKivVideoProvider>(m_pipeline.Get())->AppendVideoDeliverer(m_consumer.Get());
        // The value is the filter's pointer itself, not the address of a variable that holds it.
        m_pipeline->SetOption(KIV_PROCESSING_OPTION_PORTRAIT_FILTER, m_filter.Get(), sizeof(void*));
        m_filter->SetSyncProcess(1);
        KivVideoEffectOption option;
        option.bEnableIPC = 1;
        option.modeType = 2;
        m_filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option));
    }

    // Without data the room is blurred.
    void SetBackground(uint32_t type, const void* data, size_t size) {
        // What data holds depends on the type: the bytes of a picture file, or the characters of a
        // path without the closing zero. The size given is that of MakeScene's films.
        KivVideoFormatEx format{.format = {.video_type = type, .width = 1280, .height = 720}};
        Check(m_filter->SetBgImg(&format, data, static_cast<uint32_t>(size), 0) == ZEL_S_OK, "SetBgImg");
    }

    // What consumers see when the model has looked at the scene for a while.
    KivPtr<IKivVideoSample> Show(const Shape& shape) {
        const kivtest::BgrPicture scene = DrawCamera(shape);
        const KivVideoProcessParams params{.output = {.video_type = zel::ZelI420,
                                                      .width = uint32_t(shape.width),
                                                      .height = uint32_t(shape.height)},
                                           .resize_method = KIV_RESIZE_NONE};
        Check(m_pipeline->SetProcessParams(&params) == ZEL_S_OK, "SetProcessParams");
        WaitForTheModel(scene);
        for (int i = 0; i < 10; ++i) Deliver(scene);
        Check(bool(m_consumer->last), "no picture came");
        // Leaves the consumer empty, so the check above can't be met by a picture from an earlier
        // call.
        return std::exchange(m_consumer->last, nullptr);
    }

private:
    // It tells its version with the first answer.
    void WaitForTheModel(const kivtest::BgrPicture& scene) {
        char version[64] = "";
        for (int i = 0;
             m_filter->GetParams(KIV_PORTRAIT_PARAM_MODEL_VERSION, version, sizeof(version)) != ZEL_S_OK ||
             !*version;
             ++i) {
            Check(i < 500, "no zmlhost.exe beside this program, or it doesn't answer");
            Deliver(scene);
        }
    }

    void Deliver(const kivtest::BgrPicture& scene) {
        // The pause and the timestamp both advance by 40 ms, so the pipeline sees a camera of
        // about 25 pictures a second. The first timestamp is 1040.
        std::this_thread::sleep_for(std::chrono::milliseconds(40));
        const KivVideoFormat format{.video_type = zel::ZelI420,
                                    .width = static_cast<uint32_t>(scene.width),
                                    .height = static_cast<uint32_t>(scene.height),
                                    .timestamp = m_time += 40};
        KivPtr<IKivVideoSample> sample;
        Check(m_pool->GetSample(&format, sample.Out(), true) == ZEL_S_OK, "GetSample");
        PictureAccess picture(sample.Get());
        // Runs on from row to row, so the scene must have no gaps between rows and the sample must
        // be as wide as the scene.
        const uint8_t* bgr = scene.data.data();
        for (uint32_t y = 0; y < picture.height; ++y) {
            for (uint32_t x = 0; x < picture.width; ++x, bgr += 3) picture.Set(x, y, {bgr[2], bgr[1], bgr[0]});
        }
        m_pipeline->DeliverImage(sample.Get());
    }

    // Members are destroyed in reverse order, so the pipeline's pointer goes before those to the
    // filter, the consumer and the pool.
    KivPtr<IKivVideoSampleAllocator> m_pool;
    const KivPtr<Consumer> m_consumer{new Consumer};
    KivPtr<IKivPortraitFilter> m_filter;
    KivPtr<IKivVideoProcessing> m_pipeline;
    uint32_t m_time = 1000;
};

void Add(ContactSheet& sheet, const std::string& caption, const PictureAccess& picture) {
    std::vector<uint8_t> rgb;
    for (uint32_t y = 0; y < picture.height; ++y) {
        for (uint32_t x = 0; x < picture.width; ++x) {
            const Color color = picture.Get(x, y);
            for (const int part : {color.red, color.green, color.blue})
                rgb.push_back(static_cast<uint8_t>(part));
        }
    }
    sheet.Add(caption, rgb.data(), ptrdiff_t{3} * picture.width, static_cast<int>(picture.width),
              static_cast<int>(picture.height));
}

ContactSheet MakeSheet() {
    // The widest shape has 640 columns and the tallest 384 rows, which leaves 16 pixels to spare
    // each way. A larger shape needs larger cells.
    ContactSheet sheet(std::size(kShapes), 656, 400);
    for (const Shape& shape : kShapes) {
        kivtest::BgrPicture scene = DrawCamera(shape);
        PictureAccess picture(zel::ZelBGR24, scene.width, scene.height);
        // Points into scene without copying, so scene has to stay until Add is done.
        picture.planes[0] = scene.data.data();
        picture.strides[0] = picture.width * 3;
        Add(sheet, std::string("FROM THE CAMERA ") + shape.name, picture);
    }
    Studio studio;
    const auto add_row = [&](const char* background) {
        // The sample from Show is a temporary that lives until the statement ends, so its pixels
        // are there while Add reads them.
        for (const Shape& shape : kShapes) Add(sheet, background, PictureAccess(studio.Show(shape).Get()));
    };
    kivtest::Film film = MakeScene({60, 120, 150});
    // A single PNG picture, whose file content goes to the filter; the two films after it go as
    // paths.
    film.encoder = "png", film.container = "image2pipe", film.count = 1;
    const std::vector<uint8_t> still = kivtest::ReadFile(kivtest::WriteFilm(film));
    studio.SetBackground(zel::ZelEncodedPicture, still.data(), still.size());
    add_row("BEFORE A STILL PICTURE");

    film = MakeScene({70, 140, 70});
    film.encoder = film.container = "apng";
    std::string path = kivtest::WriteFilm(film);
    studio.SetBackground(zel::ZelAnimationFile, path.data(), path.size());
    add_row("BEFORE AN ANIMATED PICTURE");

    film = MakeScene({150, 90, 60});
    film.encoder = "libx264";
    path = kivtest::WriteFilm(film);
    studio.SetBackground(zel::ZelFilmFile, path.data(), path.size());
    add_row("BEFORE A FILM");

    studio.SetBackground(0, nullptr, 0);
    add_row("BEFORE HIS OWN ROOM BLURRED");
    return sheet;
}

}  // namespace

int main(int argc, char** argv) try {
    const char* path = argc > 1 ? argv[1] : "portrait-sheet.png";
    const KivTestScope scope;  // a place for the films
    Check(TorvaKivInit(0) == ZEL_S_OK, "TorvaKivInit");
    // The Studio lives and ends within MakeSheet, so its pointers are gone before TorvaKivUninit.
    MakeSheet().Write(path);
    TorvaKivUninit();
    std::printf("wrote %s\n", path);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
