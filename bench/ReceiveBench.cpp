// What receive channels cost beside as many bare libavcodec decoders that get the same pictures at the same
// pace and time. A busy machine disturbs both: the lowest ratio says most. What one channel alone costs beyond
// its decoder is mostly waking up, 84 times a second for 30 pictures: its thread looks for them every 15 ms, a
// timer for news every 50. Many channels share that.

#include <benchmark/benchmark.h>
#include <time.h>

#include <chrono>
#include <thread>

#include "NalUnits.h"
#include "ReceiveHost.h"

namespace {

using namespace kivtest;
using Clock = std::chrono::steady_clock;

// Plays one H.264 stream to a number of receive channels and to as many bare decoders on the same
// schedule, and compares their processor time. One thread feeds all channels; each decoder has a
// thread whose own clock gives the bare cost. The rest of the process time is put down to the
// channels. Both are read at two fixed moments, after the last stream has begun and before the
// first one ends. Pictures that never came out are counted at the end.
constexpr int kPictures = 240;
constexpr std::chrono::microseconds kInterval(33333);
// Not a multiple of the interval, so neighbouring streams fall about 6.7 ms apart within it. Every
// fifth stream meets the same phase again, as 200 ms is six intervals.
constexpr std::chrono::milliseconds kBetweenStreams(40);  // they begin one after the other
constexpr std::chrono::seconds kWarmUp(1);

const std::vector<AccessUnit>& GetStream() {
    // Encoded once, on the first call, and shared by all channel counts and repetitions. This
    // happens before the schedule is set, so it is not measured.
    static const std::vector<AccessUnit> stream = [] {
        EncoderOwner owner;
        const KivPtr<IKivEncoder> encoder = MakeEncoder(MakeRecord({{640, 360, 600000}}), owner);
        const uint32_t realtime = 1;  // no picture is left out for its time
        encoder->SetOption(ENCODER_CONFIG_REALTIME_APP, &realtime);
        const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
        for (int i = 0; i < kPictures; ++i) {
            encoder->EncodeFrame(MakeSample(*pool, MakePicture(640, 360, i), (i + 1) * 33).Get());
        }
        // The stream is indexed by picture number later, so a picture without its access unit
        // would shift the rest and lead past the end.
        if (owner.streams[0].size() != kPictures) std::abort();
        return owner.streams[0];
    }();
    return stream;
}

// Takes a thread's clock or that of the whole process.
double GetCpuTime(clockid_t clock) {  // microseconds
    timespec time;
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3;
}

class BareDecoder {
public:
    BareDecoder() {
        // Keeps decoding on the calling thread, whose clock would miss the work of helper threads.
        // It has to be set before the codec is opened.
        m_context->thread_count = 1;
        m_context->flags |= AV_CODEC_FLAG_LOW_DELAY;
        avcodec_open2(m_context, nullptr, nullptr);
    }
    // The raw pointers are owned, so a copy would free them twice. Without a move either, a vector
    // of decoders must get its size at construction.
    BareDecoder(const BareDecoder&) = delete;
    ~BareDecoder() {
        av_frame_free(&m_frame);
        av_packet_free(&m_packet);
        avcodec_free_context(&m_context);
    }
    void Receive(const AccessUnit& picture) {
        const Bytes& bytes = picture.bytes;
        // The packet brings zeroed padding behind the data, which libavcodec's readers may run
        // into; the stream's own bytes have none.
        av_new_packet(m_packet, static_cast<int>(bytes.size()));
        std::ranges::copy(bytes, m_packet->data);
        avcodec_send_packet(m_context, m_packet);
        avcodec_receive_frame(m_context, m_frame);
        av_packet_unref(m_packet);
    }

private:
    AVCodecContext* m_context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    AVPacket* m_packet = av_packet_alloc();
    AVFrame* m_frame = av_frame_alloc();
};

class Window final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample*) override {
        ++shown;
        return ZEL_S_OK;
    }
    // Atomic because pictures arrive on another thread than the one that reads the count.
    std::atomic<int> shown{0};
};

