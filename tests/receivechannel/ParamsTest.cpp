#include <gtest/gtest.h>

#include <map>

#include "H264Units.h"
#include "KivListenStatistics.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

// Writes down what it is told.
class ToldDecoder final : public CPnUnknown<IKivDecoder> {
public:
    explicit ToldDecoder(uint32_t hardware) : m_hardware(hardware) {}
    KivResult Init(uint32_t, uint32_t, uint32_t, IKivVideoDecoderSink*) override { return ZEL_S_OK; }
    KivResult Uninit() override { return ZEL_S_OK; }
    KivResult Reset(uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult SetOption(uint32_t option, const void* value) override {
        uint64_t number = 0;
        std::memcpy(&number, value, option == 7 ? 8 : option == 6 ? 1 : 4);
        told["option " + std::to_string(option)] = number;
        return ZEL_S_OK;
    }
    KivResult GetOption(uint32_t, void*) override { return ZEL_S_OK; }
    KivResult DecodeFrame(uint32_t, const uint8_t*, int32_t, uint8_t*, uint8_t) override { return ZEL_S_OK; }
    KivResult SetP2Pmode(uint8_t on) override { return Tell("p2p", on); }
    KivResult GetCodecType(uint32_t*) override { return ZEL_S_OK; }
    KivResult IsHWDecoder(uint32_t* hardware) override {
        *hardware = m_hardware;
        return ZEL_S_OK;
    }
    KivResult SetDecoderFlag(uint8_t on) override { return Tell("regions", on); }
    KivResult SetExternalDecoder(uint8_t) override { return ZEL_S_OK; }
    KivResult SetHWDecoderParams(uint32_t csi, uint32_t vid) override { return Tell("source", csi << 8 | vid); }

    std::map<std::string, uint64_t> told;

private:
    KivResult Tell(const char* what, uint32_t value) {
        told[what] = value;
        return ZEL_S_OK;
    }

    const uint32_t m_hardware;
};

class ParamsTest : public testing::Test {
protected:
    KivResult Set(uint32_t id, uint32_t value) { return m_channel->SetParams(id, &value, nullptr, 0); }
    uint32_t Get(uint32_t id) {
        uint32_t value = 0xDEAD;
        EXPECT_EQ(m_channel->GetParams(id, &value, nullptr, 0), ZEL_S_OK) << id;
        return value;
    }

    KivResult SetOption(uint32_t option, uint32_t value) { return m_channel->SetOption(option, &value); }
    KivPtr<ToldDecoder> Use(uint32_t hardware) {
        KivPtr<ToldDecoder> decoder(new ToldDecoder(hardware));
        m_channel->AttachInterface(KIV_INTERFACE_DECODER, KivPtr<IKivDecoder>(decoder).Detach());
        uint32_t told = 9;
        m_channel->GetOption(ListenChannelOption_DecoderWareType, &told);
        EXPECT_EQ(told, hardware);
        return decoder;
    }
    // To a channel that decodes at once.
    void Feed(const Bytes& bytes = {0, 0, 0, 1, 0x65, 1, 2, 3}, uint32_t codec = KIV_RTP_H264) {
        const uint32_t csi = 6;
        const uint8_t vid = 9;
        KivEncodedUnit unit{};
        unit.codec = codec;
        unit.rtp_time_stamp = ++m_number * 9000;
        unit.data = bytes.data() + 4;
        unit.length = static_cast<uint32_t>(bytes.size() - 4);
        unit.csi = &csi;
        unit.vids = &vid;
        unit.vid_count = 1;
        unit.end_of_frame = 1;
        EXPECT_EQ(m_channel->OnRecvMediaData(&unit, &m_number), ZEL_S_OK);
    }
    bool ShowsAFilm() {
        KivListenStatistics statistics{};
        uint32_t mode = 0;
        m_channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, &statistics, sizeof(statistics));
        return statistics.motion_content;
    }

    KivTestScope m_scope;
    KivPtr<CKivVideoListenChannel> m_channel = MakeListenChannel();
    uint16_t m_number = 0;
};

