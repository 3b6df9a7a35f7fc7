#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>
#include <vector>

#include "KoTime.h"
#include "KoTrace.h"
#include "SystemControl.h"
#include "TraceControl.h"
#include "ostra.h"

namespace {

std::atomic<int32_t> g_mask{kKoDefaultTraceMask};
std::mutex g_writer_lock;
// Guarded by g_writer_lock. Never destroyed: threads may still log while the process ends.
KoTraceWriter& g_writer = *new KoTraceWriter;

std::mutex g_crash_lock;
std::vector<KoCrashReport>& g_crashes = *new std::vector<KoCrashReport>;  // guarded by g_crash_lock

void WriteToStandardError(int32_t level, const char* tag, std::string_view text) {
    char thread[16] = "main";  // which has the program's name otherwise
    if (gettid() != getpid()) pthread_getname_np(pthread_self(), thread, sizeof(thread));
    const uint64_t now = timer_fact<tick_policy>::now() / 1000;
    std::fprintf(stderr, "%6llu.%03u %-15s %d %s: %.*s\n", static_cast<unsigned long long>(now / 1000),
                 static_cast<unsigned>(now % 1000), thread, level, tag, static_cast<int>(text.size()),
                 text.data());
}

}  // namespace

int32_t get_external_trace_mask() {
    return g_mask.load(std::memory_order_relaxed);
}

void KoSetTraceMask(int32_t mask) {
    g_mask.store(mask, std::memory_order_relaxed);
}

void KoSetTraceWriter(KoTraceWriter writer) {
    std::lock_guard lock(g_writer_lock);
    g_writer = std::move(writer);
}

void util_adapter_trace(int32_t level, const char* tag, const char* text, uint32_t length) {
    if (!text || level > std::max(get_external_trace_mask(), 0)) return;  // a codec asks nobody
    std::lock_guard lock(g_writer_lock);
    const std::string_view line(text, length);
    g_writer ? g_writer(level, tag ? tag : "", line) : WriteToStandardError(level, tag ? tag : "", line);
}

bool is_module_trace_enabled(int32_t level, const char*) {
    return get_external_trace_mask() >= level;
}

void util_adapter_crash(const char* tag, const char* text, const char* dump_path) {
    std::lock_guard lock(g_crash_lock);
    g_crashes.push_back({tag ? tag : "", text ? text : "", dump_path ? dump_path : ""});
}

std::vector<KoCrashReport> KoTakeCrashReports() {
    std::lock_guard lock(g_crash_lock);
    return std::exchange(g_crashes, {});
}

// Where a debugger can stop; the line before it tells the rest.
void ko_assertion_report() {}

bool GetCallerModuleName(char* buffer, uint32_t size) {
    Dl_info module;
    if (!buffer || size == 0 || !dladdr(__builtin_return_address(0), &module) || !module.dli_fname)
        return false;
    std::string_view name = module.dli_fname;
    name.remove_prefix(name.rfind('/') + 1);
    if (name.starts_with("lib")) name.remove_prefix(3);
    name = name.substr(0, name.find('.'));
    return std::snprintf(buffer, size, "%.*s", static_cast<int>(name.size()), name.data()) <
           static_cast<int>(size);
}

CKoTextFormator& CKoTextFormator::operator<<(std::string_view text) {
    text = text.substr(0, m_size - m_length);
    if (!text.empty()) std::memcpy(m_buffer + m_length, text.data(), text.size());
    m_length += static_cast<uint32_t>(text.size());
    return *this;
}

CKoTextFormator& CKoTextFormator::operator<<(double value) {
    char text[64];
    return *this << std::string_view(text, std::snprintf(text, sizeof(text), "%g", value));
}

CKoTextFormator& CKoTextFormator::operator<<(const void* pointer) {
    char text[2 + 16] = {'0', 'x'};
    const auto end = std::to_chars(text + 2, text + sizeof(text), reinterpret_cast<uintptr_t>(pointer), 16);
    return *this << std::string_view(text, end.ptr - text);
}

CKoTextFormator& CKoTextFormator::Signed(int64_t value) {
    char text[24];
    return *this << std::string_view(text, std::to_chars(text, text + sizeof(text), value).ptr - text);
}

CKoTextFormator& CKoTextFormator::Unsigned(uint64_t value) {
    char text[24];
    return *this << std::string_view(text, std::to_chars(text, text + sizeof(text), value).ptr - text);
}
