/*
 * Cuts a byte stream into units at its start codes, without copying. Each call moves the caller's
 * view to the next start code, so calling until the result is empty visits all units.
 */
#include "TakeNalUnit.h"

namespace torva {
namespace {

// Where 00 00 01 begins, or the size.
size_t FindStartCode(std::span<const uint8_t> data) {
    for (size_t i = 0; i + 2 < data.size();) {
        // A byte above 1 can't belong to a start code, so none begins at any of these three
        // places.
        if (data[i + 2] > 1) {
            i += 3;
        } else if (data[i] == 0 && data[i + 1] == 0 && data[i + 2] == 1) {
            return i;
        } else {
            ++i;
        }
    }
    return data.size();
}

}  // namespace

std::span<const uint8_t> TakeNalUnit(std::span<const uint8_t>& data) {
    while (true) {
        const size_t start = FindStartCode(data);
        if (start == data.size()) {
            data = {};
            return {};
        }
        data = data.subspan(start + 3);
        std::span<const uint8_t> unit = data.first(FindStartCode(data));
        data = data.subspan(unit.size());
        while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
        // Nothing but zeros between two start codes is skipped, as an empty result would mean the
        // end.
        if (!unit.empty()) return unit;
    }
}

}  // namespace torva
