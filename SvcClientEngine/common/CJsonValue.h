#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// A JSON value, its compact writer and a lenient parser. The texts are read and written by peers and older
// versions too, so both keep their peculiarities: strings are written without escaping.
class CJsonValue {
public:
    enum Kind : uint32_t {
        kNull = 0,
        kString = 1,
        kInt32 = 2,
        kInt64 = 3,
        kFloat = 4,
        kDouble = 5,
        kObject = 6,
        kArray = 7,
        kBool = 8,
        kUint32 = 9,
    };
    using Array = std::vector<CJsonValue>;
    class Object {
    public:
        // The value under the key; a missing one is inserted as null.
        CJsonValue& Member(std::string_view key);
        bool HasMember(std::string_view key) const { return m_members.contains(key); }
        const std::map<std::string, CJsonValue, std::less<>>& Members() const { return m_members; }

    private:
        std::map<std::string, CJsonValue, std::less<>> m_members;
    };

    CJsonValue() = default;
    CJsonValue(int32_t number);
    CJsonValue(uint32_t number);
    CJsonValue(float number);
    CJsonValue(double number);
    CJsonValue(bool value);
    CJsonValue(std::string text);
    CJsonValue(const char* text) : CJsonValue(std::string(text)) {}
    CJsonValue(Object object);
    CJsonValue(Array array);
    static CJsonValue FromInt64(int64_t number);

    CJsonValue(const CJsonValue&) = default;
    CJsonValue(CJsonValue&&) noexcept = default;
    // By value, so that a container may be replaced by one of its own elements.
    CJsonValue& operator=(CJsonValue other) noexcept;

    Kind GetKind() const { return m_kind; }
    // Any number can be read in any width. What does not fit gives the most negative value.
    int32_t AsInt() const { return m_number.as_int; }
    uint32_t AsUint() const { return m_number.as_uint; }
    int64_t AsInt64() const { return m_number.as_int64; }
    float AsFloat() const { return m_number.as_float; }
    double AsDouble() const { return m_number.as_double; }
    bool AsBool() const { return m_bool; }
    const std::string& AsString() const { return m_string; }
    const Object& AsObject() const { return m_object; }
    const Array& AsArray() const { return m_array; }

    CJsonValue& Member(std::string_view key) { return m_object.Member(key); }
    bool HasMember(std::string_view key) const { return m_object.HasMember(key); }
    // The caller keeps index below size().
    CJsonValue& operator[](size_t index) { return m_array[index]; }
    const CJsonValue& operator[](size_t index) const { return m_array[index]; }
    size_t size() const;

    static std::string ToString(const CJsonValue& value);
    // Empty for anything but an object or an array.
    static std::string WriteObject(const CJsonValue& value);
    // Null for anything but a well-formed object or array. Containers nested deeper than 256 levels are null.
    static CJsonValue Parse(std::string_view text);

private:
    struct Number {
        int32_t as_int = 0;
        float as_float = 0;
        double as_double = 0;
        uint32_t as_uint = 0;
        int64_t as_int64 = 0;
    };
    static Number FromDouble(double number);

    CJsonValue(Kind kind, Number number) : m_kind(kind), m_number(number) {}
    void AppendTo(std::string& text) const;

    Kind m_kind = kNull;
    Number m_number;
    bool m_bool = false;
    std::string m_string;
    Object m_object;
    Array m_array;
};

// Both answer true.
bool KivJsonSetFloat(float number, CJsonValue& value);
bool KivJsonSetUInt64(uint64_t number, CJsonValue& value);  // kept as a double
