#pragma once

#include <mutex>
#include <vector>

#include "CKivHostLink.h"
#include "CPnUnknown.h"
#include "IKivTranscoder.h"
#include "IKivVideoTransport.h"
#include "KivVideoFormat.h"

namespace torva {

// Takes encoded units to the host. The send channel hands them out with its encoder lock held, and the host may
// hold a lock of its own that it takes in its sink, while it waits for that one. So they wait here until
// somebody without a lock hands them out.
class CEncodedOutput final : public CPnUnknown<IKivVideoTransport> {
public:
    // On return no sink set before is being called any more, but for 1.2 s at most and the caller's own calls.
    void SetSink(IKivTranscoderSink* sink) { m_sink.Set(sink); }

    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override;
    // Calls the host, which may end the transcoder: the caller keeps a reference. One thread at a time does;
    // others leave what they have to it.
    void HandOut();

private:
    struct Unit {
        KivVideoFormat format;
        size_t begin;  // among the bytes
        uint32_t length;
        uint32_t flags;
    };
    struct Units {
        std::vector<Unit> units;
        std::vector<uint8_t> bytes;  // of all
    };

    CKivHostLink<IKivTranscoderSink> m_sink;
    std::mutex m_mutex;  // guards what waits, and whether somebody hands out
    Units m_waiting;
    bool m_handing_out = false;
    Units m_leaving;  // of whoever hands out
};

}  // namespace torva
