/*
 * Plays a host's hardware decoder for the engine: a factory in the process state creates codecs
 * that decode with Judge and give intact pictures to the engine's sink. Access units go from
 * DecodeFrame either straight to Decode on the caller's thread or through a queue to the codec's
 * worker. The host object's switches steer its codecs, which keep a reference to it. Therefore
 * they are counted in m_alive, and the host's destructor waits until Destroy has brought that to
 * zero.
 */
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <thread>

#include "CPnUnknown.h"
#include "CallNotes.h"
#include "CodecSession.h"
#include "KivProcessState.h"
#include "SilentMediaCodec.h"

// Hardware decoders as hosts bring them.
namespace kivtest {

// A picture as such a decoder gives it.
class HostFrame final : public CPnUnknown<IPnUnknown> {
public:
    explicit HostFrame(KivPtr<IKivVideoSample> sample) : m_sample(std::move(sample)) {}
    // Under this id the caller gets the picture's sample, not an interface of the frame. The
    // temporary copy gives its reference away; the frame keeps its own.
    KivResult QueryInterface(const KivIid& iid, void** out) override {
        if (!(iid == zel::kHWMediaFrameIid)) return CPnUnknown::QueryInterface(iid, out);
        *out = KivPtr(m_sample).Detach();
        return ZEL_S_OK;
    }

private:
    const KivPtr<IKivVideoSample> m_sample;
};

// Registers the host's factory as long as it lives. Its decoders are FFmpeg's, and each notes what it is told.
class HostMediaCodecs final : public CallNotes {
public:
    enum class Thread { kCallers, kOwn };  // on which pictures come

    explicit HostMediaCodecs(Thread thread = Thread::kOwn) : m_thread(thread) {
        // Set before registering, because the factory captures nothing and finds its host here. A
        // second host at the same time would take over the pointer.
        s_current = this;
        Register([](const char* codec, zel::IHWMediaCodec** out, zel::IHWMediaCodecSink* sink) {
            EXPECT_STREQ(codec, "lumiform");
            EXPECT_NE(sink, nullptr);
            if (!s_current->has_none) *out = new Codec(*s_current);
        });
    }
    HostMediaCodecs(const HostMediaCodecs&) = delete;
    ~HostMediaCodecs() {
        // Done first, so that the engine no longer finds the factory while the wait goes on.
        Register(nullptr);
        WaitForEnd();
    }
    // Decoders may end on a thread of the engine's.
    void WaitForEnd() {
        std::unique_lock guard(lock);
        EXPECT_TRUE(m_ended.wait_for(guard, std::chrono::seconds(20), [&] { return m_alive == 0; }));
    }

    std::atomic<bool> has_none{false};
    std::atomic<bool> fails{false};  // each access unit
    std::atomic<bool> asks_for_key_frames{false};
    std::atomic<bool> repeats{false};  // the first picture, and takes no memory for it
    std::function<void(const zel::HWMediaCodecParamSets&)> on_sets;

private:
    class Codec final : public SilentMediaCodec {
    public:
        explicit Codec(HostMediaCodecs& host) : m_host(host) {
            const std::lock_guard guard(host.lock);
            ++host.m_alive;
            if (host.m_thread == Thread::kOwn) m_worker = std::thread([this] { Work(); });
        }

