#pragma once

#include "KivPtr.h"
#include "objbase.h"

namespace torva {

// An interface of a system's object, or null.
template <class Interface>
KivPtr<Interface> KivQueryObject(IUnknown* object, REFIID id) {
    void* found = nullptr;
    if (!object || FAILED(object->QueryInterface(id, &found))) return nullptr;
    return KivAdopt(static_cast<Interface*>(found));
}

// For functions that fill an untyped out-pointer with a reference.
template <class Interface>
void** KivOut(KivPtr<Interface>& pointer) {
    return reinterpret_cast<void**>(pointer.Out());
}

}  // namespace torva
