#pragma once

#include <cstdint>
#include <string_view>

// The width of a letter with the gap behind it, in points. Eight rows of points are a letter high.
inline constexpr uint32_t kLetterWidth = 6;

// Calls `draw` with column and row of each point of the text's letters. Others than the small ones are blank.
template <class Draw>
void DrawLetters(std::string_view text, Draw draw) {
    // Eight rows of five points each, the upper left one in the lowest bit.
    constexpr std::string_view kAlphabet = "abcdefghijklmnopqrstuvwxyz.,0123456789";
    constexpr uint64_t kLetters[]{
        0x07a3e83800, 0x03e318bc21, 0x078210f800, 0x07a318fa10, 0x0783f8b800, 0x0084213c4c, 0x743d18f800,
        0x046318bc21, 0x0388421804, 0x3250843008, 0x024a32a421, 0x0388421086, 0x056b5aac00, 0x046318bc00,
        0x03a318b800, 0x085f18bc00, 0x843d18f800, 0x004219b400, 0x03e0e0f800, 0x0324213c42, 0x07a318c400,
        0x011518c400, 0x02ab5ad400, 0x0454454400, 0x743d18c400, 0x07c4447c00, 0x018c000000, 0x110c000000,
        0x03a33ae62e, 0x03884210c4, 0x07c226422e, 0x03a306422e, 0x0211f4a988, 0x03a3083c3f, 0x03a317844c,
        0x008422221f, 0x03a317462e, 0x01910f462e};
    static_assert(std::size(kLetters) == kAlphabet.size());
    for (uint32_t i = 0; i < text.size(); ++i) {
        const size_t letter = kAlphabet.find(text[i]);
        if (letter == kAlphabet.npos) continue;
        for (uint32_t point = 0; point < 40; ++point)
            if (kLetters[letter] >> point & 1) draw(i * kLetterWidth + point % 5, point / 5);
    }
}
