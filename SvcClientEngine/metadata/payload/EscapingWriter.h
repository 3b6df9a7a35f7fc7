#pragma once

#include <cstdint>
#include <vector>

namespace torva {

// Appends the bytes of an H.264 unit, with a 03 wherever two zeros would else begin a start code.
class EscapingWriter {
public:
    explicit EscapingWriter(std::vector<uint8_t>& output) : m_output(output) {}

    void Put(uint8_t byte) {
        if (m_zeros == 2 && byte <= 3) {
            m_output.push_back(3);
            m_zeros = 0;
        }
        m_output.push_back(byte);
        m_zeros = byte == 0 ? m_zeros + 1 : 0;
    }

private:
    std::vector<uint8_t>& m_output;
    uint32_t m_zeros = 0;
};

}  // namespace torva