        KivResult SetSink(zel::IHWMediaCodecSink* sink) override {
            {
                const std::lock_guard guard(m_lock);
                m_sink = sink;
            }
            return m_host.Note(sink ? "sink" : "no sink");
        }
        // A size of 640x360 with one PPS is noted as "sets 640x360 1".
        KivResult SetParamSets(const zel::HWMediaCodecParamSets* sets) override {
            if (m_host.on_sets) m_host.on_sets(*sets);
            return m_host.Note("sets " + std::to_string(sets->width) + "x" + std::to_string(sets->height) +
                               " " + std::to_string(sets->pps_count));
        }
        KivResult SetFrameInfo(uint32_t time_stamp, uint32_t csi, uint32_t vid,
                               const KivViewInfo* view) override {
            return m_host.Note("info " + std::to_string(time_stamp) + " " + std::to_string(csi) + " " +
                               std::to_string(vid) + " " + std::to_string(view->control_id));
        }
        KivResult DecodeFrame(const uint8_t* data, uint32_t length, uint32_t time_stamp) override {
            if (m_host.fails) return 77;
            // m_last is null until a first picture has come out, so units up to then are decoded
            // as usual. Afterwards the old frame comes on the caller's thread, whatever the host's
            // Thread.
            if (m_host.repeats && m_last) return Deliver(*m_sink);
            // Copied, since a worker decodes it after this call has returned and the caller's
            // buffer may be gone.
            AccessUnit unit{.time_stamp = time_stamp, .bytes = Bytes(data, data + length)};
            if (!m_worker.joinable()) {
                Decode(unit);
                return ZEL_S_OK;
            }
            const std::lock_guard guard(m_lock);
            m_units.push_back(std::move(unit));
            m_changed.notify_all();
            return ZEL_S_OK;
        }
        // Waits for its thread, as hosts do.
        KivResult Destroy() override {
            // The counter is per thread, so this catches an engine that destroys a codec from
            // inside OnDecodedFrame. On the worker, join would then be waiting for its own thread.
            EXPECT_EQ(s_deliveries, 0);
            if (m_worker.joinable()) {
                {
                    const std::lock_guard guard(m_lock);
                    // Set under the lock, so that the worker can't miss it between its test and
                    // its sleep. The join comes after the unlock, because the worker needs the
                    // lock to wake.
                    m_ends = true;
                    m_changed.notify_all();
                }
                m_worker.join();
            }
            // Taken now, as m_host is gone after the delete. The count goes down last and under
            // the lock: once it is zero, the waiting destructor may end the host.
            HostMediaCodecs& host = m_host;
            delete this;
            host.Note("destroyed");
            const std::lock_guard guard(host.lock);
            --host.m_alive;
            host.m_ended.notify_all();
            return ZEL_S_OK;
        }

    private:
        void Work() {
            std::unique_lock guard(m_lock);
            while (true) {
                m_changed.wait(guard, [&] { return m_ends || !m_units.empty(); });
                // Units still in the queue are dropped.
                if (m_ends) return;
                const AccessUnit unit = std::move(m_units.front());
                m_units.pop_front();
                // Decoding without the lock lets DecodeFrame queue more units meanwhile, and lets
                // the sink call SetSink without a deadlock.
                guard.unlock();
                Decode(unit);
                guard.lock();
            }
        }
        void Decode(const AccessUnit& unit) {
            const std::optional<Picture> picture = m_judge.Decode(unit.bytes);
            zel::IHWMediaCodecSink* sink = nullptr;
            {
                const std::lock_guard guard(m_lock);
                sink = m_sink;
            }
            if (!sink) return;
            // Comes before the test for a picture, so a unit that yields none asks too.
            if (m_host.asks_for_key_frames) sink->OnRequestKeyFrame(1);
            if (!picture) return;
            m_last = KivPtr(new HostFrame(MakeSample(*m_pool, *picture, unit.time_stamp)));
            EXPECT_EQ(Deliver(*sink), ZEL_S_OK);
        }
        KivResult Deliver(zel::IHWMediaCodecSink& sink) {
            ++s_deliveries;
            const KivResult result = sink.OnDecodedFrame(m_last.Get());
            --s_deliveries;
            return result;
        }

        static inline thread_local int s_deliveries = 0;  // of any decoder, that this thread is in
        HostMediaCodecs& m_host;
        const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
        Judge m_judge;
        KivPtr<HostFrame> m_last;
        std::mutex m_lock;  // guards what follows
        std::condition_variable m_changed;
        std::deque<AccessUnit> m_units;
        zel::IHWMediaCodecSink* m_sink = nullptr;
        bool m_ends = false;
        std::thread m_worker;
    };

    static void Register(HWMediaCodecFactory factory) {
        KivProcessState& state = KivGetProcessState();
        const std::lock_guard guard(state.hw_media_codec_lock);
        state.hw_media_codec_factory = factory;
    }

    static inline HostMediaCodecs* s_current = nullptr;
    const Thread m_thread;
    int m_alive = 0;
    std::condition_variable m_ended;
};

}  // namespace kivtest
