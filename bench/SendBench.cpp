// What the send channel adds to the processor time of its encoder, and what many channels at once cost.

#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "HostEncoder.h"
#include "SendHost.h"
#include "TraceControl.h"

namespace {

using namespace kivtest;

constexpr auto kInterval = std::chrono::microseconds(33333);

uint64_t GetThreadTime() {  // ns
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1000000000ull + time.tv_nsec;
}

// Processor times of pictures, in ns. Their medians leave out key frames and what the system did in between.
struct Times {
    std::vector<uint64_t> inside;  // the encoder
    std::vector<uint64_t> outside;

    static double GetMedian(std::vector<uint64_t> times) {
        const auto middle = times.begin() + times.size() / 2;
        std::ranges::nth_element(times, middle);
        return static_cast<double>(*middle);
    }
    double GetInside() const { return GetMedian(inside); }
    double GetOutside() const { return GetMedian(outside); }
};

// Reads the worker's clock whenever it enters or leaves the real encoder, also for the units that come out.
class TimedEncoder final : public HostEncoder, private IKivDataSink {
public:
    using HostEncoder::HostEncoder;

    KivResult SetDataSink(IKivDataSink* sink) override {
        m_sink = sink;
        return HostEncoder::SetDataSink(sink ? this : nullptr);
    }
    KivResult EncodeFrame(IKivVideoSample* sample) override {
        Add(m_outside);
        if (m_inside != 0) {  // a whole picture, from one entry to the next
            times.inside.push_back(std::exchange(m_inside, 0));
            times.outside.push_back(m_outside);
        }
        m_outside = 0;
        const KivResult result = HostEncoder::EncodeFrame(sample);
        Add(m_inside);
        return result;
    }

    Times times;

private:
    KivResult OnOutputData(const KivEncodedOutput* output) override {
        Add(m_inside);
        const KivResult result = m_sink->OnOutputData(output);
        Add(m_outside);
        return result;
    }
    KivResult GetMetadataUnit(uint32_t kind, const KivEncodedOutput* output, KivMetadataUnit* unit) override {
        Add(m_inside);
        const KivResult result = m_sink->GetMetadataUnit(kind, output, unit);
        Add(m_outside);
        return result;
    }
    void Add(uint64_t& sum) {
        const uint64_t now = GetThreadTime();
        sum += now - std::exchange(m_last, now);
    }

    IKivDataSink* m_sink = nullptr;
    uint64_t m_last = 0;
    uint64_t m_inside = 0;  // of the present picture
    uint64_t m_outside = 0;
};

class QuietRtpStack final : public IKivRtpChannel {
public:
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    void UpdateVideoCodecType(uint8_t, KivRtpCodec) override {}
    KivResult SendMediaData(const KivEncodedUnit*) override { return ZEL_S_OK; }
    void SetRecvSink(qrtp::IMediaDataRecvSink*) override {}
};

// A camera's second of pictures, again and again.
class Camera {
public:
    Camera(uint32_t width, uint32_t height) {
        for (int i = 0; i < 30; ++i) m_samples.push_back(MakeSample(*m_pool, MakePicture(width, height, i), 0));
    }

    // kLive drops the pictures of busy workers, as a real camera does. How much an encoder has to do depends on
    // that, so costs are compared with kPatient, which waits for all workers.
    enum Pace { kLive, kPatient };
    // Gives the share of dropped pictures.
    double Send(Pace pace, int channels, int pictures, const Viewer& viewer, Times& times) {
        const KivTestScope scope;
        KoSetTraceMask(-1);
        if (pace == kPatient) KivTesting::SetTime(1000000);
        QuietRtpStack rtp;
        std::vector<KivPtr<CKivVideoSourceChannel>> open;
        std::vector<KivPtr<TimedEncoder>> encoders;
        for (int i = 0; i < channels; ++i) {
            const auto channel = open.emplace_back(MakeSourceChannel());
            channel->SetRTPChannel(&rtp);
            SetUplink(*channel, 8000000);
            SetViewers(*channel, {viewer});
            channel->StartSend();
            void* encoder = nullptr;
            channel->GetInterface(KIV_INTERFACE_ENCODER, &encoder);
            encoders.emplace_back(new TimedEncoder(static_cast<IKivEncoder*>(encoder)));
            channel->AttachInterface(KIV_INTERFACE_ENCODER, encoders.back().Get());
        }
        auto next = std::chrono::steady_clock::now();
        for (int i = 0; i < pictures; ++i) {
            const KivPtr<IKivVideoSample>& sample = m_samples[i % m_samples.size()];
            KivVideoFormat format;
            sample->GetVideoFormat(&format);
            format.timestamp = 1000 + i * 100 / 3;
            sample->SetVideoFormat(&format);
            for (const auto& channel : open) {
                channel->DeliverImage(sample.Get());
                next += kInterval / channels;
                if (pace == kLive) std::this_thread::sleep_until(next);
            }
            if (pace == kPatient) KivTesting::AdvanceTime(kInterval.count());
        }
        size_t encoded = 0;
        for (int i = 0; i < channels; ++i) {
            open[i]->StopSend();  // its worker has left the encoder
            const Times& own = encoders[i]->times;
            times.inside.insert(times.inside.end(), own.inside.begin(), own.inside.end());
            times.outside.insert(times.outside.end(), own.outside.begin(), own.outside.end());
            encoded += own.inside.size() + 1;
        }
        return 1 - static_cast<double>(encoded) / (channels * pictures);
    }

private:
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    std::vector<KivPtr<IKivVideoSample>> m_samples;
};

// Wanted: at most 3 % at equal size, 12 % with scaling.
void AddedToEncoder(benchmark::State& state) {
    const auto width = static_cast<uint32_t>(state.range(0));
    Camera camera(width, width * 9 / 16);
    Times times;
    for (auto _ : state) camera.Send(Camera::kPatient, 1, 300, {1, 1280, 720, 2000000}, times);
    state.counters["added_%"] = times.GetOutside() / times.GetInside() * 100;
    state.counters["encoder_ms"] = times.GetInside() / 1e6;
}
BENCHMARK(AddedToEncoder)->ArgName("width")->Arg(1280)->Arg(1920)->Iterations(1)->Unit(benchmark::kMillisecond);

// Wanted: a picture costs the same with 1, 4 and 16 channels, within 15 %. In turns, as other programs run too.
void ManyChannels(benchmark::State& state) {
    constexpr Viewer kViewer{1, 640, 360, 800000};
    constexpr int kChannels[]{1, 4, 16};
    Camera camera(kViewer.width, kViewer.height);
    Times times[3];
    for (auto _ : state) {
        for (int i = 0; i < 3; ++i) camera.Send(Camera::kPatient, kChannels[i], 100, kViewer, times[i]);
    }
    const auto cost = [&](int i) { return times[i].GetInside() + times[i].GetOutside(); };
    for (int i = 0; i < 3; ++i) {
        const std::string name = std::to_string(kChannels[i]);
        Times live;
        state.counters["cost_" + name] = cost(i) / cost(0);
        state.counters["dropped_%_" + name] = camera.Send(Camera::kLive, kChannels[i], 60, kViewer, live) * 100;
    }
}
BENCHMARK(ManyChannels)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
