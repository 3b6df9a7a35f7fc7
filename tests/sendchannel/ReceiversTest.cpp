#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <set>

#include "BrovH264ParserContext.h"
#include "PeopleGroup.h"
#include "SendHost.h"
#include "ikiv_jbig2.h"

namespace kivtest {
namespace {

class ReceiversTest : public testing::Test {
protected:
    static constexpr int kWidth = 640, kHeight = 360;

    ReceiversTest() { KivTesting::SetTime(m_now * 1000); }

    // Numbered by their time. A second later they come again.
    static const Picture& PictureOf(uint64_t time, int width = kWidth) {
        static std::map<std::pair<int, int>, Picture> drawn;
        const int number = static_cast<int>(time / 33 % 32);
        Picture& picture = drawn[{number, width}];
        if (!picture.data.empty()) return picture;
        if (width < kWidth) return picture = Halve(PictureOf(time, width * 2));
        picture = MakePicture(kWidth, kHeight, number);
        DrawNumber(picture, number * 0x421);
        return picture;
    }
    // `dress` adds what travels with the picture.
    void Send(int count, const std::function<void(IKivVideoSample&)>& dress = {}) {
        for (int i = 0; i < count; ++i) {
            const auto sample = MakeSample(*m_pool, PictureOf(m_now), static_cast<uint32_t>(m_now));
            if (dress) dress(*sample);
            m_call.channel->DeliverImage(sample.Get());
            m_now += 33;
            KivTesting::AdvanceTime(33000);
        }
    }

