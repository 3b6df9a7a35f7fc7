/*
 * Offers named events and file mappings on top of CSharedMemory. Both kinds are SystemObjects that
 * hold a shared pointer to their memory: an event puts a SharedSignal into it, a mapping hands its
 * address out through MapViewOfFile. Views are noted in g_views with a reference of their own,
 * which UnmapViewOfFile gives back.
 */
#include "SharedObjects.h"

#include <map>
#include <mutex>
#include <utility>

#include "CSharedMemory.h"
#include "KivFaults.h"
#include "SharedSignal.h"

namespace {

class CNamedEvent final : public SystemObject {
public:
    explicit CNamedEvent(std::shared_ptr<CSharedMemory> memory) : m_memory(std::move(memory)) {}

    BOOL Set() override { return Signal().Set(false), TRUE; }
    BOOL Reset() override { return Signal().Reset(), TRUE; }
    // Waiting takes the signal, so one Set lets one waiter through. That makes it an event that
    // resets itself.
    DWORD Wait(DWORD milliseconds) override { return Signal().Wait(milliseconds, true); }

private:
    SharedSignal& Signal() const { return *static_cast<SharedSignal*>(m_memory->GetData()); }

    const std::shared_ptr<CSharedMemory> m_memory;
};

class CMapping final : public SystemObject {
public:
    explicit CMapping(std::shared_ptr<CSharedMemory> opened) : memory(std::move(opened)) {}

    const std::shared_ptr<CSharedMemory> memory;
};

// A view keeps its memory, whether the mapping is still open or not.
std::mutex g_lock;
// A multimap, since the same memory can be viewed several times: two views at one address need two
// unmaps. It is never destroyed, so it can still be used while the program ends.
auto& g_views = *new std::multimap<const void*, std::shared_ptr<CSharedMemory>>;  // guarded by g_lock

// The nullptr_t converts to a handle, an address or a shared pointer, so one helper serves all the
// failing returns here.
std::nullptr_t Fail(DWORD error) {
    SetLastError(error);
    return nullptr;
}

}  // namespace

std::shared_ptr<SystemObject> KivOpenNamedEvent(const char* name, bool manual_reset, bool signalled) {
    if (const uint32_t fault = KivTakeFault("CreateEventA")) return Fail(fault);
    if (manual_reset || signalled) return Fail(ERROR_NOT_SUPPORTED);
    // The prefix gives an event and a mapping of the same name different memory.
    auto memory = CSharedMemory::Open(std::string("event ") + name, sizeof(SharedSignal));
    if (!memory) return Fail(ERROR_ACCESS_DENIED);
    return std::make_shared<CNamedEvent>(std::move(memory));
}

HANDLE OpenFileMappingA(DWORD, BOOL, LPCSTR name) {
    auto memory = name ? CSharedMemory::Open(name, 0) : nullptr;
    return memory ? KivMakeHandle(std::make_shared<CMapping>(std::move(memory))) : Fail(ERROR_FILE_NOT_FOUND);
}

HANDLE CreateFileMappingA(HANDLE file, LPSECURITY_ATTRIBUTES, DWORD protection, DWORD size_high, DWORD size_low,
                          LPCSTR name) {
    if (const uint32_t fault = KivTakeFault("CreateFileMappingA")) return Fail(fault);
    if (file != INVALID_HANDLE_VALUE || protection != PAGE_READWRITE || !name) return Fail(ERROR_NOT_SUPPORTED);
    // The size comes in two halves: high 1 and low 0 make 4 GiB. The cast comes first, as a DWORD
    // can't be shifted by 32.
    const size_t size = size_t{size_high} << 32 | size_low;
    if (size == 0) return Fail(ERROR_INVALID_PARAMETER);
    auto memory = CSharedMemory::Open(name, size);
    return memory ? KivMakeHandle(std::make_shared<CMapping>(std::move(memory))) : Fail(ERROR_ACCESS_DENIED);
}

LPVOID MapViewOfFile(HANDLE handle, DWORD, DWORD offset_high, DWORD offset_low, SIZE_T size) {
    const auto mapping = KivFindObject<CMapping>(handle);
    // KivFindObject has set the last error already.
    if (!mapping) return nullptr;
    if (const uint32_t fault = KivTakeFault("MapViewOfFile")) return Fail(fault);
    if (offset_high != 0 || offset_low != 0) return Fail(ERROR_NOT_SUPPORTED);
    if (size > mapping->memory->GetSize()) return Fail(ERROR_ACCESS_DENIED);
    std::lock_guard lock(g_lock);
    g_views.emplace(mapping->memory->GetData(), mapping->memory);
    return mapping->memory->GetData();
}

BOOL UnmapViewOfFile(LPCVOID view) {
    // Declared before the lock and so destroyed after it: if this was the last reference, the
    // memory is released with g_lock free.
    std::shared_ptr<CSharedMemory> unmapped;  // goes without the lock
    std::lock_guard lock(g_lock);
    const auto found = g_views.find(view);
    if (found == g_views.end()) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    unmapped = std::move(found->second);
    g_views.erase(found);
    return TRUE;
}
