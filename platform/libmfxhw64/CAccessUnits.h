#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// Cuts a stream that comes in pieces of any length into access units.
class CAccessUnits {
public:
    struct Unit {
        std::vector<uint8_t> bytes;
        uint64_t time_stamp;  // of the piece that it began in
    };

    void Append(std::span<const uint8_t> piece, uint64_t time_stamp);
    // The last one ends when the next begins, or when it is known to be `complete`.
    std::optional<Unit> Take(bool complete);
    void Clear() { m_bytes.clear(); }

private:
    std::vector<uint8_t> m_bytes;
    uint64_t m_timeStamp = 0;      // of the first unit
    uint64_t m_lastTimeStamp = 0;  // of the last piece
};
