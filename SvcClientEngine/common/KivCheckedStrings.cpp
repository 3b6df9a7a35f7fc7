#include "KivCheckedStrings.h"

#include <cctype>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <cwctype>

namespace torva::checked {

namespace {

// Callers know the codes by these numbers, whatever this system's own are.
constexpr int kInvalid = 22;
constexpr int kTruncated = 132;
constexpr int kNotFound = 3;
constexpr size_t kMost = INT64_MAX;

int Report(const char* function, const char* message, int code = kInvalid) {
    errno = code;
    std::fprintf(stderr, "DATA INCONSISTENCY/DATA CORRUPTION: (%u) %s: %s\n", code, function, message);
    std::fflush(stderr);
    return code;
}

int Report(const char* function, const char* message, WCHAR* dest) {
    *dest = 0;
    return Report(function, message);
}

size_t Distance(const void* from, const void* to) {
    return reinterpret_cast<uintptr_t>(to) - reinterpret_cast<uintptr_t>(from);
}

// begin < pointer < begin + length
bool IsInside(const void* pointer, const void* begin, size_t length) {
    return pointer > begin && Distance(begin, pointer) < length;
}

// begin < pointer <= begin + length
bool IsInsideOrBehind(const void* pointer, const void* begin, size_t length) {
    return pointer > begin && Distance(begin, pointer) <= length;
}

}  // namespace

int memcpy_s(void* dest, size_t dmax, const void* src, size_t n) {
    if (!dest) return Report(__func__, "dest is NULL");
    if (!src) return Report(__func__, "src is NULL");
    if (n > dmax) return Report(__func__, "n exceeds dmax");
    if (dmax > kMost) return Report(__func__, "dmax exceeds max");
    if (IsInside(dest, src, n) || IsInside(src, dest, dmax)) return Report(__func__, "overlap undefined");
    return 0;
}

int memmove_s(void* dest, size_t dmax, const void* src, size_t n) {
    if (!dest) return Report(__func__, "dest is null");
    if (dmax > kMost) return Report(__func__, "dmax exceeds max");
    if (n <= dmax && src) return 0;
    std::memset(dest, 0, dmax);
    return Report(__func__, n > dmax ? "n exceeds max" : "src is null");
}

int strcpy_s(char* dest, size_t dmax, const char* src) {
    if (!dest) return Report(__func__, "dest is null");
    if (dmax == 0) return Report(__func__, "dmax is 0");
    if (dmax > kMost) return Report(__func__, "dmax exceeds max");
    if (!src) return Report(__func__, "src is null");
    if (strnlen(src, dmax) == dmax) return Report(__func__, "not enough space for src");
    return 0;
}

int strcat_s(char* dest, size_t dmax, const char* src) {
    if (!dest) return Report(__func__, "dest is null");
    if (dmax == 0) return Report(__func__, "dmax is 0");
    if (dmax > kMost) return Report(__func__, "dmax exceeds max");
    if (!src) return Report(__func__, "src is null");
    const size_t used = strnlen(dest, dmax);
    const size_t need = strnlen(src, dmax - used);
    if (need >= dmax - used) return Report(__func__, "not enough space for src");
    if (IsInsideOrBehind(dest, src, need) || IsInsideOrBehind(src, dest, used + need)) {
        return Report(__func__, "overlap undefined");
    }
    return 0;
}

int strncpy_s(char* dest, size_t dmax, const char* src, size_t& n) {
    if (!dest) return Report(__func__, "dest is null");
    if (dmax == 0) return Report(__func__, "dmax is 0");
    if (dmax > kMost) return Report(__func__, "dmax exceeds max");
    if (!src) return Report(__func__, "src is null");
    if (n > kMost) return Report(__func__, "n exceeds max");
    if (n >= dmax) n = strnlen(src, dmax);
    if (n >= dmax) {
        n = dmax - 1;
        Report(__func__, "copy was truncated (not enough space in dest)", kTruncated);
    }
    if (dest == src || IsInsideOrBehind(dest, src, strnlen(src, n)) || IsInsideOrBehind(src, dest, n)) {
        return Report(__func__, "overlap undefined");
    }
    return 0;
}

int memset_s(void* s, size_t smax, int c, size_t n) {
    if (!s) return Report(__func__, "s is null");
    if (smax > kMost) return Report(__func__, "smax exceeds max");
    std::memset(s, c, n > smax ? smax : n);
    if (n <= smax) return 0;
    return Report(__func__, n > kMost ? "n exceeds max" : "n exceeds smax");
}

int memcmp_s(const void* s1, size_t s1max, const void* s2, size_t n, int* diff) {
    if (!diff) return Report(__func__, "diff is null");
    *diff = -1;
    if (!s1) return Report(__func__, "s1 is null");
    if (!s2) return Report(__func__, "s2 is null");
    if (s1max == 0) return Report(__func__, "s1max is 0");
    if (s1max > kMost) return Report(__func__, "s1max exceeds max");
    if (n == 0) return Report(__func__, "n is 0");
    if (n > s1max) return Report(__func__, "n exceeds max");
    *diff = std::memcmp(s1, s2, n);
    return 0;
}

int strtouppercase_s(char* s, size_t smax) {
    if (!s) return Report(__func__, "s is null");
    if (smax == 0) return Report(__func__, "smax is 0");
    if (smax > kMost) return Report(__func__, "smax exceeds max");
    for (size_t at = 0; at < smax; ++at) {
        if (s[at] == 0) return 0;
        s[at] = static_cast<char>(std::toupper(static_cast<unsigned char>(s[at])));
    }
    return Report(__func__, "s is unterminated");
}

int strstr_s(const char* s1, size_t s1max, const char* s2, size_t s2max, const char** substring) {
    if (!substring) return Report(__func__, "substring is null");
    *substring = nullptr;
    if (!s1) return Report(__func__, "s1 is null");
    if (s1max == 0) return Report(__func__, "s1max is 0");
    if (s1max > kMost) return Report(__func__, "s1max exceeds max");
    if (!s2) return Report(__func__, "s2 is null");
    if (s2max == 0) return Report(__func__, "s2max is 0");
    if (s2max > kMost) return Report(__func__, "s2max exceeds max");
    if (*s2 == 0 || s2 == s1) {
        *substring = s1;
        return 0;
    }
    if (strnlen(s1, s1max) == s1max) return Report(__func__, "s1 is unterminated");
    if (strnlen(s2, s2max) == s2max) return Report(__func__, "s2 is unterminated");
    *substring = std::strstr(s1, s2);
    return *substring ? 0 : kNotFound;
}

size_t wcsnlen_s(const WCHAR* s, size_t dmax) {
    if (!s) return 0;
    if (dmax == 0) Report(__func__, "dmax is 0");
    size_t length = 0;
    while (length < dmax && s[length] != 0) ++length;
    return length;
}

int wcscpy_s(WCHAR* dest, size_t dmax, const WCHAR* src) {
    if (!dest) return Report(__func__, "dest is null");
    if (dmax == 0) return Report(__func__, "dmax is 0");
    if (!src) return Report(__func__, "src is null", dest);
    for (size_t at = 0; at < dmax; ++at) {
        // Whichever lies in front runs into the other.
        if (dest < src ? dest + at == src : src + at == dest)
            return Report(__func__, "overlapping objects", dest);
        dest[at] = src[at];
        if (dest[at] == 0) return 0;
    }
    return Report(__func__, "not enough space for src", dest);
}

int wcsstr_s(const WCHAR* dest, size_t dmax, const WCHAR* src, size_t slen, const WCHAR** substring) {
    if (!substring) return Report(__func__, "substring is null");
    *substring = nullptr;
    if (!dest) return Report(__func__, "dest is null");
    if (dmax == 0) return Report(__func__, "dmax is 0");
    if (!src) return Report(__func__, "src is null");
    if (slen == 0) return Report(__func__, "slen is 0");
    if (*src == 0 || src == dest) {
        *substring = dest;
        return 0;
    }
    for (size_t start = 0; start < dmax; ++start) {
        if (dest[start] == 0) return kInvalid;
        size_t equal = 0;
        while (equal <= slen && src[equal] != 0 && start + equal < dmax && dest[start + equal] == src[equal])
            ++equal;
        if (equal > slen) return Report(__func__, "src is unterminated");
        if (src[equal] == 0) {
            *substring = dest + start;
            return 0;
        }
        if (start + equal < dmax && dest[start + equal] == 0) return kInvalid;
    }
    return Report(__func__, "dest is unterminated");
}

int wcsicmp_s(const WCHAR* dest, size_t dmax, const WCHAR* src, int* indicator) {
    if (!indicator) return Report(__func__, "indicator is null");
    *indicator = 0;
    if (!dest) return Report(__func__, "dest is null");
    if (!src) return Report(__func__, "src is null");
    if (dmax == 0) return Report(__func__, "dmax is 0");
    for (size_t at = 0; at < dmax; ++at) {
        const int difference =
            static_cast<int>(std::towupper(dest[at])) - static_cast<int>(std::towupper(src[at]));
        if (difference != 0 || dest[at] == 0) {
            *indicator = difference;
            return 0;
        }
    }
    return Report(__func__, "dest is unterminated");
}

int wcsncmp_s(const WCHAR* dest, const WCHAR* src, size_t n, int* indicator) {
    if (!indicator) return Report(__func__, "indicator is null");
    *indicator = 0;
    if (!dest) return Report(__func__, "dest is null");
    if (!src) return Report(__func__, "src is null");
    if (n == 0) return Report(__func__, "n is 0");
    size_t at = 0;
    while (at < n - 1 && dest[at] != 0 && dest[at] == src[at]) ++at;
    *indicator = dest[at] - src[at];
    return 0;
}

}  // namespace torva::checked
