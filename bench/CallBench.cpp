// From a delivered picture to its arrival at the other side's consumer, over a line that takes no time, beside
// encoding and decoding the same picture alone. Both take turns, as other programs run too.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "ReceiveHost.h"
#include "SendHost.h"
#include "TraceControl.h"

namespace {

using namespace kivtest;
using Clock = std::chrono::steady_clock;

// A sending and a listening channel run in one process, joined by DirectLine, and Window notes
// when a picture comes out. For each picture CameraToWindow measures that whole path and also
// BareCodec, which encodes and decodes the same sample directly. Each pair gives a ratio, and
// medians are reported. The receiver is on the line before the sender starts, and the bare codec
// is built only after the first picture, from the sender's settings.
constexpr int kPictures = 300;
// The first 60 of 300 pictures are sent but not counted, which leaves 240.
constexpr int kWarmUp = 60;
constexpr uint32_t kWidth = 1280, kHeight = 720;

double GetMilliseconds(Clock::duration time) {
    return std::chrono::duration<double, std::milli>(time).count();
}

// Takes a copy because nth_element reorders it. With an even count it gives the upper of the two
// middle values: 3 for 1, 2, 3, 4. An empty list gives 0.
double GetMedian(std::vector<double> values) {
    if (values.empty()) return 0;
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
}

// Both channels hold this one object. Sending calls the receiver's sink directly on the sender's
// thread, so the line itself adds no queue and no wait. It lives on the stack, hence the constant
// reference counts: no Release may ever destroy it.
class DirectLine final : public IKivRtpChannel {
public:
    uint32_t AddRef() override { return 1; }  // outlives the channels
    uint32_t Release() override { return 1; }
    KivResult SendMediaData(const KivEncodedUnit* sent) override {
        // Held during the delivery, so units reach the sink in the order of their numbers and the
        // sink can't be exchanged midway. The sink must not call back into the line from there, as
        // the mutex isn't recursive.
        const std::lock_guard lock(m_mutex);
        const KivEncodedUnit unit = AsReceived(*sent);
        // Numbers begin at 1 and wrap from 65535 to 0. Without a sink the unit is dropped and the
        // sender still sees success.
        return m_sink ? m_sink->OnRecvMediaData(&unit, &++m_number) : ZEL_S_OK;
    }
    void SetRecvSink(qrtp::IMediaDataRecvSink* sink) override {
        const std::lock_guard lock(m_mutex);
        m_sink = sink;
    }

private:
    std::mutex m_mutex;
    qrtp::IMediaDataRecvSink* m_sink = nullptr;
    uint16_t m_number = 0;
};

// Passes the time of the latest arrival from the delivering thread to the waiting one. Only the
// last arrival is kept.
class Window final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample*) override {
        const std::lock_guard lock(m_mutex);
        m_arrival = Clock::now();
        m_arrived.notify_one();
        return ZEL_S_OK;
    }
    // Of the next picture after `begin`. Nothing: it was left out.
    std::optional<Clock::time_point> Wait(Clock::time_point begin) {
        std::unique_lock lock(m_mutex);
        // The condition is tested before sleeping, so a picture that arrived while DeliverImage
        // was still running is found at once. An arrival before `begin` belongs to an earlier
        // picture and doesn't count.
        if (!m_arrived.wait_for(lock, std::chrono::seconds(1), [&] { return m_arrival > begin; })) return {};
        return m_arrival;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_arrived;
    Clock::time_point m_arrival;
};