TEST_F(ParamsTest, SettingsTakeAValueOrARecord) {
    for (const uint32_t id :
         {KIV_P2P_PARAM, KIV_RENDER_BLOCK_TIMEOUT, KIV_DECODER_CODEC_OPTION, KIV_IS_APPLICATION_SHARING,
          KIV_ERROR_CONCEALMENT, KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION, KIV_ENABLE_FLICKER_DETECTION,
          KIV_ENABLE_SUPERRES_1PT5, KIV_SHARING_DECODE_TYPE_SEI}) {
        EXPECT_EQ(Set(id, 1), ZEL_S_OK) << id;
        EXPECT_EQ(m_channel->SetParams(id, nullptr, nullptr, 0), ZEL_E_INVALIDARG) << id;
    }
    EXPECT_EQ(m_channel->SetParams(KIV_RESET_RENDER_BLOCK_STATUS, nullptr, nullptr, 0), ZEL_S_OK);
    EXPECT_EQ(Set(KIV_DISABLE_90P, 1), ZEL_E_FAIL);  // the send channel's

    const uint64_t identity[2]{77, 0};
    EXPECT_EQ(m_channel->SetParams(KIV_ZEL_IDENTITY, nullptr, nullptr, 8), ZEL_E_FAIL);
    EXPECT_EQ(m_channel->SetParams(KIV_ZEL_IDENTITY, nullptr, identity, 7), ZEL_E_FAIL);
    EXPECT_EQ(m_channel->SetParams(KIV_ZEL_IDENTITY, nullptr, identity, 8), ZEL_S_OK);
    EXPECT_EQ(m_channel->SetParams(KIV_ZEL_IDENTITY, nullptr, identity, 9), ZEL_E_FAIL);
}

TEST_F(ParamsTest, WhatWasSetCanBeAskedFor) {
    EXPECT_EQ(Get(KIV_RENDER_BLOCK_TIMEOUT), 5000u);
    EXPECT_EQ(Get(KIV_ERROR_CONCEALMENT), 1u);
    Set(KIV_RENDER_BLOCK_TIMEOUT, 700);
    Set(KIV_RENDER_BLOCK_TIMEOUT, 0);  // keeps the last one
    Set(KIV_P2P_PARAM, 9);
    Set(KIV_ERROR_CONCEALMENT, 5);
    Set(KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION, 9);
    EXPECT_EQ(Get(KIV_RENDER_BLOCK_TIMEOUT), 700u);
    EXPECT_EQ(Get(KIV_P2P_PARAM), 1u);
    EXPECT_EQ(Get(KIV_ERROR_CONCEALMENT), 5u);
    EXPECT_EQ(Get(KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION), 1u);
    EXPECT_EQ(Get(KIV_LAST_DECODED_TIME_STAMP), 0u);
    uint32_t value = 0;
    EXPECT_EQ(m_channel->GetParams(KIV_DECODER_CODEC_OPTION, &value, nullptr, 0), ZEL_E_FAIL);
}

TEST_F(ParamsTest, StatisticsAreFilledInTheirLengthOnly) {
    const uint32_t no_frames = 0;
    m_channel->SetOption(ListenChannelOption_RecvBufferSize, &no_frames);
    m_channel->Start();
    const struct {
        uint32_t length;
        uint32_t filled;
    } cases[]{{231, 0}, {232, 1}, {233, 0}};
    for (const auto& expected : cases) {
        alignas(8) uint8_t record[240];
        std::memset(record, 0xEE, sizeof(record));
        uint32_t mode = 1;
        EXPECT_EQ(m_channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, record, expected.length),
                  ZEL_S_OK);
        EXPECT_EQ(mode, expected.filled);
        EXPECT_EQ(record[0], expected.filled ? 0 : 0xEE);
        EXPECT_EQ(record[232], 0xEE);
    }
    uint32_t mode = 1;
    EXPECT_EQ(m_channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &mode, nullptr, 232), ZEL_S_OK);
    EXPECT_EQ(mode, 0u);
}

TEST_F(ParamsTest, OptionsComeThroughAPointer) {
    const uint32_t on = 1;
    for (uint32_t option = 0; option <= 10; ++option) {
        EXPECT_EQ(m_channel->SetOption(option, nullptr), ZEL_E_INVALIDARG) << option;
        if (option != ListenChannelOption_OutputType) {
            EXPECT_EQ(m_channel->SetOption(option, &on), ZEL_S_OK) << option;
        }
    }
    for (const uint32_t type : {zel::ZelVideoTypeNone, zel::ZelNV21, zel::ZelMJPG, zel::ZelGray8}) {
        EXPECT_EQ(m_channel->SetOption(ListenChannelOption_OutputType, &type), ZEL_E_NOTIMPL) << type;
    }
    uint8_t regions = 0;
    m_channel->GetOption(ListenChannelOption_EnableFaceDetect, &regions);
    EXPECT_EQ(regions, 1);

    // Both kinds of H.264 go together.
    const struct {
        uint32_t set;
        uint32_t told;
    } codecs[]{{0b0010, 0b0011}, {0b1000, 0b1000}, {0, 0}};
    for (const auto& mask : codecs) {
        uint32_t told = 99;
        m_channel->SetOption(ListenChannelOption_HardwareDecoderSupports, &mask.set);
        EXPECT_EQ(m_channel->GetOption(ListenChannelOption_HardwareDecoderSupports, &told), ZEL_S_OK);
        EXPECT_EQ(told, mask.told);
    }
    EXPECT_EQ(m_channel->GetOption(ListenChannelOption_HardwareDecoderSupports, nullptr), ZEL_S_OK);
}

