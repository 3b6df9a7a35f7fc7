/*
 * Splits an H.264 access unit at its start codes and hands the unregistered user data of its SEI
 * units to the base parser. Each unit is first copied into one shared buffer without its
 * emulation-prevention bytes, then read message by message. A bad message ends only its own unit,
 * while bytes that can be no unit end the whole parse.
 */
#include "BrovH264ParserContext.h"

#include <algorithm>
#include <cstring>

namespace torva {

namespace {

constexpr uint8_t kNalTypeMask = 0x1F;
constexpr uint8_t kNalTypeSei = 6;
constexpr uint32_t kUserDataUnregistered = 5;
constexpr size_t kStartCodeRoom = 4;
constexpr uint8_t kStartCode[] = {0, 0, 1};

// A number as SEI messages write it: the sum of its bytes, which ends with the first below 255.
bool ReadSum(std::span<const uint8_t>& rbsp, size_t& sum) {
    // FF 05 gives 255 + 5 = 260. Data that ends on FF has no last byte and fails.
    sum = 0;
    while (!rbsp.empty()) {
        const uint8_t byte = rbsp.front();
        rbsp = rbsp.subspan(1);
        sum += byte;
        if (byte != 0xFF) return true;
    }
    return false;
}

}  // namespace

BrovH264ParserContext::Result BrovH264ParserContext::ParseSEI(std::span<const uint8_t> access_unit) {
    ClearPresence();
    const auto start =
        std::search(access_unit.begin(), access_unit.end(), std::begin(kStartCode), std::end(kStartCode));
    if (start == access_unit.end()) return Malformed;
    // A copied unit is never longer than its input, so this one check covers every write in
    // ExtractUnit. A buffer without memory has capacity 0 and refuses all input here.
    if (access_unit.size() + kStartCodeRoom > m_unit.capacity) {
        Log(1, "memory is enough, need %u , now %u", static_cast<uint32_t>(access_unit.size()),
            m_unit.capacity);
        return TooLong;
    }
    std::span<const uint8_t> stream(start + std::size(kStartCode), access_unit.end());
    while (!stream.empty()) {
        std::span<const uint8_t> unit;
        if (!ExtractUnit(stream, unit)) return Malformed;
        // The unit lies in m_unit, which the next ExtractUnit overwrites: results must not point
        // into it.
        if (!unit.empty() && (unit[0] & kNalTypeMask) == kNalTypeSei) ParseSeiRbsp(unit.subspan(1));
    }
    return Ok;
}

bool BrovH264ParserContext::ExtractUnit(std::span<const uint8_t>& stream, std::span<const uint8_t>& unit) {
    const uint8_t* in = stream.data();
    const uint8_t* const end = in + stream.size();
    uint8_t* out = m_unit.data.get();
    bool zeros_only = false;  // behind three zeros a unit can only end
    const auto copy = [&](size_t count) {
        std::memcpy(out, in, count);
        out += count;
        in += count;
    };
    for (bool at_end = false; !at_end;) {
        const void* zero = std::memchr(in, 0, end - in);
        copy((zero ? static_cast<const uint8_t*>(zero) : end) - in);
        // Too short for a start code or an escape, and in[2] below needs three bytes.
        if (end - in < 3) {
            copy(end - in);
            break;
        }
        if (in[1] != 0 || in[2] > 3) {
            copy(1);
            continue;
        }
        const uint8_t third = in[2];
        if (zeros_only && third > 1) return false;
        // Moving on by one zero lets 00 00 00 01 match as 00 00 01 in the next round.
        if (third == 0) {
            zeros_only = true;
            copy(1);
        } else if (third == 1) {
            in += 3;
            at_end = true;
        } else if (third == 2) {
            Log(1, "pSrcNal[2 + iSrcIdx] == 0x02");
            return false;
        } else {
            // 00 00 03 01 becomes 00 00 01. Behind the dropped 3 only a byte up to 3, or the end
            // of the data, is accepted.
            copy(2);
            ++in;
            if (in != end && *in > 3) return false;
        }
    }
    // Without a further start code this is empty and ends the caller's loop. Trailing zeros are
    // cut next, among them the first of a four-byte start code, which was copied above.
    stream = {in, end};
    while (out > m_unit.data.get() && out[-1] == 0) --out;
    unit = {m_unit.data.get(), out};
    return true;
}

void BrovH264ParserContext::ParseSeiRbsp(std::span<const uint8_t> rbsp) {
    // The last byte ends the unit.
    while (rbsp.size() > 1 && ParseSeiMessage(rbsp)) {
    }
}

bool BrovH264ParserContext::ParseSeiMessage(std::span<const uint8_t>& rbsp) {
    size_t type, size;
    if (!ReadSum(rbsp, type) || !ReadSum(rbsp, size) || size > rbsp.size()) return false;
    const auto payload = rbsp.first(size);
    rbsp = rbsp.subspan(size);
    // Other types are passed over, as rbsp already stands behind them.
    return type != kUserDataUnregistered || ParseUserDataUnregistered(payload);
}

}  // namespace torva
