#include "CJsonParser.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>
#include <string>

namespace {

constexpr uint32_t kMostLevels = 256;
constexpr size_t kNone = std::string_view::npos;

bool IsSpace(char character) {
    return std::string_view(" \t\n\v\f\r\0", 7).find(character) != kNone;
}

std::string_view Trim(std::string_view text) {
    while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
    return text;
}

// The next quote that no backslash escapes.
size_t FindQuote(std::string_view text, size_t from) {
    for (size_t at = from; at < text.size(); ++at) {
        if (text[at] == '"') return at;
        if (text[at] == '\\') ++at;
    }
    return kNone;
}

bool IsWord(std::string_view text, std::string_view lower_case) {
    return std::ranges::equal(text, lower_case,
                              [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + 'a' - 'A' : a) == b; });
}

// Unknown escapes are dropped; a character code gives one byte, from its last two digits.
std::string Decode(std::string_view text) {
    static constexpr std::string_view kEscapes = "\"/\\bfnrt";
    static constexpr std::string_view kMeanings = "\"/\\\b\f\n\r\t";
    std::string decoded;
    for (size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '\\' || at + 1 == text.size()) {
            decoded += text[at];
            continue;
        }
        const char escape = text[++at];
        if (const size_t known = kEscapes.find(escape); known != kNone) {
            decoded += kMeanings[known];
        } else if (escape == 'u') {
            const std::string_view digits = text.substr(std::min(at + 3, text.size()), 2);
            uint8_t byte = 0;
            std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16);
            decoded += static_cast<char>(byte);
            at += 4;
        }
    }
    return std::string(Trim(decoded));
}

CJsonValue ReadNumber(const std::string& token) {
    const double number = std::atof(token.c_str());
    const auto within = [number](double low, double high) { return number >= low && number <= high; };
    constexpr double kInt64End = 9223372036854775808.0;
    if (token.find_first_of(".eE") != kNone) return number;
    if (within(-2147483648.0, 2147483647.0)) return std::atoi(token.c_str());
    if (within(0, 4294967295.0)) return static_cast<uint32_t>(number);
    if (!within(-kInt64End, kInt64End)) return number;
    const bool fits = number < kInt64End;
    return CJsonValue::FromInt64(fits ? static_cast<int64_t>(number) : std::numeric_limits<int64_t>::min());
}

}  // namespace

CJsonValue CJsonParser::ParseText(std::string_view text) {
    text = Trim(text);
    if (text.empty() || (text.front() != '{' && text.front() != '[')) return {};
    if (text.back() != (text.front() == '{' ? '}' : ']')) return {};
    m_open.push_back(text.front());
    CJsonValue value = ParseContainer(text);
    if (value.GetKind() != CJsonValue::kNull) Close(text.back());
    return value;
}

CJsonValue CJsonParser::ParseContainer(std::string_view text) {
    if (m_depth == kMostLevels) return {};
    ++m_depth;
    const std::string_view content = text.substr(1, text.size() - 2);
    CJsonValue value = text.front() == '{' ? ParseObject(content) : ParseArray(content);
    --m_depth;
    return value;
}

CJsonValue CJsonParser::ParseObject(std::string_view text) {
    CJsonValue::Object members;
    while (!text.empty()) {
        const size_t begin = FindQuote(text, 0);
        const size_t end = begin == kNone ? kNone : FindQuote(text, begin + 1);
        const size_t colon = end == kNone ? kNone : text.find(':', end);
        if (colon == kNone || end == begin + 1) return {};
        const std::string_view key = text.substr(begin + 1, end - begin - 1);
        text.remove_prefix(colon + 1);
        std::optional<CJsonValue> value = ParseValue(text);
        if (!value) return {};
        members.Member(key) = std::move(*value);
    }
    return members;
}

CJsonValue CJsonParser::ParseArray(std::string_view text) {
    CJsonValue::Array elements;
    while (!text.empty()) {
        // Quotes are not heeded: a string with a separator in it spoils the array.
        const size_t stop = text.find_first_of("{[,]");
        std::optional<CJsonValue> value;
        if (stop != kNone && (text[stop] == '{' || text[stop] == '[')) {
            value = ParseValue(text);
        } else {
            std::string_view element = text.substr(0, stop);
            text.remove_prefix(std::min(text.size(), element.size() + 1));
            value = ParseValue(element);
        }
        if (!value) return {};
        if (value->GetKind() != CJsonValue::kNull) elements.push_back(std::move(*value));
    }
    return elements;
}

std::optional<CJsonValue> CJsonParser::ParseValue(std::string_view& text) {
    text = Trim(text);
    if (text.empty()) return CJsonValue();
    const char first = text.front();
    if (first == '"') return ParseString(text);
    if (first != '{' && first != '[') return ParseToken(text);
    const std::string_view container = text.substr(0, MeasureContainer(text));
    if (container.empty()) return std::nullopt;
    text.remove_prefix(container.size());
    return first == '{' ? ParseText(container) : ParseContainer(container);
}

std::optional<CJsonValue> CJsonParser::ParseString(std::string_view& text) {
    const size_t end = FindQuote(text, 1);
    if (end == kNone) return std::nullopt;
    CJsonValue value(Decode(text.substr(1, end - 1)));
    text.remove_prefix(end + 1);
    return value;
}

std::optional<CJsonValue> CJsonParser::ParseToken(std::string_view& text) {
    std::string token;
    size_t used = 0;
    for (; used < text.size() && text[used] != ','; ++used) {
        const char character = text[used];
        if ((character == ']' || character == '}') && !Close(character)) return std::nullopt;
        if (!IsSpace(character)) token += character;
    }
    text.remove_prefix(used);
    if (IsWord(token, "true")) return CJsonValue(true);
    if (IsWord(token, "false")) return CJsonValue(false);
    if (IsWord(token, "null")) return CJsonValue();
    return ReadNumber(token);
}

size_t CJsonParser::MeasureContainer(std::string_view text) {
    m_open.push_back(text.front());
    const size_t depth = m_open.size();
    bool in_string = false;
    for (size_t at = 1; at < text.size(); ++at) {
        const char character = text[at];
        if (character == '"' && text[at - 1] != '\\') {
            in_string = !in_string;
        } else if (in_string) {
            continue;
        } else if (character == '[' || character == '{') {
            m_open.push_back(character);
        } else if (character == ']' || character == '}') {
            const bool last = m_open.size() == depth;
            if (!Close(character)) return 0;
            if (last) return at + 1;
        }
    }
    return 0;
}

bool CJsonParser::Close(char bracket) {
    if (m_open.empty() || m_open.back() != (bracket == ']' ? '[' : '{')) return false;
    m_open.pop_back();
    return true;
}
