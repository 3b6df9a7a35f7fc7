// Shows what the processing pipeline does to pictures of a camera, before and after, as a contact sheet.
// Usage: ProcessingSheet [file.png]

#include <cstdio>
#include <stdexcept>
#include <utility>

#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoProcessing.h"
#include "ContactSheet.h"
#include "DrawnPerson.h"
#include "MakeAllocator.h"
#include "MovingPicture.h"

using namespace torva;

namespace {

// Sends one drawn scene through processing pipelines with different options and sets the results
// side by side. DrawScene makes the scene, and four functions fill a row of four pictures each.
// For a picture they take a Pipeline, set its options and call Run, which pushes pictures in and
// takes what the Consumer caught last; Sheet turns that into RGB. The samples made here come from
// g_pool, with which the pipelines are created too. Failures throw from Check and end in main with
// the return value 1.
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
    // Made and initialised at the first call, then kept. If Init fails, ready stays false and each
    // call throws, naming DoConvert as what failed.
    static CKivVideoColorspaceConverter converter;
    static const bool ready = converter.Init(nullptr);
    Check(ready && converter.DoConvert(source, destination) == ZEL_S_OK, "DoConvert");
}

// The view points into the picture, which must stay as long as the view is used. The picture can't
// be const because Convert also writes through such views.
KivPictureView View(kivtest::Picture& picture) {
    const uint8_t* const planes[] = {picture.Plane(0), picture.Plane(1), picture.Plane(2)};
    const uint32_t width = picture.width;
    // Planes without gaps: a width of 384 gives 384, 192 and 192 bytes a row. The width has to be
    // even.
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
            // The texture's side is a power of two, so & 511 repeats it over the 1536x864 pixels.
            const int wall = 60 + texture[(y & 511) * 512 + (x & 511)] * 3 / 4;
            scene.Set(x, y, {wall + 30, wall + 10, wall});
        }
    }
    // Two panes in a frame: the left one ends at 1190 and the right one begins at 1210, so the bar
    // between them is 20 wide, like the frame around them. Shrunk by 4, that is 5 pixels.
    scene.Fill(1000, 120, 400, 420, {240, 240, 235});
    scene.Fill(1020, 140, 170, 380, {150, 190, 230});
    scene.Fill(1210, 140, 170, 380, {150, 190, 230});
    kivtest::Draw(scene, {620, 340, 190, 2.8, {224, 172, 130}, {60, 40, 30}, {40, 90, 150}});
    // From here on the scene has kWidth x kHeight pixels, on which the stride of 384 * 3 = 1152
    // bytes below depends.
    scene = kivtest::Shrink(scene, kFiner);
    const uint8_t* const planes[] = {scene.data.data(), nullptr, nullptr};
    const uint32_t strides[] = {kWidth * 3, 0, 0};
    kivtest::Picture picture(kWidth, kHeight);
    Convert(KivViewPlanes(zel::ZelBGR24, kWidth, kHeight, planes, strides), View(picture));
    return picture;
}

// Takes the picture by value because View wants one that isn't const, while callers pass
// temporaries such as the result of AddNoise. The sample gets a copy of the pixels, so the picture
// may go afterwards.
KivPtr<IKivVideoSample> Put(kivtest::Picture picture, uint32_t timestamp = 0) {
    KivPtr<IKivVideoSample> sample = MakeSample(zel::ZelI420, picture.width, picture.height, timestamp);
    KivCopyPicture(View(picture), KivViewSample(sample.Get()));
    return sample;
}

class Sheet {
public:
    void Add(const std::string& caption, const KivPtr<IKivVideoSample>& picture) {
        KivPictureView view = KivViewSample(picture.Get());
        // Declared outside the if, because view still points into this sample after the block.
        KivPtr<IKivVideoSample> i420;
        if (view.video_type != zel::ZelI420) {
            i420 = MakeSample(zel::ZelI420, view.width, view.height);
            Convert(view, KivViewSample(i420.Get()));
            view = KivViewSample(i420.Get());
        }
        const KivPtr<IKivVideoSample> rgb = MakeSample(zel::ZelRGB24, view.width, view.height);
        const KivPictureView shown = KivViewSample(rgb.Get());
        Convert(view, shown);
        // Passes the sample's own stride, since its rows may be longer than 3 * width bytes.
        m_sheet.Add(caption, shown.planes[0], shown.strides[0], static_cast<int>(view.width),
                    static_cast<int>(view.height));
    }
    void StartRow() { m_sheet.StartRow(); }
    void Write(const char* path) const { m_sheet.Write(path); }

private:
    ContactSheet m_sheet{4, kWidth + 16, kHeight + 16};
};

