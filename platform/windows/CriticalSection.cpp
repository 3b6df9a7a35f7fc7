#include <memory>
#include <mutex>

#include "windows.h"

namespace {

static_assert(sizeof(std::recursive_mutex) <= sizeof(CRITICAL_SECTION));

std::recursive_mutex& Lock(LPCRITICAL_SECTION section) {
    return *std::launder(reinterpret_cast<std::recursive_mutex*>(section->state));
}

}  // namespace

void InitializeCriticalSection(LPCRITICAL_SECTION section) {
    new (section->state) std::recursive_mutex;
}
BOOL InitializeCriticalSectionAndSpinCount(LPCRITICAL_SECTION section, DWORD) {
    InitializeCriticalSection(section);
    return TRUE;
}
void EnterCriticalSection(LPCRITICAL_SECTION section) {
    Lock(section).lock();
}
BOOL TryEnterCriticalSection(LPCRITICAL_SECTION section) {
    return Lock(section).try_lock();
}
void LeaveCriticalSection(LPCRITICAL_SECTION section) {
    Lock(section).unlock();
}
void DeleteCriticalSection(LPCRITICAL_SECTION section) {
    std::destroy_at(&Lock(section));
}
