/*
 * Surrounds a send channel with what it needs and records what it does. Pictures enter through
 * SendCall::Deliver, encoded units come back to RtpStack, which joins them into pictures for each
 * receiver, and NotifyRecorder turns the channel's notices into text. SetViewers and SetUplink
 * tell the channel who watches and how much bandwidth there is, and DrawNumber and ReadNumber let
 * a test recognise a picture after coding. The stack's maps are shared between threads under its
 * lock, which is still held when on_unit runs, so that callback must not lock it again.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "CKivVideoSourceChannel.h"
#include "CallNotes.h"
#include "CodecSession.h"
#include "IKivRtpChannel.h"
#include "KivChannelParam.h"
#include "KivSubscribedStreams.h"
#include "KivUplinkStat.h"

// A host of send channels as tests play it: an RTP stack, a notify sink and numbered pictures.
namespace kivtest {

// A number in the picture's top rows that survives scaling and coding: 16 fields, black or white.
inline void DrawNumber(Picture& picture, uint32_t number) {
    // Field i, counted from the left, is white if bit i is set. At a width of 320 the fields are
    // squares of 20 pixels, and the number 5 makes fields 0 and 2 white. Bits above the sixteenth
    // are lost, and a picture narrower than 16 gets no number.
    const int side = picture.width / 16;
    for (int y = 0; y < side; ++y) {
        uint8_t* const row = &picture.data[y * picture.width];
        for (int i = 0; i < 16; ++i) std::fill_n(row + i * side, side, number >> i & 1 ? 235 : 16);
    }
}

inline uint32_t ReadNumber(const Picture& picture) {
    const int side = picture.width / 16;
    uint32_t number = 0;
    for (int i = 0; i < 16; ++i) {
        // Looks at the middle of each field, away from edges that scaling and coding blur: at a
        // width of 320 that is row 10 and columns 10, 30, 50 and so on. The threshold lies about
        // halfway between 16 and 235.
        number |= uint32_t{picture.data[side / 2 * picture.width + i * side + side / 2] > 125} << i;
    }
    return number;
}

// Takes units and puts them together for each receiver. It holds a lock of its own while it is called.
class RtpStack final : public IKivRtpChannel {
public:
    struct Received {
        uint32_t time_stamp;
        uint32_t rtp_time_stamp;
        uint32_t resolution_idx;
        uint8_t key_picture;
        uint8_t quarter_turns;
        uint32_t codec;
        Bytes bytes;  // H.264 with start codes
    };

    uint32_t AddRef() override { return ++references; }
    // Counts down without deleting anything, since the stack belongs to whoever declared it. A
    // test can read `references` to see what is still held.
    uint32_t Release() override { return --references; }
    void UpdateVideoCodecType(uint8_t vid, KivRtpCodec codec) override {
        {
            const std::lock_guard guard(lock);
            codecs[vid] = codec;
        }
        // Called after the lock is released, unlike on_unit, so this callback may take the lock
        // and read `codecs`.
        if (on_codec) on_codec();
    }
    KivResult SendMediaData(const KivEncodedUnit* unit) override {
        const std::lock_guard guard(lock);
        ++units;
        bytes += unit->length;
        // One unit may serve several receivers, and each of them gets a copy of its own.
        for (int i = 0; i < unit->vid_count; ++i) {
            std::vector<Received>& pictures = received[unit->vids[i]];
            Received& open = this->open[unit->vids[i]];
            open.time_stamp = unit->time_stamp;
            open.rtp_time_stamp = unit->rtp_time_stamp;
            open.resolution_idx = unit->resolution_idx;
            // Gathered over the units of a picture, so one key unit marks the whole picture. The
            // fields around it keep what the last unit said.
            open.key_picture |= unit->key_picture;
            open.quarter_turns = unit->has_rotation ? unit->rotation : 0;
            open.codec = unit->codec;
            const uint8_t start_code[]{0, 0, 0, 1};
            // H.264 units arrive without start codes, and a decoder needs them to tell the units
            // apart in the joined bytes. AV1 data is appended as it is.
            if (unit->codec != KIV_RTP_AV1) open.bytes.insert(open.bytes.end(), start_code, start_code + 4);
            open.bytes.insert(open.bytes.end(), unit->data, unit->data + unit->length);
            // The marker ends a picture. The exchange leaves an empty entry behind, so neither the
            // key flag nor the bytes leak into the next picture.
            if (unit->marker) pictures.push_back(std::exchange(open, {}));
        }
        if (on_unit) on_unit(*unit);
        return ZEL_S_OK;
    }
    void SetRecvSink(qrtp::IMediaDataRecvSink* sink) override { recv_sink = sink; }

    std::mutex lock;
    std::atomic<int> references{0};
    std::map<uint8_t, std::vector<Received>> received;  // complete pictures
    std::map<uint8_t, Received> open;
    std::map<uint8_t, uint32_t> codecs;
    std::function<void(const KivEncodedUnit&)> on_unit;  // with the lock held
    std::function<void()> on_codec;
    qrtp::IMediaDataRecvSink* recv_sink = nullptr;
    // Atomic, so a test can read both totals without the lock. A unit counts once however many
    // receivers it has, and its added start code isn't counted.
    std::atomic<uint64_t> units = 0;
    std::atomic<uint64_t> bytes = 0;
};

// Writes down what it hears, in one text a call.
class NotifyRecorder : public IKivVideoSourceChannelNotifySink, public CallNotes {
public:
    KivResult OnSourceParameterChanged(uint32_t, uint32_t kind, uint64_t value) override {
        if (kind != KIV_SOURCE_CHANNEL_ENCODED_PARAMETER)
            return Note("source " + std::to_string(kind) + " " + std::to_string(value));
        {
            const std::lock_guard guard(lock);
            // For this kind the value is the address of a KivEncodeParam, which is copied while
            // the lock is held. For other kinds it is a plain number and goes into the note.
            param = *reinterpret_cast<const KivEncodeParam*>(value);
        }
        return Note("param " + std::to_string(param.mode_num));
    }
    KivResult OnRequiredBandwidthChanged(uint32_t minimum, uint32_t maximum, uint32_t subscribed) override {
        return Note("bandwidth " + std::to_string(minimum) + " " + std::to_string(maximum) + " " +
                    std::to_string(subscribed));
    }
    KivResult OnCaptureFormatChanged(const KivCameraCapability* format) override {
        return Note("capture " + std::to_string(format->width) + "x" + std::to_string(format->height));
    }
    KivResult OnMinutePassed() override { return Note("minute"); }
    KivResult OnContentTypeChanged(uint32_t type, uint64_t, uint32_t method) override {
        return Note("content " + std::to_string(type) + " " + std::to_string(method));
    }
    KivResult OnDenoiseBypassed(bool on) override { return Note("bypass " + std::to_string(on)); }
    KivResult OnAV1RGBEncoding(bool on) override { return Note("rgb " + std::to_string(on)); }
    KivResult OnNewShareDpcStatus(uint32_t status, uint64_t time) override {
        return Note("dpc " + std::to_string(status) + " " + std::to_string(time));
    }
    KivResult OnBitRates(uint32_t last_second, uint32_t average) override {
        return Note("rate " + std::to_string(last_second) + " " + std::to_string(average));
    }
    KivResult OnKeyFrameStatistics(uint32_t requests, uint32_t sent, uint32_t) override {
        return Note("keys " + std::to_string(requests) + " " + std::to_string(sent));
    }
    KivResult OnEncoderFailure(uint32_t code, uint32_t result) override {
        return Note("failure " + std::to_string(code) + " " + std::to_string(result));
    }
    KivResult NotifyStreamBandwidthChanged(uint32_t count, const KivStreamBandwidth*) override {
        return Note("streams " + std::to_string(count));
    }
    KivResult OnEncodeLimit(uint32_t subscribed, uint32_t encoded, uint32_t reason) override {
        return Note("limit " + std::to_string(subscribed) + " " + std::to_string(encoded) + " " +
                    std::to_string(reason));
    }

    // Take the lock to read it while the channel may still send notices.
    KivEncodeParam param{};  // what was told of the streams last
};

// Is shown each picture as the encoder gets it.
class Preview final : public CPnUnknown<IKivVideoDeliverer> {
public:
    explicit Preview(std::function<void(IKivVideoSample*)> look) : m_look(std::move(look)) {}
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        // Runs on the caller's thread and before the call returns, so a slow `look` holds up the
        // delivery. It must not be empty, or the call throws.
        m_look(sample);
        return ZEL_S_OK;
    }

private:
    const std::function<void(IKivVideoSample*)> m_look;
};

// A channel that was initialised, with one reference for the caller.
inline KivPtr<CKivVideoSourceChannel> MakeSourceChannel(KivVideoSourceType type = KIV_SOURCE_VIDEO,
                                                        uint32_t source_id = 1000, uint32_t app_type = 0) {
    KivPtr<CKivVideoSourceChannel> channel(new CKivVideoSourceChannel(source_id));
    // A failure is reported to the test but doesn't end it, so the channel is returned in that
    // case too.
    EXPECT_EQ(channel->Initialize(app_type, type), ZEL_S_OK);
    return channel;
}

struct Viewer {
    uint8_t vid;
    uint32_t width;
    uint32_t height;
    uint32_t bitrate;
    uint32_t frame_rate = 30;
    bool takes_av1 = false;  // beside H.264
};

// As a receiver with a window of that size subscribes.
inline KivSubscribedStreams Subscribe(const std::vector<Viewer>& viewers) {
    // Adds one entry for each viewer, in their order, so the list may not be longer than stStream
    // has room for. An empty list gives a subscription to nothing.
    KivSubscribedStreams streams{};
    for (const Viewer& viewer : viewers) {
        KivVideoEncCapability& entry = streams.stStream[streams.uNumStreams++];
        // H.264 profile 66 goes in the top byte and level 31 in the lowest, with the constraint
        // byte between them left at zero: 0x42001F.
        entry.uProfileLevelID = 66 << 16 | 31;
        // Counted in macroblocks of 16 by 16, each side rounded up: 1280x720 gives 80 * 45 = 3600,
        // and at 30 frames a second uMaxMBPS becomes 108000. A height of 180 counts as 12 rows.
        entry.uMaxFS = (viewer.width + 15) / 16 * ((viewer.height + 15) / 16);
        entry.uMaxMBPS = entry.uMaxFS * viewer.frame_rate;
        entry.uMaxFPS = viewer.frame_rate;
        entry.uMaxBitRate = viewer.bitrate;
        entry.aVids[0] = viewer.vid;
        entry.uNumVids = 1;
        // Without AV1 the fields below stay zero.
        if (!viewer.takes_av1) continue;
        entry.level = 8;
        entry.maxPicSize = viewer.width * viewer.height;
        // Widened before the multiplication, so that big pictures at high rates don't overflow 32
        // bits. 1280x720 at 30 gives 27648000.
        entry.MaxDecodeRate = uint64_t{entry.maxPicSize} * viewer.frame_rate;
    }
    return streams;
}

inline KivResult SetViewers(IKivVideoSourceChannel& channel, const std::vector<Viewer>& viewers) {
    KivSubscribedStreams streams = Subscribe(viewers);
    return channel.SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams));
}

inline KivResult SetUplink(IKivVideoSourceChannel& channel, uint32_t bandwidth) {
    const KivUplinkStat uplink{.host_words = {}, .bandwidth = bandwidth, .reserved20 = 0, .byte_rate = 0};
    return channel.UpdateUpLinkStat(&uplink, 1);
}

// A sending host on the mock clock: every picture is coded before the next one comes.
class SendCall {
public:
    explicit SendCall(KivVideoSourceType type = KIV_SOURCE_VIDEO, uint32_t source_id = 1000,
                      uint32_t app_type = 0) {
        channel = MakeSourceChannel(type, source_id, app_type);
        channel->SetNotifySink(&notices);
        channel->SetRTPChannel(&rtp);
        // Comes last, when the sink and the stack are in place, so whatever the channel reports
        // because of it is recorded.
        SetUplink(*channel, 8000000);
    }
    // Does not advance the clock.
    void Deliver(const Picture& picture, uint64_t now_ms) {
        // The time is cut to 32 bits, so it wraps after about 49 days of mock time. This
        // function's own reference to the sample ends with the statement.
        channel->DeliverImage(MakeSample(*m_pool, picture, static_cast<uint32_t>(now_ms)).Get());
    }

    // The channel is given the plain addresses of `rtp` and `notices`. They are declared before it
    // and so are destroyed after it; keep this order.
    RtpStack rtp;
    NotifyRecorder notices;
    KivPtr<CKivVideoSourceChannel> channel;

private:
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

}  // namespace kivtest
