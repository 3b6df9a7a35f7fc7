/*
 * Makes COM objects, random ids, task memory, counted texts and variants without a system-wide
 * class register. CoCreateInstance finds the library for a class in a fixed table, loads it, gets
 * a class factory from it and lets that make the object. Texts carry their length in front of the
 * first character, so the three Sys functions must agree on one block layout, and VariantClear
 * relies on it when it frees a text.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>

#include "KivFaults.h"
#include "propidl.h"

namespace {

struct Class {
    CLSID id;
    LPCWSTR library;  // of the system, looked for beside the program
};

constexpr LPCWSTR kDirectShow = u"system32\\quartz.dll";
constexpr Class kClasses[] = {
    // The list of devices, the filter graph, the builder of capture graphs.
    {{0x62BE5D10, 0x60EB, 0x11D0, {0xBD, 0x3B, 0x00, 0xA0, 0xC9, 0x11, 0xCE, 0x86}}, kDirectShow},
    {{0xE436EBB3, 0x524F, 0x11CE, {0x9F, 0x53, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}}, kDirectShow},
    {{0xBF87B6E1, 0x8C27, 0x11D0, {0xB3, 0xF0, 0x00, 0xAA, 0x00, 0x37, 0x61, 0xC5}}, kDirectShow},
    // What reads pictures.
    {{0x317D06E8, 0x5F24, 0x433D, {0xBD, 0xF7, 0x79, 0xCE, 0x68, 0xD8, 0xAB, 0xC2}},
     u"system32\\windowscodecs.dll"},
};

using GetClassObject = HRESULT (*)(REFCLSID class_id, REFIID id, void** out);

// A text's length in bytes stands before it.
constexpr size_t kTextHead = 8;

}  // namespace

// A library that can't be loaded gives a null module; GetProcAddress then returns null as well, so
// both failures end as REGDB_E_CLASSNOTREG. *out is cleared first, so these early failures leave
// null in it.
HRESULT CoCreateInstance(REFCLSID class_id, IUnknown* outer, DWORD, REFIID id, void** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (const uint32_t fault = KivTakeFault("CoCreateInstance")) return static_cast<HRESULT>(fault);
    const auto found = std::find_if(std::begin(kClasses), std::end(kClasses),
                                    [&](const Class& one) { return one.id == class_id; });
    if (found == std::end(kClasses)) return REGDB_E_CLASSNOTREG;
    const HMODULE library = LoadLibraryW(found->library);
    const auto get_class = reinterpret_cast<GetClassObject>(GetProcAddress(library, "DllGetClassObject"));
    IClassFactory* factory = nullptr;
    HRESULT result = get_class ? get_class(class_id, IID_IClassFactory, reinterpret_cast<void**>(&factory))
                               : REGDB_E_CLASSNOTREG;
    if (FAILED(result)) return result;
    result = factory->CreateInstance(outer, id, out);
    // The factory is needed for this one call; its reference goes back whether the object was made
    // or not.
    factory->Release();
    return result;
}

HRESULT CoCreateGuid(GUID* guid) {
    if (!guid) return E_POINTER;
    if (const uint32_t fault = KivTakeFault("CoCreateGuid")) return static_cast<HRESULT>(fault);
    std::random_device random;
    uint32_t words[4];
    std::generate(std::begin(words), std::end(words), std::ref(random));
    std::memcpy(guid, words, sizeof(*guid));
    // The top four bits become 4: 0xABCD turns into 0x4BCD. Below, the top two bits of Data4[0]
    // become binary 10, so 0xFF turns into 0xBF.
    guid->Data3 = (guid->Data3 & 0x0FFF) | 0x4000;  // says that it is a random one
    guid->Data4[0] = (guid->Data4[0] & 0x3F) | 0x80;
    return S_OK;
}

LPVOID CoTaskMemAlloc(SIZE_T size) {
    return std::malloc(size);
}
void CoTaskMemFree(LPVOID memory) {
    std::free(memory);
}

// For length 3 the block has 8 + 6 + 2 = 16 bytes: the size 6 lies in bytes 4 to 7, the text
// begins at byte 8 and a zero ends it. calloc supplies that zero, and an all-zero text if none is
// given.
BSTR SysAllocStringLen(const OLECHAR* text, UINT length) {
    const size_t bytes = size_t{length} * sizeof(OLECHAR);
    auto* block = static_cast<char*>(std::calloc(1, kTextHead + bytes + sizeof(OLECHAR)));
    if (!block) return nullptr;
    const auto size = static_cast<uint32_t>(bytes);
    std::memcpy(block + kTextHead - sizeof(size), &size, sizeof(size));
    if (text) std::memcpy(block + kTextHead, text, bytes);
    return reinterpret_cast<BSTR>(block + kTextHead);
}
// Steps back to the start of the block, so it takes just what SysAllocStringLen returned, or null.
void SysFreeString(BSTR text) {
    if (text) std::free(reinterpret_cast<char*>(text) - kTextHead);
}
UINT SysStringLen(BSTR text) {
    uint32_t size = 0;
    if (text) std::memcpy(&size, reinterpret_cast<char*>(text) - sizeof(size), sizeof(size));
    return size / sizeof(OLECHAR);
}

void VariantInit(VARIANT* variant) {
    *variant = {};
}
HRESULT PropVariantClear(PROPVARIANT* value) {
    if (value) *value = {};
    return S_OK;
}
HRESULT VariantClear(VARIANT* variant) {
    if (!variant) return E_INVALIDARG;
    if (variant->vt == VT_BSTR) SysFreeString(variant->bstrVal);
    *variant = {};
    return S_OK;
}
