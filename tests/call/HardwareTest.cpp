/*
 * Runs calls in which a graphics adapter does the coding and checks that Ben sees exactly what
 * FFmpeg makes of the same units. JudgedLink stands between the line and Ben: it gathers the units
 * of a picture, has them decoded and hands each unit on. Album collects the pictures that Ben's
 * side delivers. Both file them under the same shortened time, by which ExpectIntactPictures pairs
 * them.
 */
#include <map>

#include "CallTest.h"
#include "H264Judge.h"
#include "KivHardware.h"

namespace {

using namespace torva;
using kivtest::Picture;

// By their time stamps, as receivers learn them: in milliseconds, without the two low bits.
using Pictures = std::map<uint32_t, Picture>;

// Keeps what FFmpeg makes of the units that reach the receiving side.
class JudgedLink final : public RtpLink, private qrtp::IMediaDataRecvSink {
public:
    using RtpLink::RtpLink;

    void SetRecvSink(qrtp::IMediaDataRecvSink* sink) override {
        // The base is cut off first, so no unit arrives while the sink changes. With a null sink
        // it stays cut off, and OnRecvMediaData needs no check.
        RtpLink::SetRecvSink(nullptr);
        m_sink = sink;
        if (sink) RtpLink::SetRecvSink(this);
    }

    Pictures intact;
    std::vector<uint32_t> key_pictures;  // their times
    uint32_t damaged = 0;

private:
    KivResult OnRecvMediaData(const KivEncodedUnit* unit, const uint16_t* number) override {
        constexpr uint8_t kStartCode[]{0, 0, 0, 1}, kKeyPicture = 5;
        if (unit->rtp_time_stamp != m_time) EndPicture();  // the last one's end got lost
        m_time = unit->rtp_time_stamp;
        // The low five bits of a unit's first byte are its H.264 type, and 5 is a slice of a key
        // picture. One such unit is enough for the whole picture.
        m_is_key |= (unit->data[0] & 31) == kKeyPicture;
        // The judge reads a byte stream, in which a start code comes before each unit.
        m_bytes.insert(m_bytes.end(), std::begin(kStartCode), std::end(kStartCode));
        m_bytes.insert(m_bytes.end(), unit->data, unit->data + unit->length);
        if (unit->end_of_frame) EndPicture();
        return m_sink->OnRecvMediaData(unit, number);
    }
    void EndPicture() {
        // Nothing is gathered before the very first unit or after a picture that ended properly,
        // and that isn't a damaged picture.
        if (m_bytes.empty()) return;
        // RTP video time runs at 90 ticks a millisecond: 90,630 becomes 1007 and, without the two
        // low bits, 1004.
        const uint32_t time = m_time / 90 & ~3u;
        // Noted even if the picture then turns out to be damaged.
        if (m_is_key) key_pictures.push_back(time);
        if (auto picture = m_judge.Decode(m_bytes)) {
            intact.emplace(time, std::move(*picture));
        } else {
            ++damaged;
        }
        m_bytes.clear();
        m_is_key = false;
    }

    qrtp::IMediaDataRecvSink* m_sink = nullptr;
    kivtest::Judge m_judge;
    kivtest::Bytes m_bytes;  // of the picture that arrives
    uint32_t m_time = 0;
    bool m_is_key = false;
};

class Album final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        uint8_t* planes[3]{};
        uint32_t strides[3]{};
        for (uint32_t i = 0; i < 3; ++i) {
            sample->GetPlanePointer(&planes[i], i);
            sample->GetPlaneStride(&strides[i], i);
        }
        Picture picture(static_cast<int>(format.width), static_cast<int>(format.height));
        // The pixels are copied before the lock is taken, so it covers the map only. The second
        // stride stands for both chroma planes.
        picture.CopyFrom(planes, static_cast<int>(strides[0]), static_cast<int>(strides[1]));
        const std::lock_guard lock(m_mutex);
        // If two pictures have the same time, the first one stays.
        m_pictures.emplace(format.timestamp, std::move(picture));
        return ZEL_S_OK;
    }
    Pictures Take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_pictures, {});
    }

private:
    std::mutex m_mutex;
    Pictures m_pictures;
};

constexpr const char* kIntel = "libmfxhw64.dll";
constexpr const char* kAmd = "amfrt64.dll";

