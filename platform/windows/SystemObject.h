#pragma once

#include <memory>

#include "windows.h"

// What a HANDLE stands for. It ends with its last handle, unless something else still uses it.
class SystemObject {
public:
    SystemObject() = default;
    SystemObject(const SystemObject&) = delete;
    SystemObject& operator=(const SystemObject&) = delete;
    virtual ~SystemObject() = default;

    // The same for those that can't be set, or waited for.
    virtual BOOL Set();
    virtual BOOL Reset();
    virtual DWORD Wait(DWORD milliseconds);
};

HANDLE KivMakeHandle(std::shared_ptr<SystemObject> object);  // null for none
// Null and a last error if the handle is none.
const std::shared_ptr<SystemObject>* KivFindObject(HANDLE handle);
// The same if it stands for something else.
template <class Object>
std::shared_ptr<Object> KivFindObject(HANDLE handle) {
    const auto* const any = KivFindObject(handle);
    std::shared_ptr<Object> object = any ? std::dynamic_pointer_cast<Object>(*any) : nullptr;
    if (!object) SetLastError(ERROR_INVALID_HANDLE);
    return object;
}
