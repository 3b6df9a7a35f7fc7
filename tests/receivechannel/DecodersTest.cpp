#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>

#include "CDelivererMgr.h"
#include "CKivDataDumpManager.h"
#include "FedStream.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// A host's decoder that hands its pictures to the consumers itself.
class ProvidingDecoder final : public CPnUnknown<IKivDecoder, IKivVideoProvider> {
public:
    KivResult Init(uint32_t, uint32_t, uint32_t, IKivVideoDecoderSink*) override { return ZEL_S_OK; }
    KivResult Uninit() override { return ZEL_S_OK; }
    KivResult Reset(uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult SetOption(uint32_t, const void*) override { return ZEL_S_OK; }
    KivResult GetOption(uint32_t, void*) override { return ZEL_S_OK; }
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t*, int32_t, uint8_t* picture_out,
                          uint8_t) override {
        if (fails) return ZEL_E_FAIL;
        *picture_out = 1;
        consumers.DoDeliverImage(MakeSample(*m_pool, MakePicture(64, 64, 0), time_stamp).Get());
        return ZEL_S_OK;
    }
    KivResult SetP2Pmode(uint8_t) override { return ZEL_S_OK; }
    KivResult GetCodecType(uint32_t*) override { return ZEL_S_OK; }
    KivResult IsHWDecoder(uint32_t* hardware) override {
        *hardware = in_hardware;
        return ZEL_S_OK;
    }
    KivResult SetDecoderFlag(uint8_t) override { return ZEL_S_OK; }
    KivResult SetExternalDecoder(uint8_t) override { return ZEL_S_OK; }
    KivResult SetHWDecoderParams(uint32_t, uint32_t) override { return ZEL_S_OK; }

    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override {
        return consumers.AppendVideoDeliverer(deliverer);
    }
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override {
        return consumers.RemoveVideoDeliverer(deliverer);
    }
    KivResult ForEachVideoDeliverer(KivDelivererCallback, void*) override { return ZEL_S_OK; }
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer*, uint32_t) override { return ZEL_S_OK; }

    CDelivererMgr consumers;
    std::atomic<bool> fails{false};
    bool in_hardware = false;

private:
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

TEST(Decoders, OfTheHostMayServeAllConsumersThemselves) {
    const KivTestScope scope;
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    const KivPtr<PictureRecorder> before(new PictureRecorder), after(new PictureRecorder);
    channel->AppendVideoDeliverer(before.Get());
    KivPtr<ProvidingDecoder> decoder(new ProvidingDecoder);
    channel->AttachInterface(KIV_INTERFACE_DECODER, KivPtr<IKivDecoder>(decoder).Detach());
    channel->AppendVideoDeliverer(after.Get());
    channel->Start();
    uint16_t number = 0;
    const auto feed = [&] {
        const uint8_t unit[]{0x65, 1, 2, 3};
        KivEncodedUnit record{};
        record.codec = KIV_RTP_H264;
        record.rtp_time_stamp = ++number * 9000;
        record.data = unit;
        record.length = sizeof(unit);
        record.end_of_frame = 1;
        EXPECT_EQ(channel->OnRecvMediaData(&record, &number), ZEL_S_OK);
    };
    feed();
    EXPECT_EQ(before->Count(), 1u);
    EXPECT_EQ(after->Count(), 1u);
    channel->SetOption(ListenChannelOption_OutputType, &kKivParseOnly);  // is for the engine's own
    channel->RemoveVideoDeliverer(before.Get());
    feed();
    EXPECT_EQ(before->Count(), 1u);
    EXPECT_EQ(after->Count(), 2u);
    channel->DetachInterface(KIV_INTERFACE_DECODER);
    EXPECT_FALSE(decoder->consumers.HasVideoDeliverer());
}

