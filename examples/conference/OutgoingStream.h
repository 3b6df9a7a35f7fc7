#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <vector>

#include "MediaChannels.h"

// One stream that a member sends, and his host's work for it: the links to the viewers, the sizes of their
// windows, their requests for key frames, and reports on what the network carries.
class OutgoingStream {
public:
    OutgoingStream(torva::IKivEngine& engine, uint32_t id, torva::KivVideoSourceType type)
        : m_channel(OpenSourceChannel(engine, id, type, *m_fork)) {
        ReportBandwidth(*m_channel, static_cast<uint32_t>(m_estimate));
    }

    torva::IKivVideoSourceChannel& GetChannel() { return *m_channel; }
    // A new viewer, or another window of his. It counts from the next Subscribe on.
    void SetViewer(const KivPtr<RtpLink>& link, uint32_t width, uint32_t height) {
        m_has_new |= !m_windows.contains(link->GetVid());
        m_windows[link->GetVid()] = {width, height};
        m_fork->Add(link);
    }
    void RemoveViewer(uint8_t vid) {
        m_windows.erase(vid);
        m_fork->Remove(vid);
        Subscribe();
    }

    // Viewers with windows of one size share an entry. Without viewers nothing is sent.
    void Subscribe() {
        if (m_windows.empty()) {
            m_sending = false;
            Check(m_channel->StopSend());
            return;
        }
        std::map<Size, std::vector<uint8_t>> sizes;
        for (const auto& [vid, size] : m_windows) sizes[size].push_back(vid);
        torva::KivSubscribedStreams streams{};
        for (const auto& [size, vids] : sizes) {
            torva::KivVideoEncCapability& entry = streams.stStream[streams.uNumStreams++];
            entry = DescribeWindow(size.width, size.height);
            for (const uint8_t vid : vids) entry.aVids[entry.uNumVids++] = vid;
        }
        Check(m_channel->SetParams(torva::KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams)));
        const bool has_new = std::exchange(m_has_new, false);
        if (!std::exchange(m_sending, true)) {
            Check(m_channel->StartSend());
        } else if (has_new) {
            m_channel->ForceKeyFrame(true, torva::kAllResolutions, 0, torva::KIV_KEY_FRAME_OTHER_LAYER);
        }
    }

    // As when somebody turns his video off and on.
    void Restart() {
        if (!m_sending) return;
        Check(m_channel->StopSend());
        Check(m_channel->StartSend());
    }

    // What the uplink carries from now on, in bits per second. Reports follow it step by step.
    void SetBandwidth(uint32_t bandwidth) { m_bandwidth = bandwidth; }

    // On the network's thread. Returns whether somebody waits for a key frame.
    bool Run(uint64_t now) {
        bool is_asked = false;
        for (const KivPtr<RtpLink>& link : m_fork->GetLinks()) {
            while (const auto request = link->TakeKeyFrameRequest(now)) {
                m_channel->ForceKeyFrame(true, request->resolution_idx, request->rtp_time_stamp,
                                         torva::KIV_KEY_FRAME_PLI);
                is_asked = true;
            }
        }
        if (now < m_next_report) return is_asked;
        m_next_report = now + 1000;
        m_estimate += (m_bandwidth - m_estimate) / 3;
        ReportBandwidth(*m_channel, static_cast<uint32_t>(m_estimate));
        return is_asked;
    }

private:
    struct Size {
        uint32_t width, height;
        auto operator<=>(const Size&) const = default;
    };

    // A stream to each of the viewers.
    class Fork final : public torva::IKivRtpChannel {
    public:
        using Links = std::vector<KivPtr<RtpLink>>;

        void Add(const KivPtr<RtpLink>& link) {
            Remove(link->GetVid());
            const std::lock_guard lock(m_mutex);
            m_links.push_back(link);
        }
        void Remove(uint8_t vid) {
            const std::lock_guard lock(m_mutex);
            std::erase_if(m_links, [&](const auto& link) { return link->GetVid() == vid; });
        }
        Links GetLinks() {
            const std::lock_guard lock(m_mutex);
            return m_links;
        }

        uint32_t AddRef() override { return ++m_references; }
        uint32_t Release() override {
            const uint32_t left = --m_references;
            if (left == 0) delete this;
            return left;
        }
        KivResult SendMediaData(const torva::KivEncodedUnit* unit) override {
            for (const KivPtr<RtpLink>& link : GetLinks()) link->SendMediaData(unit);
            return ZEL_S_OK;
        }
        void SetRecvSink(qrtp::IMediaDataRecvSink*) override {}

    private:
        ~Fork() = default;

        std::atomic<uint32_t> m_references{0};
        std::mutex m_mutex;
        Links m_links;
    };

    const KivPtr<Fork> m_fork{new Fork};
    const KivPtr<torva::IKivVideoSourceChannel> m_channel;
    std::map<uint8_t, Size> m_windows;  // by the viewers' VIDs
    bool m_has_new = false;
    bool m_sending = false;
    std::atomic<double> m_bandwidth{4e6};
    double m_estimate = 4e6;
    uint64_t m_next_report = 0;
};
