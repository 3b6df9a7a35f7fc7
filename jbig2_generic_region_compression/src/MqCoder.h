#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace kivLjbig2 {

// The adaptive binary arithmetic coder of ITU-T T.88 annex E. A context's byte is its state, plus 46 while its
// more probable symbol is 1; new contexts are 0.

struct MqState {
    uint16_t qe;
    uint8_t next_mps;
    uint8_t next_lps;
};
constexpr uint8_t kMqStates = 46;
extern const std::array<MqState, 2 * kMqStates> kMqTable;

constexpr uint32_t kMqHalf = 0x8000;  // the interval is kept at this or above

class MqEncoder {
public:
    explicit MqEncoder(std::span<uint8_t> output) : m_out(output.data()), m_end(m_out + output.size()) {}

    void Encode(uint8_t& context, uint32_t bit) {
        const MqState& state = kMqTable[context];
        const uint32_t qe = state.qe;
        m_a -= qe;
        if (bit == (context >= kMqStates)) {
            if (m_a & kMqHalf) {
                m_c += qe;
                return;
            }
            if (m_a < qe) {
                m_a = qe;
            } else {
                m_c += qe;
            }
            context = state.next_mps;
        } else {
            if (m_a < qe) {
                m_c += qe;
            } else {
                m_a = qe;
            }
            context = state.next_lps;
        }
        Renormalise();
    }

    // The same as `count` calls with bit 0.
    void EncodeZeros(uint8_t& context, uint32_t count) {
        while (count > 0) {
            if (context < kMqStates) {
                // Steps that only shrink the interval are taken at once.
                const uint32_t qe = kMqTable[context].qe;
                const uint32_t steps = std::min(count, (m_a - kMqHalf) / qe);
                m_a -= steps * qe;
                m_c += steps * qe;
                count -= steps;
                if (count == 0) return;
            }
            Encode(context, 0);
            --count;
        }
    }

    // Ends the stream with a marker. Returns its end, or null when the output was too small.
    uint8_t* Flush();

private:
    void Renormalise() {
        do {
            m_a <<= 1;
            m_c <<= 1;
            if (--m_ct == 0) PutByte();
        } while (!(m_a & kMqHalf));
    }
    void PutByte();
    void Write(uint8_t byte);

    uint32_t m_a = kMqHalf;
    uint32_t m_c = 0;
    uint32_t m_ct = 12;
    uint8_t m_pending = 0;  // the last byte may still get a carry
    bool m_has_pending = false;
    bool m_full = false;
    uint8_t* m_out;
    uint8_t* m_end;
};

class MqDecoder {
public:
    // `input` must end in a marker, ff and a byte above 8f: reading stops there, so it needs no other bound.
    explicit MqDecoder(const uint8_t* input);

    uint32_t Decode(uint8_t& context) {
        const MqState& state = kMqTable[context];
        const uint32_t qe = state.qe;
        const uint32_t mps = context >= kMqStates;
        m_a -= qe;
        if ((m_c >> 16) < qe) {
            const bool exchanged = m_a < qe;
            m_a = qe;
            context = exchanged ? state.next_mps : state.next_lps;
            Renormalise();
            return exchanged ? mps : !mps;
        }
        m_c -= qe << 16;
        if (m_a & kMqHalf) return mps;
        const bool exchanged = m_a < qe;
        context = exchanged ? state.next_lps : state.next_mps;
        Renormalise();
        return exchanged ? !mps : mps;
    }

    // Decodes up to `count` bits and stops behind the first 1. Returns the number of zeros before it.
    uint32_t DecodeZeros(uint8_t& context, uint32_t count) {
        for (uint32_t zeros = 0;; ++zeros) {
            if (context < kMqStates) {
                const uint32_t qe = kMqTable[context].qe;
                const uint32_t steps = std::min({count - zeros, (m_a - kMqHalf) / qe, (m_c >> 16) / qe});
                m_a -= steps * qe;
                m_c -= steps * qe << 16;
                zeros += steps;
            }
            if (zeros == count || Decode(context)) return zeros;
        }
    }

private:
    void Renormalise() {
        do {
            if (m_ct == 0) GetByte();
            m_a <<= 1;
            m_c <<= 1;
            --m_ct;
        } while (!(m_a & kMqHalf));
    }
    void GetByte();

    uint32_t m_a = kMqHalf;
    uint32_t m_c;
    uint32_t m_ct = 0;
    const uint8_t* m_in;
};

}  // namespace kivLjbig2
