#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <set>

#include "CJsonValue.h"
#include "CKivDataDumpManager.h"
#include "RecordingEncoder.h"
#include "SendHost.h"

namespace kivtest {
namespace {

class NetworkTest : public testing::Test {
protected:
    NetworkTest() {
        KivTesting::SetTime(m_now * 1000);
        KivTesting::KeepLog(2);
    }
    void Pass(uint32_t ms) {
        m_now += ms;
        KivTesting::AdvanceTime(ms * 1000);
    }

    KivTestScope m_scope;
    uint64_t m_now = 10000;  // ms
};

// When a receiver's request becomes a key frame, and what is reported of it.
struct KeyFrameRules {
    void Ask(bool force, uint32_t rtp_time_stamp, int32_t reason, uint64_t now) {
        const uint64_t since = now - asked;
        const int64_t behind = static_cast<int32_t>(last - rtp_time_stamp);
        const bool later = behind < 0 || behind == INT32_MIN;
        if (rtp_time_stamp != 0 && !later && behind < 450090 && since <= (behind == 0 ? 1000 : 5000)) return;
        forced = force || (waits && forced);
        waits = true;
        reasons.insert(reason < 0 || reason > 10 ? 8 : reason);
    }
    bool IsDue(uint64_t now, uint32_t time_stamp) {
        // Every second picture belongs to the base layer. One comes in between, or half a second passes.
        if (++since_last == 1) patience = now + 500;
        if (since_last < 3 && now < patience) return false;
        if (!waits || (!forced && now - asked <= 500)) return false;
        since_last = 0;
        waits = false;
        ++sent;
        asked = now;
        last = time_stamp * 90;
        for (const int decided : {8, 5, 4, 7, 9}) {
            if (reasons.contains(decided)) reasons = {decided};
        }
        for (const int reason : reasons) ++counts[reason];
        reasons.clear();
        return true;
    }

