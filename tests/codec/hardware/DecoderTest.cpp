#include <thread>

#include "CKivHWDecoderPlaces.h"
#include "CKivIntelHWBase.h"
#include "CKivIntelHWDecode.h"
#include "CKivParamSets.h"
#include "HardwareDecoderTarget.h"
#include "HostMediaCodec.h"
#include "KivBitReader.h"
#include "KivBitWriter.h"
#include "KivHardware.h"
#include "KivHardwareRuntimes.h"
#include "KoTime.h"
#include "KoTimedWait.h"
#include "LoadedLibrary.h"
#include "ReplayCorpus.h"
#include "RunOnMockTime.h"
#include "X264Stream.h"

namespace kivtest {
namespace {

// As channels hold it.
class Decoder {
public:
    explicit Decoder(IKivVideoDecoderSink& sink, bool external, uint32_t codec_type = KIV_CODEC_H264,
                     uint32_t video_type = zel::ZelI420)
        : m_decoder(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
              video_type, codec_type, 1, &sink, MakeAllocator().Get(), external)) {}
    Decoder(Decoder&& other) : m_decoder(std::exchange(other.m_decoder, nullptr)) {}
    ~Decoder() { KivVideoDecoderFactory::GetInstance()->ReleaseVideoDecoder(&m_decoder); }
    IKivDecoder* operator->() const { return m_decoder; }
    IKivDecoder& operator*() const { return *m_decoder; }
    bool IsHardware() const {
        uint32_t hardware = 0;
        m_decoder->IsHWDecoder(&hardware);
        return hardware == 1;
    }

private:
    IKivDecoder* m_decoder;
};

size_t CountFreePlaces() {
    std::vector<std::unique_ptr<CKivHWDecoderPlaces::Place>> places;
    while (*places.emplace_back(std::make_unique<CKivHWDecoderPlaces::Place>())) {
    }
    return places.size() - 1;
}

class HostDecoders : public testing::Test {
protected:
    ~HostDecoders() override {
        EXPECT_EQ(CountFreePlaces(), CKivHWDecoderPlaces::kPlaces);
        EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
    }

    KivTestScope m_scope;
};

void ExpectSame(const std::vector<AccessUnit>& stream, const std::vector<DecoderOwner::Shown>& shown) {
    ASSERT_EQ(shown.size(), stream.size());
    Judge judge;
    for (size_t i = 0; i < stream.size(); ++i) {
        EXPECT_EQ(shown[i].time_stamp, stream[i].time_stamp);
        EXPECT_TRUE(shown[i].picture == judge.Decode(stream[i].bytes)) << i;
    }
}

TEST_F(HostDecoders, AreToldWhatTheStreamBrings) {
    std::vector<AccessUnit> stream =
        EncodeX264(320, 180, 4, "keyint=2:colorprim=bt709:transfer=bt709:colormatrix=bt709");
    const std::vector<AccessUnit> larger = EncodeX264(640, 360, 2, "", 500);
    stream.insert(stream.end(), larger.begin(), larger.end());
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    DecoderOwner shown;
    {
        const Decoder decoder(shown, true);
        ASSERT_TRUE(decoder.IsHardware());
        KivViewInfo view{};
        view.control_id = 9;
        EXPECT_EQ(decoder->SetOption(11, nullptr), ZEL_E_INVALIDARG);
        decoder->SetHWDecoderParams(6, 7);
        EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_S_OK);
        EXPECT_EQ(decoder->SetOption(11, &view), ZEL_S_OK);
        for (size_t i = 1; i < stream.size(); ++i) EXPECT_EQ(Decode(*decoder, stream[i]), ZEL_S_OK);
        host.asks_for_key_frames = true;
        EXPECT_EQ(Decode(*decoder, larger[0]), ZEL_S_OK);
        EXPECT_EQ(shown.key_frames_lost, 1);
        EXPECT_EQ(shown.colors.primaries, 1);
        shown.pictures.resize(stream.size());
    }
    EXPECT_EQ(host.Take(), (std::vector<std::string>{"sink", "sets 320x180 1", "info 133 6 7 9",
                                                     "sets 640x360 1", "no sink", "destroyed"}));
    ExpectSame(stream, shown.pictures);
}

