// What is delivered when, and what goes with it.

#include <array>
#include <atomic>

#include "AllocationCount.h"
#include "ShapedPictures.h"

namespace kivtest {
namespace {

using DeliveryTest = PicturesTest;

TEST_F(DeliveryTest, TakeTheirRegionsAlong) {
    SetOutput(*m_pipeline, zel::ZelNV12, 160, 90, KIV_RESIZE_CROP);
    const auto sample = GetSample(zel::ZelNV12, 64, 48);
    const KivRect face{20, 16, 8, 10};
    sample->SetRectListA(&face, 1, 3);
    sample->SetUserFlag(1);
    m_pipeline->DeliverImage(sample.Get());
    const auto picture = m_pictures->Take();
    KivRect rects[8];
    uint32_t count = 8, tag = 0;
    picture->GetRectListA(rects, &count, &tag);
    // A 16 by 9 output cut from 64 by 48 keeps the width and 64 * 9 / 16 = 36 rows, so 6 rows go
    // at the top and at the bottom. The face moves from y 16 to 10 and keeps its size.
    EXPECT_EQ(rects[0], (KivRect{20, 10, 8, 10}));
    EXPECT_EQ(tag, 3u);
    // count goes in as the room in rects and comes back as the number found, so it is set anew
    // before the next call.
    count = 8;
    picture->GetRecords(rects, &count);
    EXPECT_EQ(count, 2u);  // what frames all people, and each of them
    uint8_t flag = 0;
    picture->GetUserFlag(&flag);
    EXPECT_EQ(flag, 1);
}

TEST_F(DeliveryTest, KeepTheirTypeForScreensCodedInColour) {
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_AV1RGBENCODING, 1);
    SetOutput(*m_pipeline, zel::ZelI420, 160, 90, KIV_RESIZE_NONE);
    const auto sample = GetSample(zel::ZelBGRA32, 63, 47);
    PictureAccess picture(sample.Get());
    FillWithTestColors(picture);
    m_pipeline->DeliverImage(sample.Get());
    // The output is set to I420, but with this option nothing has to change for a BGRA picture, so
    // the very same sample arrives, odd sides included.
    EXPECT_EQ(m_pictures->Take(), sample);

    // Whatever changes goes into a copy: others read the sample.
    const std::vector<uint8_t> before = SampleSource::Bytes(sample);
    const KivRect face{20, 20, 12, 16};
    sample->SetRectListA(&face, 1, 0);
    m_pipeline->DeliverImage(sample.Get());
    const auto marked = m_pictures->Take();
    // The face brings records that have to be written somewhere. They go into another sample, and
    // the original still has none when it is asked below.
    ASSERT_TRUE(marked && !(marked == sample));
    KivRect records[8];
    uint32_t count = 8;
    marked->GetRecords(records, &count);
    EXPECT_EQ(count, 2u);
    // Record 0 frames all people, so the single face comes at index 1.
    EXPECT_EQ(records[1], face);
    count = 8;
    sample->GetRecords(records, &count);
    EXPECT_EQ(count, 0u);
    EXPECT_TRUE(Shows(PictureAccess(marked.Get()), TestColor));

    for (const uint32_t angle : {0, 90, 180, 270}) {
        SCOPED_TRACE(angle);
        Shape shape = kSmall[2];
        Choose(shape, zel::ZelI420, angle);
        Deliver(shape, zel::ZelARGB32, angle, false, false);
        ASSERT_NO_FATAL_FAILURE(Expect(shape, zel::ZelARGB32, angle));
    }
    // The bytes were taken before the face was set, so anything drawn into the shared sample would
    // show here.
    EXPECT_EQ(SampleSource::Bytes(sample), before);

    // Rows with gaps between them
    const KivVideoFormatEx format{.format = {.video_type = zel::ZelBGRA32, .width = 64, .height = 36},
                                  .pitch = 320};
    KivPtr<IKivVideoSample> padded;
    ASSERT_EQ(m_pool->GetSampleEx(&format, padded.Out(), true), ZEL_S_OK);
    PictureAccess padded_picture(padded.Get());
    // 64 pixels of four bytes fill 256 of the 320 bytes, which leaves 64 after each row. Were the
    // pitch ignored, there would be no gaps and the check below would prove nothing.
    ASSERT_EQ(padded_picture.strides[0], 320u);
    FillWithTestColors(padded_picture);
    Choose(kSmall[1], zel::ZelI420, 180);
    m_pipeline->DeliverImage(padded.Get());
    Expect(kSmall[1], zel::ZelBGRA32, 180);

