/*
 * Sends drawn pages and films through an engine that was given no scripted models, and checks that
 * each wish names the right type. Clips are drawn in plain pictures, copied into samples and shown
 * at 125 ms each on a clock set by the test. Type 1 stands for pages and 2 for films.
 */
#include <gtest/gtest.h>

#include "CKivAIBasedContentDetectionWrapper.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "TextPage.h"

namespace kivtest {
namespace {

using namespace torva;

constexpr int kWidth = 640;
constexpr int kHeight = 360;

// Copies row by row, because a sample's stride may be longer than its row while the drawn planes
// are packed. The two colour planes have half the width and height. The pool is made once and
// serves all calls.
KivPtr<IKivVideoSample> MakeScreen(const Picture& picture) {
    static const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = kWidth, .height = kHeight};
    KivPtr<IKivVideoSample> sample;
    pool->GetSample(&format, sample.Out(), false);
    const KivPictureView view = KivViewSample(sample.Get());
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane ? kWidth / 2 : kWidth;
        for (int y = 0; y < (plane ? kHeight / 2 : kHeight); ++y) {
            std::copy_n(picture.Plane(plane) + y * columns, columns,
                        view.planes[plane] + y * view.strides[plane]);
        }
    }
    return sample;
}

// Puts a part of one picture into the other, from its top left corner on.
Picture Insert(Picture page, const Picture& part, int left, int top, int width, int height) {
    // Just the luma is copied; the colours stay those of the page. Nothing is clipped, so the part
    // has to fit: 350 + 240 stays within 640.
    for (int y = 0; y < height; ++y) {
        std::copy_n(part.Plane(0) + y * kWidth, width, page.Plane(0) + (top + y) * kWidth + left);
    }
    return page;
}

Picture Scroll(const Picture& page, int rows) {
    Picture scrolled = page;
    // Turns the luma by whole rows: with 6, row 6 becomes the top and rows 0 to 5 come back at the
    // bottom. The colour planes stay in place.
    std::rotate(scrolled.data.begin(), scrolled.data.begin() + rows % kHeight * kWidth,
                scrolled.data.begin() + kWidth * kHeight);
    return scrolled;
}

// Pictures go to the host process, and what it sees in them decides.
TEST(ContentHost, TellsPagesFromFilms) {
    const struct {
        const char* name;
        Picture (*draw)(int time);
        uint32_t type;
    } clips[] = {
        {"a page", [](int) { return MakePage(kWidth, kHeight, 1); }, 1},
        {"a page that is written", [](int time) { return MakeTextPage(kWidth, kHeight, 150 + time * 2); }, 1},
        {"a page that scrolls", [](int time) { return Scroll(MakePage(kWidth, kHeight, 2), time * 6); }, 1},
        {"a page with a photo",
         [](int) {
             return Insert(MakePage(kWidth, kHeight, 3), MakePicture(kWidth, kHeight, 9), 350, 50, 240, 180);
         },
         1},
        {"a page with a small film",
         [](int time) {
             // The film covers 200x150 of 640x360, about 13 percent, less than the 15 from which
             // ContentTypeTest expects motion.
             return Insert(MakePage(kWidth, kHeight, 3), MakePicture(kWidth, kHeight, time * 3), 400, 30, 200,
                           150);
         },
         1},
        {"a film", [](int time) { return MakePicture(kWidth, kHeight, time * 3); }, 2},
        {"a dark film", [](int time) { return Dim(MakePicture(kWidth, kHeight, time * 3), 0.3); }, 2},
    };
    const KivTestScope scope;
    KivTesting::SetTime(100'000'000);
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    for (const auto& clip : clips) {
        SCOPED_TRACE(clip.name);
        std::vector<uint32_t> wishes;
        // Each clip gets a new engine, so that nothing seen in the clip before counts.
        const KivPtr engine(
            new CKivAIBasedContentDetectionWrapper([&](uint32_t type) { wishes.push_back(type); }, 0));
        ASSERT_EQ(engine->Init(), ZEL_S_OK);
        // 40 pictures make five seconds, more than the three or so that text needs at the start of
        // a share.
        for (int time = 0; time < 40; ++time) {
            engine->ContentAIDetection(MakeScreen(clip.draw(time)).Get());
            KivTesting::AdvanceTime(125000);
        }
        EXPECT_FALSE(wishes.empty());
        // All wishes must name the clip's type, so a passing mistake fails too. An empty list
        // would pass here, hence the check before it.
        EXPECT_EQ(std::ranges::count(wishes, clip.type), std::ssize(wishes));
    }
}

}  // namespace
}  // namespace kivtest