    uint32_t last = 0;
    uint32_t since_last = 2;  // pictures
    uint64_t patience = 0;
    uint64_t asked = 0;
    bool waits = false;
    bool forced = false;
    std::set<int> reasons;
    std::array<uint32_t, 11> counts{};
    uint32_t sent = 0;
};

bool IsKeyFrame(const Bytes& picture) {
    for (size_t i = 0; i + 4 < picture.size(); ++i) {
        if (picture[i] == 0 && picture[i + 1] == 0 && picture[i + 2] == 1 && (picture[i + 3] & 31) == 5)
            return true;
    }
    return false;
}

TEST_F(NetworkTest, KeyFrameRequestsFollowTheRules) {
    SendCall call;
    ASSERT_EQ(SetViewers(*call.channel, {{7, 320, 180, 400000}}), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    const Picture scene = MakePicture(320, 180, 0);
    const auto send = [&] {
        call.Deliver(scene, m_now);
        const uint32_t time_stamp = static_cast<uint32_t>(m_now);
        Pass(50);
        const std::vector<RtpStack::Received>& pictures = call.rtp.received[7];
        EXPECT_EQ(pictures.back().time_stamp, time_stamp);
        return IsKeyFrame(pictures.back().bytes);
    };

    KeyFrameRules rules;
    rules.Ask(true, 0, KIV_KEY_FRAME_UNKNOWN, m_now);
    ASSERT_TRUE(rules.IsDue(m_now, m_now));
    ASSERT_TRUE(send());

    std::minstd_rand random(7);
    uint32_t requests = 0;
    for (int i = 0; i < 800; ++i) {
        const int pause = random() % 8;
        if (pause == 0) Pass(random() % 6000);
        for (uint32_t asked = pause < 4 ? 1 + random() % 2 : 0; asked > 0; --asked) {
            const uint32_t steps[]{0,      1,      3600,       100000,     450089,
                                   450090, 500000, 0x7FFFFFFF, 0x80000000, 0x80000001};
            const uint32_t step = steps[random() % std::size(steps)];
            const uint32_t time_stamp = random() % 6 == 0 ? 0
                                        : random() % 2    ? rules.last + step
                                                          : rules.last - step;
            const int32_t reason = static_cast<int32_t>(random() % 15) - 2;
            const bool force = random() % 4 == 0;
            const uint32_t resolution = random() % 2 ? kAllResolutions : KivPackResolution(320, 180);
            ASSERT_EQ(call.channel->ForceKeyFrame(force, resolution, time_stamp, reason), ZEL_S_OK);
            ++requests;
            rules.Ask(force, time_stamp, reason, m_now);
        }
        const bool due = rules.IsDue(m_now, static_cast<uint32_t>(m_now));
        ASSERT_EQ(send(), due) << i;
    }
    EXPECT_EQ(call.channel->ForceKeyFrame(true, 1, 0, 0), ZEL_E_FAIL);  // no such stream
    Pass(1000);
    ASSERT_EQ(send(), rules.IsDue(m_now, static_cast<uint32_t>(m_now)));
    uint32_t periodic = 1;
    ASSERT_EQ(call.channel->SetParams(KIV_PERIAD_INTRA_CODING, &periodic, &periodic, sizeof(periodic)),
              ZEL_S_OK);
    uint32_t own = 0;  // of the encoder's own accord
    for (int i = 0; i < 1400; ++i) own += send();
    EXPECT_EQ(own, 4u);
    rules.sent += own;
    rules.counts[KIV_KEY_FRAME_START_UP] += own;
    Pass(1000);

    // The same numbers in the report
    const auto query = [&](uint32_t size) {
        std::string text(size, 'x');
        EXPECT_EQ(call.channel->QueryMetrics(0, text.data(), size), ZEL_S_OK);
        text.resize(std::strlen(text.c_str()));
        // Our own parser refuses members without a name.
        for (size_t at = 0; (at = text.find("\"\":")) != std::string::npos;) text.insert(at + 1, "unnamed");
        return CJsonValue::Parse(text);
    };
    EXPECT_EQ(query(100).GetKind(), CJsonValue::kNull);  // has no room, and costs nothing
    const char* const names[]{"PLI",    "DropT0",   "OtherLayer", "Scene",  "Param",
                              "Client", "Periodic", "StartUp",    "Unknown"};
    for (const bool again : {false, true}) {
        CJsonValue report = query(4096);
        EXPECT_EQ(report.Member("nKeyFramesTx").AsUint(), again ? 0 : rules.sent);
        ASSERT_EQ(report.Member("IDRReasonTx").size(), 6u);
        for (size_t size_class = 0; size_class < 6; ++size_class) {
            CJsonValue& counts = report.Member("IDRReasonTx")[size_class];
            const bool ours = size_class == 1 && !again;
            for (int reason = 0; reason < 9; ++reason) {
                EXPECT_EQ(counts.Member(names[reason]).AsUint(), ours ? rules.counts[reason] : 0)
                    << names[reason];
            }
            EXPECT_EQ(counts.Member("unnamed").AsUint(), ours ? rules.counts[9] + rules.counts[10] : 0);
        }
    }
    EXPECT_EQ(call.channel->QueryMetrics(0, nullptr, 10), ZEL_E_INVALIDARG);
    EXPECT_EQ(call.notices.notes.back(), "keys " + std::to_string(requests) + " " + std::to_string(rules.sent));
}

// Also when the source's clock falls back, so that the channel must find time stamps of its own.
TEST_F(NetworkTest, TimeStampsSayHowPicturesAreTurned) {
    SendCall call;
    const uint32_t on = 1;
    ASSERT_EQ(call.channel->SetParams(KIV_ROTATION_IN_TIMESTAMP, &on, nullptr, 0), ZEL_S_OK);
    ASSERT_EQ(SetViewers(*call.channel, {{7, 320, 180, 400000}}), ZEL_S_OK);
    ASSERT_EQ(call.channel->StartSend(), ZEL_S_OK);
    int units = 0;
    call.rtp.on_unit = [&](const KivEncodedUnit& unit) {
        ++units;
        EXPECT_TRUE(unit.has_rotation);
        EXPECT_EQ(unit.rotation, 3);
    };
    for (const uint32_t start : {61003, 1003}) {
        for (uint32_t i = 0; i < 5; ++i) {
            call.Deliver(MakePicture(320, 180, static_cast<int>(i)), start + 52 * i);
            Pass(52);
        }
    }
    EXPECT_GT(units, 7);
}

// What the network side says reaches the encoder with the next picture.
class MessagesTest : public NetworkTest {
protected:
    void Begin(KivVideoSourceType type) {
        m_channel = MakeSourceChannel(type);
        m_channel->AttachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get());
        m_channel->StartSend();
        Take("");
    }
    // Of what the encoder is told with the next picture, that which begins like this.
    std::vector<std::string> Take(const std::string& prefix) {
        m_channel->DeliverImage(
            MakeSample(*m_pool, MakePicture(64, 64, 0), static_cast<uint32_t>(m_now)).Get());
        Pass(50);
        std::vector<std::string> notes = m_encoder->Take();
        std::erase_if(notes, [&](const std::string& note) { return !note.starts_with(prefix); });
        return notes;
    }
    using Notes = std::vector<std::string>;

    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    KivPtr<RecordingEncoder> m_encoder{new RecordingEncoder};
    KivPtr<CKivVideoSourceChannel> m_channel;
};

TEST_F(MessagesTest, TheUplinkChoosesHowAPageIsShared) {
    Begin(KIV_SOURCE_SHARE);
    const auto set_strategy = [&](uint32_t value) {
        KivVideoStrategy strategy{4, value};
        m_channel->SetParams(KIV_VIDEO_STRATEGY, nullptr, &strategy, sizeof(strategy));
        m_encoder->Take();
    };
    SetUplink(*m_channel, 1000000);
    EXPECT_EQ(Take("14="), Notes());  // nobody wants high fidelity
    set_strategy(9);
    SetViewers(*m_channel, {{7, 1920, 1080, 9000000}});
    struct Report {
        uint32_t bandwidth;
        const char* told;
        int32_t bitrate;
    };
    const Report reports[]{
        {0, "", 1000000},
        {4000000, "", 4000000},
        {3999999, "14=4:5", 4000000},
        {1000000, "", 1000000},
        {5000000, "", 4973832},
        {6000000, "", 4973832},
        {0, "", 4973832},
        {6000001, "14=4:9", 6000000},
        {9000000, "", 9000000},
        {3000000, "14=4:5", 3000000},
    };
    for (const auto& [bandwidth, told, bitrate] : reports) {
        SetUplink(*m_channel, bandwidth);
        EXPECT_EQ(Take("14="), *told ? Notes{told} : Notes()) << bandwidth;
        EXPECT_EQ(m_encoder->record.max_target_bitrate[0], bitrate) << bandwidth;
    }
    // The host's word ends what the uplink chose, also while that waits for a picture.
    set_strategy(9);
    SetUplink(*m_channel, 3000000);
    set_strategy(9);
    EXPECT_EQ(Take("14="), Notes());
    SetUplink(*m_channel, 3000000);
    EXPECT_EQ(Take("14="), Notes{"14=4:5"});
    set_strategy(5);
    SetUplink(*m_channel, 3000000);
    EXPECT_EQ(Take("14="), Notes());
    SetUplink(*m_channel, 9000000);
    for (const auto& [strategy, bitrate] : {std::pair(9, 9000000), std::pair(5, 4973832)}) {
        set_strategy(strategy);
        Take("");
        EXPECT_EQ(m_encoder->record.max_target_bitrate[0], bitrate);
    }
}

TEST_F(MessagesTest, FullBuffersLowerTheBitrateStepByStep) {
    Begin(KIV_SOURCE_VIDEO);
    const auto report = [&](uint32_t used, uint32_t capacity, uint32_t stream) {
        KivTesting::TakeLog();
        m_channel->UpdateSendingBufferStatus(used, 0, capacity, stream);
        const std::string log = KivTesting::TakeLog();
        const size_t factor = log.find("iFactor=");
        return factor == std::string::npos ? -1 : std::atoi(log.c_str() + factor + 8);
    };
    for (int level = 1; level <= 7; ++level) {
        EXPECT_EQ(report(50, 100, 0), level);
        Pass(2500);
        EXPECT_EQ(report(60, 100, 0), -1);  // not yet
        Pass(1);
    }
    EXPECT_EQ(report(100, 100, 0), -1);  // as low as it gets
    EXPECT_EQ(report(100, 100, 3), 1);   // each stream for itself
    EXPECT_EQ(report(100, 100, 6), -1);
    Pass(5000);
    EXPECT_EQ(report(10, 100, 0), -1);
    Pass(1);
    EXPECT_EQ(report(11, 100, 0), -1);
    for (int level = 6; level >= 0; --level) EXPECT_EQ(report(10, 100, 0), level);
    EXPECT_EQ(report(0, 0, 0), -1);

    // Another source begins at its whole bitrate.
    SetViewers(*m_channel, {{7, 320, 180, 400000}});
    const auto change_to = [&](int32_t type) {
        m_channel->SetParams(KIV_SCREEN_SET_SOURCE_TYPE, nullptr, &type, sizeof(type));
        Take("");
        return m_encoder->record.max_target_bitrate[0];
    };
    const int32_t whole = change_to(KIV_SOURCE_SHARE);
    for (int i = 0; i < 2; ++i) {
        change_to(KIV_SOURCE_VIDEO);
        EXPECT_EQ(report(100, 100, 0), 1);
        EXPECT_EQ(change_to(KIV_SOURCE_SHARE), whole);
    }
}

TEST_F(MessagesTest, SharedPicturesWaitForTheSendingBuffer) {
    Begin(KIV_SOURCE_SHARE);
    m_channel->UpdateSendingBufferStatus(90, 2, 100, 0);
    EXPECT_EQ(Take("picture"), Notes());
    m_channel->UpdateSendingBufferStatus(10, 0, 100, 0);
    Pass(540);  // a page at rest gives no other picture
    EXPECT_EQ(std::ranges::count(m_encoder->Take(), "picture"), 1);

    // What was held back doesn't open the next share.
    m_channel->UpdateSendingBufferStatus(90, 2, 100, 0);
    EXPECT_EQ(Take("picture"), Notes());
    m_channel->StopSend();
    m_channel->AttachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get());
    m_channel->StartSend();
    Pass(540);
    EXPECT_EQ(std::ranges::count(m_encoder->Take(), "picture"), 0);

