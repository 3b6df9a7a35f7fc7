#pragma once

// What the libFuzzer target of a receive channel runs, and the plain tests with its corpus.

#include <array>

#include "CKivVideoListenChannel.h"
#include "CPnUnknown.h"
#include "FuzzInput.h"
#include "HostPools.h"
#include "IKivVideoRenderer.h"
#include "KivChannelParam.h"
#include "KivEncodedUnit.h"
#include "KivListenStatistics.h"
#include "KivPictureView.h"
#include "KivTesting.h"

namespace KivFuzz {

// Reads the ends of all that comes with a picture.
class Viewer final : public torva::CPnUnknown<torva::IKivVideoDeliverer>,
                     public torva::IKivExternalRenderInfoSink {
public:
    KivResult DeliverRawImage(const torva::VideoRawDataPack*) override { return ZEL_S_OK; }
    void GetRenderSize(uint32_t* width, uint32_t* height) override { *width = 1920, *height = 1080; }
    KivResult DeliverImage(torva::IKivVideoSample* sample) override {
        const torva::KivPictureView picture = torva::KivViewSample(sample);
        const uint32_t row = picture.width * torva::KivGetVideoType(picture.video_type).planes[0].bytes;
        for (uint32_t y = 0; y < picture.height; ++y)
            m_sum = m_sum + picture.planes[0][size_t{y} * picture.strides[0] + row - 1];
        std::array<torva::KivRect, 256> regions;
        uint32_t count = regions.size(), width = 0, height = 0;
        sample->GetRecords(regions.data(), &count);
        if (const uint8_t* mask = sample->GetMask(&width, &height)) m_sum = m_sum + mask[width * height - 1];
        std::array<uint8_t, 64 * 36> scaled;
        sample->GetScaledMask(scaled.data(), 64, 36);
        return ZEL_S_OK;
    }

private:
    volatile uint32_t m_sum = 0;
};

// What peers, the RTP stack and the host tell a channel at work. The first byte chooses the pictures' type and
// whether they are a shared screen's; then calls, each behind a byte that says which.
inline void Receive(std::span<const uint8_t> data) {
    using namespace torva;
    enum Call : uint8_t { kUnit, kUnitWithAnyRecord, kRelayedUnit, kSetting, kQuestion, kCalls };
    // Of a unit
    enum Bits : uint8_t {
        kLast = 1,
        kNextPicture = 2,
        kAV1 = 4,
        kTurned = 8,
        kOther = 32,
        kLayered = 64,
        kNoData = 128
    };
    static constexpr uint32_t kTypes[]{zel::ZelI420, zel::ZelNV12, zel::ZelRGB24, zel::ZelYUY2};
    constexpr uint32_t kDecodeOnThisThread = 0;

    KivTesting::SetTime(33'000'000);
    FuzzInput input(data);
    const auto kind = input.Take<uint8_t>();
    const KivPtr<CKivVideoListenChannel> channel(
        new CKivVideoListenChannel(1, KivPtr(new kivtest::LimitedPool(64))));
    if (channel->Initialize(kTypes[kind & 3], KIV_CODEC_H264, kDecodeOnThisThread) != ZEL_S_OK) return;
    const KivPtr<Viewer> viewer(new Viewer);
    channel->AppendVideoDeliverer(viewer.Get());
    const uint32_t is_share = kind >> 2 & 1;
    channel->SetParams(KIV_IS_APPLICATION_SHARING, &is_share, nullptr, 0);
    if (channel->Start() != ZEL_S_OK) return;

    uint16_t number = 0;
    uint32_t time = 100;
    while (input.HasMore()) {
        const int call = input.Take<uint8_t>() % kCalls;
        if (call == kSetting) {
            static constexpr uint32_t kSettings[]{KIV_P2P_PARAM,
                                                  KIV_DECODER_CODEC_OPTION,
                                                  KIV_ERROR_CONCEALMENT,
                                                  KIV_ENABLE_RECEIVER_SIDE_SUPER_RESOLUTION,
                                                  KIV_ENABLE_FLICKER_DETECTION,
                                                  KIV_ENABLE_SUPERRES_1PT5,
                                                  KIV_SHARING_DECODE_TYPE_SEI,
                                                  KIV_IS_APPLICATION_SHARING};
            const uint32_t setting = kSettings[input.Take<uint8_t>() % std::size(kSettings)];
            const uint32_t value = input.Take<uint8_t>();
            channel->SetParams(setting, &value, nullptr, 0);
            continue;
        }
        if (call == kQuestion) {
            uint32_t only_new = input.Take<uint8_t>() & 1;
            KivListenStatistics statistics;
            channel->GetParams(KIV_LISTEN_CHANNEL_STATISTICS, &only_new, &statistics, sizeof(statistics));
            std::vector<char> text(input.Take<uint8_t>() * 16);
            channel->QueryMetrics(input.Take<uint8_t>() % 3, text.data(), static_cast<uint32_t>(text.size()));
            KivTesting::AdvanceTime(input.Take<uint8_t>() * 10'000);
            continue;
        }
        auto unit = call == kUnitWithAnyRecord ? input.Take<KivEncodedUnit>() : KivEncodedUnit{};
        const auto bits = input.Take<uint8_t>();
        const std::span<const uint8_t> bytes = input.TakeUnit();
        if (bits & kNextPicture) time += 33;
        unit.data = bits & kNoData ? nullptr : bytes.data();
        unit.length = static_cast<uint32_t>(bytes.size());
        if (call == kRelayedUnit) {
            const KivVideoFormat format{.video_type = zel::ZelRelayedUnit, .timestamp = time};
            channel->DecodeRelayedNal(&format, unit.data, unit.length, bits & kLast ? 4 : 0);
            continue;
        }
        const uint32_t csi = bits & kOther ? 7 : 1;
        const std::array<uint8_t, 255> vids{bits};
        unit.csi = &csi;
        unit.vids = vids.data();
        unit.codec = bits & kAV1 ? KIV_RTP_AV1 : KIV_RTP_H264;
        if (call == kUnit) {
            unit.rtp_time_stamp = time * 90;
            unit.end_of_frame = bits & kLast;
            unit.has_rotation = (bits & kTurned) != 0;
            unit.rotation = bits >> 4;
            unit.temporal_id_valid = (bits & kLayered) != 0;
            unit.temporal_id = bits >> 2;
        }
        ++number;
        channel->OnRecvMediaData(&unit, &number);
    }
    channel->Stop();
}

}  // namespace KivFuzz
