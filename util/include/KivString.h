#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "windows.h"

// Wide texts are UTF-16 on every system.
using KivWString = std::basic_string<WCHAR>;
#ifdef _WIN32
#define KIV_W(text) L##text
#else
#define KIV_W(text) u##text
#endif

// Both convert the whole text, zero characters included; what is malformed becomes replacement characters.
inline KivWString KivStringToWString(std::string_view text) {
    const auto convert = [&](WCHAR* out, size_t size) {
        return std::max(MultiByteToWideChar(CP_UTF8, 0, text.data(), text.size(), out, size), 0);
    };
    KivWString wide(convert(nullptr, 0), 0);
    if (!wide.empty()) wide.resize(convert(wide.data(), wide.size()));
    return wide;
}

inline std::string KivWStringToString(std::basic_string_view<WCHAR> wide) {
    const auto convert = [&](char* out, size_t size) {
        return std::max(WideCharToMultiByte(CP_UTF8, 0, wide.data(), wide.size(), out, size, nullptr, nullptr),
                        0);
    };
    std::string text(convert(nullptr, 0), 0);
    if (!text.empty()) text.resize(convert(text.data(), text.size()));
    return text;
}