    // A new share doesn't wait for what the old one left there.
    m_channel->UpdateSendingBufferStatus(90, 2, 100, 0);
    EXPECT_EQ(Take("picture"), Notes());
    for (int32_t type : {KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE}) {
        m_channel->SetParams(KIV_SCREEN_SET_SOURCE_TYPE, nullptr, &type, sizeof(type));
    }
    EXPECT_EQ(Take("picture"), Notes{"picture"});
}

// The encoder hears when a viewer missed pictures, unless the next one comes at once.
TEST_F(MessagesTest, AShareTellsWhatWasHeldBack) {
    Begin(KIV_SOURCE_SHARE);
    for (const uint32_t pause : {49, 50}) {
        m_channel->UpdateSendingBufferStatus(90, 2, 100, 0);
        EXPECT_EQ(Take("picture"), Notes());
        Pass(pause);
        m_channel->UpdateSendingBufferStatus(0, 0, 100, 0);
        EXPECT_EQ(Take("4="), Notes{pause < 50 ? "4=1" : "4=0"});
        Pass(200);
        EXPECT_EQ(Take("4="), Notes{"4=1"});
    }
}

TEST_F(MessagesTest, KeyFramesKeepTheirDistanceButForADump) {
    for (const auto& [type, gap] : {std::pair(KIV_SOURCE_VIDEO, 500), std::pair(KIV_SOURCE_SHARE, 1500)}) {
        Begin(type);
        SetViewers(*m_channel, {{7, 320, 180, 400000}});
        EXPECT_EQ(Take("key frame"), Notes{"key frame 0"});
        CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODED_TO_RTP | KIV_DUMP_FORCE_KEY_FRAMES);
        EXPECT_EQ(Take("key frame"), Notes{"key frame 0"});
        m_channel->ForceKeyFrame(false, kAllResolutions, 0, 0);
        Pass(gap - 50);
        EXPECT_EQ(Take("key frame"), Notes()) << type;
        EXPECT_EQ(Take("key frame"), Notes{"key frame 0"}) << type;
        CKivDataDumpManager::SetDataDumpFlag(0);
    }
}

