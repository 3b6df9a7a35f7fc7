#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "CKivHostLink.h"
#include "IKivVideoSourceChannelNotifySink.h"

namespace torva {

// What the host is to be told. Anybody tells, also with locks held; whoever holds none hands it out. Until
// there is a sink all waits for it: bandwidths and the like are only told when they change.
class CHostNotifier {
public:
    using Notice = std::function<void(IKivVideoSourceChannelNotifySink&)>;

    // Of one kind only the last notice waits. It owns what it points to.
    enum Kind : uint32_t {
        kThroughput,
        kResolution,
        kFrameRate,
        kMaxFrameRate,
        kInputFrameRate,
        kEncodedParameter,
        kRequiredBandwidth,
        kCaptureFormat,
        kMinutePassed,
        kContentType,
        kDenoiseBypassed,
        kAV1RGBEncoding,
        kShareDpcStatus,
        kBitRates,
        kKeyFrameStatistics,
        kEncoderFailure,
        kSourceTooSmall,
        kStreamBandwidth,
        kEncodeLimit,
    };

    void SetSink(IKivVideoSourceChannelNotifySink* sink);  // throws without memory, and changes nothing
    void DropSink() { m_sink.Drop(); }                     // as CKivHostLink does
    bool HasSink() const { return m_has_sink; }

    void Tell(Kind kind, Notice notice);
    // The order is kept, however many threads hand out: one does so for all.
    void HandOut();

private:
    struct Entry {
        Kind kind;
        Notice notice;
    };

    CKivHostLink<IKivVideoSourceChannelNotifySink> m_sink;
    std::atomic<bool> m_has_sink{false};
    std::atomic<bool> m_any{false};  // so that nobody takes the lock for nothing
    std::mutex m_mutex;              // guards all below
    std::vector<Entry> m_waiting;
    bool m_handing_out = false;
};

}  // namespace torva