class Channel {
public:
    Channel() {
        m_channel->AppendVideoDeliverer(m_window.Get());
        m_channel->Start();
    }
    void Receive(const AccessUnit& picture, int index) {
        std::span<const uint8_t> rest = picture.bytes;
        for (std::span<const uint8_t> bytes = TakeNalUnit(rest); !bytes.empty();) {
            // Looks one unit ahead, because only an empty next unit shows that this one ends the
            // picture. Of three units, the third alone gets end_of_frame.
            const std::span<const uint8_t> next = TakeNalUnit(rest);
            KivEncodedUnit unit{};
            unit.codec = KIV_RTP_H264;
            // RTP video runs on a 90 kHz clock, so 3000 ticks are a thirtieth of a second. All
            // units of a picture share the stamp.
            unit.rtp_time_stamp = static_cast<uint32_t>(index + 1) * 3000;
            unit.data = bytes.data();
            unit.length = static_cast<uint32_t>(bytes.size());
            unit.end_of_frame = next.empty();
            // The sequence number starts at 1 and runs on across pictures, wrapping to 0 after
            // 65535.
            m_channel->OnRecvMediaData(&unit, &++m_number);
            bytes = next;
        }
    }
    int GetMissing() const { return kPictures - m_window->shown; }

private:
    // Declared before the channel and so destroyed after it.
    KivPtr<Window> m_window{new Window};
    KivPtr<CKivVideoListenChannel> m_channel = MakeListenChannel();
    uint16_t m_number = 0;
};

void ReceiveChannels(benchmark::State& state) {
    const auto count = static_cast<int>(state.range(0));
    const std::vector<AccessUnit>& stream = GetStream();
    std::vector<Channel> channels(count);
    std::vector<BareDecoder> decoders(count);
    // Leaves 100 ms for the threads to start before the first picture is due.
    const Clock::time_point start = Clock::now() + std::chrono::milliseconds(100);
    const auto get_due = [=](int picture, int index) {
        return start + kInterval * picture + kBetweenStreams * index;
    };

    // An RTP stack has one thread for all streams; bare decoders have one each.
    std::thread rtp_stack([&] {
        std::vector<std::pair<Clock::time_point, int>> order;
        // With 10 channels, entry 23 is picture 2 of channel 3. Sorting by due time lets one
        // thread serve all streams, and a channel's pictures stay in order.
        for (int i = 0; i < count * kPictures; ++i) order.emplace_back(get_due(i / count, i % count), i);
        std::ranges::sort(order);
        for (const auto& [due, i] : order) {
            std::this_thread::sleep_until(due);
            channels[i % count].Receive(stream[i / count], i / count);
        }
    });
    std::vector<std::thread> threads;
    for (int i = 0; i < count; ++i) {
        threads.emplace_back([&, i] {
            for (int picture = 0; picture < kPictures; ++picture) {
                std::this_thread::sleep_until(get_due(picture, i));
                decoders[i].Receive(stream[picture]);
            }
        });
    }
    const auto get_decoders_time = [&] {
        double sum = 0;
        for (std::thread& thread : threads) {
            clockid_t clock;
            // Needs a thread that still runs, so this must not be called once a decoder thread may
            // have ended.
            pthread_getcpuclockid(thread.native_handle(), &clock);
            sum += GetCpuTime(clock);
        }
        return sum;
    };

    // With 50 channels this is 2 s for the staggered starts and 1 s of warm-up, 3 s after start.
    // The end comes at about 7.83 s for any count.
    const Clock::time_point begin = get_due(0, count) + kWarmUp;
    const Clock::time_point end = get_due(kPictures - 5, 0);  // while all still run
    double all = 0, bare = 0;
    for (auto _ : state) {
        std::this_thread::sleep_until(begin);
        // Subtracted at the beginning and added at the end, which leaves the time in between. The
        // moments are fixed, so the loop has to run exactly once.
        all -= GetCpuTime(CLOCK_PROCESS_CPUTIME_ID);
        bare -= get_decoders_time();
        std::this_thread::sleep_until(end);
        all += GetCpuTime(CLOCK_PROCESS_CPUTIME_ID);
        bare += get_decoders_time();
    }
    rtp_stack.join();
    for (std::thread& thread : threads) thread.join();
    // Gives the channels time to show their last pictures before the missing ones are counted.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));

    // The division yields whole intervals: for one channel 6.793 s make 203 pictures.
    const double pictures = static_cast<double>(count) * ((end - begin) / kInterval);
    // The extra cost as a share of the bare one: 0.5 means half a decoder on top.
    state.counters["ratio"] = (all - bare) / bare;
    state.counters["channel_us"] = (all - bare) / pictures;
    state.counters["decoder_us"] = bare / pictures;
    int missing = 0;
    for (const Channel& channel : channels) missing += channel.GetMissing();
    state.counters["missing"] = missing;
}
BENCHMARK(ReceiveChannels)
    ->ArgName("channels")
    ->Arg(1)
    ->Arg(10)
    ->Arg(25)
    ->Arg(50)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1)
    ->Repetitions(5)
    ->ReportAggregatesOnly()
    ->ComputeStatistics("lowest",
                        [](const std::vector<double>& values) { return *std::ranges::min_element(values); });

}  // namespace