// The picture parameter sets of a stream with one, under all ids.
Bytes MakeParameterSets(const Bytes& unit, uint32_t count) {
    const Bytes start{0, 0, 0, 1, 0x68};
    const auto begin = std::search(unit.begin(), unit.end(), start.begin(), start.end()) + 5;
    const Bytes next{0, 0, 1};
    const auto end = std::search(begin, unit.end(), next.begin(), next.end());
    Bytes sets(unit.begin(), begin - 5);
    for (uint32_t id = 0; id < count; ++id) {
        sets.insert(sets.end(), start.begin(), start.end());
        KivBitWriter writer(sets);
        uint32_t bits = 1;
        while ((id + 1) >> bits) ++bits;
        if (bits > 1) writer.Put(bits - 1, 0);
        writer.Put(bits, id + 1);
        // The first bit was the id 0.
        KivBitReader reader({&*begin, static_cast<size_t>(end - begin)});
        reader.Skip(1);
        for (size_t left = (end - begin) * 8 - 1; left > 0; --left) writer.Put(1, reader.Read(1));
        for (uint32_t i = 2 * bits - 1; i % 8 != 1; ++i) writer.Put(1, 0);
    }
    sets.insert(sets.end(), end, unit.end());
    return sets;
}

// Their tables end at 128 sets of 1024 bytes.
TEST_F(HostDecoders, GetNoMoreThanTheirTablesHold) {
    const std::vector<AccessUnit> stream = EncodeX264(320, 180, 3);
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    host.on_sets = [](const zel::HWMediaCodecParamSets& sets) {
        for (uint32_t i = 0; i < sets.pps_count; ++i) EXPECT_EQ(sets.pps[i][4], 0x68);
        EXPECT_EQ(sets.sps[4], 0x67);
    };
    DecoderOwner shown;
    const Decoder decoder(shown, true);
    const auto decode = [&](uint32_t sets) {
        return Decode(*decoder, {.time_stamp = 1, .bytes = MakeParameterSets(stream[0].bytes, sets)});
    };
    EXPECT_EQ(decode(128), ZEL_S_OK);
    EXPECT_EQ(shown.key_frames_lost, 0);
    EXPECT_EQ(decode(129), ZEL_E_FAIL);
    EXPECT_EQ(decode(200), ZEL_E_FAIL);
    EXPECT_EQ(shown.key_frames_lost, 2);
    EXPECT_EQ(decode(3), ZEL_S_OK);
    EXPECT_EQ(decode(2), ZEL_S_OK);  // fewer of the same
    EXPECT_EQ(host.Take(), (std::vector<std::string>{"sink", "sets 320x180 128", "sets 320x180 3"}));
    EXPECT_EQ(shown.pictures.size(), 3u);

    // A failure has the sets told again with the next key frame.
    host.fails = true;
    KivTesting::KeepLog(1);
    for (int i = 0; i < 30; ++i) EXPECT_EQ(decode(2), ZEL_E_FAIL);
    EXPECT_EQ(std::ranges::count(KivTesting::TakeLog(), '\n'), 1);
    host.fails = false;
    host.Take();
    EXPECT_EQ(decode(2), ZEL_S_OK);
    EXPECT_EQ(host.Take(), (std::vector<std::string>{"sets 320x180 2"}));
    EXPECT_EQ(shown.key_frames_lost, 2 + 30);

    // Those of a lower layer, ahead of the stream's own, take no place.
    const Bytes own = MakeParameterSets(stream[0].bytes, 100);
    const Bytes picture{0, 0, 1, 0x65};
    Bytes layers(own.begin(), std::search(own.begin(), own.end(), picture.begin(), picture.end()));
    layers.insert(layers.end(), own.begin(), own.end());
    EXPECT_EQ(Decode(*decoder, {.time_stamp = 1, .bytes = layers}), ZEL_S_OK);
    EXPECT_EQ(host.Take(), (std::vector<std::string>{"sets 320x180 100"}));
}

// One set that begins as another one does is no part of it.
TEST(ParamSets, AreComparedWhole) {
    const Bytes sps{0, 0, 0, 1, 0x67, 66}, pps{0, 0, 0, 1, 0x68, 0xCE, 0x38},
        longer{0, 0, 0, 1, 0x68, 0xCE, 0x38, 0x80};
    CKivParamSets sets;
    const auto update = [&](const std::vector<Bytes>& units) {
        Bytes bytes;
        std::vector<int32_t> lengths;
        for (const Bytes& unit : units) {
            bytes.insert(bytes.end(), unit.begin(), unit.end());
            lengths.push_back(static_cast<int32_t>(unit.size()));
        }
        return sets.Update({bytes, lengths, 0, 0, 0});
    };
    EXPECT_TRUE(update({sps, longer, pps}));
    EXPECT_FALSE(update({sps}));
    EXPECT_FALSE(update({sps, longer}));
    EXPECT_TRUE(update({sps, pps}));
    EXPECT_TRUE(update({sps, pps, longer}));
}