TEST(Decoders, OfTheHostStayWhenTheyComeWithADamagedPicture) {
    const KivTestScope scope;
    const FedStream stream(160, 90, 9);
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    const KivPtr<ProvidingDecoder> decoder(new ProvidingDecoder);
    decoder->in_hardware = true;
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    uint16_t number = 0;
    shown->on_picture = [&](IKivVideoSample*) {
        if (number == 8) channel->AttachInterface(KIV_INTERFACE_DECODER, KivPtr<IKivDecoder>(decoder).Detach());
    };
    channel->AppendVideoDeliverer(shown.Get());
    channel->Start();
    for (const uint16_t next : {0, 1, 2, 3, 5, 6, 7, 8, 9, 10}) {
        number = next;
        stream.Feed(*channel, number, 100 + number * 33, number);
    }
    void* running = nullptr;
    channel->GetInterface(KIV_INTERFACE_DECODER, &running);
    EXPECT_EQ(running, static_cast<IKivDecoder*>(decoder.Get()));
}

// Whatever happens to a decoder, somebody asks for the key frame that the next one needs.
TEST(Decoders, ThatAreLostAreReplaced) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180);
    call.Start(300000);
    call.Steps(20);
    KivPtr<ProvidingDecoder> of_host(new ProvidingDecoder);
    const struct {
        const char* what;
        std::function<void()> lose;
    } cases[]{
        {"taken away", [&] { call.receiver->DetachInterface(KIV_INTERFACE_DECODER); }},
        {"does not reset for another source",
         [&] {
             KivTesting::FailNext("CodecDecoder::Open", 1);
             call.csi = 2;
         }},
        {"can't be made",
         [&] {
             KivTesting::FailNext("CodecDecoder::Open", 1);
             call.receiver->ResetDecoderState();
             call.Steps(160);
         }},
        {"the host's fails",
         [&] {
             call.receiver->AttachInterface(KIV_INTERFACE_DECODER, KivPtr<IKivDecoder>(of_host).Detach());
             call.Steps(5);
             EXPECT_EQ(call.heard.Count("key"), 0);
             of_host->fails = true;
             call.Steps(20);
             EXPECT_GT(call.heard.Count("key"), 0);
             call.receiver->DetachInterface(KIV_INTERFACE_DECODER);
         }},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        call.heard.Take();
        test.lose();
        call.Steps(30);
        EXPECT_GT(call.shown->pictures.back().format.timestamp + 200, call.now);
        EXPECT_GT(call.heard.Count("key"), 0);
    }
}

// Key frames are dear to everybody in the call, and don't help here.
TEST(Decoders, ThatDoNotExistAreSeldomAskedFor) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    ListenRecorder heard;
    KivPtr<CKivVideoListenChannel> channel = MakeListenChannel();
    channel->SetNotifySink(&heard);
    channel->Start();
    KivTesting::FailNext("libdav1d.dll", 126, 1000);
    int answered = 0;
    for (uint16_t number = 1; number < 500; ++number) {
        const uint8_t unit[]{0x32, 0, 1, 2};
        KivEncodedUnit record{};
        record.codec = KIV_RTP_AV1;
        record.rtp_time_stamp = number * 3000u;
        record.data = unit;
        record.length = sizeof(unit);
        record.end_of_frame = 1;
        record.key_frame = heard.Count("key") > answered;
        answered += record.key_frame;
        channel->OnRecvMediaData(&record, &number);
        KivTesting::AdvanceTime(33000);
    }
    EXPECT_GE(answered, 2);
    EXPECT_LE(answered, 4);
}

// And of a loss, by asking for a key frame.
TEST(Decoders, ThatOnlyParseTellTheHostOfEachUnit) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    EncoderOwner owner;
    const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), owner);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    ListenRecorder heard;
    const KivPtr<CKivVideoListenChannel> channel(new CKivVideoListenChannel(1, MakeAllocator()));
    ASSERT_EQ(channel->Initialize(kKivParseOnly, KIV_CODEC_H264, 0), ZEL_S_OK);
    channel->SetNotifySink(&heard);
    channel->Start();
    for (uint16_t i = 0; i < 60; ++i) {
        encoder->EncodeFrame(MakeSample(*pool, MakePicture(320, 180, i), 100 + i * 33).Get());
        const Bytes& picture = owner.streams[0].back().bytes;
        KivEncodedUnit unit{};
        unit.codec = KIV_RTP_H264;
        unit.rtp_time_stamp = i * 3000;
        unit.data = picture.data() + 4;
        unit.length = static_cast<uint32_t>(picture.size() - 4);
        unit.end_of_frame = 1;
        if (i != 20) {
            EXPECT_EQ(channel->OnRecvMediaData(&unit, &i), ZEL_S_OK);
        }
        KivTesting::AdvanceTime(33000);
        if (i == 0) {
            EXPECT_GE(heard.Count("unit"), 3);  // parameter sets and slices
        }
        if (i == 19) {
            EXPECT_EQ(heard.Count("key"), 0);
        }
    }
    EXPECT_GT(heard.Count("key"), 0);
}

