#pragma once

#include <array>
#include <cstdint>

#include "KivPtr.h"
#include "KivResult.h"

namespace torva {

// A 16-byte interface id. Some ids differ in their last byte only.
struct KivIid {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    std::array<uint8_t, 8> data4;

    bool operator==(const KivIid&) const = default;
};
static_assert(sizeof(KivIid) == 16);

// The root of every interface that the engine hands out or takes. Each interface adds its operations behind
// these, in an order that its users rely on, and names its id `kIid`.
class IPnUnknown {
public:
    static constexpr KivIid kIid{0x00000000, 0x7819, 0x2510, {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF}};

    virtual ~IPnUnknown() = default;
    virtual uint32_t AddRef() = 0;   // the new count
    virtual uint32_t Release() = 0;  // the count that remains; 0: the object is gone, or back in its pool
    // Gives the interface with a reference of the caller's own, or clears *out.
    virtual KivResult QueryInterface(const KivIid& iid, void** out) = 0;
};

// The interface T of an object, or null.
template <class T>
KivPtr<T> KivQuery(IPnUnknown* object) {
    void* found = nullptr;
    if (!object || object->QueryInterface(T::kIid, &found) != ZEL_S_OK) return nullptr;
    return KivAdopt(static_cast<T*>(found));
}

}  // namespace torva
