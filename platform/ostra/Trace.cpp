#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "KivLog.h"
#include "TraceControl.h"

namespace {

std::atomic<int32_t> g_mask{1};
std::mutex g_writer_lock;
KoTraceWriter g_writer;  // guarded by g_writer_lock

}  // namespace

int32_t get_external_trace_mask() { return g_mask.load(std::memory_order_relaxed); }

void KoSetTraceMask(int32_t mask) { g_mask.store(mask, std::memory_order_relaxed); }

void KoSetTraceWriter(KoTraceWriter writer) {
    std::lock_guard lock(g_writer_lock);
    g_writer = std::move(writer);
}

void util_adapter_trace(int32_t level, const char* tag, const char* text, uint32_t length) {
    std::lock_guard lock(g_writer_lock);
    if (g_writer) {
        g_writer(level, tag ? tag : "", std::string_view(text, length));
    } else if (level <= get_external_trace_mask()) {
        std::fprintf(stderr, "[%d %s] %.*s\n", level, tag ? tag : "", static_cast<int>(length), text);
    }
}

CKoTextFormator& CKoTextFormator::operator<<(std::string_view text) {
    const size_t room = m_size - m_length;
    if (text.size() > room) {
        text = text.substr(0, room);
        m_cut = 1;
    }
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
