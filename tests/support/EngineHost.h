#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

#include "CPnUnknown.h"
#include "KivClient.h"
#include "MovingPicture.h"

// A host of a whole engine, with the public headers alone.
namespace kivtest {

using namespace torva;

// An RTP stack whose units arrive at once, in order and without loss.
class DirectLink final : public IKivRtpChannel {
public:
    DirectLink() = default;
    // A channel that ends while it sends gives it back a moment later, on a thread of the engine.
    ~DirectLink() {
        for (int i = 0; i < 10000 && references != 0; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    DirectLink(const DirectLink&) = delete;
    DirectLink& operator=(const DirectLink&) = delete;

    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    KivResult SendMediaData(const KivEncodedUnit* sent) override {
        if (on_unit) on_unit();
        const std::lock_guard guard(m_lock);
        ++units;
        ++m_number;
        if (!m_sink) return ZEL_S_OK;
        KivEncodedUnit unit = *sent;
        unit.end_of_frame = sent->marker;
        unit.temporal_id_valid = unit.ntp_time_recovered = 1;
        unit.ssrc = 1;
        return m_sink->OnRecvMediaData(&unit, &m_number);
    }
    void SetRecvSink(qrtp::IMediaDataRecvSink* sink) override {
        if (!sink && on_receiver_gone) on_receiver_gone();
        const std::lock_guard guard(m_lock);
        m_sink = sink;
    }

    std::function<void()> on_unit;  // on the sending channel's thread
    std::function<void()> on_receiver_gone;
    std::atomic<uint32_t> references{0};
    std::atomic<uint32_t> units{0};

private:
    std::recursive_mutex m_lock;  // a host that is shown a picture may end the channel
    qrtp::IMediaDataRecvSink* m_sink = nullptr;
    uint16_t m_number = 0;
};

// A window that counts what it is shown and keeps the newest picture.
class PictureCounter final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format{};
        sample->GetVideoFormat(&format);
        const std::lock_guard guard(m_lock);
        width = format.width;
        video_type = format.video_type;
        thread = std::this_thread::get_id();
        newest = KivPtr(sample);
        ++m_pictures;
        m_changed.notify_all();
        return ZEL_S_OK;
    }
    bool WaitForMoreThan(int pictures, int milliseconds) {
        std::unique_lock guard(m_lock);
        return m_changed.wait_for(guard, std::chrono::milliseconds(milliseconds),
                                  [&] { return m_pictures > pictures; });
    }
    int Count() {
        const std::lock_guard guard(m_lock);
        return m_pictures;
    }

    std::atomic<uint32_t> width{0};
    std::atomic<uint32_t> video_type{0};
    std::atomic<std::thread::id> thread{};  // that brought it
    KivPtr<IKivVideoSample> newest;         // for when no more come

private:
    std::mutex m_lock;
    std::condition_variable m_changed;
    int m_pictures = 0;
};

inline KivPtr<IKivVideoSample> MakeCameraPicture(IKivVideoSampleAllocator& pool, int width, int height,
                                                 uint32_t time) {
    const Picture picture = MakePicture(width, height, static_cast<int>(time / 33));
    const KivVideoFormat format{
        zel::ZelI420, static_cast<uint32_t>(width), static_cast<uint32_t>(height), 30, time, 0, 0};
    KivPtr<IKivVideoSample> sample;
    if (pool.GetSample(&format, sample.Out(), false) != ZEL_S_OK) return nullptr;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        uint8_t* to = nullptr;
        uint32_t stride = 0;
        sample->GetPlanePointer(&to, plane);
        sample->GetPlaneStride(&stride, plane);
        picture.CopyTo(static_cast<int>(plane), to, static_cast<int>(stride));
    }
    return sample;
}

// Somebody with a window of that size watches the channel, over a good line.
inline KivResult StartSending(IKivVideoSourceChannel& sender, IKivRtpChannel& rtp, uint32_t width = 320,
                              uint32_t height = 180, uint32_t bit_rate = 500'000) {
    KivSubscribedStreams streams{};
    streams.uNumStreams = 1;
    KivVideoEncCapability& viewer = streams.stStream[0];
    viewer.uProfileLevelID = 66 << 16 | 31;
    viewer.uMaxFS = (width + 15) / 16 * ((height + 15) / 16);
    viewer.uMaxMBPS = viewer.uMaxFS * 30;
    viewer.uMaxFPS = 30;
    viewer.uMaxBitRate = bit_rate;
    viewer.aVids[0] = 1;
    viewer.uNumVids = 1;
    const KivUplinkStat uplink{.host_words = {}, .bandwidth = 4'000'000, .reserved20 = 0, .byte_rate = 0};
    KivResult result = sender.SetRTPChannel(&rtp);
    if (result == ZEL_S_OK) result = sender.UpdateUpLinkStat(&uplink, 1);
    if (result == ZEL_S_OK)
        result = sender.SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams));
    return result == ZEL_S_OK ? sender.StartSend() : result;
}

// Sends pictures until that many more were shown; false: they don't come.
inline bool ShowPictures(IKivVideoDeliverer& sender, IKivVideoSampleAllocator& pool, PictureCounter& window,
                         int count, uint32_t& time) {
    const int before = window.Count();
    for (int i = 0; i < 300 && window.Count() < before + count; ++i) {
        const KivPtr<IKivVideoSample> picture = MakeCameraPicture(pool, 320, 180, time += 33);
        if (!picture || sender.DeliverImage(picture.Get()) != ZEL_S_OK) return false;
        window.WaitForMoreThan(window.Count(), 33);  // the channel keeps the newest picture alone
    }
    return window.Count() >= before + count;
}

}  // namespace kivtest
