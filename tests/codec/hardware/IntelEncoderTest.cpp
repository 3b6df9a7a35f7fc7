/*
 * Tests how settings and regions are turned into Media SDK records, and how whole encoders behave
 * on a machine with Intel graphics. The conversion tests call IntelSettings and SetIntelRegions
 * directly and look at the records these fill. The others put a HardwareMachine in place, get an
 * encoder from the factory, feed it pictures and judge by the streams gathered in m_owner, by the
 * log or by dump files. The machine is declared before the encoder in each of them, so it is
 * destroyed after it.
 */
#include "DumpFolder.h"
#include "HardwareVendor.h"
#include "IntelSettings.h"

namespace kivtest {
namespace {

using IntelEncoder = CallTest;

// The cast holds because the SDK's extension records begin with the mfxExtBuffer header that
// ExtParam points to. The caller must name the Record that belongs to the id, as nothing here
// compares the two. A record that isn't attached gives null, which the tests below use as an
// answer of its own.
template <class Record>
const Record* Find(const mfxVideoParam& param, mfxU32 id) {
    for (int i = 0; i < param.NumExtParam; ++i)
        if (param.ExtParam[i]->BufferId == id) return reinterpret_cast<const Record*>(param.ExtParam[i]);
    return nullptr;
}

TEST_F(IntelEncoder, SettingsFollowTheSource) {
    struct Case {
        KivVideoSourceType source;
        uint32_t layers;
        uint16_t version;
        bool finer;
        int min_qp, max_qp;  // 0: not told
        mfxU16 rate_control;
        uint32_t frame_rate;  // a thousand times
        bool is_screen;
    };
    constexpr mfxU16 kCbr = MFX_RATECONTROL_CBR, kVbr = MFX_RATECONTROL_VBR;
    // Rows differ in few things at a time, to show what decides. For shared pages, version 16
    // without finer gives the screen record and a lowest quantiser of 22, while version 15 with
    // finer gives no such record and 10. The last row has version 8, too low for quantiser limits,
    // so its zeros mean that no record is to be found.
    for (const Case& test : {Case{KIV_SOURCE_VIDEO, 2, 35, false, 22, 35, kCbr, 30000, false},
                             {KIV_SOURCE_VIDEO, 3, 35, true, 18, 35, kCbr, 30000, false},
                             {KIV_SOURCE_SVS, 1, 9, false, 26, 36, kCbr, 30000, false},
                             {KIV_SOURCE_SHARE, 2, 16, false, 22, 31, kVbr, 12000, true},
                             {KIV_SOURCE_SHARE, 2, 15, true, 10, 31, kVbr, 12000, false},
                             {KIV_SOURCE_SHARE_HIGH_FPS, 2, 35, false, 22, 38, kCbr, 30000, false},
                             {KIV_SOURCE_VIDEO, 2, 8, false, 0, 0, kCbr, 30000, false}}) {
        SCOPED_TRACE(testing::Message() << test.source << " " << test.version);
        IntelSettings settings;
        for (int i = 0; i < 2; ++i) {  // nothing is told twice
            settings.Set({.size = {642, 120 + static_cast<uint32_t>(test.layers)},
                          .frame_rate = 12.5f,
                          .bitrate = 1234567,
                          .profile_level_idc = 77 << 16 | 31,
                          .temporal_layers = test.layers,
                          .source_type = test.source,
                          .finer = test.finer},
                         test.version);
        }
        const mfxVideoParam& param = *settings.Get();
        // Two records are there in each case. Version 9 and up adds the one with quantiser limits,
        // and screen content one more: 2 for version 8, 3 for video at version 35, 4 for the
        // shared page at version 16.
        EXPECT_EQ(param.NumExtParam, 2 + (test.version >= 9) + test.is_screen);
        // Width and height are rounded up to whole blocks of 16, while the crop keeps the true
        // size: 642 becomes 41 blocks or 656, and heights of 121 to 123 become 128.
        EXPECT_EQ(param.mfx.FrameInfo.Width, 656);
        EXPECT_EQ(param.mfx.FrameInfo.CropW, 642);
        EXPECT_EQ(param.mfx.FrameInfo.Height, 128);
        EXPECT_EQ(param.mfx.NumSlice, 4);
        // The rate goes from bits to thousands of bits and the remainder is dropped: 1234567
        // becomes 1234.
        EXPECT_EQ(param.mfx.TargetKbps, 1234);
        EXPECT_EQ(param.mfx.CodecProfile, 77);
        EXPECT_EQ(param.mfx.RateControlMethod, test.rate_control);
        // The rate is a fraction, so it is scaled by a thousand before the division to keep its
        // decimals. The 12.5 asked for comes out as 12 for shared pages and as 30 for the other
        // sources.
        EXPECT_EQ(param.mfx.FrameInfo.FrameRateExtN * 1000 / param.mfx.FrameInfo.FrameRateExtD,
                  test.frame_rate);
        const auto* layers = Find<mfxExtAvcTemporalLayers>(param, MFX_EXTBUFF_AVC_TEMPORAL_LAYERS);
        // The scales double from layer to layer and unused places stay zero: three layers give 1,
        // 2, 4, 0.
        for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(layers->Layer[i].Scale, i < test.layers ? 1 << i : 0);
        const auto* quantisers = Find<mfxExtCodingOption2>(param, MFX_EXTBUFF_CODING_OPTION2);
        ASSERT_EQ(quantisers != nullptr, test.max_qp != 0);
        if (quantisers) {
            EXPECT_EQ(quantisers->MinQPP, test.min_qp);
            EXPECT_EQ(quantisers->MaxQPI, test.max_qp);
        }
        EXPECT_EQ(Find<mfxExtCodingOption3>(param, MFX_EXTBUFF_CODING_OPTION3) != nullptr, test.is_screen);
    }
}

TEST_F(IntelEncoder, RegionsLieInBlocksOfTheCodedPicture) {
    const KivPtr<IKivVideoSample> sample = MakeSample(*m_allocator, MakePicture(1280, 720, 0), 0);
    // Each is x, y, width and height in the source picture, which is twice as wide as the coded
    // one. The second begins outside at the top left, the third runs out at the bottom right and
    // the last is empty.
    const KivRect rects[] = {{200, 100, 300, 200}, {-40, -700, 200, 760}, {1270, 710, 100, 100}, {0, 0, 0, 0}};
    sample->SetRectListA(rects, 4, 1);
    mfxFrameInfo coded{};
    coded.Width = 640;
    coded.Height = 368;
    mfxExtEncoderROI regions{};
    SetIntelRegions(regions, sample.Get(), 1280, coded);
    ASSERT_EQ(regions.NumROI, 4);
    // Edges are halved, rounded up to 16 and kept inside, with room for one block at least. The
    // first has its left edge at 200, so 100 and then 112, and its right one at 500, so 250 and
    // then 256. The third would start at 640, the very end, and is moved back to 624. The empty
    // one still gets a block.
    const uint32_t expected[][4] = {{112, 64, 256, 160}, {0, 0, 80, 32}, {624, 352, 640, 368}, {0, 0, 16, 16}};
    for (int i = 0; i < 4; ++i) {
        const auto& region = regions.ROI[i];
        EXPECT_TRUE(
            std::ranges::equal(expected[i], std::array{region.Left, region.Top, region.Right, region.Bottom}))
            << i << ": " << region.Left << " " << region.Top << " " << region.Right << " " << region.Bottom;
    }
}

TEST_F(IntelEncoder, GoesOnWithPartialSupport) {
    const HardwareMachine machine(kIntelGraphics);
    // Positive codes are warnings in the Media SDK and negative ones errors, so an encoder that
    // took whatever isn't MFX_ERR_NONE for a failure would give up here.
    for (const char* call : {"MFXVideoENCODE_Init", "MFXVideoENCODE_Reset"})
        KivTesting::FailNext(call, MFX_WRN_PARTIAL_ACCELERATION, 100);
    const KivEncodeParam record = MakeRecord({{640, 360, 900000}});
    const KivPtr<IKivEncoder> encoder =
        KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateHardwareEncoder(&record, &m_owner));
    ASSERT_TRUE(encoder);
    encoder->SetDataSink(&m_owner);
    Run(*encoder, 2);
    EXPECT_EQ(m_owner.streams[0].size(), 2u);
}

TEST_F(IntelEncoder, RegionsReachTheDriver) {
    const HardwareMachine machine(kIntelGraphics);
    const KivEncodeParam record = MakeRecord({{640, 360, 900000}});
    // Of a key picture, behind another one or not, that tells of a region and says or not that it is new.
    const auto get_size = [&](bool first, bool has_region, uint8_t is_new) {
        const KivPtr<IKivEncoder> encoder =
            KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateHardwareEncoder(&record, &m_owner));
        encoder->SetDataSink(&m_owner);
        // This uses up the first picture, so that the key picture measured below is a later one,
        // made on request.
        if (!first) encoder->EncodeFrame(MakeSample(*m_allocator, MakePicture(640, 360, 0), 100).Get());
        encoder->EncodeKeyFrame(1, 0);
        const KivPtr<IKivVideoSample> sample = MakeSample(*m_allocator, MakePicture(640, 360, 0), 200);
        const KivRect region{160, 80, 320, 200};
        if (has_region) sample->SetRectListA(&region, 1, 1);
        sample->SetUserFlag(is_new);
        EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
        // Taking the streams out leaves m_owner empty for the next encoder, and back() is the
        // picture with the region even if another came before it.
        return std::exchange(m_owner.streams, {})[0].back().bytes.size();
    };
    // A region shows as a bigger picture. On the first picture it counts even if it isn't called
    // new; on a later one only the flag makes the difference.
    EXPECT_GT(get_size(true, true, 0), get_size(true, false, 0));
    EXPECT_GT(get_size(false, true, 1), get_size(false, true, 0));
}

