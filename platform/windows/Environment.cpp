#include <algorithm>
#include <cstdlib>
#include <string>

#include "windows.h"

// A variable that isn't set stays as it is written.
DWORD ExpandEnvironmentStringsA(LPCSTR text, LPSTR output, DWORD size) {
    std::string expanded = text;
    for (size_t begin = expanded.find('%'); begin != std::string::npos; begin = expanded.find('%', begin)) {
        const size_t end = expanded.find('%', begin + 1);
        if (end == std::string::npos) break;
        const char* value = std::getenv(expanded.substr(begin + 1, end - begin - 1).c_str());
        if (value) expanded.replace(begin, end + 1 - begin, value);
        begin = value ? begin + std::char_traits<char>::length(value) : end + 1;
    }
    if (output && expanded.size() < size) std::copy_n(expanded.c_str(), expanded.size() + 1, output);
    return static_cast<DWORD>(expanded.size() + 1);  // the room that it takes
}
