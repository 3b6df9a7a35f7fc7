#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace KivFuzz {

// An input as calls and what they take. Zeros lie behind its end.
class FuzzInput {
public:
    explicit FuzzInput(std::span<const uint8_t> data) : m_data(data) {}

    bool HasMore() const { return !m_data.empty(); }

    template <class Value>
    Value Take() {
        Value value{};
        const std::span<const uint8_t> bytes = TakeBytes(sizeof(value));
        if (!bytes.empty()) std::memcpy(static_cast<void*>(&value), bytes.data(), bytes.size());
        return value;
    }

    // Fewer at the end.
    std::span<const uint8_t> TakeBytes(size_t count) {
        const std::span<const uint8_t> bytes = m_data.first(std::min(count, m_data.size()));
        m_data = m_data.subspan(bytes.size());
        return bytes;
    }

    // Behind their number in two bytes.
    std::span<const uint8_t> TakeUnit() {
        const auto high = Take<uint8_t>();
        return TakeBytes(high << 8 | Take<uint8_t>());
    }

private:
    std::span<const uint8_t> m_data;
};

}  // namespace KivFuzz