// A codec that is driven directly, with the settings of a channel.
class BareCodec {
public:
    explicit BareCodec(IKivVideoSourceChannel& channel) {
        // The settings are read from the channel at this moment; later changes there don't reach
        // this encoder.
        KivEncodeParam record;
        channel.GetParams(KIV_VIDEO_ENCODE_PARAM, nullptr, &record, sizeof(record));
        m_encoder = MakeEncoder(record, m_units);
        const uint32_t realtime = 1;  // no picture is left out for its time
        m_encoder->SetOption(ENCODER_CONFIG_REALTIME_APP, &realtime);
    }
    void Pass(IKivVideoSample* picture, uint32_t time) {
        // Drops the units of the previous picture, or they would be decoded a second time.
        m_units.streams.clear();
        m_encoder->EncodeFrame(picture);
        for (const auto& [index, units] : m_units.streams) {
            for (const AccessUnit& unit : units) {
                uint8_t shown = 0;
                m_decoder->DecodeFrame(time, unit.bytes.data(), static_cast<int32_t>(unit.bytes.size()), &shown,
                                       1);
            }
        }
    }

private:
    class Sink final : public SilentDecoderSink {};
    // The order of these members matters. The decoder's initialiser uses the sink and the pool,
    // and the encoder is given the units, so each comes before its user and is destroyed after it.
    EncoderOwner m_units;
    KivPtr<IKivEncoder> m_encoder;
    Sink m_sink;
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    KivPtr<IKivDecoder> m_decoder = KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
        zel::ZelI420, KIV_CODEC_H264, 0, &m_sink, m_pool.Get(), 0));
};

// Wanted: a ratio of at most 1.2 in thread mode 0; with decode threads one tick of 15 ms more.
void CameraToWindow(benchmark::State& state) {
    KoSetTraceMask(-1);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    std::vector<Picture> pictures;
    for (int i = 0; i < 30; ++i) pictures.push_back(MakePicture(kWidth, kHeight, i));

    // Declared before the channels, which keep its address until they are destroyed.
    DirectLine line;
    const KivPtr<Window> window(new Window);
    const auto receiver = MakeListenChannel(static_cast<uint32_t>(state.range(0)));
    receiver->AppendVideoDeliverer(window.Get());
    receiver->SetRTPChannel(&line);
    // A unit sent while no sink is set would vanish silently, so the receiver is ready first.
    receiver->Start();
    const auto sender = MakeSourceChannel();
    sender->SetRTPChannel(&line);
    SetUplink(*sender, 8000000);
    SetViewers(*sender, {{1, kWidth, kHeight, 2000000}});
    sender->StartSend();

    std::vector<double> calls, codecs, ratios;
    for (auto _ : state) {
        std::unique_ptr<BareCodec> codec;
        auto next = Clock::now();
        for (int i = 0; i < kPictures; ++i) {
            // Multiplying before dividing avoids drift: 1000, 1033, 1066, 1100.
            const uint32_t time = 1000 + i * 100 / 3;
            const auto sample = MakeSample(*pool, pictures[i % pictures.size()], time);
            const auto pass_codec = [&] {
                const auto begin = Clock::now();
                codec->Pass(sample.Get(), time);
                return GetMilliseconds(Clock::now() - begin);
            };
            // Whoever comes second finds the picture in the cache.
            const bool codec_first = codec && i / 2 % 2;
            // Pictures 0 and 1 go through the call first, 2 and 3 through the codec first, and so
            // on. Until the codec exists the call is always first.
            double alone = codec_first ? pass_codec() : 0;
            const auto begin = Clock::now();
            sender->DeliverImage(sample.Get());
            // Waits for the arrival before the codec may run, so the two measurements don't
            // compete for the processor.
            const auto arrival = window->Wait(begin);
            if (!codec) codec = std::make_unique<BareCodec>(*sender);
            if (!codec_first) alone = pass_codec();
            // A picture that never arrived enters none of the lists, which keeps them paired.
            if (arrival && i >= kWarmUp) {
                calls.push_back(GetMilliseconds(*arrival - begin));
                codecs.push_back(alone);
                ratios.push_back(calls.back() / alone);
            }
            // The deadline moves on by a fixed step from the last deadline, not from now, so one
            // slow picture doesn't shift the later ones.
            std::this_thread::sleep_until(next += std::chrono::microseconds(33333));
        }
    }
    state.counters["call_ms"] = GetMedian(calls);
    state.counters["codec_ms"] = GetMedian(codecs);
    state.counters["ratio"] = GetMedian(ratios);
    // If 237 of the 240 counted pictures arrived, this is 3. The sum holds for a single iteration,
    // which is what the registration asks for.
    state.counters["missing"] = kPictures - kWarmUp - static_cast<double>(calls.size());
}
BENCHMARK(CameraToWindow)->ArgName("thread_mode")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
