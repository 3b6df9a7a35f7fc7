#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "CJsonValue.h"

// Reads one JSON text as leniently as it always was read: what peers and stored texts get away with belongs to
// the format.
class CJsonParser {
public:
    CJsonValue ParseText(std::string_view text);

private:
    // A text from bracket to bracket, and what lies between them. Malformed ones are null.
    CJsonValue ParseContainer(std::string_view text);
    CJsonValue ParseObject(std::string_view text);
    CJsonValue ParseArray(std::string_view text);
    // These take a value off the text. Nothing: a fault that makes the container around it null; one inside a
    // nested container stays there.
    std::optional<CJsonValue> ParseValue(std::string_view& text);
    std::optional<CJsonValue> ParseString(std::string_view& text);
    std::optional<CJsonValue> ParseToken(std::string_view& text);
    // The length of the container that the text begins with, 0 when its end is missing.
    size_t MeasureContainer(std::string_view text);
    // Takes a closing bracket's partner off the open ones. False: another one is open, or none.
    bool Close(char bracket);

    std::vector<char> m_open;  // brackets, as the values so far left them
    uint32_t m_depth = 0;
};