    KivTestScope m_scope;
    uint64_t m_now = 33 * 1000;  // ms
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    SendCall m_call;
};

// Without loss nobody ever gets a picture that he can't decode, whatever window he changes to and whoever else
// comes and goes.
TEST_F(ReceiversTest, ChangeBetweenStreamsWithoutAsking) {
    const Viewer windows[] = {{0, 640, 360, 800000}, {0, 320, 180, 300000}, {0, 160, 90, 100000}};
    std::minstd_rand random(5);
    const auto below = [&](int end) { return static_cast<int>(random() >> 8) % end; };
    ASSERT_EQ(SetViewers(*m_call.channel, {{1, 640, 360, 800000}}), ZEL_S_OK);
    ASSERT_EQ(m_call.channel->StartSend(), ZEL_S_OK);
    for (int change = 0; change < PictureCount(16); ++change) {
        std::vector<Viewer> viewers;
        for (const uint8_t vid : {1, 2, 3, 4}) {
            if (vid > 1 && below(6) == 0) continue;  // away for a while
            viewers.push_back(windows[below(3)]);
            viewers.back().vid = vid;
        }
        ASSERT_EQ(SetViewers(*m_call.channel, viewers), ZEL_S_OK);
        Send(3 + below(12));
    }
    m_call.channel->StopSend();
    for (const uint8_t vid : {1, 2, 3, 4}) {
        Judge judge;
        std::set<int> widths;
        const std::vector<RtpStack::Received>& pictures = m_call.rtp.received[vid];
        EXPECT_GT(pictures.size(), 60u) << int{vid};
        for (const RtpStack::Received& picture : pictures) {
            const std::optional<Picture> shown = judge.Decode(picture.bytes);
            ASSERT_TRUE(shown) << int{vid} << " at " << picture.time_stamp;
            ASSERT_GT(GetLumaPsnr(PictureOf(picture.time_stamp, shown->width), *shown), 30)
                << int{vid} << " at " << picture.time_stamp;
            widths.insert(shown->width);
        }
        EXPECT_EQ(widths.size(), 3u);
    }
}

// Windows of 720 and 1080 rows get pictures of one size, each from a stream of its own.
TEST_F(ReceiversTest, AreHeardWhereTwoStreamsHaveOneSize) {
    ASSERT_EQ(SetViewers(*m_call.channel, {{1, 1280, 720, 4000000}, {2, 1920, 1080, 4000000}}), ZEL_S_OK);
    ASSERT_EQ(m_call.channel->StartSend(), ZEL_S_OK);
    for (const uint8_t vid : {1, 2}) {
        Send(5);
        std::vector<RtpStack::Received>& pictures = m_call.rtp.received[vid];
        const RtpStack::Received last = pictures.back();
        EXPECT_EQ(last.resolution_idx, KivPackResolution(1280, 720));
        pictures.clear();
        m_call.channel->ForceKeyFrame(false, last.resolution_idx, last.rtp_time_stamp, KIV_KEY_FRAME_PLI);
        Send(20);
        EXPECT_EQ(std::ranges::count_if(pictures, [](const auto& it) { return it.key_picture != 0; }), 1)
            << int{vid};
    }
}

// Key frames follow each other as closely as they can while everybody asks and changes. Who misses a whole one
// doesn't take the pictures behind it for intact, also if it was the first one of another stream.
TEST_F(ReceiversTest, NoticeALostKeyFrame) {
    const std::vector<Viewer> windows[] = {{{1, 320, 180, 300000}, {2, 320, 180, 300000}},
                                           {{1, 160, 90, 100000}, {2, 320, 180, 300000}},
                                           {{1, 160, 90, 100000}, {2, 160, 90, 100000}}};
    ASSERT_EQ(m_call.channel->StartSend(), ZEL_S_OK);
    for (int i = 0; i < 60; ++i) {
        if (i % 4 == 0) SetViewers(*m_call.channel, windows[i / 4 % 3]);
        if (i % 3 != 0) m_call.channel->ForceKeyFrame(true, kAllResolutions, 0, KIV_KEY_FRAME_PLI);
        Send(1);
    }
    m_call.channel->StopSend();
    for (const uint8_t vid : {1, 2}) {
        const std::vector<RtpStack::Received>& pictures = m_call.rtp.received[vid];
        std::vector<size_t> keys;
        for (size_t i = 0; i < pictures.size(); ++i) {
            if (pictures[i].key_picture) keys.push_back(i);
        }
        ASSERT_GT(keys.size(), 15u);  // nobody waits for long
        for (size_t lost = 1; lost + 1 < keys.size(); ++lost) {
            DecoderOwner shown;
            const auto decoder = MakeDecoder(shown);
            for (size_t i = keys[lost - 1]; i < keys[lost + 1]; ++i) {
                if (i == keys[lost]) continue;
                const KivResult result = Decode(*decoder, {pictures[i].time_stamp, pictures[i].bytes});
                const bool damaged = result != ZEL_S_OK || shown.key_frames_lost > 0;
                EXPECT_EQ(damaged, i > keys[lost]) << int{vid} << " at " << pictures[i].time_stamp;
            }
        }
    }
}

// A person's outline, which grows with the time.
Bytes MaskOf(uint64_t time, uint8_t person = 255, uint8_t background = 0) {
    Bytes mask(160 * 90);
    const int reach = 20 + static_cast<int>(time / 33 % 20);
    for (int i = 0; i < 160 * 90; ++i) {
        const int x = i % 160 - 80, y = i / 160 - 45;
        mask[i] =
            x * x + y * y * 2 < reach * reach || (i / 160 > 60 && std::abs(x) < reach) ? person : background;
    }
    return mask;
}

Bytes Unpack(std::span<const uint8_t> stream) {
    kivLjbig2::ikiv_jbig2Dec* decoder = nullptr;
    EXPECT_EQ(createKivJbig2Dec(&decoder), 0);
    EXPECT_EQ(decoder->init(160, 90, 1), 0);
    Bytes mask(160 * 90);
    kivLjbig2::Bit8Image image{160, 90, 160, mask.data()};
    EXPECT_EQ(decoder->decodeOneGenericRegion(stream.data(), static_cast<uint32_t>(stream.size()), &image,
                                              kivLjbig2::IMAGE_8_BIT, 0, 0),
              0);
    decoder->Uninit();
    deleteKivJbig2Dec(decoder);
    return mask;
}

// A camera that for a while lies over a shared screen, with two people of whom one leaves. Whoever joins late
// knows as much from his first picture on.
TEST_F(ReceiversTest, HearEachChangeOfMetadata) {
    const struct {
        std::vector<KivRect> people;
        int32_t tag;
        uint32_t tag_told;
        KivOverlapPosition position;  // without a width: not over a shared screen
    } scenes[] = {
        {{{150, 100, 50, 75}, {350, 110, 60, 80}}, 0, 1, {}},
        {{{450, 150, 100, 125}}, 2, 3, {1920, 1080, 100, 50, 320, 180}},
        {{{50, 50, 100, 125}}, 2, 3, {1920, 1080, 1500, 800, 400, 225}},
        {{{50, 50, 100, 125}}, 31, 15, {}},
    };
    constexpr int kLength = 24;  // pictures of a scene
    const uint64_t start = m_now;
    std::vector<Viewer> viewers{{1, 640, 360, 800000}, {2, 320, 180, 300000}, {3, 160, 90, 100000}};
    ASSERT_EQ(SetViewers(*m_call.channel, viewers), ZEL_S_OK);
    ASSERT_EQ(m_call.channel->StartSend(), ZEL_S_OK);
    for (const auto& scene : scenes) {
        const uint32_t over_share = scene.position.width > 0;
        m_call.channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &over_share, nullptr, 0);
        struct {
            KivOverlapPosition position;
            uint32_t reserved;
        } place{scene.position, 0};
        ASSERT_EQ(m_call.channel->SetParams(KIV_SET_IMMERSIVE_OVERLAP_POS, nullptr, &place, sizeof(place)),
                  ZEL_S_OK);
        const auto dress = [&](IKivVideoSample& sample) {
            sample.SetRectListA(scene.people.data(), static_cast<int32_t>(scene.people.size()), scene.tag);
            sample.SaveMask(MaskOf(m_now, 101, 100).data(), 160, 90);  // just told apart
        };
        Send(kLength / 2, dress);
        if (&scene == &scenes[2]) {
            viewers.push_back({4, 320, 180, 300000});
            ASSERT_EQ(SetViewers(*m_call.channel, viewers), ZEL_S_OK);
        }
        Send(kLength / 2, dress);
    }
    m_call.channel->StopSend();

