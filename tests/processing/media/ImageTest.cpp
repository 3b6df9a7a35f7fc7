/*
 * Checks the decoders of animations and still images: composition of frames, their timing,
 * transparency and what happens on bad input or failing system calls. WriteAnimation makes GIF
 * files with giflib from a seed, and FFmpeg, through CMediaFile, serves as the judge of how their
 * frames should look. Animations are opened with SetData and asked for samples as the simulated
 * clock moves on, while still images go from memory through Process into a sample the test
 * provides. FailNext makes a named system call fail, to show what a decoder does afterwards.
 */
#include <gif_lib.h>
#include <gtest/gtest.h>

#include <random>

#include "CMediaFile.h"
#include "ColorPicture.h"
#include "KivImageDecoders.h"
#include "KivTesting.h"
#include "LocalFiles.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr uint32_t kStill = 0;

constexpr int kBackground = 3;  // the colour; also the transparent one, where there is one

struct Animation {
    int width, height;
    std::vector<int> delays;  // 10 ms
    bool transparent = false;
    bool plain = false;  // frames cover all and are disposed of alike
    uint32_t seed = 0;
    // Has no effect unless plain is set; otherwise each frame draws its own from 0 to 3.
    int disposal = 0;  // of plain ones
};

// Frames of random parts, colours and disposals.
std::string WriteAnimation(const Animation& animation) {
    // The seed alone decides on colours, parts and pixels, so a failure can be repeated with the
    // same file.
    std::mt19937 random(animation.seed);
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    // There is one path for all animations, and a later call overwrites the file. Whoever needs
    // the bytes longer has to read them first.
    const std::string path = KivPlatformHome() + "/animation.gif";
    GifColorType colors[16];
    for (GifColorType& color : colors)
        color = {GifByteType(pick(0, 255)), GifByteType(pick(0, 255)), GifByteType(pick(0, 255))};
    // giflib takes only powers of two as the size of a colour map. It copies the map into the
    // screen description, so this one can be freed right after.
    ColorMapObject* const map = GifMakeMapObject(16, colors);
    GifFileType* const file = EGifOpenFileName(path.c_str(), false, nullptr);
    // Graphics control extensions belong to GIF89a. The version is written along with the screen
    // description, so it has to be chosen before.
    EGifSetGifVersion(file, true);
    EGifPutScreenDesc(file, animation.width, animation.height, 8, kBackground, map);
    GifFreeMapObject(map);
    for (const int delay : animation.delays) {
        const int left = animation.plain ? 0 : pick(0, animation.width - 1);
        const int top = animation.plain ? 0 : pick(0, animation.height - 1);
        // Keeps the part within the canvas and at least one pixel wide: with a width of 40 and
        // left at 30 it picks 1 to 10.
        const int width = animation.plain ? animation.width : pick(1, animation.width - left);
        const int height = animation.plain ? animation.height : pick(1, animation.height - top);
        const GraphicsControlBlock control{animation.plain ? animation.disposal : pick(0, 3), false, delay,
                                           animation.transparent ? kBackground : NO_TRANSPARENT_COLOR};
        GifByteType extension[4];
        EGifGCBToExtension(&control, extension);
        // The extension applies to the image that follows it, so it must be written before the
        // image's description.
        EGifPutExtension(file, GRAPHICS_EXT_FUNC_CODE, sizeof(extension), extension);
        EGifPutImageDesc(file, left, top, width, height, false, nullptr);
        std::vector<GifByteType> pixels(size_t(width) * height);
        // Indexes into the 16 colours. In a transparent animation, about one pixel in 16 is clear.
        std::generate(pixels.begin(), pixels.end(), [&] { return pick(0, 15); });
        EGifPutLine(file, pixels.data(), width * height);
    }
    // Closing writes the end of the file and frees the giflib object; the file isn't complete
    // before.
    EXPECT_EQ(EGifCloseFile(file, nullptr), GIF_OK);
    return path;
}