// A pipeline between a camera and a consumer that keeps the last picture.
class Pipeline {
public:
    Pipeline() {
        const KivVideoProcessParams params{
            .output = {.video_type = zel::ZelI420, .width = kWidth, .height = kHeight, .frame_rate = 30},
            .resize_method = KIV_RESIZE_NONE};
        Check(CreateVideoProcessing(zel::ZelI420, g_pool.Get(), m_processing.Out()) == ZEL_S_OK, "Create");
        Check(m_processing->SetProcessParams(&params) == ZEL_S_OK, "SetProcessParams");
        KivQuery<IKivVideoProvider>(m_processing.Get())->AppendVideoDeliverer(m_consumer.Get());
    }

    // Hands over the value's bytes and their number, so the argument's type counts: 1u goes as
    // four bytes. Returning the pipeline lets calls be chained, even on a temporary, which lives
    // until the statement ends.
    template <class Value>
    Pipeline& Set(int32_t option, Value value) {
        Check(m_processing->SetOption(option, &value, sizeof(value)) == ZEL_S_OK, "SetOption");
        return *this;
    }
    Pipeline& SetParam(KivProcessingParamId id, uint32_t value) {
        return Set(KIV_PROCESSING_OPTION_VIDEO_PROCESSING_PARAM, KivProcessingParam{id, value});
    }

    // The last of ten pictures, a second apart: brightening looks at the light for five of them.
    KivPtr<IKivVideoSample> Run(const kivtest::Picture& scene, double noise) {
        for (int time = 0; time < 10; ++time) {
            // Goes on across calls, so a second Run on the same pipeline follows the first in
            // time: its timestamps begin near 11011 where the last was near 10010.
            m_seconds += 1.001;
            const auto milliseconds = static_cast<uint32_t>(m_seconds * 1000);
            m_processing->DeliverImage(Put(kivtest::AddNoise(scene, noise, time), milliseconds).Get());
        }
        return Take();
    }
    KivPtr<IKivVideoSample> Run(const VideoRawDataPack& pack) {
        m_processing->DeliverRawImage(&pack);
        return Take();
    }

private:
    class Consumer final : public CPnUnknown<IKivVideoDeliverer> {
    public:
        KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
        KivResult DeliverImage(IKivVideoSample* sample) override {
            last = KivPtr(sample);
            return ZEL_S_OK;
        }
        KivPtr<IKivVideoSample> last;
    };

    // Empties the consumer, so a Run that brings nothing throws and doesn't return the picture of
    // the Run before.
    KivPtr<IKivVideoSample> Take() {
        Check(bool(m_consumer->last), "no picture came");
        return std::exchange(m_consumer->last, nullptr);
    }

    const KivPtr<Consumer> m_consumer{new Consumer};
    KivPtr<IKivVideoProcessing> m_processing;
    double m_seconds = 0;
};

// One byte each, as Set hands them over; a plain 1 would be an int and go with another size.
constexpr uint8_t kOn = 1, kOff = 0;

void AddNoisy(Sheet& sheet, const kivtest::Picture& scene) {
    constexpr std::pair<const char*, int> kNoises[] = {{"SOME NOISE", 4}, {"MUCH NOISE", 10}};
    for (const auto& [caption, noise] : kNoises) {
        // A new Pipeline for each picture keeps options and earlier pictures from carrying over.
        sheet.Add(caption, Pipeline().Run(scene, noise));
        // The option is worded as a refusal, so kOff is what asks for denoising.
        sheet.Add("THE SAME DENOISED",
                  Pipeline().Set(KIV_PROCESSING_OPTION_DISABLE_DENOISE, kOff).Run(scene, noise));
    }
}