    for (const uint8_t vid : {1, 2, 3, 4}) {
        BrovH264ParserContext parser;
        parser.SetUp({kWidth, kHeight, true, {}});
        EXPECT_GT(m_call.rtp.received[vid].size(), vid == 4 ? 25u : 45u);
        bool cut = false;  // the picture before
        for (const RtpStack::Received& picture : m_call.rtp.received[vid]) {
            SCOPED_TRACE(std::to_string(vid) + " at " + std::to_string(picture.time_stamp));
            const auto& scene = scenes[(picture.time_stamp - start) / 33 / kLength];
            ASSERT_EQ(parser.ParseSEI(picture.bytes), 0);
            const FrameMetadata& told = parser.Results();
            ASSERT_EQ(told.media_source_info, (MediaSourceInfo{4, 10, 0, 0, 3, scene.tag_told, 0}));
            ASSERT_EQ(told.content_info.version, 1);
            ASSERT_EQ(told.content_info.m_iSharpnessValue, 0);

            std::vector<KivRect> regions = scene.people;
            regions.insert(regions.begin(), FramePeople(scene.people, {kWidth, kHeight}));
            ASSERT_EQ(told.region_count, regions.size());
            for (size_t i = 0; i < regions.size(); ++i) {  // they travel as fractions
                EXPECT_NEAR(told.regions[i].x, regions[i].x, 1);
                EXPECT_NEAR(told.regions[i].y, regions[i].y, 1);
                EXPECT_NEAR(told.regions[i].width, regions[i].width, 1);
                EXPECT_NEAR(told.regions[i].height, regions[i].height, 1);
            }

            const bool was_cut = std::exchange(cut, scene.position.width > 0);
            ASSERT_EQ(told.has_rect_info, cut || was_cut);
            if (!told.has_rect_info) continue;
            const immersive::ImmersiveRecord& over_share = told.rect_info;
            ASSERT_EQ(over_share.kind,
                      cut ? immersive::IMMERSIVE_POSITION_AND_MASK : immersive::IMMERSIVE_POSITION);
            if (!cut) continue;  // the whole picture again
            const KivOverlapPosition position{over_share.share_width, over_share.share_height,
                                              over_share.x,           over_share.y,
                                              over_share.width,       over_share.height};
            EXPECT_EQ(std::memcmp(&position, &scene.position, sizeof(position)), 0);
            ASSERT_EQ(Unpack(over_share.mask), MaskOf(picture.time_stamp));
        }
    }
}

}  // namespace
}  // namespace kivtest
