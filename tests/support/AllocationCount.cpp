#include "AllocationCount.h"

#include <atomic>
#include <cerrno>
#include <cstddef>

namespace {

thread_local uint64_t t_count = 0;
std::atomic<uint64_t> g_large_count{0};

void Count(size_t size) {
    ++t_count;
    if (size >= 640 * 360) ++g_large_count;
}

}  // namespace

uint64_t GetAllocationCount() {
    return t_count;
}
uint64_t GetLargeAllocationCount() {
    return g_large_count;
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

// The sanitizers' own functions take the place of malloc.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*taken)(const volatile void*, size_t),
                                                         void (*freed)(const volatile void*));
static const int g_installed = __sanitizer_install_malloc_and_free_hooks(
    [](const volatile void*, size_t size) { Count(size); }, [](const volatile void*) {});

#else

extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

void* malloc(size_t size) {
    Count(size);
    return __libc_malloc(size);
}
void* calloc(size_t count, size_t size) {
    Count(count * size);
    return __libc_calloc(count, size);
}
void* realloc(void* block, size_t size) {
    Count(size);
    return __libc_realloc(block, size);
}
void* memalign(size_t alignment, size_t size) {
    Count(size);
    return __libc_memalign(alignment, size);
}
void* aligned_alloc(size_t alignment, size_t size) {
    return memalign(alignment, size);
}
int posix_memalign(void** block, size_t alignment, size_t size) {
    *block = memalign(alignment, size);
    return *block ? 0 : ENOMEM;
}
}

#endif
