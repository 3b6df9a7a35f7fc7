/*
 * Turns fuzz input into a script that drives one video send channel. Send takes a byte that sets
 * the channel up, then reads a byte for each step to choose a call, and the bytes behind it become
 * that call's arguments. ReadingStack is the channel's way out and reads through what the channel
 * hands it, so a wrong pointer or length shows under a memory checker. The viewers' subscription
 * is state kept between steps: some steps change it and send it again. The clock is the one of
 * KivTesting, which the script moves along.
 */
#pragma once

// What the libFuzzer target of a send channel runs, and the plain tests with its corpus.

#include <array>

#include "CKivVideoSourceChannel.h"
#include "FuzzInput.h"
#include "IKivRtpChannel.h"
#include "KivChannelParam.h"
#include "KivEncodeParam.h"
#include "KivPictureView.h"
#include "KivSubscribedStreams.h"
#include "KivTesting.h"
#include "KivUplinkStat.h"
#include "MakeAllocator.h"

namespace KivFuzz {

class ReadingStack final : public torva::IKivRtpChannel {
public:
    // The counts are fixed because the object is a static in Send: no Release may lead to its
    // deletion.
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    void UpdateVideoCodecType(uint8_t, torva::KivRtpCodec) override {}
    KivResult SendMediaData(const torva::KivEncodedUnit* unit) override {
        // The sum itself is of no interest. What matters is that each byte up to `length` is
        // really read, and below each of the vids.
        for (uint32_t i = 0; i < unit->length; ++i) m_sum = m_sum + unit->data[i];
        for (uint32_t i = 0; i < unit->vid_count; ++i) m_sum = m_sum + unit->vids[i];
        return ZEL_S_OK;
    }
    void SetRecvSink(qrtp::IMediaDataRecvSink*) override {}

private:
    // Volatile, or the compiler could drop the reads whose result nobody uses.
    volatile uint32_t m_sum = 0;
};

// One viewer of small pictures.
inline torva::KivSubscribedStreams MakeSubscription(bool av1) {
    torva::KivSubscribedStreams viewers{};
    viewers.uNumStreams = 1;
    auto& viewer = viewers.stStream[0];
    // Gives 0x42001F: 66 in the third byte, 0 in the second, 31 in the lowest.
    viewer.uProfileLevelID = 66 << 16 | 31;
    // 60 is 160 * 96 / 256, the number of 16 x 16 blocks in the picture size that the AV1 fields
    // below allow.
    viewer.uMaxFS = 60;
    viewer.uMaxFPS = 30;
    viewer.uMaxBitRate = 300000;
    viewer.aVids[viewer.uNumVids++] = 1;
    if (av1) {
        viewer.level = 8;
        viewer.maxPicSize = 160 * 96;
        // Pixels in a second: 15360 for a picture, times the 30 of uMaxFPS, is 460800.
        viewer.MaxDecodeRate = 160 * 96 * 30;
    }
    return viewers;
}

// What receivers, the network and cameras tell a channel while it sends. The first byte: 1 a shared screen, 2
// in AV1; then calls, each behind a byte that says which.
inline void Send(std::span<const uint8_t> data) {
    using namespace torva;
    // kCalls must stay last, since the byte of a step is taken modulo it. A new call changes what
    // the bytes of an existing corpus mean.
    enum Call : uint8_t {
        kPicture,
        kRecoveryRequest,
        kMarkingFeedback,
        kKeyFrame,
        kUplink,
        kLinks,
        kDroppedUnit,
        kSendingBuffer,
        kViewers,
        kWordOfViewers,
        kCameraFormats,
        kTime,
        kCalls,
    };
    // Bounds the time that one input can take, however long it is.
    constexpr int kMostCalls = 60;

    KivTesting::SetTime(33'000'000);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    FuzzInput input(data);
    const auto kind = input.Take<uint8_t>();
    // Bit 1 of the first byte, apart from bit 0: a 3 gives a shared screen in AV1.
    const uint32_t av1 = kind >> 1 & 1;
    // Static, so it outlives each channel that was given its address.
    static ReadingStack stack;
    const auto pool = kivtest::MakeAllocator();
    const KivPtr<CKivVideoSourceChannel> channel(new CKivVideoSourceChannel(1000));
    if (channel->Initialize(0, kind & 1 ? KIV_SOURCE_SHARE : KIV_SOURCE_VIDEO) != ZEL_S_OK) return;
    channel->SetRTPChannel(&stack);
    channel->SetParams(KIV_VIDEO_ENABLE_AV1, &av1, nullptr, 0);
    KivSubscribedStreams viewers = MakeSubscription(av1);
    // Captures by reference, so it sends whatever `viewers` holds at that moment. Steps change the
    // structure first and then call this.
    const auto subscribe = [&] {
        channel->SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &viewers, sizeof(viewers));
    };
    subscribe();
    channel->StartSend();

