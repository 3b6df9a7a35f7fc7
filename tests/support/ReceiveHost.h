/*
 * Plays the host's side of a receive channel: one sink records the pictures delivered, another
 * turns notifications into text, and helpers make a channel and reshape a sent unit. Pictures may
 * arrive on another thread, so the recorder guards its list with a mutex, and WaitFor sleeps until
 * enough have come. Hooks run inside the calls themselves and are read without a lock, so set them
 * before delivery starts.
 */
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "CKivVideoListenChannel.h"
#include "CallNotes.h"
#include "CodecSession.h"
#include "KivChannelParam.h"

// A host of receive channels as tests play it.
namespace kivtest {

// Keeps what it gets.
class PictureRecorder final : public CPnUnknown<IKivVideoDeliverer> {
public:
    struct Shown {
        KivVideoFormat format;
        Picture picture;
        KivSharedRegionRecord position;
        std::vector<KivRect> regions;
        std::vector<uint8_t> mask;
    };

    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        // Called without the lock, so a hook may use Count without deadlock. The picture is not in
        // the list yet.
        if (on_picture) on_picture(sample);
        Shown shown{};
        sample->GetVideoFormat(&shown.format);
        if (keeps && shown.format.video_type == zel::ZelI420) shown.picture = ReadSample(sample);
        sample->GetImsRectInfo(&shown.position);
        // Goes in as the room available and comes back as the number filled. With a result other
        // than ZEL_S_OK the list ends up empty.
        uint32_t count = 256;
        shown.regions.resize(count);
        if (sample->GetRecords(shown.regions.data(), &count) != ZEL_S_OK) count = 0;
        shown.regions.resize(count);
        uint32_t width = 0;
        uint32_t height = 0;
        if (const uint8_t* mask = sample->GetMask(&width, &height))
            shown.mask.assign(mask, mask + width * height);
        // Taken only now, since the slow reading above does not touch the list, and waiting
        // threads are held up just for the push.
        const std::lock_guard guard(lock);
        pictures.push_back(std::move(shown));
        changed.notify_all();
        return ZEL_S_OK;
    }
    bool WaitFor(size_t count) {
        std::unique_lock guard(lock);
        // Counts all pictures in the list, so those that came before the call are enough. After 20
        // seconds without them it gives false.
        return changed.wait_for(guard, std::chrono::seconds(20), [&] { return pictures.size() >= count; });
    }
    size_t Count() {
        const std::lock_guard guard(lock);
        return pictures.size();
    }

    std::mutex lock;
    std::condition_variable changed;
    std::vector<Shown> pictures;
    std::function<void(IKivVideoSample*)> on_picture;
    bool keeps = true;
};

// Writes down what it hears, in one text a call.
class ListenRecorder : public IKivVideoListenChannelNotifySink, public CallNotes {
public:
    KivResult OnRequestKeyFrame(uint32_t time_stamp, uint32_t, uint8_t, uint8_t* request) override {
        // The hook runs first, so it still sees the host_request of the call before.
        if (on_key_frame) on_key_frame(time_stamp);
        // Keeps the caller's pointer, not the byte, so it is usable only while that memory lives.
        host_request = request;
        return Note("key");
    }
    KivResult OnRenderBlocked(uint32_t, bool blocked, uint32_t) override {
        return Note("blocked " + std::to_string(blocked));
    }
    KivResult OnParsedNalUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint8_t, uint32_t) override {
        return Note("unit");
    }
    KivResult OnRenderIndication(uint32_t) override { return Note("indication"); }
    KivResult OnStreamNotify(uint32_t, uint32_t notice, uint32_t value) override {
        return Note("stream " + std::to_string(notice) + " " + std::to_string(value));
    }
    KivResult OnKeyFrameRequestTimeout() override { return Note("timeout"); }
    KivResult OnOcrResult(uint32_t, int32_t count, uint32_t request, const KivOcrRecord*) override {
        return Note("ocr " + std::to_string(count) + " " + std::to_string(request));
    }
    KivResult OnChannelEvent(uint32_t code, uint32_t) override { return Note("event " + std::to_string(code)); }
    KivResult OnVideoOverlapShareFramePos(const int32_t position[7], const int32_t*) override {
        return Note("position " + std::to_string(position[0]) + " " + std::to_string(position[2]));
    }
    KivResult OnDetectFlickering(bool flickering, uint32_t, uint32_t, uint32_t) override {
        return Note("flicker " + std::to_string(flickering));
    }

    std::function<void(uint32_t)> on_key_frame;
    uint8_t* host_request = nullptr;
};

// A unit as the receiver's stack completes it.
inline KivEncodedUnit AsReceived(const KivEncodedUnit& sent, uint32_t ssrc = 1) {
    KivEncodedUnit unit = sent;
    // Read from the sent unit, since the marker is cleared next: a marker of 1 arrives as
    // end_of_frame 1 and marker 0.
    unit.end_of_frame = sent.marker;
    unit.marker = 0;
    unit.temporal_id_valid = 1;
    unit.ntp_time_recovered = 1;
    unit.ssrc = ssrc;
    return unit;
}

// An initialised channel with one reference for the caller.
inline KivPtr<CKivVideoListenChannel> MakeListenChannel(uint32_t thread_mode = 1,
                                                        uint32_t codec_type = KIV_CODEC_H264,
                                                        uint32_t source_id = 500) {
    KivPtr<CKivVideoListenChannel> channel(new CKivVideoListenChannel(source_id, MakeAllocator()));
    // A failed Initialize marks the test as failed but does not stop it, so the channel is still
    // returned.
    EXPECT_EQ(channel->Initialize(zel::ZelI420, codec_type, thread_mode), ZEL_S_OK);
    return channel;
}

}  // namespace kivtest