TEST_F(HostDecoders, GiveWayToSoftwareWhereThereIsNone) {
    const std::vector<AccessUnit> stream = EncodeX264(320, 180, 2);
    DecoderOwner shown;
    const auto expect = [&](bool hardware, const char* what, uint32_t codec_type = KIV_CODEC_H264) {
        const Decoder decoder(shown, true, codec_type);
        EXPECT_EQ(decoder.IsHardware(), hardware) << what;
        if (codec_type != KIV_CODEC_H264) return;
        for (const AccessUnit& unit : stream) EXPECT_EQ(Decode(*decoder, unit), ZEL_S_OK) << what;
        ExpectSame(stream, std::exchange(shown.pictures, {}));
    };
    expect(false, "nothing registered");
    HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
    host.has_none = true;
    expect(false, "the factory gives none");
    host.has_none = false;
    expect(false, "AV1", KIV_CODEC_AV1);
    {
        const Decoder parser(shown, true, KIV_CODEC_H264, kKivParseOnly);
        EXPECT_FALSE(parser.IsHardware());
    }
    EXPECT_TRUE(host.Take().empty());

    std::vector<Decoder> all;
    for (uint32_t i = 0; i < CKivHWDecoderPlaces::kPlaces; ++i) {
        EXPECT_TRUE(all.emplace_back(shown, true).IsHardware());
    }
    expect(false, "the 26th");
    all.pop_back();
    expect(true, "after another has ended");
}

// Its sink ends the decoder in mid-delivery, or a consumer's thread does, while pictures come.
TEST_F(HostDecoders, MayEndWhileTheirOwnThreadsDeliver) {
    const std::vector<AccessUnit> stream = EncodeX264(160, 90, 12);
    for (int round = 0; round < 12; ++round) {
        HostMediaCodecs host(round % 4 == 3 ? HostMediaCodecs::Thread::kCallers
                                            : HostMediaCodecs::Thread::kOwn);
        host.asks_for_key_frames = round % 2 == 0;
        std::atomic<int> pictures{0};
        DecoderOwner shown;
        auto decoder = std::make_unique<Decoder>(shown, true);
        auto neighbour = std::make_unique<Decoder>(shown, true);
        IKivDecoder& object = **decoder;
        shown.on_picture = [&](IKivVideoSample*) {
            uint32_t value = 0;
            object.GetCodecType(&value);
            neighbour.reset();
            if (++pictures == 3 && round % 3 == 0) object.Uninit();
        };
        std::thread other([&] {
            while (pictures < 2) std::this_thread::yield();
            if (round % 3 == 1) object.Uninit();
        });
        for (const AccessUnit& unit : stream) {
            uint8_t picture_out = 0;
            object.DecodeFrame(unit.time_stamp, unit.bytes.data(), static_cast<int32_t>(unit.bytes.size()),
                               &picture_out, 1);
        }
        other.join();
        decoder.reset();
        const int last = pictures;  // none comes any more
        host.WaitForEnd();
        EXPECT_EQ(pictures, last);
        EXPECT_EQ(host.Count("destroyed"), 2);
    }
}

class IntelDecoder : public HostDecoders {
protected:
    IntelDecoder() {
        KivTesting::InstallRuntime("libmfxhw64.dll");
        EXPECT_EQ(KivIntelMediaInit(), 1);
    }
    ~IntelDecoder() override { KivIntelMediaUninit(); }
};

std::vector<AccessUnit> Join(std::vector<std::vector<AccessUnit>> parts) {
    std::vector<AccessUnit> stream;
    for (const auto& part : parts) stream.insert(stream.end(), part.begin(), part.end());
    for (size_t i = 0; i < stream.size(); ++i) stream[i].time_stamp = static_cast<uint32_t>(100 + i * 33);
    return stream;
}

// One layer of two. The other one has a key picture of its own, whose parameter sets go to everybody.
std::vector<AccessUnit> EncodeLayer(int32_t layer) {
    EncoderOwner owner;
    const auto encoder =
        MakeEncoder(MakeRecord({{320, 180, 300000}, {640, 360, 600000}}, KIV_CODEC_H264_SCALABLE), owner);
    const auto pool = MakeAllocator();
    for (int i = 0; i < 8; ++i) {
        if (i == 4) encoder->EncodeKeyFrame(0, 1 - layer);
        encoder->EncodeFrame(MakeSample(*pool, MakePicture(640, 360, i), 100 + i * 33).Get());
    }
    return owner.streams[layer];
}