class ImageTest : public testing::Test {
protected:
    ImageTest() { KivTesting::SetTime(1'000'000); }

    void Open(const std::string& path) {
        // Keeps a decoder that is already there, so opening a second file also shows that SetData
        // replaces the first. Tests of still images make their own decoder and don't come through
        // here.
        if (!decoder) CreateImageDecoder(decoder.Out(), zel::ZelAnimationFile, false);
        ASSERT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_S_OK);
    }
    KivPtr<IKivVideoSample> Get() { return KivAdopt(decoder->GetSample(pool.Get())); }
    KivPtr<IKivVideoSample> MakeSample(uint32_t width, uint32_t height) {
        KivPtr<IKivVideoSample> sample;
        const KivVideoFormat format{.video_type = zel::ZelBGRA32, .width = width, .height = height};
        EXPECT_EQ(pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        return sample;
    }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivPtr<IKivImageDecoder> decoder;
};

// Compares a sample with FFmpeg's own composition, on white.
void ExpectSamePicture(IKivVideoSample* sample, const CMediaFile::Picture& expected) {
    const PictureAccess picture(sample);
    // Samples have even sides: 101 becomes 102, and 102 stays as it is.
    ASSERT_EQ(picture.width, (expected.width + 1u) / 2 * 2);
    ASSERT_EQ(picture.height, (expected.height + 1u) / 2 * 2);
    for (uint32_t y = 0; y < picture.height; y++) {
        for (uint32_t x = 0; x < picture.width; x++) {
            // An odd last column and row is there twice.
            const uint32_t from_x = std::min(x, expected.width - 1u),
                           from_y = std::min(y, expected.height - 1u);
            const uint8_t* const pixel = expected.planes[0] + from_y * expected.strides[0] + from_x * 4;
            // The expected pixels are BGRA. Where alpha is 0 nothing was drawn, and the sample has
            // to show white there.
            const bool white = pixel[3] == 0;
            const Color color = picture.Get(x, y);
            ASSERT_TRUE(color.red == (white ? 255 : pixel[2]) && color.green == (white ? 255 : pixel[1]) &&
                        color.blue == (white ? 255 : pixel[0]))
                << x << ", " << y;
        }
    }
}