TEST_F(MessagesTest, PeopleAreDescribedInCamerasAndFiles) {
    for (const KivVideoSourceType type : {KIV_SOURCE_VIDEO, KIV_SOURCE_FILE, KIV_SOURCE_SHARE}) {
        Begin(type);
        const uint32_t on = 1;
        m_channel->SetParams(KIV_SET_IMMERSIVE_ENABLE_SEI, &on, nullptr, 0);
        const KivPtr<IKivVideoSample> sample =
            MakeSample(*m_pool, MakePicture(320, 180, 0), static_cast<uint32_t>(m_now));
        const KivRect person{100, 50, 60, 80};
        sample->SetRectListA(&person, 1, 1);
        sample->SaveMask(Bytes(160 * 90).data(), 160, 90);
        m_channel->DeliverImage(sample.Get());
        Pass(50);
        const Notes told = m_encoder->Take();
        for (const char* note : {"20=19", "23=2"}) {  // the mask; the person and the group
            EXPECT_EQ(std::ranges::count(told, note), type != KIV_SOURCE_SHARE) << type << " " << note;
        }
    }
}

TEST_F(MessagesTest, ReceiversAndTheStackAreHeard) {
    const KivDataDropInfo drop{.frame_idc = 1, .extra = 2, .reserved8 = 0, .drop_size = 3, .drop_priority = 4};
    uint8_t message[16];
    std::iota(message, message + 16, 0);
    m_channel = MakeSourceChannel();
    EXPECT_EQ(m_channel->HandleLTRrecoveryRequest(message), ZEL_E_POINTER);
    EXPECT_EQ(m_channel->HandleKeyFrameLost(), ZEL_E_POINTER);
    Begin(KIV_SOURCE_VIDEO);
    EXPECT_EQ(m_channel->HandleLTRrecoveryRequest(message), ZEL_S_OK);
    EXPECT_EQ(m_channel->HandleLTRMarkingFeedback(message), ZEL_S_OK);
    EXPECT_EQ(m_channel->HandleEncoderFeedback(message), ZEL_S_OK);
    EXPECT_EQ(m_channel->HandleLTRMarkingFeedback(nullptr), ZEL_E_POINTER);
    for (const uint32_t kind : {0, 1, 2}) EXPECT_EQ(m_channel->OnDataDropped(kind, 9, &drop, 16), ZEL_S_OK);
    EXPECT_EQ(m_channel->OnDataDropped(1, 9, &drop, 15), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_channel->OnDataDropped(1, 9, nullptr, 16), ZEL_E_INVALIDARG);
    const Notes told = Take("");
    ASSERT_GE(told.size(), 4u);
    EXPECT_EQ(Notes(told.begin(), told.begin() + 3), (Notes{"recovery 15", "mark 11", "dropped 1 4 3 2"}));
    EXPECT_NE(told[3], told[2]);  // of the other kinds the encoder doesn't hear

    // More than there is room for: the newest count.
    for (uint8_t i = 0; i < 20; ++i) {
        message[11] = i;
        m_channel->HandleLTRMarkingFeedback(message);
    }
    const Notes marks = Take("mark");
    EXPECT_EQ(marks.size(), 16u);
    EXPECT_EQ(marks.back(), "mark 19");

    SetViewers(*m_channel, {{7, 320, 180, 400000}});
    Take("");
    Pass(500);
    EXPECT_EQ(m_channel->HandleKeyFrameLost(), ZEL_S_OK);
    EXPECT_EQ(Take("key frame"), Notes{"key frame 0"});
    KivSourceChannelConfig config{};
    config.kind = zel::ZelRelayedUnit;  // others code the pictures
    config.output_num = 1;
    EXPECT_EQ(m_channel->SetConfigParams(&config), ZEL_S_OK);
    Pass(500);
    EXPECT_EQ(m_channel->HandleLTRrecoveryRequest(message), ZEL_S_OK);
    EXPECT_EQ(Take("key frame"), Notes());

    const uint8_t vid = 7;
    KivLinkStat link{0, &vid, 1, 15000};
    EXPECT_EQ(m_channel->UpdateLinksStat(&link), ZEL_S_OK);
    KivEncodeParam param{};
    m_channel->GetParams(KIV_VIDEO_ENCODE_PARAM, nullptr, &param, sizeof(param));
    EXPECT_EQ(param.max_target_bitrate[0], 120000);
    link.vids = nullptr;
    EXPECT_EQ(m_channel->UpdateLinksStat(&link), ZEL_E_INVALIDARG);

    m_channel->StopSend();  // and the encoder is gone
    EXPECT_EQ(m_channel->HandleKeyFrameLost(), ZEL_E_POINTER);
}

