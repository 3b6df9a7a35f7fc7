/*
 * Builds the probability table and moves the bytes of the arithmetic coder. Encode and Decode in
 * the header look up kMqTable and shift their registers; when m_ct says that the bits are used up,
 * they come here for PutByte or GetByte. Both directions must use the same table and start from
 * the same contexts, or they drift apart. Flush has to be the encoder's last call.
 */
#include "MqCoder.h"

namespace kivLjbig2 {

namespace {

struct Row {
    uint16_t qe;
    uint8_t next_mps;
    uint8_t next_lps;
    bool switches;  // an LPS also turns the more probable symbol around
};

constexpr Row kRows[kMqStates] = {
    {0x5601, 1, 1, true},    {0x3401, 2, 6, false},   {0x1801, 3, 9, false},   {0x0AC1, 4, 12, false},
    {0x0521, 5, 29, false},  {0x0221, 38, 33, false}, {0x5601, 7, 6, true},    {0x5401, 8, 14, false},
    {0x4801, 9, 14, false},  {0x3801, 10, 14, false}, {0x3001, 11, 17, false}, {0x2401, 12, 18, false},
    {0x1C01, 13, 20, false}, {0x1601, 29, 21, false}, {0x5601, 15, 14, true},  {0x5401, 16, 14, false},
    {0x5101, 17, 15, false}, {0x4801, 18, 16, false}, {0x3801, 19, 17, false}, {0x3401, 20, 18, false},
    {0x3001, 21, 19, false}, {0x2801, 22, 19, false}, {0x2401, 23, 20, false}, {0x2201, 24, 21, false},
    {0x1C01, 25, 22, false}, {0x1801, 26, 23, false}, {0x1601, 27, 24, false}, {0x1401, 28, 25, false},
    {0x1201, 29, 26, false}, {0x1101, 30, 27, false}, {0x0AC1, 31, 28, false}, {0x09C1, 32, 29, false},
    {0x08A1, 33, 30, false}, {0x0521, 34, 31, false}, {0x0441, 35, 32, false}, {0x02A1, 36, 33, false},
    {0x0221, 37, 34, false}, {0x0141, 38, 35, false}, {0x0111, 39, 36, false}, {0x0085, 40, 37, false},
    {0x0049, 41, 38, false}, {0x0025, 42, 39, false}, {0x0015, 43, 40, false}, {0x0009, 44, 41, false},
    {0x0005, 45, 42, false}, {0x0001, 45, 43, false},
};

// Doubles the rows, so that a context's byte holds state and symbol at once. Row 0 switches: entry
// 0 goes to 1 + 46 = 47 after an LPS, and entry 46 to 1. Row 1 doesn't: entry 1 goes to 6, entry
// 47 to 52.
constexpr std::array<MqState, 2 * kMqStates> MakeTable() {
    std::array<MqState, 2 * kMqStates> table{};
    for (uint8_t i = 0; i < kMqStates; ++i) {
        const auto [qe, next_mps, next_lps, switches] = kRows[i];
        const uint8_t same = switches ? kMqStates : 0;
        const uint8_t other = switches ? 0 : kMqStates;
        table[i] = {qe, next_mps, static_cast<uint8_t>(next_lps + same)};
        table[i + kMqStates] = {qe, static_cast<uint8_t>(next_mps + kMqStates),
                                static_cast<uint8_t>(next_lps + other)};
    }
    return table;
}

}  // namespace

constinit const std::array<MqState, 2 * kMqStates> kMqTable = MakeTable();

// Bytes beyond the end are dropped and remembered; Flush then answers null.
void MqEncoder::Write(uint8_t byte) {
    if (m_out == m_end) {
        m_full = true;
    } else {
        *m_out++ = byte;
    }
}

void MqEncoder::PutByte() {
    constexpr uint32_t kCarry = 0x8000000;
    // A pending ff can't take a carry. It stays in m_c and becomes the highest bit of the next
    // byte, which is cut out one bit further up.
    if (m_pending != 0xFF && m_c >= kCarry) {
        ++m_pending;
        m_c -= kCarry;
    }
    if (m_has_pending) Write(m_pending);
    m_has_pending = true;
    // Behind ff a bit is left free, so that a later carry ends there.
    const uint32_t bits = m_pending == 0xFF ? 7 : 8;
    const uint32_t shift = 27 - bits;
    m_pending = static_cast<uint8_t>(m_c >> shift);
    m_c &= (1u << shift) - 1;
    m_ct = bits;
}

uint8_t* MqEncoder::Flush() {
    // Looks for a value inside the interval that ends in many ones. With m_c 0x12345 and m_a
    // 0x8000 the limit is 0x1A345: 0x1FFFF is too high, 0x17FFF fits.
    const uint32_t limit = m_c + m_a;
    m_c |= 0xFFFF;
    if (m_c >= limit) m_c -= 0x8000;
    m_c <<= m_ct;
    PutByte();
    m_c <<= m_ct;
    PutByte();
    Write(m_pending);
    // A pending ff already serves as the first byte of the marker.
    if (m_pending != 0xFF) Write(0xFF);
    Write(0xAC);
    return m_full ? nullptr : m_out;
}

MqDecoder::MqDecoder(const uint8_t* input) : m_c(uint32_t{*input} << 16), m_in(input) {
    GetByte();
    m_c <<= 7;
    m_ct -= 7;
}

// A byte behind ff brings seven new bits, hence the shift by 9. At a marker m_in stays where it is
// and ones are supplied, however often this is called.
void MqDecoder::GetByte() {
    if (*m_in != 0xFF) {
        m_c += uint32_t{*++m_in} << 8;
        m_ct = 8;
    } else if (m_in[1] <= 0x8F) {
        m_c += uint32_t{*++m_in} << 9;
        m_ct = 7;
    } else {
        m_c += 0xFF00;
        m_ct = 8;
    }
}

}  // namespace kivLjbig2
