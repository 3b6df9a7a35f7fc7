#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>

#include "windows.h"

namespace ipc {

enum class role : uint32_t { reader = 0, writer = 1 };

// A ring of packets in memory that two processes share: one fills them, the other reads them in that order. Two
// named events tell of packets that were filled and of slots that are free again. Waits are by the real clock:
// the other process doesn't know a mock time. For one thread at a time, but for `interrupt`.
class ring {
public:
    ring(role own, uint32_t slots, uint32_t packet_size);
    ring(const ring&) = delete;
    ring& operator=(const ring&) = delete;
    ~ring();

    // Makes the memory, or takes it as it is if the other process has made it. Once for each object.
    bool open(const std::string& name);
    void interrupt();  // for good: all waits end, and nothing is written any more
    void reset();      // all slots are free again, whatever the other process does with them

    // For the writer: a free slot to fill, and then to publish. For the reader: the oldest filled slot, and
    // then to give back. Negative: there was none within that time.
    int32_t take_free(uint32_t milliseconds);
    void publish(int32_t slot);
    int32_t take_filled(uint32_t milliseconds);
    void give_back(int32_t slot);

    uint8_t* packet(int32_t slot) const;  // its payload

private:
    struct header;
    struct link;
    struct list;
    class list_lock;

    void initialise();
    void close();
    link& link_of(int32_t slot) const;
    bool is_slot(int32_t index) const { return index >= 0 && index < m_slots; }
    int32_t take_head(list& from);
    void push_tail(list& to, int32_t slot);
    int32_t take(list header::*from, HANDLE changed, uint32_t milliseconds);

    const role m_role;
    const int32_t m_slots;
    const uint32_t m_packet_size;  // with its header
    HANDLE m_available = nullptr;
    HANDLE m_filled = nullptr;
    HANDLE m_mapping = nullptr;
    header* m_view = nullptr;
    std::atomic<bool> m_stopped{false};
    bool m_waits_for_lock = true;
};

}  // namespace ipc
