#pragma once

// The utility library's plain functions. Its classes are declared in util/include.

#include <cstdint>
#include <string>
#include <vector>

#include "windows.h"

// Log: a line of level L is built only when the mask is at least L.
int32_t get_external_trace_mask();
void util_adapter_trace(int32_t level, const char* tag, const char* text, uint32_t length);
bool is_module_trace_enabled(int32_t level, const char* module);
bool GetCallerModuleName(char* buffer, uint32_t size);
void ko_assertion_report();
void util_adapter_crash(const char* tag, const char* text, const char* dump_path);  // reports another process's

// Time: the process-wide mock time takes precedence over every clock; all ones means that none is set.
uint64_t get_mock_time();
void set_mock_time(uint64_t microseconds);
bool checkIsTimeValid(int64_t wrap, int64_t units_per_second);
void setThreadAffinity();
void SleepMs(uint32_t milliseconds);

void zel_set_thread_name(const char* name);  // of the calling thread

// The machine.
int32_t get_cpu_core(uint32_t* cores, uint32_t* second_count);
int32_t get_cpu_brand(char* buffer, uint32_t size);  // 0: success, as below
// What a brand says: "i7", 8 and "Core(TM)". False in `known`: nothing of that kind.
void getCpuModelAndGeneration(const std::string& brand, std::string& model, int32_t& generation, bool& known,
                              std::string& product);
int32_t getNpuInfo(std::string& name, std::string& version, uint32_t& kind);
// Of each graphics adapter. Versions are four numbers with dots between them.
int32_t getGpuInfo(std::vector<std::string>& names, std::vector<uint32_t>& kinds,
                   std::vector<std::string>& driver_versions);
uint32_t get_memory_size();  // megabytes
uint32_t VmrGetOSVersion();
int32_t GetVirtualEnvironmentType();  // non-zero: virtual
const char* zel_get_devicemodel();
int32_t zel_get_process_name(char* buffer, uint32_t size);

// Run-time libraries, by UTF-8 path.
HMODULE zel_load_library_s(const char* path, uint32_t kind, bool verify);
void zel_free_library_s(HMODULE module);
void zel_get_filepath_trace(const char* path, char* buffer, uint32_t size);
FARPROC zel_get_proc_address(HMODULE module, const char* name);
// The folder of the module that holds the address, without a last backslash. 0: success.
int32_t zel_get_module_path(const void* address, char* buffer, uint32_t size);
bool zel_verifyModuleSignature_s(const char* path, uint32_t kind, bool append);
