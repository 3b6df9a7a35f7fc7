#pragma once

#include <cstddef>
#include <cstdint>

namespace torva {

// A report of the network side on what the uplink carries.
struct KivUplinkStat {
    uint32_t host_words[4];
    uint32_t bandwidth;  // bit/s; 0: not measured
    uint32_t reserved20;
    uint32_t byte_rate;  // bytes per second: growing past it counts at once
};
static_assert(sizeof(KivUplinkStat) == 28 && offsetof(KivUplinkStat, bandwidth) == 16);

}  // namespace torva