TEST_F(IntelDecoder, GivesThePicturesOfEveryStream) {
    std::vector<AccessUnit> many_sets = EncodeX264(320, 180, 3);
    many_sets[0].bytes = MakeParameterSets(many_sets[0].bytes, 200);
    const struct {
        const char* what;
        std::vector<AccessUnit> stream;
    } cases[]{
        {"portrait", EncodeX264(180, 320, 4)},
        {"426 wide", EncodeX264(426, 240, 4)},
        {"several sizes", Join({EncodeX264(180, 320, 3), EncodeX264(320, 180, 3), EncodeX264(640, 360, 3),
                                EncodeX264(96, 54, 3), EncodeX264(270, 480, 3)})},
        {"above 100 KB", EncodeX264(640, 360, 3, "qp=1")},
        {"slices", EncodeX264(320, 180, 4, "slice-max-size=300")},
        {"delimiters", EncodeX264(320, 180, 4, "aud=1")},
        {"intra refresh", EncodeX264(320, 180, 12, "intra-refresh=1:keyint=8")},
        {"another id", EncodeX264(320, 180, 4, "sps-id=5")},
        {"fields", EncodeX264(320, 192, 4, "tff=1")},
        {"references", EncodeX264(320, 180, 12, "ref=4")},
        {"200 sets", many_sets},
        {"lower layer", EncodeLayer(0)},
        {"upper layer", EncodeLayer(1)},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        DecoderOwner shown;
        const Decoder decoder(shown, false);
        ASSERT_TRUE(decoder.IsHardware());
        for (const AccessUnit& unit : test.stream) EXPECT_EQ(Decode(*decoder, unit), ZEL_S_OK);
        ExpectSame(test.stream, shown.pictures);
        EXPECT_EQ(shown.key_frames_lost, 0);
    }
    EXPECT_GT(cases[3].stream[0].bytes.size(), 102400u);
}

// Lost, cut and garbled units: the next key frame plays, and all is intact again with the one after that at the
// latest, as FFmpeg itself has it.
TEST_F(IntelDecoder, RecoversWithKeyFrames) {
    const std::vector<AccessUnit> stream = EncodeX264(160, 90, 12, "keyint=4:min-keyint=4");
    std::minstd_rand random(3);
    DecoderOwner shown;
    const Decoder decoder(shown, false);
    EXPECT_EQ(Decode(*decoder, stream[1]), ZEL_E_FAIL);  // no key frame yet
    EXPECT_EQ(std::exchange(shown.key_frames_lost, 0), 1);
    for (int round = 0; round < 36; ++round) {
        SCOPED_TRACE(round);
        for (size_t i = 0; i < 4; ++i) {
            AccessUnit unit = stream[i];
            const size_t place = random() % unit.bytes.size();
            if (round % 3 == 0 && i == 1) continue;
            if (round % 3 == 1) unit.bytes.resize(place + 1);
            for (int byte = 0; round % 3 == 2 && byte < 3; ++byte) {
                unit.bytes[(place + random() % 64) % unit.bytes.size()] = static_cast<uint8_t>(random() >> 8);
            }
            Decode(*decoder, unit);
        }
        if (round % 3 == 0) {
            EXPECT_EQ(shown.key_frames_lost, 2);
        }
        shown = {};
        for (size_t i = 4; i < stream.size(); ++i) EXPECT_EQ(Decode(*decoder, stream[i]), ZEL_S_OK);
        ASSERT_EQ(shown.pictures.size(), 8u);
        shown.pictures.erase(shown.pictures.begin(), shown.pictures.begin() + 4);
        ExpectSame({stream.begin() + 8, stream.end()}, shown.pictures);
    }
}

