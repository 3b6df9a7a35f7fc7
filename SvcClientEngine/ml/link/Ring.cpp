#include "Ring.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace ipc {

struct ring::list {
    int32_t head;
    int32_t tail;
    uint8_t flag;
    uint8_t reserved[3];
};

struct ring::header {
    list free;
    list used;
};

struct ring::link {
    int32_t next;
    int32_t prev;
    int32_t index;
};

namespace {

constexpr int32_t kNone = -1;
constexpr size_t kPacketHeader = 40;
constexpr size_t kLongestName = 1023;
using Clock = std::chrono::steady_clock;

// The other process may write at any moment, whatever the lists' flags say.
int32_t Load(int32_t& value) {
    return std::atomic_ref(value).load();
}
void Store(int32_t& value, int32_t now) {
    std::atomic_ref(value).store(now);
}
bool Exchange(int32_t& value, int32_t expected, int32_t now) {
    return std::atomic_ref(value).compare_exchange_strong(expected, now);
}

std::string NameObject(const std::string& name, const char* ending) {
    return (name + ending).substr(0, kLongestName);
}

}  // namespace

// A list's flag, taken as a lock: both sides change head and tail, and one that takes the only element while
// the other appends would lose it. The other side may not know this use, or have died with the flag set, so
// there is an end to waiting.
class ring::list_lock {
public:
    list_lock(list& locked, bool& waits) : m_flag(locked.flag) {
        if (m_flag.exchange(1) == 0 || !waits) return;
        // A busy system that keeps this thread from looking may keep the other side from going on, so of a long
        // pause only the beginning counts.
        constexpr Clock::duration kLongest = std::chrono::milliseconds(50),
                                  kPause = std::chrono::milliseconds(2);
        auto last = Clock::now();
        for (Clock::duration waited{}; waited < kLongest;) {
            std::this_thread::yield();
            if (m_flag.exchange(1) == 0) return;
            const auto now = Clock::now();
            waited += std::min(now - std::exchange(last, now), kPause);
        }
        waits = false;
    }
    ~list_lock() { m_flag.exchange(0); }

private:
    std::atomic_ref<uint8_t> m_flag;
};

ring::ring(role own, uint32_t slots, uint32_t packet_size)
    : m_role(own), m_slots(static_cast<int32_t>(slots)), m_packet_size(packet_size) {
    static_assert(sizeof(header) == 24 && sizeof(link) == 12 && offsetof(header, used) == 12);
}

ring::~ring() {
    close();
}

bool ring::open(const std::string& name) {
    const auto make_event = [&](const char* ending) {
        return CreateEventA(nullptr, FALSE, FALSE, NameObject(name, ending).c_str());
    };
    const std::string memory = NameObject(name, "_shm");
    const size_t size = sizeof(header) + static_cast<size_t>(m_slots) * (sizeof(link) + m_packet_size);
    m_available = make_event("_evt_avl");
    m_filled = make_event("_evt_fld");
    if (m_available && m_filled) {
        const auto map = [&] {
            if (m_mapping)
                m_view = static_cast<header*>(MapViewOfFile(m_mapping, FILE_MAP_ALL_ACCESS, 0, 0, size));
        };
        m_mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, memory.c_str());
        map();
        if (m_view) return true;
        if (m_mapping) CloseHandle(m_mapping);
        m_mapping = CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0,
                                       static_cast<DWORD>(size), memory.c_str());
        map();
        if (m_view) initialise();
    }
    if (!m_view) close();
    return m_view != nullptr;
}

void ring::close() {
    interrupt();
    if (m_view) UnmapViewOfFile(m_view);
    for (const HANDLE handle : {m_mapping, m_filled, m_available})
        if (handle) CloseHandle(handle);
    m_view = nullptr;
    m_mapping = m_filled = m_available = nullptr;
}

void ring::interrupt() {
    if (m_stopped.exchange(true)) return;
    if (m_filled) SetEvent(m_filled);
    if (m_available) SetEvent(m_available);
}

void ring::initialise() {
    for (int32_t i = 0; i < m_slots; i++) {
        Store(link_of(i).next, i + 1 < m_slots ? i + 1 : kNone);
        Store(link_of(i).prev, i - 1);
        Store(link_of(i).index, i);
    }
    const auto fill = [](list& one, int32_t head, int32_t tail) {
        Store(one.head, head);
        Store(one.tail, tail);
        std::atomic_ref(one.flag).store(0);
    };
    fill(m_view->free, 0, m_slots - 1);
    fill(m_view->used, kNone, kNone);
}

void ring::reset() {
    if (m_view) initialise();
}

ring::link& ring::link_of(int32_t slot) const {
    return reinterpret_cast<link*>(m_view + 1)[slot];
}

uint8_t* ring::packet(int32_t slot) const {
    auto* const packets = reinterpret_cast<uint8_t*>(&link_of(m_slots));
    return packets + static_cast<size_t>(slot) * m_packet_size + kPacketHeader;
}

int32_t ring::take_head(list& from) {
    const list_lock lock(from, m_waits_for_lock);
    const int32_t head = Load(from.head);
    if (!is_slot(head)) return kNone;
    Exchange(from.tail, head, kNone);  // it was the only one
    const int32_t next = Load(link_of(head).next);
    return Exchange(from.head, head, is_slot(next) ? next : kNone) ? head : kNone;
}

void ring::push_tail(list& to, int32_t slot) {
    const list_lock lock(to, m_waits_for_lock);
    const int32_t tail = Load(to.tail);
    Store(link_of(slot).next, kNone);
    Store(link_of(slot).prev, tail);
    Exchange(to.head, kNone, slot);  // it was empty
    if (Exchange(to.tail, tail, slot) && is_slot(tail)) Store(link_of(tail).next, slot);
}

// Signals may come without a slot, so the time is that of the whole call.
int32_t ring::take(list header::*from, HANDLE changed, uint32_t milliseconds) {
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    for (;;) {
        const int32_t slot = take_head(m_view->*from);
        if (slot != kNone || m_stopped) return slot;
        DWORD left = INFINITE;
        if (milliseconds != INFINITE) {
            const auto rest = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
            if (rest <= 0) return kNone;
            left = static_cast<DWORD>(rest);
        }
        if (WaitForSingleObject(changed, left) != WAIT_OBJECT_0) return kNone;
    }
}

int32_t ring::take_free(uint32_t milliseconds) {
    if (m_role != role::writer || !m_view || m_stopped) return kNone;
    return take(&header::free, m_available, milliseconds);
}

void ring::publish(int32_t slot) {
    push_tail(m_view->used, slot);
    SetEvent(m_filled);
}

int32_t ring::take_filled(uint32_t milliseconds) {
    if (m_role != role::reader || !m_view) return kNone;
    return take(&header::used, m_filled, milliseconds);
}

void ring::give_back(int32_t slot) {
    push_tail(m_view->free, slot);
    SetEvent(m_available);
}

}  // namespace ipc
