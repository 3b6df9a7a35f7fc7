#pragma once

#include <cstdint>
#include <span>
#include <vector>

// The metadata that waits for a picture, as ready OBUs. Of each type and identifier only the newest does.
class CMetadataUnits {
public:
    void Add(uint32_t type, std::span<const uint8_t> payload);
    void Clear() { m_units.clear(); }

    struct Unit {
        uint32_t type;
        std::vector<uint8_t> identifier;  // the payload's head, where there is more than that
        std::vector<uint8_t> bytes;
    };
    const std::vector<Unit>& Get() const { return m_units; }

private:
    std::vector<Unit> m_units;
};
