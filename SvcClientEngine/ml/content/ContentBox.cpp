/*
 * Turns a model's JSON answer into boxes, checking and limiting the numbers so that later
 * arithmetic on them can't overflow.
 */
#include "ContentBox.h"

#include <algorithm>
#include <cmath>

#include "CJsonValue.h"

namespace torva {
namespace {

constexpr int32_t kMostBoxes = 20;
constexpr float kFarthest = 65536;  // pixels; no sum or product of such numbers leaves its type

bool IsNumber(const CJsonValue& value) {
    switch (value.GetKind()) {
        case CJsonValue::kInt32:
        case CJsonValue::kInt64:
        case CJsonValue::kUint32:
        case CJsonValue::kFloat:
        case CJsonValue::kDouble:
            return std::isfinite(value.AsFloat());
        default:
            return false;
    }
}

}  // namespace

bool KivReadContentBoxes(std::string_view answer, std::vector<ContentBox>* boxes) {
    boxes->clear();
    CJsonValue root = CJsonValue::Parse(answer);
    // Text that parses to null is no answer, unlike one that holds no boxes, which gives true and
    // an empty list.
    if (root.GetKind() == CJsonValue::kNull) return false;
    // A count of zero or less lets the loop below take no entry.
    const int32_t announced = std::min(root.Member("ContentNum").AsInt(), kMostBoxes);
    const CJsonValue::Array& entries = root.Member("ContentPos").AsArray();
    for (int32_t i = 0; i < announced && i < static_cast<int32_t>(entries.size()); ++i) {
        const CJsonValue::Array& entry = entries[i].AsArray();
        // The size is checked first, as begin() + 6 needs six elements. A broken entry still uses
        // up its place, so 3 announced with one broken give 2 boxes.
        if (entry.size() < 6 || !std::all_of(entry.begin(), entry.begin() + 6, IsNumber)) continue;
        const auto side = [&](int place) { return std::clamp(entry[place].AsFloat(), -kFarthest, kFarthest); };
        boxes->push_back({side(0), side(1), side(2), side(3), entry[4].AsFloat(), entry[5].AsInt()});
    }
    return true;
}

}  // namespace torva
