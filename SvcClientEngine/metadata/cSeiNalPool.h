#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace torva {

// Keeps units with metadata by the time stamp of their frame, from its arrival until it leaves the decoder.
// Usable from any thread.
class cSeiNalPool {
public:
    static constexpr uint32_t kSlots = 30;

    // A full pool forgets all but the units of the newest time stamp, and drops the unit if that frees nothing.
    void putSeiBufInPool(std::span<const uint8_t> unit, uint32_t codec_type, uint32_t time_stamp);
    // Copies the unit, which stays in the pool. False when there is none.
    bool getSeiBufInPool(std::vector<uint8_t>& unit, uint32_t& codec_type, uint32_t time_stamp);
    // All units of the time stamp. A full pool without it is emptied: its frames were lost.
    void removeSeiBufInPool(uint32_t time_stamp);
    // Gives the memory back, too.
    void Clear();

private:
    struct Slot {
        std::vector<uint8_t> unit;
        uint32_t codec_type = 0;
        uint32_t time_stamp = 0;
        bool in_use = false;
    };

    Slot* Find(uint32_t time_stamp);
    Slot* FreeSlot();

    std::mutex m_lock;
    std::array<Slot, kSlots> m_slots;  // guarded by m_lock, as the next
    uint32_t m_last_time_stamp = 0;
};

}  // namespace torva
