#include "FrameNumbers.h"

#include <bit>

#include "CSyntaxReader.h"
#include "KivBitWriter.h"
#include "ParameterSets.h"

namespace {

void CopyBits(CSyntaxReader& from, size_t end, torva::KivBitWriter& to) {
    while (from.Position() < end) to.Put(1, from.Bits(1));
}

void PutUnsigned(torva::KivBitWriter& writer, uint32_t value) {
    writer.Put(2 * std::bit_width(value + 1) - 1, value + 1);
}

}  // namespace

std::vector<uint8_t> LengthenFrameNumbers(std::span<const uint8_t> sps) {
    const SequenceParameterSet content = ReadSps(sps).value();
    std::vector<uint8_t> output;
    torva::KivBitWriter writer(output);
    CSyntaxReader reader(sps);
    CopyBits(reader, content.frame_num_bits_position, writer);
    PutUnsigned(writer, reader.Unsigned() + 8);
    const size_t last = sps.size() * 8 - std::countr_zero(sps.back());  // behind it only zeros fill the byte
    CopyBits(reader, last, writer);
    for (int i = 0; i < 7; ++i) writer.Put(1, 0);  // the last byte goes out when it is full
    return output;
}

void LengthenFrameNumber(std::vector<uint8_t>& slice, uint8_t upper) {
    CSyntaxReader reader(slice);
    reader.Bits(8);
    for (int i = 0; i < 3; ++i) reader.Unsigned();  // first macroblock, type, parameter set
    const size_t byte = reader.Position() / 8;
    const size_t bit = reader.Position() % 8;
    const uint8_t behind = 0xFF >> bit;
    slice.insert(slice.begin() + byte, slice[byte]);
    slice[byte] = static_cast<uint8_t>((slice[byte] & ~behind) | upper >> bit);
    slice[byte + 1] = static_cast<uint8_t>((slice[byte + 1] & behind) | upper << (8 - bit));
}
