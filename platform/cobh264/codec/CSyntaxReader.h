#pragma once

#include <cstdint>
#include <span>

#include "KivBitReader.h"

// Reads the syntax elements of parameter sets and slice headers from unescaped bytes. Behind the end, and after
// a value that cannot be, it has failed and gives zeros.
class CSyntaxReader {
public:
    explicit CSyntaxReader(std::span<const uint8_t> data) : m_reader(data) {}

    uint32_t Bits(uint32_t count) { return m_reader.Read(count); }
    bool Flag() { return Bits(1) != 0; }
    // Values beyond the limit cannot be.
    uint32_t Unsigned(uint32_t limit = UINT32_MAX) {
        uint32_t zeros = 0;
        while (!Flag()) {
            if (++zeros > 31 || Failed()) return Fail();
        }
        const uint32_t value = zeros == 0 ? 0 : (1u << zeros) - 1 + Bits(zeros);
        return value > limit ? Fail() : value;
    }
    int32_t Signed(int32_t limit = INT32_MAX) {
        const uint32_t code = Unsigned();
        const auto half = static_cast<int32_t>(code / 2);
        const int32_t value = code % 2 ? half + 1 : -half;
        return value > limit || value < -limit ? Fail() : value;
    }

    // Marks the data as damaged.
    int32_t Fail() {
        m_impossible = true;
        return 0;
    }

    size_t Position() const { return m_reader.Position(); }  // in bits
    bool Failed() const { return m_impossible || m_reader.Failed(); }

private:
    torva::KivBitReader m_reader;
    bool m_impossible = false;
};
