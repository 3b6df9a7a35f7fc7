#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "CDelivererMgr.h"
#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "CKivHostLink.h"
#include "IKivVideoCapEngine.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {

// Distances between the pictures of one stream, in ms; 0 for its first one.
class CKivFrameDistances {
public:
    struct Distances {
        int32_t arrival;
        int32_t sample_time;  // by the camera's own clock
    };
    Distances Next(uint32_t now_ms, int64_t sample_time);  // in units of 100 ns

private:
    bool m_begun = false;
    uint32_t m_last_arrival = 0;
    int64_t m_last_sample_time = 0;
};

// What a capture engine knows of its pictures. They come on one thread; any other may ask or reset.
class CKivCaptureFrames {
public:
    // `caller` begins the log lines about changes: the function that gets the pictures.
    explicit CKivCaptureFrames(const char* caller) : m_caller(caller) { ResetIntervals(); }

    // Before pictures come. Without a rate all of them are accepted.
    void SetTargetRate(float frame_rate) {
        if (frame_rate > 0) m_filter.emplace().Reset(frame_rate);
    }
    void ResetIntervals();
    void ForgetSize() { m_size = 0; }  // the host is told the next picture's in any case
    void ResetCount() { m_count = 0; }

    // For every picture, in this order.
    void UpdateIntervals(const CKivFrameDistances::Distances& distances);
    bool IsFrameAccepted();  // false: there are too many
    // False: the host has stopped the camera meanwhile, which closed the gate. Then the picture ends here.
    bool TellChanges(const KivVideoFormat& format, CKivHostLink<IKivVideoCapEngineSink>& sink,
                     const CKivCallGate& gate);
    void Count() { m_count.fetch_add(1, std::memory_order_relaxed); }

    // `caller` begins the log line about slow consumers, `more` ends it.
    template <class Picture, class... More>  // a sample or a pack
    void Deliver(CDelivererMgr& deliverers, Picture* picture, const char* caller, const More&... more) {
        const uint64_t begin = KivNowMs();
        m_delivering = true;
        deliverers.DoDeliverImage(picture);
        m_delivering = false;
        const uint64_t cost = KivNowMs() - begin;
        if (cost >= 50) KivLog(1, caller, " DoDeliverImage cost=", cost, "(ms)", more...);
    }

    uint64_t GetCount() const { return m_count.load(std::memory_order_relaxed); }
    bool IsDelivering() const { return m_delivering.load(std::memory_order_relaxed); }
    // The options that tell of pictures; ZEL_E_FAIL for all others.
    KivResult GetOption(uint32_t option, void* value, uint32_t size) const;

private:
    using Intervals = std::array<std::atomic<int32_t>, 4>;  // as KIV_CAPTURE_OPTION_INTERVAL_STATS gives them

    const char* const m_caller;
    std::optional<CFrameRateFilter> m_filter;
    CFrameRateMonitor m_monitor;
    std::atomic<uint64_t> m_count{0};
    std::atomic<bool> m_delivering{false};
    std::atomic<uint64_t> m_size{0};        // last told to the host, width in the high half
    std::atomic<uint32_t> m_video_type{0};  // likewise
    std::atomic<float> m_measured_rate{0};
    Intervals m_intervals;
};

// Where a time stamp's two lowest bits carry the rotation, a camera's pictures have none.
constexpr uint32_t KivClearRotation(uint32_t timestamp) {
    return timestamp & ~3u;
}

// False: the camera lost the rest of this picture. In its place samples keep what lay there before, maybe
// somebody else's face. `engine` begins the log line.
bool KivIsWholePicture(const KivVideoFormat& format, uint32_t length, const char* engine);
// A copy of a camera's picture, as much as the pool's sample holds of it. Null: there is no sample. `engine`
// begins the log line.
KivPtr<IKivVideoSample> KivCopyCameraPicture(IKivVideoSampleAllocator& allocator, const KivVideoFormat& format,
                                             const uint8_t* data, uint32_t length, const char* engine);
// Describes a picture that the camera or a decoder wrote into the sample. One that doesn't fit keeps the
// sample's own format. `caller` begins the log line.
void KivSetCameraFormat(IKivVideoSample& sample, const KivVideoFormat& format, const char* caller);

}  // namespace torva