    // Only what is drawn between bars gets the output's type.
    Choose(kSmall[4], zel::ZelNV12);
    Deliver(kSmall[4], zel::ZelARGB32, 0, false, false);
    Expect(kSmall[4], zel::ZelNV12, 0);
}

TEST_F(DeliveryTest, AreRefusedUntilTheirShapeIsKnown) {
    const auto sample = GetSample(zel::ZelI420, 64, 48);
    // Sends the same sample each time, so only the settings decide whether it arrives.
    const auto arrives = [&] {
        m_pipeline->DeliverImage(sample.Get());
        return static_cast<bool>(m_pictures->Take());
    };
    EXPECT_FALSE(arrives());
    // A resize method alone is not enough, whichever of the three it is.
    for (const uint32_t method : {1, 3, 2}) {
        Set(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_RESIZE_METHOD, method);
        EXPECT_FALSE(arrives()) << method;
    }
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_IMMERSIVE, 1);
    EXPECT_TRUE(arrives());
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME, 1);
    // With this option an upright picture of 48 by 64 is held back, while the same shape passes
    // below as BGRA with the option for colour coding.
    m_pipeline->DeliverImage(GetSample(zel::ZelI420, 48, 64).Get());
    EXPECT_FALSE(m_pictures->Take());
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_AV1RGBENCODING, 1);  // gets no borders
    m_pipeline->DeliverImage(GetSample(zel::ZelBGRA32, 48, 64).Get());
    EXPECT_TRUE(m_pictures->Take());

    const OwnedPicture raw(zel::ZelI420, 64, 48);
    const VideoRawDataPack pack = raw.Pack(45);
    // A raw picture with an angle of 45, and none at all, are answered with ZEL_S_OK though
    // nothing arrives, whereas DeliverImage reports null as an error. The result of
    // DeliverRawImage therefore does not tell whether there is a picture to take.
    EXPECT_EQ(m_pipeline->DeliverRawImage(&pack), ZEL_S_OK);
    EXPECT_EQ(m_pipeline->DeliverRawImage(nullptr), ZEL_S_OK);
    EXPECT_EQ(m_pipeline->DeliverImage(nullptr), ZEL_E_INVALIDARG);
    EXPECT_FALSE(m_pictures->Take());
}

// A phone that lies on its side tells so with its picture; the host's angle comes on top.
TEST_F(DeliveryTest, AreTurnedByBothAngles) {
    Choose(kSmall[0], zel::ZelI420, 180);
    OwnedPicture picture(zel::ZelNV12, 48, 64);
    FillWithTestColors(picture);
    const VideoRawDataPack pack = picture.Pack(90);
    m_pipeline->DeliverRawImage(&pack);
    // 180 from the host and 90 from the picture make 270.
    Expect(kSmall[0], zel::ZelI420, 270);

    // Only quarter turns count.
    Choose(kSmall[0], zel::ZelI420, 45);
    m_pipeline->DeliverRawImage(&pack);
    // The host's 45 counts as 0, which leaves the picture's own 90.
    Expect(kSmall[0], zel::ZelI420, 90);
    Deliver(kSmall[0], zel::ZelNV12, 0, false, false);
    Expect(kSmall[0], zel::ZelI420, 0);

    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_RETOUCH, 1);
    Set<uint32_t>(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION, 90);
    m_pipeline->DeliverRawImage(&pack);
    ASSERT_TRUE(m_pictures->Take());
    // 90 and 90 make a half turn, after which 48 by 64 is still 48 by 64. If one of the angles got
    // lost while retouching takes part, the sides would be swapped.
    EXPECT_EQ(m_sink.last, (KivOutputGeometry{48, 64, 48, 64}));
}

