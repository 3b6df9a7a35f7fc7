#include "NalUnits.h"

#include "EscapingWriter.h"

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