void AddDark(Sheet& sheet, const kivtest::Picture& scene) {
    const kivtest::Picture dark = kivtest::Dim(scene, 0.2);
    sheet.Add("A DARK ROOM", Pipeline().Run(dark, 2));
    sheet.Add("BOOSTED AUTOMATICALLY AND DENOISED", Pipeline()
                                                        .Set(KIV_PROCESSING_OPTION_DISABLE_DENOISE, kOff)
                                                        .Set(KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, 1u)
                                                        .Run(dark, 2));
    // One pipeline makes two pictures here. BRIGHTEN stays on for both, and between the runs only
    // the parameters change, from automatic to a fixed level.
    Pipeline brightened;
    brightened.Set(KIV_PROCESSING_OPTION_BRIGHTEN, kOn);
    sheet.Add("BRIGHTENED AUTOMATICALLY", brightened.Run(dark, 2));
    brightened.SetParam(KIV_VIDEO_PROCESSING_BRIGHTEN_AUTOMATIC, 0);
    brightened.SetParam(KIV_VIDEO_PROCESSING_BRIGHTEN_LEVEL, 5);
    sheet.Add("BRIGHTENED BY LEVEL 5 OF 9", brightened.Run(dark, 2));
}

void AddAdjusted(Sheet& sheet, const kivtest::Picture& scene) {
    sheet.Add("A GOOD PICTURE", Pipeline().Run(scene, 0));
    sheet.Add("WITH ADJUSTED CONTRAST",
              Pipeline().Set(KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST, kOn).Run(scene, 0));
    sheet.Add("BOOSTED BY HAND TO BRIGHTNESS 60 AND SATURATION 80",
              Pipeline()
                  .Set(KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, 2u)
                  .SetParam(KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_BRIGHTNESS, 60)
                  .SetParam(KIV_VIDEO_PROCESSING_VIDEOBOOSTING_MANUAL_SATURATION, 80)
                  .Run(scene, 0));
    sheet.Add("RETOUCHED", Pipeline().Set(KIV_PROCESSING_OPTION_RETOUCH, kOn).Run(scene, 0));
}

// The pack borrows the picture's planes without copying pixels, so they must stay until Run
// returns. The angle only travels along as the pack's rotation; the turning is left to the
// pipeline.
KivPtr<IKivVideoSample> Turn(const KivPictureView& picture, uint32_t angle) {
    VideoRawDataPack pack{
        .format = {.video_type = zel::ZelI420, .width = picture.width, .height = picture.height},
        .rotation = angle,
        .data_length = 1};
    std::copy_n(picture.planes, 3, pack.planes);
    std::copy_n(picture.strides, 3, pack.strides);
    return Pipeline().Run(pack);
}

// Cameras that hang or are held otherwise say so beside each picture.
void AddTurned(Sheet& sheet, const kivtest::Picture& scene) {
    // The strip's middle is 94 + 61 = 155, where DrawScene puts the face: 620 / 4. Both numbers
    // are even because the colour planes have half the columns, here 47 and 61.
    constexpr uint32_t kLeft = 94, kSide = 122;
    kivtest::Picture copy = scene;
    const KivPictureView whole = View(copy), upright = KivCutPicture(whole, kLeft, 0, kSide, kHeight);
    // The pipeline itself makes the pictures of the odd cameras. Turning the strip by 270 degrees
    // lays it on its side, and the 90 degrees below complete 360; 180 and 180 do the same for the
    // whole scene.
    const KivPtr<IKivVideoSample> lying = Turn(upright, 270), upside_down = Turn(whole, 180);
    sheet.Add("FROM A PHONE THAT IS HELD UPRIGHT", lying);
    sheet.Add("TURNED BY 90 DEGREES", Turn(KivViewSample(lying.Get()), 90));
    sheet.Add("FROM A CAMERA THAT HANGS UPSIDE DOWN", upside_down);
    sheet.Add("TURNED BY 180 DEGREES", Turn(KivViewSample(upside_down.Get()), 180));
}

}  // namespace

int main(int argc, char** argv) try {
    const char* path = argc > 1 ? argv[1] : "processing-sheet.png";
    const kivtest::Picture scene = DrawScene();
    Sheet sheet;
    // The functions share one signature, which lets the list hold them; a new row needs only its
    // name here.
    for (const auto add : {AddNoisy, AddDark, AddAdjusted, AddTurned}) {
        sheet.StartRow();
        add(sheet, scene);
    }
    // Written last, so a failure in a row leaves no half-filled sheet.
    sheet.Write(path);
    std::printf("wrote %s\n", path);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