TEST_F(IntelEncoder, SharedPagesGetSharperOnRequest) {
    const HardwareMachine machine(kIntelGraphics);
    const KivEncodeParam record = MakeRecord({{640, 360, 900000}});
    const KivPtr<IKivEncoder> encoder =
        KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateHardwareEncoder(&record, &m_owner));
    SetSource(*encoder, KIV_SOURCE_SHARE);
    KivTesting::KeepLog(2);
    // The second strategy takes the first one back, so the limit must return to 22 on the same
    // encoder. The comma in the text keeps a longer number from matching.
    for (const auto& [strategy, told] :
         {std::pair{KivVideoStrategy{4, 9}, "MinQPP = 10,"}, {KivVideoStrategy{0, 0}, "MinQPP = 22,"}}) {
        EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy), ZEL_S_OK);
        // A picture is encoded after each change, before the log is searched for the new limit.
        Run(*encoder, 1);
        EXPECT_NE(KivTesting::TakeLog().find(told), std::string::npos) << told;
    }
}

TEST_F(IntelEncoder, KeepsAHundredPicturesOfItsInput) {
    const HardwareMachine machine(kIntelGraphics);
    const DumpFolder folder;
    const KivEncodeParam record = MakeRecord({{64, 40, 50000}});
    const KivPtr<IKivEncoder> encoder =
        KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateHardwareEncoder(&record, &m_owner));
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODER_INPUT | KIV_DUMP_LIMITED);
    // Three more than the limit, to see that the dump stops by itself and clears its flag.
    Run(*encoder, 103, 64, 40);
    EXPECT_EQ(CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_ENCODER_INPUT), 0u);
    // The dump holds the padded input: 40 lines become 48, and a picture with half-size chroma
    // takes 64 * 48 * 3 / 2 = 4608 bytes.
    EXPECT_EQ(folder.Read("intelHWEncoderInput_", "_dump.data").size(), 100u * 64 * 48 * 3 / 2);
    const Bytes info = folder.Read("intelHWEncoderInput_", "_dump.info");
    ASSERT_EQ(info.size(), 100u * 28);
    // The end of the first 28-byte entry, four little-endian numbers of 32 bits; the last two are
    // the width and the padded height.
    EXPECT_EQ(Bytes(info.begin() + 12, info.begin() + 28),
              (Bytes{3, 0, 0, 0, 100, 0, 0, 0, 64, 0, 0, 0, 48, 0, 0, 0}));
}

}  // namespace
}  // namespace kivtest