// Ben sees what Ann's graphics adapter codes.
class HardwareCallTest : public CallTest {
public:
    HardwareCallTest() : CallTest(new JudgedLink(1, 100, {})) {}
    ~HardwareCallTest() override {
        // The participants have to go before the library ends. The base's destructor then finds
        // them gone already.
        ann.reset();
        ben.reset();
        TorvaKivUninit();
    }
    void BeginWith(const char* runtime) {
        // The runtime has to be in place before the library starts and looks at the machine.
        KivTesting::InstallRuntime(runtime);
        ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
        Begin(anns_camera);
        // Takes the place of the 1280 by 720 that Begin asks for.
        ann->SendFor(640, 360);
        ann->UseHardware();
        ben->UseHardware();
        ben->AddConsumer(album.Get());
    }
    // Ben saw what FFmpeg shows at that time. Of a damaged picture he saw a guess.
    void ExpectIntactPictures(uint32_t least) {
        const Pictures seen = album->Take();
        uint32_t guessed = 0;
        for (const auto& [time, picture] : seen) {
            const auto judged = line.intact.find(time);
            // A picture that FFmpeg couldn't decode has nothing to be compared with. It counts as
            // a guess, and there may be no more guesses than damaged pictures.
            if (judged == line.intact.end()) {
                ++guessed;
            } else {
                EXPECT_TRUE(judged->second == picture) << "at " << time;
            }
        }
        EXPECT_LE(guessed, line.damaged);
        EXPECT_GE(seen.size(), least);
    }

    // The cast holds because the constructor gave the base a JudgedLink.
    JudgedLink& line = static_cast<JudgedLink&>(*to_ben);
    const KivPtr<Album> album{new Album};
};

TEST_F(HardwareCallTest, ShowsWhatIntelsAdapterCodes) {
    BeginWith(kIntel);
    Pass(1);
    EXPECT_TRUE(ann->SendsInHardware());
    EXPECT_TRUE(ben->ReceivesInHardware());
    KivVideoCapFrameworkInfo info;
    TorvaKivVideoCapFramework(&info);
    EXPECT_FLOAT_EQ(info.intel_version, 1.35f);
    // About 30 are sent in the second; the last ones may still be on their way.
    ExpectIntactPictures(27);
    EXPECT_EQ(line.damaged, 0u);
}

TEST_F(HardwareCallTest, AmdsAdapterDecodesNothing) {
    BeginWith(kAmd);
    Pass(1);
    EXPECT_TRUE(ann->SendsInHardware());
    EXPECT_FALSE(ben->ReceivesInHardware());
    ExpectIntactPictures(27);
    EXPECT_EQ(line.damaged, 0u);
}

TEST_F(HardwareCallTest, OutlivesLoss) {
    BeginWith(kIntel);
    line.SetLine({.loss = 0.03});
    Pass(3);
    EXPECT_GT(line.GetTraffic().lost, 10u);
    EXPECT_GT(line.damaged, 0u);
    ExpectIntactPictures(30);
    EXPECT_LT(ben->GetSeen().longest_standstill_ms, 600u);
    KivTesting::TakeLog();  // the codecs tell what they missed
}

// Ann's encoder gives way to software, Ben's decoder begins anew. Both do so with a key picture.
TEST_F(HardwareCallTest, OutlivesItsDriver) {
    constexpr auto kDeviceLost = static_cast<uint32_t>(-13);
    BeginWith(kIntel);
    // The decoder comes first, because Ann stays in software once her encoder has failed, and each
    // round begins by expecting her in hardware.
    for (const char* call : {"MFXVideoDECODE_DecodeFrameAsync", "MFXVideoENCODE_EncodeFrameAsync"}) {
        SCOPED_TRACE(call);
        Pass(1);
        EXPECT_TRUE(ann->SendsInHardware());
        const uint64_t lost = now;
        const size_t key_pictures = line.key_pictures.size();
        KivTesting::FailNext(call, kDeviceLost, 2);  // on either side
        Pass(1);
        // Exactly one more: the failure must bring a key picture, but not a second one.
        ASSERT_EQ(line.key_pictures.size(), key_pictures + 1);
        if (!ann->SendsInHardware()) {
            // The first picture after the failure that can be decoded has to be that key picture,
            // as nothing later may build on what the lost encoder knew.
            EXPECT_EQ(line.intact.upper_bound(static_cast<uint32_t>(lost))->first, line.key_pictures.back());
        }
    }
    EXPECT_FALSE(ann->SendsInHardware());
    EXPECT_TRUE(ben->ReceivesInHardware());
    // The two rounds last four seconds, in which about 120 pictures are sent.
    ExpectIntactPictures(105);
    EXPECT_EQ(line.damaged, 0u);
    EXPECT_LT(ben->GetSeen().longest_standstill_ms, 300u);
    KivTesting::TakeLog();
}

}  // namespace