class Transport final : public CPnUnknown<IKivVideoTransport> {
public:
    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override {
        EXPECT_EQ(format->video_type, zel::ZelRelayedUnit);
        EXPECT_EQ(std::pair(format->width, format->height), std::pair(320u, 180u));
        units.push_back({Bytes(data, data + length), flags, format->timestamp});
        return ZEL_S_OK;
    }

    std::vector<std::tuple<Bytes, uint32_t, uint32_t>> units;
};

TEST_F(NetworkTest, ATransportGetsBareUnits) {
    const KivPtr<Transport> transport(new Transport);
    const KivPtr<RecordingEncoder> encoder(new RecordingEncoder);
    KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_FILE, 1000, 1);
    channel->SetTransport(transport.Get());
    channel->AttachInterface(KIV_INTERFACE_ENCODER, encoder.Get());
    const Bytes stream{0, 0, 0, 1, 10, 0, 0, 0, 1, 20, 21, 0, 0, 0, 1, 30, 31, 32};
    uint32_t lengths[]{5, 6, 7};
    KivEncodedOutput output{};
    output.width = 320;
    output.height = 180;
    output.time_stamp = 77;
    output.bs_buf = stream.data();
    output.nal_lengths = lengths;
    output.nal_count = 3;
    output.start_code_len = 4;
    output.vcl = 1;
    encoder->sink->OnOutputData(&output);
    EXPECT_TRUE(transport->units.empty());  // not asked for

    KivSourceChannelConfig config{};
    config.kind = 7;
    config.output_num = 1;
    config.outputs[0].kind = zel::ZelRelayedUnit;
    ASSERT_EQ(channel->SetConfigParams(&config), ZEL_S_OK);
    encoder->sink->OnOutputData(&output);
    EXPECT_EQ(transport->units, (std::vector<std::tuple<Bytes, uint32_t, uint32_t>>{
                                    {{10}, 0, 77}, {{20, 21}, 0, 77}, {{30, 31, 32}, 4, 77}}));
    output.nal_count = 1;
    output.vcl = 0;  // the picture goes on
    encoder->sink->OnOutputData(&output);
    lengths[0] = 3;  // no whole start code
    encoder->sink->OnOutputData(&output);
    ASSERT_EQ(transport->units.size(), 4u);
    EXPECT_EQ(std::get<1>(transport->units.back()), 0u);
    channel.Reset();
    EXPECT_EQ(encoder->sink, nullptr);  // the host may go on with it
}

