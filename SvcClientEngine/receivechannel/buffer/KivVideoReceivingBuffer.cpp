#include "KivVideoReceivingBuffer.h"

#include <algorithm>
#include <new>

#include "KivLog.h"
#include "KivSourceInfo.h"
#include "KivSourceTag.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr int32_t kMostHeldUp = 100;   // ms, before pictures are left out
constexpr uint64_t kLongestGap = 250;  // ms between pictures, even if decoding alone takes too long
constexpr size_t kMostTimeStamps = 91;

}  // namespace

KivVideoReceivingBuffer::KivVideoReceivingBuffer(bool screen_share,
                                                 std::shared_ptr<IKivVideoReceivingBufferSink> sink)
    : m_screen_share(screen_share), m_sink(std::move(sink)) {
    m_dropped_time_stamps.reserve(kMostTimeStamps);  // no host is there to hear that memory is short
}

KivResult KivVideoReceivingBuffer::Init(bool synchronous) {
    m_synchronous = synchronous;
    if (synchronous) return ZEL_S_OK;
    m_thread = CDecodeThread::Take(m_screen_share);
    if (!m_thread) return ZEL_E_OUTOFMEMORY;
    m_last_check = KivNowMs();
    m_thread->Add(weak_from_this());
    return ZEL_S_OK;
}

void KivVideoReceivingBuffer::Close(uint32_t limit_ms) {
    if (m_gate.Close(limit_ms) == CKivCallGate::End::kTimedOut) {
        KivLogThis(0, "KivVideoReceivingBuffer::Close, a frame takes more than ", limit_ms, " ms");
    }
}

KivResult KivVideoReceivingBuffer::ProcPacket(const KivPacketNode& node) {
    if (!node.data || node.length == 0) {
        KivLogEvery(60, 0, "KivVideoReceivingBuffer::ProcPacket, a unit without data");
        return ZEL_E_INVALIDARG;
    }
    KivResult result = ZEL_S_OK;
    try {
        std::lock_guard lock(m_mutex);
        AddUnit(node);
    } catch (const std::bad_alloc&) {
        result = ZEL_E_OUTOFMEMORY;
    }
    // There is no tick, so whatever the sink held back and takes now goes with this unit.
    while (m_synchronous && DeliverReadyFrame()) {
    }
    return result;
}

void KivVideoReceivingBuffer::AddUnit(const KivPacketNode& node) {
    CEncodedFrame* const frame = GetFrameOf(node.frame);
    if (!frame) {
        KivLogEvery(30, 1,
                    "KivVideoReceivingBuffer::ProcPacket buffer is overwhelmed! Possible reason: decoder poor "
                    "performance; decoder thread block ...",
                    GetTag());
        return;
    }
    if (frame->IsComplete()) {
        KivLogEvery(30, 1, "KivVideoReceivingBuffer::ProcPacket different frame sharing same timestamp ",
                    node.frame.time_stamp, " RTPTimestamp ", node.frame.rtp_time_stamp, " node sequence ",
                    node.frame.sequence_number, GetTag());
        return;
    }
    const uint64_t before = frame->GetBytes().size();
    frame->PushLayer(node, kMostBytes - m_bytes);
    m_bytes += frame->GetBytes().size() - before;
}

// Null: there is no place for a new one.
CEncodedFrame* KivVideoReceivingBuffer::GetFrameOf(const KivFrameInfo& info) {
    if (m_count != 0) {
        const KivFrameInfo& last = m_frames[m_count - 1]->GetInfo();
        if (last.csi == info.csi && last.rtp_time_stamp == info.rtp_time_stamp)
            return m_frames[m_count - 1].get();
    }
    if (m_count >= m_max_frame_count) return nullptr;
    if (m_count == m_frames.size()) m_frames.push_back(std::make_unique<CEncodedFrame>());
    CEncodedFrame* const frame = m_frames[m_count++].get();
    m_peak_count = std::max(m_peak_count, m_count);
    frame->Begin(info);
    return frame;
}

// One frame a tick, and what a thread that came late owes.
void KivVideoReceivingBuffer::OnTick(uint32_t ticks, int32_t held_up) {
    const uint64_t now = KivNowMs();
    if (now - m_last_check > 1000 || m_stall_count >= 2) {
        m_last_check = now;
        CheckOccupancy();
    }
    m_held_up = std::max(m_held_up + held_up, 0);
    m_skips |= m_held_up > kMostHeldUp;
    while (DeliverReadyFrame()) {
        if (!m_keep_delivering && !m_skips && --ticks == 0) return;
        if (KivNowMs() - now >= CDecodeThread::kTickMs) return;  // other channels wait for this thread, too
        m_held_up = std::max(m_held_up - static_cast<int32_t>(CDecodeThread::kTickMs), 0);
    }
    m_held_up = 0;
    m_skips = false;
}

void KivVideoReceivingBuffer::OnConsumed(uint64_t microseconds) {
    if (!m_thread || microseconds == 0) return;
    m_thread->OnHeldUp(microseconds);
    m_last_consumed = KivNowMs();
}

bool KivVideoReceivingBuffer::IsOvertaken() const {
    if (!m_skips || KivNowMs() - m_last_consumed >= kLongestGap) return false;
    const std::lock_guard lock(m_mutex);
    return m_count > 1 && m_frames[1]->IsComplete();
}

