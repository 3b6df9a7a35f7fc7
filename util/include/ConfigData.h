#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

// A value of the configuration store: a number, a text or a record. It owns its bytes; without any it is
// invalid, which is how an unset value is told.
class ConfigData {
public:
    ConfigData() = default;
    ConfigData(const void* bytes, uint32_t length)
        : m_bytes(std::make_unique<uint8_t[]>(length)), m_length(length) {
        SafeCopy(bytes, m_bytes.get(), length);
    }
    ConfigData(std::string_view text) : ConfigData(text.data(), static_cast<uint32_t>(text.size())) {}
    ConfigData(const char* text) : ConfigData(std::string_view(text ? text : "")) {}
    template <std::integral T>
    ConfigData(T number)
        : m_number(static_cast<uint64_t>(number)), m_kind(std::signed_integral<T> ? kSigned : kUnsigned) {}

    ConfigData(const ConfigData& other) { *this = other; }
    ConfigData(ConfigData&& other) noexcept = default;
    ConfigData& operator=(const ConfigData& other) {
        if (other.m_bytes) return *this = ConfigData(other.m_bytes.get(), other.m_length);
        m_bytes.reset();
        m_length = 0;
        m_number = other.m_number;
        m_kind = other.m_kind;
        return *this;
    }
    ConfigData& operator=(ConfigData&& other) noexcept = default;

    bool IsValid() const { return m_bytes || m_kind != kBytes; }
    bool IsNumber() const { return m_kind != kBytes; }
    // Not zero; a text is also false as "", "0" and "false".
    explicit operator bool() const;
    // A text gives the number it begins with, or 0. Signed readers cast the result.
    uint64_t ToUint64() const;
    std::string ToString() const;

    // Gives the bytes to a buffer of exactly their length.
    bool CopyBufferTo(void* destination, uint32_t length) const {
        if (length != m_length) return false;
        SafeCopy(m_bytes.get(), destination, length);
        return true;
    }
    static void SafeCopy(const void* source, void* destination, uint32_t length) {
        if (source && destination && length != 0) std::memcpy(destination, source, length);
    }

private:
    enum Kind : uint64_t { kBytes = 0, kSigned = 1, kUnsigned = 2 };

    std::unique_ptr<uint8_t[]> m_bytes;
    uint32_t m_length = 0;
    uint64_t m_number = 0;
    uint64_t m_kind = kBytes;
};
