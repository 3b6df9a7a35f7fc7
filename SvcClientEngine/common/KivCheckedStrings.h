#pragma once

#include <cstddef>

#include "windows.h"

// Copies, fills and comparisons that check their arguments first, in a namespace because the C runtime has
// functions of the same names. A violation sets errno, prints a line to the standard error stream, leaves the
// destination as the function says and answers EINVAL; 0 is success.
namespace torva::checked {

// These five only check. After a 0 the caller runs the runtime's own operation with the same arguments.
int memcpy_s(void* dest, size_t dmax, const void* src, size_t n);
int memmove_s(void* dest, size_t dmax, const void* src, size_t n);  // zeroes dest when n does not fit
int strcpy_s(char* dest, size_t dmax, const char* src);
int strcat_s(char* dest, size_t dmax, const char* src);
int strncpy_s(char* dest, size_t dmax, const char* src, size_t& n);  // n: what to copy before the terminator

int memset_s(void* s, size_t smax, int c, size_t n);  // fills all smax bytes when n does not fit
int memcmp_s(const void* s1, size_t s1max, const void* s2, size_t n, int* diff);
int strtouppercase_s(char* s, size_t smax);
int strstr_s(const char* s1, size_t s1max, const char* s2, size_t s2max,
             const char** substring);  // 3: not found

// Sizes in characters.
size_t wcsnlen_s(const WCHAR* s, size_t dmax);
int wcscpy_s(WCHAR* dest, size_t dmax, const WCHAR* src);
int wcsstr_s(const WCHAR* dest, size_t dmax, const WCHAR* src, size_t slen, const WCHAR** substring);
int wcsicmp_s(const WCHAR* dest, size_t dmax, const WCHAR* src, int* indicator);
int wcsncmp_s(const WCHAR* dest, const WCHAR* src, size_t n, int* indicator);

}  // namespace torva::checked