    // The clock's 33'000'000 in units of 1000. A picture moves both by the same amount, while
    // kTime moves the clock alone, so pictures after it carry a timestamp that lags behind.
    uint32_t time = 33000;
    for (int calls = 0; input.HasMore() && calls < kMostCalls; ++calls) {
        switch (input.Take<uint8_t>() % kCalls) {
            case kPicture: {
                // Three bits for the width (16 to 156), three for the height (16 to 114), two for
                // the rotation. 0x4B gives 16 + 3 * 20 = 76 by 16 + 1 * 14 = 30, rotated by 90.
                const auto shape = input.Take<uint8_t>();
                const KivVideoFormat format{.video_type = zel::ZelI420,
                                            .width = 16u + (shape & 7) * 20u,
                                            .height = 16u + (shape >> 3 & 7) * 14u,
                                            .frame_rate = 30,
                                            .timestamp = time,
                                            .rotation = (shape >> 6) * 90u};
                KivPtr<IKivVideoSample> sample;
                // Leaves the switch, not the loop: without a sample the step is over and no time
                // passes.
                if (pool->GetSample(&format, sample.Out(), false) != ZEL_S_OK) break;
                KivPaintAround(KivViewSample(sample.Get()), 0, 0, 0, 0);
                channel->DeliverImage(sample.Get());
                sample.Reset();
                time += 33;
                KivTesting::AdvanceTime(33'000);
                break;
            }
            case kRecoveryRequest:
                // The temporary array lives until the call has returned.
                channel->HandleLTRrecoveryRequest(input.Take<std::array<uint8_t, 16>>().data());
                break;
            case kMarkingFeedback:
                channel->HandleLTRMarkingFeedback(input.Take<std::array<uint8_t, 12>>().data());
                break;
            case kKeyFrame: {
                // Asks the channel for its current resolution indices, so that a key frame can be
                // requested for one of those. Random 32-bit values would hardly ever match.
                KivEncodeParam streams{};
                channel->GetParams(KIV_VIDEO_ENCODE_PARAM, nullptr, &streams, sizeof(streams));
                const auto which = input.Take<uint8_t>();
                // Bit 1 asks for all resolutions; otherwise bits 5 and 6 choose one of four
                // entries: 0x40 takes entry 2.
                const uint32_t resolution =
                    which & 2 ? kAllResolutions : streams.resolution_idx[which >> 5 & 3];
                const auto rtp_time = input.Take<uint32_t>();
                channel->ForceKeyFrame(which & 1, resolution, rtp_time, input.Take<int8_t>());
                break;
            }
            case kUplink: {
                const auto told = input.Take<KivUplinkStat>();
                channel->UpdateUpLinkStat(&told, 0);
                break;
            }
            case kLinks: {
                const auto vids = input.Take<std::array<uint8_t, 4>>();
                // Initialisers in braces are evaluated in order, unlike the arguments of a call,
                // so the bytes go to the fields in a fixed sequence. The count is 0 to 4 and so
                // stays within `vids`.
                const KivLinkStat told{.stream_index = input.Take<uint8_t>(),
                                       .vids = vids.data(),
                                       .vid_count = static_cast<uint8_t>(input.Take<uint8_t>() % 5),
                                       .byte_rate = input.Take<uint32_t>()};
                channel->UpdateLinksStat(&told);
                break;
            }
            case kDroppedUnit: {
                const auto told = input.Take<KivDataDropInfo>();
                // Taken in a statement of its own: the order in which arguments of one call are
                // evaluated is not fixed, and the same input must give the same call.
                const auto value = input.Take<uint32_t>();
                channel->OnDataDropped(input.Take<uint8_t>() & 3, value, &told, sizeof(told));
                break;
            }
            case kSendingBuffer: {
                const auto [used, level, capacity, stream] = input.Take<std::array<uint32_t, 4>>();
                channel->UpdateSendingBufferStatus(used, level, capacity, stream);
                break;
            }
            case kViewers:  // as their hosts tell it
                viewers = input.Take<KivSubscribedStreams>();
                subscribe();
                break;
            case kWordOfViewers: {
                // Replaces four bytes and keeps the rest, so that an input can alter one field of
                // an otherwise plausible subscription. Word 1 covers bytes 4 to 7.
                const size_t word = input.Take<uint16_t>() % (sizeof(viewers) / 4);
                const auto value = input.Take<uint32_t>();
                std::memcpy(reinterpret_cast<uint8_t*>(&viewers) + word * 4, &value, 4);
                subscribe();
                break;
            }
            case kCameraFormats: {
                const auto formats = input.Take<std::array<KivCameraCapability, 4>>();
                // 0 to 4, at most the size of `formats`.
                const int32_t count = input.Take<uint8_t>() % 5;
                KivCameraCapability chosen{};
                channel->SetCaptureCameraCapability(count, formats.data());
                channel->GetCaptureCapability(count, formats.data(), &chosen);
                break;
            }
            case kTime:
                // Up to 25'500'000 in one step, as much as some 770 pictures take.
                KivTesting::AdvanceTime(input.Take<uint8_t>() * 100'000ull);
                break;
        }
    }
    channel->StopSend();
}

}  // namespace KivFuzz
