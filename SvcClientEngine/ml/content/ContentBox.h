#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace torva {

// Something that a model saw, in pixels. Dumps hold these records too.
struct ContentBox {
    float x1;
    float y1;
    float x2;
    float y2;
    float score;
    int32_t category;  // of contents 0 and 1 are text, 2 moves; as regions 0, 1 and 4 don't count
};
static_assert(sizeof(ContentBox) == 24);

// Reads a model's answer: at most 20 boxes, without those that are broken. False: that is no answer.
bool KivReadContentBoxes(std::string_view answer, std::vector<ContentBox>* boxes);

}  // namespace torva
