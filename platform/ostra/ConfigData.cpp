#include "ConfigData.h"

#include <charconv>

ConfigData::operator bool() const {
    if (IsNumber()) return m_number != 0;
    const std::string text = ToString();
    return !text.empty() && text != "0" && text != "false";
}

uint64_t ConfigData::ToUint64() const {
    if (IsNumber()) return m_number;
    const char* text = reinterpret_cast<const char*>(m_bytes.get());
    uint64_t number = 0;
    const bool negative = m_length > 0 && *text == '-';
    std::from_chars(text + negative, text + m_length, number);
    return negative ? -number : number;
}

std::string ConfigData::ToString() const {
    if (m_kind == kSigned) return std::to_string(static_cast<int64_t>(m_number));
    if (m_kind == kUnsigned) return std::to_string(m_number);
    return std::string(reinterpret_cast<const char*>(m_bytes.get()), m_length);
}
