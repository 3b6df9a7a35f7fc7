#include "AllocationCount.h"

#include <cstdlib>
#include <new>

namespace {
thread_local uint64_t t_count = 0;
}

uint64_t GetAllocationCount() {
    return t_count;
}

void* operator new(size_t size) {
    ++t_count;
    if (void* const memory = std::malloc(size != 0 ? size : 1)) return memory;
    throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept {
    ++t_count;
    return std::malloc(size != 0 ? size : 1);
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}