TEST_F(IntelDecoder, MayBeEndedOrResetInsideItsSink) {
    const std::vector<AccessUnit> stream = EncodeX264(160, 90, 6, "keyint=3:min-keyint=3");
    for (const bool external : {false, true}) {
        HostMediaCodecs host(HostMediaCodecs::Thread::kCallers);
        for (const int what : {0, 1, 2}) {
            SCOPED_TRACE(std::to_string(external) + std::to_string(what));
            DecoderOwner shown;
            const Decoder decoder(shown, external);
            shown.on_picture = [&](IKivVideoSample*) {
                if (shown.pictures.size() != 2) return;
                if (what != 1) decoder->Uninit();
                if (what != 0) {
                    EXPECT_EQ(decoder->Reset(zel::ZelI420, KIV_CODEC_H264, 1), ZEL_S_OK);
                }
                if (what == 2) {
                    EXPECT_EQ(decoder->Init(zel::ZelI420, KIV_CODEC_H264, 1, &shown), ZEL_S_OK);
                }
            };
            for (size_t i = 0; i < 3; ++i) Decode(*decoder, stream[i]);
            EXPECT_EQ(shown.pictures.size(), 2u);
            for (size_t i = 3; i < 6; ++i) EXPECT_EQ(Decode(*decoder, stream[i]) == ZEL_S_OK, what != 0);
            EXPECT_EQ(shown.pictures.size(), what == 0 ? 2u : 5u);
        }
    }
}

// Without the thread and its owner, whose wait would end by the mock time.
TEST_F(IntelDecoder, GoesOnWhenTheMachineHasSleptInItsCalls) {
    const std::vector<AccessUnit> stream = EncodeX264(160, 90, 3);
    KivTesting::SetTime(1'000'000);
    CKivIntelHWDecode driver;
    driver.Init();
    driver.first_unit = stream[0].bytes;
    driver.Reset();
    KivTesting::WatchRuntimes([](bool) { KivTesting::SetTime((KivNowMs() + 3'600'000) * 1000); });
    for (const AccessUnit& unit : stream) {
        driver.Append({unit.bytes, {}, 160, 90, unit.time_stamp});
        driver.Decode();
        EXPECT_EQ(driver.GetResult(), ZEL_S_OK);
        EXPECT_EQ(driver.GetPictures().size(), 1u);
        EXPECT_FALSE(driver.IsLost());
    }
    KivTesting::WatchRuntimes(nullptr);
}

using IntelDecoderFailures = IntelDecoder;

// However many pictures an access unit has.
TEST_F(IntelDecoderFailures, ASlowRuntimeHasSixSecondsForAnAccessUnit) {
    const std::vector<AccessUnit> stream = EncodeX264(160, 90, 13);
    AccessUnit many = stream[1];
    for (size_t i = 2; i < stream.size(); ++i)
        many.bytes.insert(many.bytes.end(), stream[i].bytes.begin(), stream[i].bytes.end());
    KivTesting::SetTime(1'000'000);
    DecoderOwner shown;
    const Decoder decoder(shown, false);
    EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_S_OK);
    KivTesting::WatchRuntimes([](bool begins) {
        std::mutex mutex;
        std::condition_variable never;
        std::unique_lock lock(mutex);
        if (begins) KoTimedWait(never, lock, 500'000, [] { return false; });
    });
    EXPECT_LE(RunOnMockTime([&] { Decode(*decoder, many); }), 6000u);
    KivTesting::WatchRuntimes(nullptr);
    EXPECT_GT(shown.pictures.size(), 2u);
    EXPECT_FALSE(decoder.IsHardware());
    KivTesting::AdvanceTime(1'000'000);  // until it has ended who was left behind
}

