#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <thread>
#include <utility>

#include "KivCatchNoMemory.h"
#include "Ring.h"
#include "ostra.h"

namespace ipc {

template <class T>
struct packet {
    uint8_t header[40];  // the host's
    T payload;
};

template <class Packet, uint32_t N>
class channel;

// A ring of one kind of message. They are filled and read where they lie.
template <class T, uint32_t N>
class channel<packet<T>, N> {
public:
    using message = T;
    static constexpr uint32_t slots = N;

    explicit channel(role own) : m_ring(own, N, sizeof(packet<T>)) {}
    ~channel() {
        if (m_destroyed) *m_destroyed = true;
    }

    bool open(const std::string& name) { return m_ring.open(name); }
    void interrupt() { m_ring.interrupt(); }
    void reset() { m_ring.reset(); }

    // What an earlier message left in the slot is still there. False: no slot got free within that time.
    template <class Fill>
    bool write(const Fill& fill, uint32_t milliseconds) {
        const int32_t slot = m_ring.take_free(milliseconds);
        if (slot < 0) return false;
        fill(*reinterpret_cast<T*>(m_ring.packet(slot)));
        m_ring.publish(slot);
        return true;
    }

    // The message may change while it is read; one for which there is no memory is lost. False: there was none
    // within that time. `use` may destroy the channel.
    template <class Use>
    bool read(const Use& use, uint32_t milliseconds) {
        const int32_t slot = m_ring.take_filled(milliseconds);
        if (slot < 0) return false;
        bool destroyed = false;
        m_destroyed = &destroyed;
        KivCatchNoMemory([&] { use(*reinterpret_cast<T*>(m_ring.packet(slot))); });
        if (destroyed) return true;
        m_destroyed = nullptr;
        m_ring.give_back(slot);
        return true;
    }

private:
    ring m_ring;
    bool* m_destroyed = nullptr;  // while a message is read
};

// Reads a channel on a thread of its own. For one thread at a time, and not for the one that reads.
template <class Channel>
class channel_reader {
public:
    using handler = std::function<void(typename Channel::message&)>;

    channel_reader() = default;
    channel_reader(const channel_reader&) = delete;
    channel_reader& operator=(const channel_reader&) = delete;
    ~channel_reader() { stop(); }

    void start(std::shared_ptr<Channel> source, handler use, uint32_t milliseconds) {
        stop();
        m_stop = false;
        m_channel = std::move(source);
        try {
            m_thread = std::thread([this, use = std::move(use), milliseconds] {
                zel_set_thread_name("scn-ipc");
                while (!m_stop) m_channel->read(use, milliseconds);
            });
        } catch (const std::exception&) {  // there is no thread, or no memory: nobody reads, and all else works
        }
    }
    // Ends the channel's waits for good.
    void stop() {
        m_stop = true;
        if (m_channel) m_channel->interrupt();
        if (m_thread.joinable()) m_thread.join();
        m_channel.reset();
    }

private:
    std::atomic<bool> m_stop{true};
    std::shared_ptr<Channel> m_channel;
    std::thread m_thread;
};

}  // namespace ipc
