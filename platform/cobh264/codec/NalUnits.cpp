#include "NalUnits.h"

#include "EscapingWriter.h"

namespace {

// Where 00 00 01 begins, or the size.
size_t FindStartCode(std::span<const uint8_t> data) {
    for (size_t i = 0; i + 2 < data.size();) {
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
        if (!unit.empty()) return unit;
    }
}

std::span<const uint8_t> Unescape(std::span<const uint8_t> unit, std::span<uint8_t> output) {
    size_t size = 0;
    uint32_t zeros = 0;
    for (size_t i = 0; i < unit.size() && size < output.size(); ++i) {
        if (zeros >= 2 && unit[i] == 3) {
            zeros = 0;
            continue;
        }
        output[size++] = unit[i];
        zeros = unit[i] == 0 ? zeros + 1 : 0;
    }
    return output.first(size);
}

void AppendEscaped(std::span<const uint8_t> plain, std::vector<uint8_t>& output) {
    output.insert(output.end(), kStartCode.begin(), kStartCode.end());
    torva::EscapingWriter writer(output);
    for (const uint8_t byte : plain) writer.Put(byte);
}
