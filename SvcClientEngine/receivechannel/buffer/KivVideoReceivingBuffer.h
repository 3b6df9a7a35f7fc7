#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "CDecodeThread.h"
#include "CEncodedFrame.h"
#include "CKivCallGate.h"
#include "KivResult.h"

namespace torva {

class KivVideoReceivingBuffer;

class IKivVideoReceivingBufferSink {
public:
    // The oldest frame. True: it is done with, and the buffer takes it out; false: it is offered again at the
    // next tick. Called without a lock, on the decode thread or, synchronously, inside ProcPacket. The call may
    // close the buffer and give back its last reference.
    virtual bool OnFrameReady(KivVideoReceivingBuffer& buffer, CEncodedFrame& frame) = 0;

protected:
    ~IKivVideoReceivingBufferSink() = default;
};

// Collects received units into frames and hands these to the decode step, in order, on one of the decode
// threads that all channels share. When they pile up it drops those that others can do without.
//
// To be made by std::make_shared. Who calls ProcPacket holds a reference meanwhile, and no lock that the sink's
// call could need; the last reference is given back outside locks, too. A stream that starts anew gets a new
// buffer.
class KivVideoReceivingBuffer final : public std::enable_shared_from_this<KivVideoReceivingBuffer> {
public:
    static constexpr uint32_t kDefaultMaxFrameCount = 90;
    static constexpr uint64_t kMostBytes = 64 << 20;  // that wait, whatever the number of frames

    KivVideoReceivingBuffer(bool screen_share, std::shared_ptr<IKivVideoReceivingBufferSink> sink);

    // Once, before all else. Synchronous: frames are handed out inside ProcPacket, and none are dropped to
    // catch up.
    KivResult Init(bool synchronous);
    // No frame is handed out any more. Waits for a running call of the sink, but not for ever, unless made in
    // it.
    void Close(uint32_t limit_ms = kKivLongestCallMs);
    bool IsClosed() const { return m_gate.IsClosed(); }

    // Units come in order, from one thread at a time.
    KivResult ProcPacket(const KivPacketNode& node);

    // From any thread:
    void SetMaxFrameCount(uint32_t count) { m_max_frame_count = count; }
    void SetMinBufferTime(uint32_t milliseconds) { m_min_buffer_time = milliseconds; }
    uint32_t GetMaxFrameCount() const { return m_max_frame_count; }
    uint32_t GetFrameCount() const;  // with the one that the sink has
    uint32_t GetDroppedTotal() const { return m_dropped_total; }
    float GetDropRatio() const { return m_drop_ratio; }  // dropped ones among all frames, over the last second

    // For the sink, in its call:
    // How often in a row a frame came too late while others waited. From 2 on the buffer drops frames early,
    // from 15 on all up to the next key frame.
    void SetStallCount(uint32_t count) { m_stall_count = count; }
    // Whether the next frames follow in the same tick.
    void SetKeepDelivering(bool keep) { m_keep_delivering = keep; }
    // How long the consumers of its picture took.
    void OnConsumed(uint64_t microseconds);
    // Whether consumers, of this channel or of others on its thread, have made the frame late while a newer one
    // waits: its picture is needed for those that follow, but need not be shown.
    bool IsOvertaken() const;
    // Whether the buffer dropped a frame on the way from the last one to this one. Tells of each frame once.
    bool HasDroppedFrameBetween(uint32_t rtp_time_stamp, uint32_t last_rtp_time_stamp);

    // For the decode thread: that many ticks have passed since the last call, more than one if the thread is
    // late. Consumers made it late by `held_up` ms; less than 0: it catches up.
    void OnTick(uint32_t ticks, int32_t held_up);

private:
    bool DeliverReadyFrame();
    CEncodedFrame* GetReadyFrame();
    void CheckOccupancy();
    const char* GetTag() const;

    // With m_mutex held:
    void AddUnit(const KivPacketNode& node);
    CEncodedFrame* GetFrameOf(const KivFrameInfo& info);
    void Remove(size_t index);
    void Drop(size_t index);
    void DropFramesExceptReference();
    void DropFramesUpToKeyFrame();

    const bool m_screen_share;
    const std::shared_ptr<IKivVideoReceivingBufferSink> m_sink;
    bool m_synchronous = false;
    std::shared_ptr<CDecodeThread> m_thread;
    CKivCallGate m_gate;  // before the sink

    std::atomic<uint32_t> m_max_frame_count{kDefaultMaxFrameCount};
    std::atomic<uint32_t> m_min_buffer_time{0};
    std::atomic<uint32_t> m_dropped_total{0};
    std::atomic<float> m_drop_ratio{0};

    mutable std::mutex m_mutex;  // guards these four, but not what is in the oldest frame while the sink has it
    // The first m_count wait, oldest first; behind them the spare ones, the one used last in front.
    std::vector<std::unique_ptr<CEncodedFrame>> m_frames;
    size_t m_count = 0;
    size_t m_peak_count = 0;
    uint64_t m_bytes = 0;  // of the frames that wait

    // Used only by the thread that hands out frames.
    uint64_t m_last_check = 0;    // ms
    uint32_t m_quiet_checks = 0;  // in a row, with at most half the peak
    uint32_t m_dropped = 0;       // since the last check
    uint32_t m_decoded = 0;
    uint32_t m_stall_count = 0;
    bool m_keep_delivering = false;
    int32_t m_held_up = 0;                        // ms by which consumers have made the oldest frame late
    bool m_skips = false;                         // consumers are too slow: from then until no frame waits
    uint64_t m_last_consumed = 0;                 // ms
    std::vector<uint32_t> m_dropped_time_stamps;  // RTP
};

}  // namespace torva
