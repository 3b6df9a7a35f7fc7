#include "CJsonValue.h"

#include <cmath>
#include <cstdio>
#include <limits>
#include <utility>

#include "CJsonParser.h"

namespace {

template <class T>
T Truncate(double number) {
    constexpr double kEnd = -static_cast<double>(std::numeric_limits<T>::min());
    const double whole = std::trunc(number);
    return whole >= -kEnd && whole < kEnd ? static_cast<T>(whole) : std::numeric_limits<T>::min();
}

void AppendNumber(std::string& text, const char* format, auto number) {
    char digits[500];
    text.append(digits, std::snprintf(digits, sizeof(digits), format, number));
}

}  // namespace

CJsonValue& CJsonValue::Object::Member(std::string_view key) {
    const auto found = m_members.find(key);
    return found != m_members.end() ? found->second : m_members[std::string(key)];
}

CJsonValue::Number CJsonValue::FromDouble(double number) {
    const auto as_int64 = Truncate<int64_t>(number);
    return {Truncate<int32_t>(number), static_cast<float>(number), number,
            number >= 0 ? static_cast<uint32_t>(as_int64) : 0, as_int64};
}

CJsonValue::CJsonValue(int32_t number)
    : CJsonValue(kInt32, {number, static_cast<float>(number), static_cast<double>(number),
                          number >= 0 ? static_cast<uint32_t>(number) : 0, number}) {}
CJsonValue::CJsonValue(uint32_t number)
    : CJsonValue(kUint32, {static_cast<int32_t>(number), static_cast<float>(number),
                           static_cast<double>(number), number, number}) {}
CJsonValue::CJsonValue(float number) : CJsonValue(kFloat, FromDouble(number)) {}
CJsonValue::CJsonValue(double number) : CJsonValue(kDouble, FromDouble(number)) {}
CJsonValue::CJsonValue(bool value) : m_kind(kBool), m_bool(value) {}
CJsonValue::CJsonValue(std::string text) : m_kind(kString), m_string(std::move(text)) {}
CJsonValue::CJsonValue(Object object) : m_kind(kObject), m_object(std::move(object)) {}
CJsonValue::CJsonValue(Array array) : m_kind(kArray), m_array(std::move(array)) {}

CJsonValue CJsonValue::FromInt64(int64_t number) {
    return {kInt64,
            {static_cast<int32_t>(number), static_cast<float>(number), static_cast<double>(number),
             number >= 0 ? static_cast<uint32_t>(number) : 0, number}};
}

CJsonValue& CJsonValue::operator=(CJsonValue other) noexcept {
    m_kind = other.m_kind;
    m_number = other.m_number;
    m_bool = other.m_bool;
    std::swap(m_string, other.m_string);
    std::swap(m_object, other.m_object);
    std::swap(m_array, other.m_array);
    return *this;
}

size_t CJsonValue::size() const {
    if (m_kind == kObject) return m_object.Members().size();
    return m_kind == kArray ? m_array.size() : 1;
}

std::string CJsonValue::ToString(const CJsonValue& value) {
    std::string text;
    value.AppendTo(text);
    return text;
}

std::string CJsonValue::WriteObject(const CJsonValue& value) {
    return value.m_kind == kObject || value.m_kind == kArray ? ToString(value) : "";
}

void CJsonValue::AppendTo(std::string& text) const {
    const char* separator = "";
    switch (m_kind) {
        case kNull:
            text += "null";
            break;
        case kString:
            text.append("\"").append(m_string).append("\"");
            break;
        case kInt32:
            AppendNumber(text, "%d", m_number.as_int);
            break;
        case kInt64:
            AppendNumber(text, "%lld", static_cast<long long>(m_number.as_int64));
            break;
        case kFloat:
            AppendNumber(text, "%f", static_cast<double>(m_number.as_float));
            break;
        case kDouble:
            AppendNumber(text, "%f", m_number.as_double);
            break;
        case kObject:
            text += '{';
            for (const auto& [key, member] : m_object.Members()) {
                text.append(separator).append("\"").append(key).append("\":");
                member.AppendTo(text);
                separator = ",";
            }
            text += '}';
            break;
        case kArray:
            text += '[';
            for (const CJsonValue& element : m_array) {
                text += separator;
                element.AppendTo(text);
                separator = ",";
            }
            text += ']';
            break;
        case kBool:
            text += m_bool ? "true" : "false";
            break;
        case kUint32:
            AppendNumber(text, "%u", m_number.as_uint);
            break;
    }
}

CJsonValue CJsonValue::Parse(std::string_view text) {
    return CJsonParser().ParseText(text);
}

bool KivJsonSetFloat(float number, CJsonValue& value) {
    value = number;
    return true;
}

bool KivJsonSetUInt64(uint64_t number, CJsonValue& value) {
    value = static_cast<double>(number);
    return true;
}
