#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <cstdint>
#include <mutex>

#include "IKivVideoSourceChannel.h"
#include "KivEncodeParam.h"

namespace torva {

class IKivEncoder;

// What hosts and receivers want of the encoder, until the worker's next picture carries it out. Nobody who asks
// waits for a picture.
class CEncoderRequests {
public:
    static constexpr int32_t kReasons = 11;  // 9 and 10 are the encoder's own: another layer, unknown
    using Streams = std::bitset<kMaxEncodeStreams>;

    // False: a key frame has just answered it. `rtp_time_stamp` is the picture that the receiver was at.
    bool ForceKeyFrame(int32_t stream, bool force, uint32_t rtp_time_stamp, int32_t reason);
    void PostRecoveryRequest(const uint8_t* request);  // 16 bytes
    void PostMarkFeedback(const uint8_t* feedback);    // 12 bytes
    void PostDataDrop(const KivDataDropInfo& info);

    // The worker: whether streams may begin anew with this picture. H.264 pictures are numbered from the last
    // key frame on: who loses one that directly follows another takes the next picture for intact. So one of
    // the base layer comes in between, or any where that takes longer than half a second.
    bool MayBeginAnew();
    void ExpectKeyFrames();  // the next pictures are some in any case, so nobody has to wait
    // Takes the requests that are due, each stream's at most once in `gap_ms` unless it is forced.
    Streams TakeKeyFrames(int32_t streams, uint32_t gap_ms);
    Streams TakeAllKeyFrames(int32_t streams);
    bool HasMessages() const { return m_has_messages; }
    void DeliverMessages(IKivEncoder& encoder);

    // The encoder's reports
    void OnPictureCoded(int32_t stream, bool key_frame, uint32_t temporal_id, uint32_t rtp_time_stamp);
    // Why the stream's next key frame comes, or that of each of so many streams.
    void SetReason(int32_t stream, int32_t reason);
    void SetReasons(int32_t streams, int32_t reason);
    struct Reasons {
        std::bitset<kReasons> counted;
        int32_t told;
    };
    Reasons TakeReasons(int32_t stream);

private:
    struct Stream {
        bool pending = false;
        bool forced = false;
        uint64_t last_asked = 0;           // ms: when the encoder was last asked for a key frame
        uint32_t last_rtp_time_stamp = 0;  // of the last key frame; 0: none yet
        std::bitset<kReasons> wanted;      // why requests wait
        std::bitset<kReasons> coming;      // why the next key frame comes
    };
    struct Message {
        enum Kind { kRecoveryRequest, kMarkFeedback, kDataDrop } kind;
        std::array<uint32_t, 4> words;
    };

    void Take(Stream& stream, uint64_t now);
    void Post(Message::Kind kind, const void* data, size_t length);

    std::atomic<bool> m_has_messages{false};
    std::mutex m_mutex;  // guards all below
    std::array<Stream, kMaxEncodeStreams> m_streams;
    Streams m_begun;                     // whose last picture of the base layer is a key frame
    uint64_t m_wait_ends = 0;            // ms: until when they hold up others; 0: nobody has asked yet
    std::array<Message, 16> m_messages;  // the oldest give way
    uint32_t m_first_message = 0;
    uint32_t m_message_count = 0;
};

}  // namespace torva