// A coded picture of the host's own.
class HostFrame final : public IKivEncodedFrame {
public:
    uint32_t GetInfo(uint32_t info) override { return infos[info]; }
    uint32_t GetTimeStamp(uint32_t) override { return 55; }
    KivResult GetBytes(uint32_t, uint8_t* out, uint32_t count) override {
        EXPECT_LE(count, 32u);
        std::fill_n(out, count, 7);
        return ZEL_S_OK;
    }

    std::map<uint32_t, uint32_t> infos{{KIV_FRAME_INFO_STREAM_COUNT, 1},
                                       {KIV_FRAME_INFO_WIDTH, 320},
                                       {KIV_FRAME_INFO_HEIGHT, 180},
                                       {KIV_FRAME_INFO_NAL_REF_IDC, 1},
                                       {KIV_FRAME_INFO_FRAME_TYPE, KIV_FRAME_IDR},
                                       {KIV_FRAME_INFO_PRIORITY, 2},
                                       {KIV_FRAME_INFO_SPATIAL_ID, 3},
                                       {KIV_FRAME_INFO_TEMPORAL_ID, 4},
                                       {KIV_FRAME_INFO_MAX_SPATIAL_ID, 5},
                                       {KIV_FRAME_INFO_MAX_TEMPORAL_ID, 6},
                                       {KIV_FRAME_INFO_FRAME_IDC, 7},
                                       {KIV_FRAME_INFO_UNIT_COUNT, 1},
                                       {KIV_FRAME_INFO_START_CODE_LENGTH, 4},
                                       {KIV_FRAME_INFO_END_OF_FRAME, 9},
                                       {KIV_FRAME_INFO_VID_COUNT, 1}};
};