TEST_F(ParamsTest, EachDecoderHearsWhatWasEverSet) {
    m_channel = MakeListenChannel(0);
    const uint64_t identity = uint64_t{zel::ZelSessionVS} << 32 | 77;
    Set(KIV_P2P_PARAM, 9);
    Set(KIV_SHARING_DECODE_TYPE_SEI, 9);
    Set(KIV_ERROR_CONCEALMENT, 5);
    Set(KIV_DECODER_CODEC_OPTION, 3);
    m_channel->SetParams(KIV_ZEL_IDENTITY, nullptr, &identity, sizeof(identity));
    SetOption(ListenChannelOption_EnableFaceDetect, 1);
    SetOption(ListenChannelOption_OutputType, zel::ZelNV12);
    SetOption(ListenChannelOption_ExternalDecoder, 1);
    std::map<std::string, uint64_t> expected{
        {"option 3", 3}, {"option 4", 7}, {"option 5", zel::ZelNV12}, {"option 6", 1}, {"option 7", identity},
        {"p2p", 1},      {"regions", 1},  {"source", 6 << 8 | 9}};
    const KivPtr<ToldDecoder> first = Use(1);
    m_channel->Start();
    Feed();
    EXPECT_EQ(first->told, expected);

    Set(KIV_DECODER_CODEC_OPTION, 0);
    Set(KIV_ERROR_CONCEALMENT, 0);
    Set(KIV_P2P_PARAM, 0);
    expected["option 3"] = expected["option 4"] = expected["p2p"] = 0;
    Feed();
    EXPECT_EQ(first->told, expected);

    m_channel->Stop();
    const KivPtr<ToldDecoder> second = Use(0);
    m_channel->Start();
    Feed();
    EXPECT_EQ(second->told, expected);
}

// A decoder hears it with the frame after.
TEST_F(ParamsTest, ContentChoosesTheConcealmentUntilTheHostDoes) {
    m_channel = MakeListenChannel(0);
    const KivPtr<ToldDecoder> decoder = Use(0);
    m_channel->Start();
    const auto concealment_of = [&](const Bytes& content) {
        Feed(content);
        Feed();
        return decoder->told["option 4"];
    };
    EXPECT_EQ(concealment_of(kSharpContent), 0u);
    EXPECT_EQ(concealment_of(kFilmContent), 7u);
    Set(KIV_ERROR_CONCEALMENT, 1);
    EXPECT_EQ(concealment_of(kSharpContent), 7u);
}

// Ahead of the pictures, and without a decoder's help.
TEST_F(ParamsTest, AV1StreamsTellTheirContentInUnitsOfTheirOwn) {
    m_channel = MakeListenChannel(0, KIV_CODEC_AV1);
    m_channel->Start();
    for (const uint8_t content : {0, 100, 0, 7}) {
        const Bytes metadata{0x2A, 3, 6, content, 0x80};
        KivEncodedUnit unit{};
        unit.codec = KIV_RTP_AV1;
        unit.data = metadata.data();
        unit.length = static_cast<uint32_t>(metadata.size());
        EXPECT_EQ(m_channel->OnRecvMediaData(&unit, &m_number), ZEL_S_OK);
        EXPECT_EQ(ShowsAFilm(), content == 0) << uint32_t{content};
    }
}

TEST_F(ParamsTest, ContentIsHeardAgainAfterAnotherCodec) {
    m_channel = MakeListenChannel(0);
    m_channel->Start();
    const Bytes film{0, 0, 0, 1, 0x2A, 3, 6, 0, 0x80};
    for (int turn = 0; turn < 2; ++turn) {
        Feed(kSharpContent);
        EXPECT_FALSE(ShowsAFilm()) << turn;
        Feed(film, KIV_RTP_AV1);
        EXPECT_TRUE(ShowsAFilm()) << turn;
    }
}

TEST_F(ParamsTest, ADecoderOfTheOtherKindGivesWay) {
    const struct {
        uint32_t hardware;
        uint32_t codecs;  // that hardware may decode
        bool stays;
    } cases[]{{0, 0b00, true}, {0, 0b10, false}, {1, 0b00, false}, {1, 0b10, true}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.hardware * 10 + test.codecs);
        m_channel = MakeListenChannel(0);
        m_channel->Start();
        const KivPtr<ToldDecoder> decoder = Use(test.hardware);
        SetOption(ListenChannelOption_HardwareDecoderSupports, test.codecs);
        Feed();
        void* now = nullptr;
        m_channel->GetInterface(KIV_INTERFACE_DECODER, &now);
        ASSERT_TRUE(now);
        EXPECT_EQ(now == static_cast<IKivDecoder*>(decoder.Get()), test.stays);
    }
}

}  // namespace
}  // namespace kivtest
