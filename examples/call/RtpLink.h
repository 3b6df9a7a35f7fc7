#pragma once

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <utility>
#include <vector>

#include "KivClient.h"

// Stands in for a host's RTP stack and the network: carries one stream from a send channel to a receive
// channel, and requests for key frames back. On the way packets get lost, late and out of order. It has no
// thread: Run hands over what is due.
class RtpLink : public torva::IKivRtpChannel {
public:
    static constexpr uint32_t kPacketSize = 1200;
    struct Line {
        double loss = 0;       // share of the packets
        uint32_t resends = 0;  // of a lost packet, each a round trip later
        uint32_t delay_ms = 30;
        uint32_t jitter_ms = 15;
    };
    struct Traffic {  // since the link exists
        uint64_t packets = 0;
        uint64_t lost = 0;
        uint64_t bytes = 0;                        // of all units
        uint64_t last_sent = 0, last_arrived = 0;  // units; when
        uint32_t requests = 0;                     // for key frames
    };
    struct KeyFrameRequest {
        uint64_t due;
        uint32_t resolution_idx;
        uint32_t rtp_time_stamp;
    };

    // The receiver is known to the sender by `vid`.
    RtpLink(uint8_t vid, uint32_t ssrc, const Line& line) : m_vid(vid), m_ssrc(ssrc), m_line(line) {}

    uint8_t GetVid() const { return m_vid; }
    void SetLine(const Line& line) {
        const std::lock_guard lock(m_mutex);
        m_line = line;
    }
    Traffic GetTraffic() {
        const std::lock_guard lock(m_mutex);
        return m_traffic;
    }

    // `now`, in milliseconds, is also the time at which units are sent until the next call.
    void Run(uint64_t now) {
        const std::lock_guard handing_over(m_sink_mutex);
        while (std::optional<Unit> unit = TakeDue(now)) {
            if (m_sink) m_sink->OnRecvMediaData(&unit->record, &unit->number);
        }
    }

    // For the hosts: the receiver's asks, the sender's passes on to ForceKeyFrame what has arrived.
    void RequestKeyFrame(uint32_t rtp_time_stamp) {
        const std::lock_guard lock(m_mutex);
        if (m_line.loss >= 1) return;  // nothing comes through, either way
        ++m_traffic.requests;
        m_requests.push_back({m_now + m_line.delay_ms, m_resolution_idx, rtp_time_stamp});
    }
    std::optional<KeyFrameRequest> TakeKeyFrameRequest(uint64_t now) {
        const std::lock_guard lock(m_mutex);
        if (m_requests.empty() || m_requests.front().due > now) return std::nullopt;
        const KeyFrameRequest request = m_requests.front();
        m_requests.pop_front();
        return request;
    }

    uint32_t AddRef() override { return ++m_references; }
    uint32_t Release() override {
        const uint32_t left = --m_references;
        if (left == 0) delete this;
        return left;
    }

    // What the record points to is gone after this call, so the link keeps copies.
    KivResult SendMediaData(const torva::KivEncodedUnit* sent) override {
        const std::lock_guard lock(m_mutex);
        if (std::find(sent->vids, sent->vids + sent->vid_count, m_vid) == sent->vids + sent->vid_count) {
            return ZEL_S_OK;
        }
        m_resolution_idx = sent->resolution_idx;
        m_traffic.bytes += sent->length;
        m_traffic.last_sent = m_now;
        const uint64_t position = m_sent++;
        const std::optional<uint32_t> time = Travel(sent->length);
        if (!time) return ZEL_S_OK;
        Unit& unit = m_units[position];
        unit.arrival = m_now + *time;
        unit.number = static_cast<uint16_t>(position);
        unit.data.assign(sent->data, sent->data + sent->length);
        unit.record = *sent;
        unit.record.data = unit.data.data();
        unit.record.vids = &m_vid;
        unit.record.vid_count = 1;
        unit.record.csi = nullptr;
        unit.record.ssrc = m_ssrc;
        unit.record.end_of_frame = sent->marker;
        unit.record.temporal_id_valid = 1;
        return ZEL_S_OK;
    }

    // Waits for a unit that is being handed over, except in that very call.
    void SetRecvSink(qrtp::IMediaDataRecvSink* sink) override {
        const std::lock_guard handing_over(m_sink_mutex);
        m_sink = sink;
    }

protected:
    virtual ~RtpLink() = default;

private:
    struct Unit {
        torva::KivEncodedUnit record;
        std::vector<uint8_t> data;
        uint64_t arrival;
        uint16_t number;
    };

    // How long a unit takes until all its packets are there. Nothing: one got lost for good.
    std::optional<uint32_t> Travel(uint32_t length) {
        uint32_t longest = 0;
        for (uint32_t sent = 0; sent < length; sent += kPacketSize) {
            uint32_t time = m_line.delay_ms + m_random() % (m_line.jitter_ms + 1);
            for (uint32_t resends = 0; ++m_traffic.packets, IsLost(); ++resends) {
                if (resends == m_line.resends) return std::nullopt;
                time += 2 * m_line.delay_ms;
            }
            longest = std::max(longest, time);
        }
        return longest;
    }
    bool IsLost() {
        const bool lost = std::uniform_real_distribution<>(0, 1)(m_random) < m_line.loss;
        m_traffic.lost += lost;
        return lost;
    }
    // The next unit in order. For those missing before it, it waits as long as they can be late.
    std::optional<Unit> TakeDue(uint64_t now) {
        const std::lock_guard lock(m_mutex);
        m_now = now;
        if (m_units.empty()) return std::nullopt;
        const auto first = m_units.begin();
        const uint32_t patience = first->first == m_next ? 0 : m_line.jitter_ms;
        if (first->second.arrival + patience > now) return std::nullopt;
        m_next = first->first + 1;
        m_traffic.last_arrived = now;
        return std::move(m_units.extract(first).mapped());
    }

    const uint8_t m_vid;
    const uint32_t m_ssrc;
    std::atomic<uint32_t> m_references{0};

    // Held while a unit is handed over; taken before the other one.
    std::recursive_mutex m_sink_mutex;
    qrtp::IMediaDataRecvSink* m_sink = nullptr;

    std::mutex m_mutex;  // guards the rest
    Line m_line;
    Traffic m_traffic;
    uint64_t m_now = 0;
    uint64_t m_sent = 0;
    uint64_t m_next = 0;
    std::map<uint64_t, Unit> m_units;  // on their way, by their order
    uint32_t m_resolution_idx = 0;
    std::deque<KeyFrameRequest> m_requests;
    std::mt19937 m_random{7};
};