TEST_F(NetworkTest, CodedPicturesOfTheHostGoOut) {
    SendCall call;
    for (const KivIid& iid : {IKivVideoDeliverer::kIid, IKivVideoSourceChannel::kIid}) {
        void* found = nullptr;
        ASSERT_EQ(call.channel->QueryInterface(iid, &found), ZEL_S_OK);
        EXPECT_EQ(found, static_cast<IKivVideoSourceChannel*>(call.channel.Get()));
        call.channel->Release();
    }
    HostFrame frame;
    const Bytes unit{0, 0, 0, 1, 0x65, 1, 2, 3};
    frame.data = unit.data();
    frame.length = 8;
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_E_FAIL);  // not started
    call.channel->StartSend();
    EXPECT_EQ(call.channel->InputEncodedFrame(nullptr), ZEL_E_POINTER);
    std::vector<uint32_t> told;
    call.rtp.on_unit = [&](const KivEncodedUnit& unit) {
        told = {unit.width,      unit.height,      unit.disposable,     unit.key_picture,     unit.priority,
                unit.spatial_id, unit.temporal_id, unit.max_spatial_id, unit.max_temporal_id, unit.frame_idc};
    };
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_S_OK);
    EXPECT_EQ(told, (std::vector<uint32_t>{320, 180, 0, 1, 2, 3, 4, 5, 6, 7}));
    ASSERT_EQ(call.rtp.received[7].size(), 1u);
    EXPECT_EQ(call.rtp.received[7][0].bytes, unit);
    EXPECT_EQ(call.rtp.received[7][0].time_stamp, 55u);

    frame.infos[KIV_FRAME_INFO_END_OF_FRAME] = 0;  // its picture goes on
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_S_OK);
    EXPECT_EQ(call.rtp.received[7].size(), 1u);
    frame.infos[KIV_FRAME_INFO_VID_COUNT] = 300;  // no more than there is room for
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_S_OK);
    frame.infos[KIV_FRAME_INFO_UNIT_COUNT] = 2;
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_E_INVALIDARG);
    frame.infos[KIV_FRAME_INFO_UNIT_COUNT] = 1;
    frame.length = 3;
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_E_INVALIDARG);

    frame.length = 8;
    call.rtp.on_unit = [&](const KivEncodedUnit&) { call.channel.Reset(); };  // the last reference
    EXPECT_EQ(call.channel->InputEncodedFrame(&frame), ZEL_S_OK);
    EXPECT_EQ(call.rtp.references, 0);
}

}  // namespace
}  // namespace kivtest