// Whatever the runtime does, the call ends in time, and the next key frame is another try. Only where the
// runtime hangs, all who decode with it give up.
TEST_F(IntelDecoderFailures, EndInTime) {
    const std::vector<AccessUnit> stream = EncodeX264(320, 180, 8, "keyint=2:min-keyint=2:qp=4");
    constexpr uint32_t kForEver = 1'000'000;
    const struct {
        const char* call;
        int64_t status;
        uint32_t count;
        bool fails;
        bool hangs = false;
    } cases[]{
        {"MFXVideoDECODE_DecodeHeader", MFX_ERR_UNKNOWN, 1, true},
        {"MFXVideoDECODE_DecodeHeader", KivTesting::kRuntimeHangs, 1, true, true},
        {"MFXVideoDECODE_Query", MFX_ERR_UNSUPPORTED, 1, true},
        {"MFXVideoDECODE_Query", MFX_WRN_PARTIAL_ACCELERATION, 1, false},
        {"MFXVideoDECODE_QueryIOSurf", MFX_ERR_UNSUPPORTED, 1, true},
        {"MFXVideoDECODE_Init", MFX_ERR_MEMORY_ALLOC, 1, true},
        {"MFXVideoDECODE_Init", MFX_ERR_DEVICE_LOST, 1, true},
        {"MFXVideoDECODE_Init", KivTesting::kRuntimeHangs, 1, true, true},
        {"MFXVideoDECODE_DecodeFrameAsync", MFX_ERR_DEVICE_FAILED, 1, true},
        {"MFXVideoDECODE_DecodeFrameAsync", MFX_WRN_DEVICE_BUSY, 100, false},
        {"MFXVideoDECODE_DecodeFrameAsync", MFX_ERR_MORE_SURFACE, 2, false},
        {"MFXVideoDECODE_DecodeFrameAsync", MFX_WRN_DEVICE_BUSY, kForEver, true, true},
        {"MFXVideoDECODE_DecodeFrameAsync", MFX_ERR_MORE_DATA, kForEver, true},  // leaves all bytes
        {"MFXVideoDECODE_DecodeFrameAsync", KivTesting::kRuntimeThrows, 1, true},
        {"MFXVideoDECODE_DecodeFrameAsync", KivTesting::kRuntimeOnlyAnswers, 1, true},
        {"MFXVideoDECODE_DecodeFrameAsync", KivTesting::kRuntimeHangs, 1, true, true},
        {"MFXVideoCORE_SyncOperation", MFX_ERR_UNKNOWN, 1, true},
        {"MFXVideoCORE_SyncOperation", KivTesting::kRuntimeHangs, 1, true, true},
        {"MFXVideoCORE_SyncOperation", MFX_WRN_IN_EXECUTION, 1, true},
        {"MFXVideoDECODE_Close", KivTesting::kRuntimeHangs, 1, true, true},
    };
    KivTesting::SetTime(1'000'000);
    KivTesting::KeepLog(0);
    for (const auto& test : cases) {
        SCOPED_TRACE(std::string(test.call) + " " + std::to_string(test.status));
        DecoderOwner shown;
        const Decoder decoder(shown, false), neighbour(shown, false);
        Decode(*neighbour, stream[0]);
        Decode(*decoder, stream[0]);
        EXPECT_EQ(decoder->Reset(zel::ZelI420, KIV_CODEC_H264, 1), ZEL_S_OK);
        shown = {};
        KivTesting::FailNext(test.call, static_cast<uint32_t>(test.status), test.count);
        for (size_t i = 2; i < 6 && shown.key_frames_lost == 0; ++i)
            EXPECT_LE(RunOnMockTime([&] { Decode(*decoder, stream[i]); }), 6000u);
        EXPECT_EQ(shown.key_frames_lost > 0, test.fails);
        EXPECT_EQ(shown.pictures.empty(), test.fails);  // no unfinished one
        KivTesting::FailNext(test.call, 0, 0);

        shown.pictures.clear();
        for (const size_t i : {6, 7}) EXPECT_EQ(Decode(*decoder, stream[i]) == ZEL_S_OK, !test.hangs);
        EXPECT_EQ(Decode(*neighbour, stream[1]) == ZEL_S_OK, !test.hangs);
        for (const Decoder* one : {&decoder, &neighbour}) EXPECT_EQ(one->IsHardware(), !test.hangs);
        EXPECT_EQ(Decoder(shown, false).IsHardware(), !test.hangs);
        if (test.hangs) {
            KivTesting::EndHangs();
            KivTesting::AdvanceTime(0);  // until it has ended who was left behind
            EXPECT_EQ(KivIntelMediaInit(), 1);
        } else {
            shown.pictures.pop_back();  // the neighbour's
            ExpectSame({stream.begin() + 6, stream.end()}, shown.pictures);
        }
    }

    DecoderOwner shown;
    const Decoder decoder(shown, false);
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(decoder.IsHardware());
        KivTesting::FailNext("MFXVideoDECODE_Init", static_cast<uint32_t>(MFX_ERR_DEVICE_LOST));
        EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_E_FAIL);
    }
    EXPECT_FALSE(decoder.IsHardware()) << "not for ever";
}

TEST_F(HostDecoders, SurviveTheFuzzersCorpus) {
    size_t inputs = 0;
    for (const char* corpus : {"HardwareDecoderFuzz", "H264DecoderFuzz"}) {  // of the same form
        inputs += KivFuzz::ReplayCorpus(corpus, [](auto input, auto&&) { KivFuzz::DecodeInHardware(input); });
    }
    EXPECT_GE(inputs, 9u);
}

}  // namespace
}  // namespace kivtest
