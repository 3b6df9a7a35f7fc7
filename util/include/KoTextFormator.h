#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

// Builds one log line in the caller's buffer; what does not fit is cut off.
class CKoTextFormator {
public:
    CKoTextFormator(char* buffer, uint32_t size) : m_buffer(buffer), m_size(size) {}

    CKoTextFormator& operator<<(std::string_view text);
    CKoTextFormator& operator<<(const char* text) { return *this << std::string_view(text ? text : "null"); }
    CKoTextFormator& operator<<(char character) { return *this << std::string_view(&character, 1); }
    CKoTextFormator& operator<<(bool value) { return Signed(value); }
    CKoTextFormator& operator<<(double value);
    CKoTextFormator& operator<<(const void* pointer);  // 0x and lower-case hex
    template <std::integral T>
    CKoTextFormator& operator<<(T value) {
        if constexpr (std::signed_integral<T>) return Signed(value);
        return Unsigned(value);
    }
    template <class T>
    requires std::is_enum_v<T> CKoTextFormator& operator<<(T value) {
        return *this << static_cast<std::underlying_type_t<T>>(value);
    }

    uint32_t tell() const { return m_length; }
    const char* Text() const { return m_buffer; }

private:
    CKoTextFormator& Signed(int64_t value);
    CKoTextFormator& Unsigned(uint64_t value);

    char* m_buffer;
    uint32_t m_size;
    uint32_t m_length = 0;
};

// Shows a number as 0x and lower-case hex.
struct KivHex {
    explicit KivHex(uint64_t number) : value(number) {}
    uint64_t value;
};
inline CKoTextFormator& operator<<(CKoTextFormator& line, KivHex number) {
    return line << reinterpret_cast<const void*>(static_cast<uintptr_t>(number.value));
}
