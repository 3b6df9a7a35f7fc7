#pragma once

// The operating system's types and calls under their own names and widths, as far as the engine uses them.

#include <cstddef>
#include <cstdint>

using BYTE = uint8_t;
using WORD = uint16_t;
using DWORD = uint32_t;
using UINT = uint32_t;
using INT = int32_t;
using LONG = int32_t;
using ULONG = uint32_t;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using BOOL = int32_t;
using HRESULT = int32_t;
using CHAR = char;
using WCHAR = char16_t;
using LPSTR = char*;
using LPCSTR = const char*;
using LPWSTR = WCHAR*;
using LPCWSTR = const WCHAR*;
using LPBYTE = BYTE*;
using LPVOID = void*;
using LPCVOID = const void*;
using LPDWORD = DWORD*;
using LSTATUS = LONG;
using SIZE_T = size_t;
using HANDLE = void*;
using FARPROC = void (*)();

struct HINSTANCE__;
using HINSTANCE = HINSTANCE__*;
using HMODULE = HINSTANCE;
struct HKEY__;
using HKEY = HKEY__*;

constexpr BOOL TRUE = 1;
constexpr BOOL FALSE = 0;
#define WINAPI
#define APIENTRY
#define CALLBACK

DWORD GetCurrentProcessId();
