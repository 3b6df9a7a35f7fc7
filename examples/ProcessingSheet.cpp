// Shows what the processing stages do to pictures of a camera, before and after, as a contact sheet.
// Usage: ProcessingSheet [file.png]

#include <cstdio>
#include <stdexcept>

#include "CKivVideoBrightenFilter.h"
#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoRetouchFilter.h"
#include "CPictureStages.h"
#include "ContactSheet.h"
#include "DrawnPerson.h"
#include "KivVideoProcess.h"
#include "MakeAllocator.h"
#include "MovingPicture.h"

using namespace torva;

namespace {

constexpr uint32_t kWidth = 384, kHeight = 216;

const KivPtr<IKivVideoSampleAllocator> g_pool = kivtest::MakeAllocator();

void Check(bool done, const char* what) {
    if (!done) throw std::runtime_error(std::string("failed: ") + what);
}

KivPtr<IKivVideoSample> MakeSample(uint32_t type, uint32_t width, uint32_t height, uint32_t timestamp = 0) {
    const KivVideoFormat format{.video_type = type, .width = width, .height = height, .timestamp = timestamp};
    KivPtr<IKivVideoSample> sample;
    Check(g_pool->GetSample(&format, sample.Out(), true) == ZEL_S_OK, "GetSample");
    return sample;
}

void Convert(const KivPictureView& source, const KivPictureView& destination) {
    static CKivVideoColorspaceConverter converter;
    static const bool ready = converter.Init(nullptr);
    Check(ready && converter.DoConvert(source, destination) == ZEL_S_OK, "DoConvert");
}

KivPictureView View(kivtest::Picture& picture) {
    const uint8_t* const planes[] = {picture.Plane(0), picture.Plane(1), picture.Plane(2)};
    const uint32_t width = picture.width;
    const uint32_t strides[] = {width, width / 2, width / 2};
    return KivViewPlanes(zel::ZelI420, width, picture.height, planes, strides);
}

// Somebody at home, beside a window.
kivtest::Picture DrawScene() {
    constexpr int kFiner = 4;
    const kivtest::Bytes texture = kivtest::MakeTexture(512);
    kivtest::BgrPicture scene(kWidth * kFiner, kHeight * kFiner, {});
    for (int y = 0; y < scene.height; ++y) {
        for (int x = 0; x < scene.width; ++x) {
            const int wall = 60 + texture[(y & 511) * 512 + (x & 511)] * 3 / 4;
            scene.Set(x, y, {wall + 30, wall + 10, wall});
        }
    }
    scene.Fill(1000, 120, 400, 420, {240, 240, 235});
    scene.Fill(1020, 140, 170, 380, {150, 190, 230});
    scene.Fill(1210, 140, 170, 380, {150, 190, 230});
    kivtest::Draw(scene, {620, 340, 190, 2.8, {224, 172, 130}, {60, 40, 30}, {40, 90, 150}});
    scene = kivtest::Shrink(scene, kFiner);
    const uint8_t* const planes[] = {scene.data.data(), nullptr, nullptr};
    const uint32_t strides[] = {kWidth * 3, 0, 0};
    kivtest::Picture picture(kWidth, kHeight);
    Convert(KivViewPlanes(zel::ZelBGR24, kWidth, kHeight, planes, strides), View(picture));
    return picture;
}

KivPtr<IKivVideoSample> Put(kivtest::Picture picture, uint32_t timestamp = 0) {
    KivPtr<IKivVideoSample> sample = MakeSample(zel::ZelI420, picture.width, picture.height, timestamp);
    KivCopyPicture(View(picture), KivViewSample(sample.Get()));
    return sample;
}

class Sheet {
public:
    void Add(const std::string& caption, const KivPtr<IKivVideoSample>& picture) {
        KivPictureView view = KivViewSample(picture.Get());
        KivPtr<IKivVideoSample> i420;
        if (view.video_type != zel::ZelI420) {
            i420 = MakeSample(zel::ZelI420, view.width, view.height);
            Convert(view, KivViewSample(i420.Get()));
            view = KivViewSample(i420.Get());
        }
        const KivPtr<IKivVideoSample> rgb = MakeSample(zel::ZelRGB24, view.width, view.height);
        const KivPictureView shown = KivViewSample(rgb.Get());
        Convert(view, shown);
        m_sheet.Add(caption, shown.planes[0], shown.strides[0], static_cast<int>(view.width),
                    static_cast<int>(view.height));
    }
    void StartRow() { m_sheet.StartRow(); }
    void Write(const char* path) const { m_sheet.Write(path); }

private:
    ContactSheet m_sheet{4, kWidth + 16, kHeight + 16};
};

// As the last of several pictures leaves the stages.
KivPtr<IKivVideoSample> RunStages(const kivtest::Picture& scene, double noise,
                                  const KivStageSettings& settings) {
    const KivVideoProcessPtr library = KivCreateVideoProcess(nullptr);
    CPictureStages stages(g_pool, library.get(), nullptr);
    KivPtr<IKivVideoSample> picture;
    for (int time = 0; time < 10; ++time) {
        picture = Put(kivtest::AddNoise(scene, noise, time));
        stages.Process(picture, settings, nullptr);
    }
    return picture;
}

void AddNoisy(Sheet& sheet, const kivtest::Picture& scene) {
    for (const int noise : {4, 10}) {
        sheet.Add("NOISE " + std::to_string(noise), Put(kivtest::AddNoise(scene, noise, 9)));
        sheet.Add("DENOISED", RunStages(scene, noise, {.denoise = true}));
    }
}

void AddDark(Sheet& sheet, const kivtest::Picture& scene) {
    const kivtest::Picture dark = kivtest::Dim(scene, 0.2);
    sheet.Add("DARK", Put(kivtest::AddNoise(dark, 2, 9)));
    sheet.Add("AUTOMATIC BOOSTING AND DENOISED", RunStages(dark, 2, {.denoise = true, .boosting_mode = 1}));

    CKivVideoBrightenFilter brighten(g_pool);
    Check(brighten.Init() == ZEL_S_OK, "Init");
    KivPtr<IKivVideoSample> made;
    for (uint32_t second = 1; second <= 5; ++second) {
        made = brighten.Process(Put(kivtest::AddNoise(dark, 2, 9), second * 1001).Get());
    }
    Check(bool(made), "Process");
    sheet.Add("BRIGHTENED AUTOMATICALLY", made);
    brighten.SetBrightenAutomatic(false);
    brighten.SetBrightenlevel(5);
    sheet.Add("BRIGHTENED BY LEVEL 5", brighten.Process(Put(kivtest::AddNoise(dark, 2, 9)).Get()));
}

void AddAdjusted(Sheet& sheet, const kivtest::Picture& scene) {
    sheet.Add("AS IT IS", Put(scene));
    sheet.Add("ADJUSTED CONTRAST", RunStages(scene, 0, {.adjust_contrast = true}));
    const KivStageSettings manual{
        .boosting_mode = 2, .adjust_contrast = true, .brightness = 60, .saturation = 80};
    sheet.Add("BRIGHTNESS 60 SATURATION 80", RunStages(scene, 0, manual));
    CKivVideoRetouchFilter retouch(g_pool);
    Check(retouch.Init() == ZEL_S_OK, "Init");
    sheet.Add("RETOUCHED", retouch.Process(Put(scene).Get()));
}

// As a phone gives its pictures: lying on their side, with the angle beside them.
void AddTurned(Sheet& sheet, const kivtest::Picture& scene) {
    constexpr uint32_t kSide = 120;
    CKivVideoRetouchFilter retouch(g_pool);
    Check(retouch.Init() == ZEL_S_OK, "Init");
    kivtest::Picture copy = scene;
    const KivPictureView part = KivCutPicture(View(copy), 48, 20, kHeight, kSide);
    const KivPtr<IKivVideoSample> lying = MakeSample(zel::ZelI420, part.width, part.height);
    KivCopyPicture(part, KivViewSample(lying.Get()));
    sheet.Add("AS IT CAME", lying);
    for (const uint32_t angle : {90u, 180u, 270u}) {
        VideoRawDataPack pack{
            .format = {.video_type = zel::ZelI420, .width = part.width, .height = part.height},
            .rotation = angle,
            .data_length = 1};
        std::copy_n(part.planes, 3, pack.planes);
        std::copy_n(part.strides, 3, pack.strides);
        sheet.Add("TURNED BY " + std::to_string(angle) + " AND RETOUCHED", retouch.Process(pack));
    }
}

}  // namespace

int main(int argc, char** argv) try {
    const char* path = argc > 1 ? argv[1] : "processing-sheet.png";
    const kivtest::Picture scene = DrawScene();
    Sheet sheet;
    for (const auto add : {AddNoisy, AddDark, AddAdjusted, AddTurned}) {
        sheet.StartRow();
        add(sheet, scene);
    }
    sheet.Write(path);
    std::printf("wrote %s\n", path);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
