#include "CAccessUnits.h"

#include <utility>

#include "NalUnits.h"

namespace {

bool IsSlice(std::span<const uint8_t> unit) {
    const uint8_t type = GetNalType(unit);
    return type == kNalSlice || type == kNalPartitionA || type == kNalIdr;
}

// Its first macroblock is the picture's.
bool BeginsPicture(std::span<const uint8_t> slice) {
    return slice.size() > 1 && slice[1] & 0x80;
}

// Where the second access unit begins, or the size.
size_t FindSecond(std::span<const uint8_t> data) {
    std::span<const uint8_t> rest = data;
    bool has_slice = false;
    size_t end = data.size();  // of the last slice, once something else came behind it
    while (true) {
        const size_t start = data.size() - rest.size();
        const std::span<const uint8_t> unit = TakeNalUnit(rest);
        if (unit.empty()) return data.size();
        if (has_slice && end == data.size()) end = start;
        if (IsSlice(unit)) {
            if (has_slice && BeginsPicture(unit)) return end;
            has_slice = true;
            end = data.size();
        } else if (has_slice && GetNalType(unit) != kNalPrefix) {  // which also stand between slices
            return end;
        }
    }
}

}  // namespace

void CAccessUnits::Append(std::span<const uint8_t> piece, uint64_t time_stamp) {
    if (m_bytes.empty()) m_timeStamp = time_stamp;
    m_lastTimeStamp = time_stamp;
    m_bytes.insert(m_bytes.end(), piece.begin(), piece.end());
}

std::optional<CAccessUnits::Unit> CAccessUnits::Take(bool complete) {
    const size_t end = FindSecond(m_bytes);
    if (m_bytes.empty() || (end == m_bytes.size() && !complete)) return {};
    const auto rest = m_bytes.begin() + static_cast<ptrdiff_t>(end);
    Unit unit = {{m_bytes.begin(), rest}, std::exchange(m_timeStamp, m_lastTimeStamp)};
    m_bytes.erase(m_bytes.begin(), rest);
    return unit;
}
