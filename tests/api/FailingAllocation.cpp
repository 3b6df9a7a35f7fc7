#include "FailingAllocation.h"

#include <cstdlib>
#include <new>

namespace {

constexpr int kNone = -1;
thread_local int t_successes = kNone;
thread_local bool t_failed = false;

void* Allocate(std::size_t size) {
    if (t_successes != kNone && t_successes-- == 0) {
        t_failed = true;
        return nullptr;
    }
    return std::malloc(size ? size : 1);
}

}  // namespace

namespace kivtest {

FailingAllocation::FailingAllocation(int successes) {
    t_successes = successes;
    t_failed = false;
}
FailingAllocation::~FailingAllocation() {
    t_successes = kNone;
}
bool FailingAllocation::Failed() {
    return t_failed;
}

}  // namespace kivtest

void* operator new(std::size_t size) {
    if (void* const memory = Allocate(size)) return memory;
    throw std::bad_alloc();
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return Allocate(size);
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}
void operator delete(void* memory, const std::nothrow_t&) noexcept {
    std::free(memory);
}