// True: a frame has left.
bool KivVideoReceivingBuffer::DeliverReadyFrame() {
    const CKivCallGate::Call call(m_gate);
    CEncodedFrame* const frame = call ? GetReadyFrame() : nullptr;
    if (!frame || !m_sink->OnFrameReady(*this, *frame)) return false;
    std::lock_guard lock(m_mutex);
    Remove(0);
    ++m_decoded;
    return true;
}

// The oldest frame, once it gets no more units and is old enough.
CEncodedFrame* KivVideoReceivingBuffer::GetReadyFrame() {
    std::lock_guard lock(m_mutex);
    while (m_count > 1 && m_frames[0]->GetLayers().empty()) Drop(0);
    if (m_count == 0) return nullptr;
    CEncodedFrame* const frame = m_frames[0].get();
    if (!frame->IsComplete() && m_count == 1) return nullptr;
    const uint32_t age = static_cast<uint32_t>(KivNowMs()) - frame->GetInfo().arrival_time;
    if (age < m_min_buffer_time) return nullptr;
    if (!frame->IsComplete()) {
        KivLogEvery(
            30, 1,
            "KivVideoReceivingBuffer::GetFirstReadyFrame, Although the first frame hasn't been ready, it "
            "still need to be got, timeStamp = ",
            frame->GetInfo().time_stamp, ", frameNum = ", m_count, GetTag());
    }
    return frame;
}

void KivVideoReceivingBuffer::Remove(size_t index) {
    const auto frame = m_frames.begin() + static_cast<ptrdiff_t>(index);
    m_bytes -= (*frame)->GetBytes().size();
    (*frame)->Clear();
    std::rotate(frame, frame + 1, m_frames.begin() + static_cast<ptrdiff_t>(m_count));
    --m_count;
}

void KivVideoReceivingBuffer::Drop(size_t index) {
    Remove(index);
    ++m_dropped;
    ++m_dropped_total;
}

void KivVideoReceivingBuffer::CheckOccupancy() {
    std::lock_guard lock(m_mutex);
    const size_t count = m_count;
    const uint64_t limit = m_max_frame_count;
    if (count >= limit / 2 || m_stall_count >= 2) DropFramesExceptReference();
    if (count >= limit * 3 / 4 || m_stall_count >= 15) DropFramesUpToKeyFrame();
    m_stall_count = 0;

    const uint32_t frames = m_dropped + m_decoded;
    m_drop_ratio = frames != 0 ? static_cast<float>(m_dropped) / static_cast<float>(frames) : 0;
    m_dropped = m_decoded = 0;

    // After a burst, what is spare goes back to the system bit by bit.
    m_quiet_checks = m_peak_count > 8 && count <= m_peak_count / 2 ? m_quiet_checks + 1 : 0;
    if (m_quiet_checks < 5) return;
    m_quiet_checks = 0;
    m_peak_count /= 2;
    if (m_frames.size() > m_peak_count) m_frames.resize(m_peak_count);
    KivLog(2, "KivVideoReceivingBuffer::OnTimeout clean frame list memory. Now peak frame list len is ",
           m_peak_count);
}

// Here and below the newest frame always stays.
void KivVideoReceivingBuffer::DropFramesExceptReference() {
    const size_t count = m_count;
    for (size_t i = 0; i + 1 < m_count;) {
        if (m_frames[i]->IsReference()) {
            ++i;
        } else {
            Drop(i);
        }
    }
    KivLog(2, "KivVideoReceivingBuffer::DropFramesExceptReference: list size is ", count, ", drop ",
           count - m_count, GetTag());
}

void KivVideoReceivingBuffer::DropFramesUpToKeyFrame() {
    const size_t count = m_count;
    while (m_count > 1 && !m_frames[0]->GetInfo().key_frame) {
        if (m_dropped_time_stamps.size() < kMostTimeStamps)
            m_dropped_time_stamps.push_back(m_frames[0]->GetInfo().rtp_time_stamp);
        Drop(0);
    }
    KivLogEvery(30, 1, "KivVideoReceivingBuffer::DropFramesUpToKeyFrame: list size is ", count, ", drop ",
                count - m_count, GetTag());
}

bool KivVideoReceivingBuffer::HasDroppedFrameBetween(uint32_t rtp_time_stamp, uint32_t last_rtp_time_stamp) {
    // Distances, as the time stamps wrap.
    const uint32_t distance = rtp_time_stamp - last_rtp_time_stamp;
    if (distance == 0 || distance > INT32_MAX) return false;
    std::erase_if(m_dropped_time_stamps,
                  [=](uint32_t dropped) { return static_cast<int32_t>(dropped - last_rtp_time_stamp) < 0; });
    const auto dropped =
        std::find_if(m_dropped_time_stamps.begin(), m_dropped_time_stamps.end(),
                     [=](uint32_t dropped) { return dropped - last_rtp_time_stamp <= distance; });
    if (dropped == m_dropped_time_stamps.end()) return false;
    m_dropped_time_stamps.erase(dropped);
    return true;
}

uint32_t KivVideoReceivingBuffer::GetFrameCount() const {
    std::lock_guard lock(m_mutex);
    return static_cast<uint32_t>(m_count);
}

const char* KivVideoReceivingBuffer::GetTag() const {
    return KivSourceTag(m_screen_share ? KIV_SOURCE_SHARE : KIV_SOURCE_VIDEO);
}

}  // namespace torva