TEST_F(ImageTest, AnimationsAreComposedAsFFmpegDoes) {
    for (uint32_t seed = 0; seed < 60; seed++) {
        // Sizes run from 1 to 40 by 1 to 30, odd ones included; seed 5 gives 36 by 26. Even seeds
        // have a transparent colour.
        const int width = 1 + seed * 7 % 40, height = 1 + seed * 11 % 30;
        const std::string path =
            WriteAnimation({width, height, std::vector<int>(8, 10), seed % 2 == 0, false, seed});
        Open(path);
        const auto judge = CMediaFile::OpenPath(path);
        ASSERT_TRUE(judge);
        // The judge has to be sent back to the start by hand, while the decoder under test begins
        // its second round by itself.
        for (int loop = 0; loop < 2; loop++, judge->Seek(0)) {
            // Delays of 10 are 100 ms, so each step of the clock makes exactly one new frame due.
            for (int frame = 0; frame < 8; frame++, KivTesting::AdvanceTime(100'000)) {
                const auto* const expected = judge->Read(CMediaFile::Pixels::kBgra);
                const auto sample = Get();
                ASSERT_TRUE(sample && expected) << frame;
                ASSERT_NO_FATAL_FAILURE(ExpectSamePicture(sample.Get(), *expected))
                    << "file " << seed << ", frame " << frame;
            }
        }
    }
}

TEST_F(ImageTest, EachFrameStaysForItsDelay) {
    Open(WriteAnimation({101, 75, {10, 3, 0, 5}, false, true}));
    // What calls every 10 ms get: a picture, or nothing new.
    std::string calls;
    for (int call = 0; call < 24; call++, KivTesting::AdvanceTime(10'000)) {
        const auto sample = Get();
        calls += sample ? '#' : '.';
        // Unlike the films, an animation gives no sample while its frame stays the same.
        if (!sample) continue;
        uint32_t pitch = 0;
        sample->GetPitch(&pitch);
        // The width of 101 is rounded up to 102, at 4 bytes a pixel.
        EXPECT_EQ(pitch, 408u);
    }
    // The delays 10, 3, 0 and 5 take 10, 3, 1 and 5 calls: a delay of 0 counts as 10 ms. The first
    // frame returns at call 19.
    EXPECT_EQ(calls, "#.........#..##....#....");
    EXPECT_FALSE(KivAdopt(decoder->GetSample(nullptr)));
}

TEST_F(ImageTest, OfACutAnimationTheWholeFramesAreShown) {
    std::vector<uint8_t> bytes = ReadFile(WriteAnimation({32, 32, {1, 1, 1, 1}, false, true}));
    // Takes the end off the fourth frame and leaves the first three whole.
    bytes.resize(bytes.size() - 20);
    Open(WriteFile("cut.gif", bytes));
    const auto first = Get();
    for (int frame = 1; frame <= 3; frame++) {
        KivTesting::AdvanceTime(10'000);
        const auto sample = Get();
        ASSERT_TRUE(sample);
        uint8_t *data = nullptr, *first_data = nullptr;
        sample->GetDataPointer(&data);
        first->GetDataPointer(&first_data);
        // Frames 1 and 2 differ from the first. In place of the cut one the animation starts over,
        // so the third step has to give the first frame again, byte for byte.
        EXPECT_EQ(std::equal(data, data + 32 * 32 * 4, first_data), frame == 3) << frame;
    }
}

TEST_F(ImageTest, StillImagesLieOnWhite) {
    const std::vector<uint8_t> png = ReadFile(WriteFilm(
        {.encoder = "png", .width = 101, .height = 75, .count = 1, .first = 0x5A, .container = "image2pipe"}));
    const std::vector<uint8_t> jpeg = ReadFile(WriteFilm(
        {.encoder = "mjpeg", .width = 102, .height = 76, .count = 1, .first = 0x5A, .container = "mjpeg"}));
    const std::vector<uint8_t> transparent = ReadFile(WriteAnimation({102, 76, {0}, true, true}));
    ASSERT_EQ(CreateImageDecoder(decoder.Out(), kStill, false), ZEL_S_OK);
    EXPECT_EQ(decoder->GetDecoderKind(), kKivStillImage);
    for (const auto* image : {&png, &jpeg}) {
        // Fits both images: the PNG of 101x75 is rounded up to this size, and the JPEG has it
        // already.
        const auto sample = MakeSample(102, 76);
        EXPECT_EQ(decoder->Process(kStill, image->data(), image->size(), sample.Get()), ZEL_S_OK);
        EXPECT_EQ(ReadNumber(sample.Get()), 0x5A);
    }
    // Without Direct2D the picture comes as it is, alpha included.
    uint8_t* pictures[2]{};
    KivPtr<IKivVideoSample> samples[2];
    // The result with Direct2D goes to index 1, the one without to index 0. The failure is set
    // just before Process, so it hits the attempt that should do without.
    for (const bool draws : {true, false}) {
        if (!draws) KivTesting::FailNext("D2D1CreateFactory", 0x80004005);
        samples[draws] = MakeSample(102, 76);
        ASSERT_EQ(decoder->Process(kStill, transparent.data(), transparent.size(), samples[draws].Get()),
                  ZEL_S_OK);
        samples[draws]->GetDataPointer(&pictures[draws]);
    }
    int clear = 0;
    for (int i = 0; i < 4 * 102 * 76; i += 4) {
        const bool is_clear = pictures[0][i + 3] == 0;
        clear += is_clear;
        // Checks both directions: a clear pixel has become opaque white, and no other pixel is
        // opaque white.
        ASSERT_EQ(std::count(pictures[1] + i, pictures[1] + i + 4, 255) == 4, is_clear) << i;
    }
    // Without a single clear pixel the comparison above would prove nothing.
    EXPECT_NE(clear, 0);
}

TEST_F(ImageTest, WhatIsNoImageOrFindsNoRoomWritesNothing) {
    const std::vector<uint8_t> png =
        ReadFile(WriteFilm({.encoder = "png", .height = 63, .count = 1, .container = "image2pipe"}));
    ASSERT_EQ(CreateImageDecoder(decoder.Out(), kStill, false), ZEL_S_OK);
    const auto small = MakeSample(128, 63);  // one row is missing
    uint8_t* data = nullptr;
    small->GetDataPointer(&data);
    // A pattern to recognise writing by: after both failures all 32256 bytes must still be 7.
    std::fill_n(data, 128 * 63 * 4, uint8_t{7});
    EXPECT_EQ(decoder->Process(kStill, png.data(), png.size(), small.Get()), ZEL_E_FAIL);
    EXPECT_EQ(decoder->Process(kStill, "nothing", 7, small.Get()), ZEL_E_FAIL);
    EXPECT_EQ(std::count(data, data + 128 * 63 * 4, 7), 128 * 63 * 4);
    EXPECT_EQ(decoder->Process(kStill, png.data(), png.size(), nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(decoder->Process(kStill, nullptr, 1, small.Get()), ZEL_E_INVALIDARG);

    // Only files with a canvas can be played.
    std::vector<uint8_t> huge = ReadFile(WriteAnimation({32, 32, {1}, false, true}));
    // Width and height follow the six bytes of the signature, two bytes each. 0x3F3F is 16191, and
    // 16191 * 16191 pixels of 4 bytes are about 1.05 billion bytes.
    std::fill_n(huge.begin() + 6, 4, uint8_t{0x3F});  // the size: a gigabyte
    for (const std::string& path :
         {WriteFile("still.png", png), WriteFile("huge.gif", huge), KivPlatformHome()}) {
        EXPECT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_E_FAIL) << path;
        // A refused file leaves nothing to play.
        EXPECT_FALSE(Get());
    }
}

TEST_F(ImageTest, GoesOnAfterAFrameThatFailed) {
    const std::string path = WriteAnimation({32, 32, {1, 1, 1, 1}, false, true});
    for (const char* call : {"IWICBitmapDecoder::GetFrame", "ID2D1RenderTarget::EndDraw",
                             "IWICBitmapSource::CopyPixels", "WICConvertBitmapSource"}) {
        Open(path);
        EXPECT_TRUE(Get());
        KivTesting::AdvanceTime(10'000);
        // Set after the first frame was delivered, so the failure hits the second. That frame is
        // lost, but its time passes, and the third comes as usual.
        KivTesting::FailNext(call, 0x80004005);
        EXPECT_FALSE(Get()) << call;
        KivTesting::AdvanceTime(10'000);
        EXPECT_TRUE(Get()) << call;
    }
    // Nobody knows what this disposal means.
    Open(WriteAnimation({32, 32, {1, 1, 1}, false, true, 0, 5}));
    for (const bool shown : {true, false, true}) {
        EXPECT_EQ(!!Get(), shown);
        KivTesting::AdvanceTime(10'000);
    }
    // These calls are needed to open a file, so if one of them fails SetData fails too, instead of
    // leaving it to a later frame.
    for (const char* call : {"CoCreateInstance", "D2D1CreateFactory", "IWICImagingFactory::CreateBitmap",
                             "ID2D1Factory::CreateWicBitmapRenderTarget"}) {
        KivTesting::FailNext(call, 0x80004005);
        EXPECT_EQ(decoder->SetData(path.data(), path.size(), 0), ZEL_E_FAIL) << call;
        EXPECT_FALSE(Get());
    }
}

}  // namespace
}  // namespace kivtest
