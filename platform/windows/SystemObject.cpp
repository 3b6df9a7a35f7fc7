/*
 * Turns shared objects into handles and passes the calls on handles to them. A handle is the
 * address of a shared pointer on the heap, which CloseHandle deletes; it must not be used
 * afterwards.
 */
#include "SystemObject.h"

#include <utility>

HANDLE KivMakeHandle(std::shared_ptr<SystemObject> object) {
    return object ? new std::shared_ptr<SystemObject>(std::move(object)) : nullptr;
}

const std::shared_ptr<SystemObject>* KivFindObject(HANDLE handle) {
    if (handle && handle != INVALID_HANDLE_VALUE)
        return static_cast<const std::shared_ptr<SystemObject>*>(handle);
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
}

BOOL SystemObject::Set() {
    SetLastError(ERROR_INVALID_HANDLE);
    return FALSE;
}
BOOL SystemObject::Reset() {
    // Names the base class, so a class that overrides Set alone is not set by a Reset.
    return SystemObject::Set();
}
DWORD SystemObject::Wait(DWORD) {
    SetLastError(ERROR_INVALID_HANDLE);
    return WAIT_FAILED;
}

BOOL SetEvent(HANDLE handle) {
    const auto* const object = KivFindObject(handle);
    return object ? (*object)->Set() : FALSE;
}
BOOL ResetEvent(HANDLE handle) {
    const auto* const object = KivFindObject(handle);
    return object ? (*object)->Reset() : FALSE;
}
DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
    const auto* const object = KivFindObject(handle);
    return object ? (*object)->Wait(milliseconds) : WAIT_FAILED;
}
BOOL CloseHandle(HANDLE handle) {
    const auto* const object = KivFindObject(handle);
    // Gives up this handle's reference; the object itself lives on while others share it.
    delete object;
    return object != nullptr;
}
