#include <gtest/gtest.h>

#include "KivListenStatistics.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

class ParamsTest : public testing::Test {
protected:
    KivResult Set(uint32_t id, uint32_t value) { return m_channel->SetParams(id, &value, nullptr, 0); }
    uint32_t Get(uint32_t id) {
        uint32_t value = 0xDEAD;
        EXPECT_EQ(m_channel->GetParams(id, &value, nullptr, 0), ZEL_S_OK) << id;
        return value;
    }

    KivTestScope m_scope;
    KivPtr<CKivVideoListenChannel> m_channel = MakeListenChannel();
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

}  // namespace
}  // namespace kivtest