TEST_F(DeliveryTest, TellTheirGeometryUntilTheHostTakesIt) {
    // Delivers one picture of this width and returns how many notes m_sink got meanwhile; Take
    // also empties the list for the next call.
    const auto deliver = [&](uint32_t width) {
        m_pipeline->DeliverImage(GetSample(zel::ZelI420, width, 48).Get());
        return m_sink.Take().size();
    };
    SetOutput(*m_pipeline, zel::ZelI420, 160, 90, KIV_RESIZE_NONE);
    // A geometry counts as told only when the sink answers ZEL_S_OK. After a failure the next
    // picture tells it again, and after that there is silence until it changes.
    m_sink.answer = ZEL_E_FAIL;
    EXPECT_EQ(deliver(64), 1u);
    m_sink.answer = ZEL_S_OK;
    EXPECT_EQ(deliver(64), 1u);
    EXPECT_EQ(deliver(64), 0u);
    EXPECT_EQ(deliver(66), 1u);
    // Setting the output anew makes the geometry be told again, even with the same values.
    SetOutput(*m_pipeline, zel::ZelI420, 160, 90, KIV_RESIZE_NONE);
    EXPECT_EQ(deliver(66), 1u);
    EXPECT_EQ(deliver(66), 0u);

    // Settings that change while it is told
    m_sink.OnNote([&](const std::string&) { SetOutput(*m_pipeline, zel::ZelI420, 160, 90, KIV_RESIZE_NONE); });
    EXPECT_EQ(deliver(64), 1u);
    m_sink.OnNote(nullptr);
    // The answer above was given while the settings changed, so it does not count for the new ones
    // and the geometry is told once more.
    EXPECT_EQ(deliver(64), 1u);
    EXPECT_EQ(deliver(64), 0u);

    // Another picture meanwhile, as from a second thread
    m_sink.OnNote([&](const std::string&) {
        // Taken away first, or the delivery inside would call this function again without end.
        m_sink.OnNote(nullptr);
        m_pipeline->DeliverImage(GetSample(zel::ZelI420, 68, 48).Get());
    });
    // One note is for 66 and one for the 68 delivered within it. After that the pipeline tells 66
    // once more before it falls silent.
    EXPECT_EQ(deliver(66), 2u);
    EXPECT_EQ(deliver(66), 1u);
    EXPECT_EQ(deliver(66), 0u);

    ProcessingSink other;
    m_pipeline->SetNotifySink(&other);
    EXPECT_EQ(deliver(66), 0u);
    // The new sink has learned the geometry that m_sink was told last, while m_sink itself hears
    // nothing.
    EXPECT_EQ(other.last, m_sink.last);
    // other ends with this test, so the pipeline gets the longer-lived sink back first.
    m_pipeline->SetNotifySink(&m_sink);
}

TEST_F(DeliveryTest, OfCamerasAllocateNothing) {
    SetOutput(*m_pipeline, zel::ZelNV12, 640, 360, KIV_RESIZE_CROP);
    const auto sample = GetSample(zel::ZelNV12, 640, 480);
    // The first pictures may still allocate, so counting starts after three of them.
    for (int i = 0; i < 3; ++i) m_pipeline->DeliverImage(sample.Get());
    const uint64_t before = GetAllocationCount();
    for (int i = 0; i < 10; ++i) m_pipeline->DeliverImage(sample.Get());
    EXPECT_EQ(GetAllocationCount(), before);

    // Nor on the way to the pipeline's own thread, and there.
    std::array<uint64_t, 20> counts{};
    std::atomic<size_t> arrived{0};
    m_pictures->on_picture = [&](IKivVideoSample*) {
        // Written before arrived is raised, so the waiting loop goes on only when the entry is
        // complete. One picture is under way at a time, and just as many are sent as counts has
        // room for.
        counts[arrived] = GetAllocationCount();
        ++arrived;
    };
    Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_DETACH, 1);
    // Taken after the option is set, so what the switch itself costs is left out.
    const uint64_t before_detached = GetAllocationCount();
    for (size_t i = 1; i <= counts.size(); ++i) {
        m_pipeline->DeliverImage(sample.Get());
        while (arrived < i) std::this_thread::yield();
    }
    EXPECT_EQ(GetAllocationCount(), before_detached);
    // Compares the last picture with the fourth, as the first three may still allocate on that
    // thread.
    EXPECT_EQ(counts.back(), counts[3]);
}

}  // namespace
}  // namespace kivtest
