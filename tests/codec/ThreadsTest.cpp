#include <atomic>
#include <future>
#include <thread>

#include "CodecSession.h"

namespace kivtest {
namespace {

using EncoderThreads = CallTest;

// Hosts steer an encoder from their threads and from inside its sinks while it codes.
TEST_F(EncoderThreads, SteerWhileItCodes) {
    const KivEncodeParam record = MakeRecord({{160, 90, 100000}, {320, 180, 300000}});
    const auto encoder = MakeEncoder(record, m_owner);
    const auto steer = [&](uint32_t turn) {
        static constexpr uint8_t request[16] = {0, 0, 0, 1};
        const KivVideoStrategy strategy{1 + turn % 6, turn % 3};
        const uint16_t threads = 1 + turn % 3;
        KivEncoderStatistics statistics;
        uint32_t codec_type;
        switch (turn % 10) {
            case 0:
                return SetSource(*encoder, turn % 3 ? KIV_SOURCE_VIDEO : KIV_SOURCE_SHARE);
            case 1:
                encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy);
                break;
            case 2:
                encoder->EncodeKeyFrame(1, -1);
                break;
            case 3:
                encoder->OnLTRRecoveryRequest(request);
                break;
            case 4:
                encoder->OnLTRMarkFeedback(request);
                break;
            case 5:
                encoder->NotifyDataDropped(16, turn % 16, 100, 0);
                break;
            case 6:
                encoder->SetOption(ENCDOER_CONFIG_MULTI_THREAD, &threads);
                break;
            case 7:
                encoder->SetDataSink(&m_owner);
                break;
            case 8:
                encoder->SetEncodeParam(&record);
                break;
            default:
                encoder->GetCodecType(&codec_type);
                encoder->GetStatistics(&statistics);
        }
    };
    std::atomic<bool> stop{false};
    std::vector<std::thread> hosts;
    for (uint32_t host = 0; host < 3; ++host) {
        hosts.emplace_back([&, host] {
            for (uint32_t turn = host; !stop; ++turn) {
                steer(turn);
                std::this_thread::yield();
            }
        });
    }
    uint32_t outputs = 0;
    m_owner.on_output = [&](const KivEncodedOutput& output) {
        if (++outputs % 5 == 0) steer(outputs / 5);
        if (output.data_drop_sink) output.data_drop_sink->OnDataDropped(output.frame_idc, 0, 10, 0);
    };
    Run(*encoder, 100, 320, 180);
    stop = true;
    for (std::thread& host : hosts) host.join();
    m_owner.on_output = nullptr;

    // It still codes what it is asked to.
    m_owner.streams.clear();
    SetSource(*encoder, KIV_SOURCE_VIDEO);
    encoder->EncodeKeyFrame(1, -1);
    const Picture source = MakePicture(320, 180, m_time);
    Encode(*encoder, source, m_time);
    ASSERT_EQ(m_owner.streams.size(), 2u);
    EXPECT_GT(GetLumaPsnr(*Judge().Decode(m_owner.streams[1].front().bytes), source), 25);
}

// The data sink may wait for a lock that another thread holds while it asks for a key frame.
TEST_F(EncoderThreads, AskForKeyFramesWhileItDelivers) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    std::future<KivResult> request;
    m_owner.on_output = [&](const KivEncodedOutput&) {
        if (request.valid()) return;
        request = std::async(std::launch::async, [&] { return encoder->EncodeKeyFrame(1, -1); });
        EXPECT_EQ(request.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    };
    Run(*encoder, 2, 320, 180);
    EXPECT_EQ(request.get(), ZEL_S_OK);
    EXPECT_EQ(m_owner.streams[0].back().frame_type, KIV_FRAME_IDR);
}

// Encoders and decoders come and go on several threads: the library is loaded once and goes with the last user.
TEST_F(EncoderThreads, ShareTheLibrary) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            const auto allocator = MakeAllocator();
            for (int time = 0; time < 10; ++time) {
                EncoderOwner owner;
                DecoderOwner shown;
                const auto encoder = MakeEncoder(MakeRecord({{160, 90, 100000}}), owner);
                encoder->EncodeFrame(MakeSample(*allocator, MakePicture(160, 90, time), 100).Get());
                Decode(*MakeDecoder(shown), owner.streams[0].front());
                EXPECT_EQ(shown.pictures.size(), 1u);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace kivtest