// A host may want units in place of pictures, and pictures again, while the channel runs.
TEST(Decoders, BeginAnewWhereTheHostWantsUnits) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    ListenRecorder heard;
    const KivPtr<PictureRecorder> shown(new PictureRecorder);
    const KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    channel->SetNotifySink(&heard);
    channel->AppendVideoDeliverer(shown.Get());
    channel->Start();
    const FedStream stream;  // of 30 pictures
    uint16_t number = 0;
    for (const uint32_t type : {uint32_t{zel::ZelI420}, kKivParseOnly, uint32_t{zel::ZelI420}}) {
        EXPECT_EQ(channel->SetOption(ListenChannelOption_OutputType, &type), ZEL_S_OK);
        const size_t pictures = shown->Count();
        const int units = heard.Count("unit");
        for (int i = 0; i < 30; ++i) {
            stream.Feed(*channel, i, 100 + number * 33, number + 1);
            ++number;
            KivTesting::AdvanceTime(33000);
        }
        EXPECT_EQ(shown->Count() > pictures, type != kKivParseOnly);
        EXPECT_EQ(heard.Count("unit") > units, type == kKivParseOnly);
    }
}

TEST(Decoders, DumpWhatGoesInAndOut) {
    const KivTestScope scope;
    KivTesting::SetTime(33000 * 1000);
    const std::filesystem::path folder = testing::TempDir() + "ReceiveDumps" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    CKivDataDumpManager::SetDataDumpPath(folder.string());
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_RECEIVED_FROM_RTP | KIV_DUMP_TO_DECODER | KIV_DUMP_DECODED |
                                         KIV_DUMP_REGIONS_AND_MASKS | KIV_DUMP_LIMITED);
    LoopCall call(KIV_SOURCE_VIDEO, 320, 180);
    call.Start();
    for (int i = 0; i < 160; ++i) {
        KivPtr<IKivVideoSample> sample =
            MakeSample(*call.pool, MakePicture(320, 180, i), static_cast<uint32_t>(call.now));
        const std::vector<uint8_t> mask(160 * 90, 255);
        sample->SaveMask(mask.data(), 160, 90);
        const KivRect people[]{{10, 10, 80, 90}, {200, 50, 90, 100}};
        sample->SetRectListA(people, 2, 1);
        call.Step(std::move(sample));
    }
    std::map<std::string, uintmax_t> sizes;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        std::string name = entry.path().filename().string();
        if (name.starts_with("NALToDecoder_")) name.erase(12, name.find("_dump") - 12);
        sizes[name] = entry.file_size();
    }
    EXPECT_GT(sizes["NALToListenchannel_dump.data"], 10000u);
    std::ifstream received(folder / "NALToListenchannel_dump.data", std::ios::binary);
    for (const int byte : {0, 0, 0, 1}) EXPECT_EQ(received.get(), byte);
    EXPECT_GT(sizes["NALToDecoder_dump.data"], 10000u);
    EXPECT_EQ(sizes["rawAfterDecodeToRender_dump.data"], 100u * 320 * 180 * 3 / 2);
    EXPECT_EQ(sizes["AfterDecodeVideoROI_320x180_dump.data"], 100u * 320 * 180);
    EXPECT_EQ(CKivDataDumpManager::IsDataDumpFlagSet(~0u), KIV_DUMP_RECEIVED_FROM_RTP | KIV_DUMP_LIMITED);
    CKivDataDumpManager::SetDataDumpFlag(0);
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace kivtest
