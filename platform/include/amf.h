/*
 * Declares abstract classes whose virtual functions stand at the same places as in the runtime's
 * own tables. An interface is built in steps: Head and Middle classes declare the functions in
 * use, and AMFGap fills the places between them. A caller gets the factory from AMFInit, creates a
 * context and a component with it, then passes surfaces to SubmitInput and collects data from
 * QueryOutput. Adding, removing or reordering a virtual function moves everything after it.
 */
#pragma once

// What is called of the AMD runtime, amfrt64.dll, by which graphics adapters code video. The library is loaded
// at run time. Its interfaces are tables of functions, so places count: an AMFGap stands for functions that
// nobody here calls. Strings are wide ones of the system's, 16 bits a character.

#include <cstddef>
#include <cstdint>

#include "windows.h"

namespace amf {

enum AMF_RESULT : int32_t {
    AMF_OK = 0,
    AMF_FAIL = 1,
    AMF_NOT_SUPPORTED = 10,
    AMF_ALREADY_INITIALIZED = 12,
    AMF_REPEAT = 24,  // nothing is ready yet
    AMF_INPUT_FULL = 25,
};

enum AMF_MEMORY_TYPE : int32_t { AMF_MEMORY_HOST = 1, AMF_MEMORY_DX11 = 3 };
enum AMF_SURFACE_FORMAT : int32_t { AMF_SURFACE_NV12 = 1 };
enum AMF_PLANE_TYPE : int32_t { AMF_PLANE_Y = 2, AMF_PLANE_UV = 3 };
enum AMF_DX_VERSION : int32_t { AMF_DX11_0 = 110 };
enum AMF_VARIANT_TYPE : int32_t {
    AMF_VARIANT_EMPTY = 0,
    AMF_VARIANT_BOOL = 1,
    AMF_VARIANT_INT64 = 2,
    AMF_VARIANT_RATE = 7,
};

struct AMFGuid {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    uint8_t data4[8];

    bool operator==(const AMFGuid&) const = default;
};

// A fraction: 30000 over 1001 is about 29.97 a second.
struct AMFRate {
    uint32_t num;
    uint32_t den;
};

// Other values own memory, which these don't.
struct AMFVariantStruct {
    // Tells which member of the union holds the value.
    AMF_VARIANT_TYPE type;
    union {
        bool boolValue;
        int64_t int64Value;
        AMFRate rateValue;
        // Widens the union to 16 bytes. The structure is passed by value, so its size must match
        // the runtime's: 4 bytes of type, 4 of padding and these 16 make 24.
        uint8_t other[16];
    };
};
static_assert(sizeof(AMFVariantStruct) == 24 && offsetof(AMFVariantStruct, int64Value) == 8);

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Woverloaded-virtual"  // each unused function has a parameter of its own
template <class Base, int count>
class AMFGap : public AMFGap<Base, count - 1> {
    // The parameter's type differs at each level, which makes this a new function with a place of
    // its own. With the same parameter it would override the inherited one and add no place.
    virtual void Unused(AMFGap*) {}

protected:
    ~AMFGap() = default;
};
// Ends the recursion and adds no function: a gap of 2 is two levels on top of this one, which sits
// on Base.
template <class Base>
class AMFGap<Base, 0> : public Base {
protected:
    ~AMFGap() = default;
};
#pragma GCC diagnostic pop

class AMFInterface {
public:
    virtual long Acquire() = 0;
    virtual long Release() = 0;
    virtual AMF_RESULT QueryInterface(const AMFGuid& id, void** out) = 0;  // with a reference

protected:
    // Not virtual, as a virtual destructor would take places in the table. Being protected, it
    // keeps callers from deleting an interface; they give up their reference with Release.
    ~AMFInterface() = default;
};

class AMFPropertyStorageHead : public AMFInterface {
public:
    // Takes place 3, after the three of AMFInterface. GetProperty is 4, and the gap of 8 fills 5
    // to 12.
    virtual AMF_RESULT SetProperty(const WCHAR* name, AMFVariantStruct value) = 0;
    virtual AMF_RESULT GetProperty(const WCHAR* name, AMFVariantStruct* value) const = 0;

protected:
    ~AMFPropertyStorageHead() = default;
};
using AMFPropertyStorage = AMFGap<AMFPropertyStorageHead, 8>;  // the next place is 13
using AMFCaps = AMFPropertyStorage;

// The gap of 1 stands for place 3. AMFPlane's gap of 5 then covers 5 to 9.
class AMFPlaneHead : public AMFGap<AMFInterface, 1> {
public:
    virtual void* GetNative() = 0;  // 4

protected:
    ~AMFPlaneHead() = default;
};
class AMFPlane : public AMFGap<AMFPlaneHead, 5> {
public:
    virtual int32_t GetHPitch() = 0;  // 10: bytes from row to row
    virtual int32_t GetVPitch() = 0;  // 11: rows

protected:
    ~AMFPlane() = default;
};

// The gap of 2 fills 13 and 14. AMFDataMiddle's gap of 3 fills 16 to 18, and AMFData's gap of 2
// fills 21 and 22.
class AMFDataHead : public AMFGap<AMFPropertyStorage, 2> {
public:
    virtual AMF_RESULT Convert(AMF_MEMORY_TYPE type) = 0;  // 15

protected:
    ~AMFDataHead() = default;
};
class AMFDataMiddle : public AMFGap<AMFDataHead, 3> {
public:
    virtual void SetPts(int64_t time) = 0;  // 19, in 100 ns
    virtual int64_t GetPts() = 0;           // 20

protected:
    ~AMFDataMiddle() = default;
};
using AMFData = AMFGap<AMFDataMiddle, 2>;  // the next place is 23

// Surfaces and buffers both go on from place 23, so their own functions share numbers and a
// pointer of the wrong kind would call something else.
class AMFSurface : public AMFGap<AMFData, 3> {
public:
    virtual AMFPlane* GetPlane(AMF_PLANE_TYPE type) = 0;  // 26, without a reference

protected:
    ~AMFSurface() = default;
};

class AMFBuffer : public AMFGap<AMFData, 1> {
public:
    // Given to QueryInterface to get the buffer behind an AMFData.
    static constexpr AMFGuid kId{0xB04B7248, 0xB6F0, 0x4321, {0xB6, 0x91, 0xBA, 0xA4, 0x74, 0x0F, 0x9F, 0xCB}};

    virtual size_t GetSize() = 0;   // 24
    virtual void* GetNative() = 0;  // 25

protected:
    ~AMFBuffer() = default;
};

class AMFContextHead : public AMFPropertyStorage {
public:
    virtual AMF_RESULT Terminate() = 0;  // 13

protected:
    ~AMFContextHead() = default;
};
class AMFContextMiddle : public AMFGap<AMFContextHead, 4> {
public:
    virtual AMF_RESULT InitDX11(void* device, AMF_DX_VERSION version) = 0;  // 18

protected:
    ~AMFContextMiddle() = default;
};
// The gap of 25 covers places 19 to 43.
class AMFContext : public AMFGap<AMFContextMiddle, 25> {
public:
    virtual AMF_RESULT AllocSurface(AMF_MEMORY_TYPE type, AMF_SURFACE_FORMAT format, int32_t width,
                                    int32_t height,
                                    AMFSurface** out) = 0;  // 44

protected:
    ~AMFContext() = default;
};

// The gap of 4 covers 13 to 16; ReInit and Terminate follow Init at 18 and 19.
class AMFComponentHead : public AMFGap<AMFPropertyStorage, 4> {
public:
    virtual AMF_RESULT Init(AMF_SURFACE_FORMAT format, int32_t width, int32_t height) = 0;  // 17
    virtual AMF_RESULT ReInit(int32_t width, int32_t height) = 0;
    virtual AMF_RESULT Terminate() = 0;

protected:
    ~AMFComponentHead() = default;
};
class AMFComponentMiddle : public AMFGap<AMFComponentHead, 1> {
public:
    virtual AMF_RESULT Flush() = 0;  // 21
    // AMF_INPUT_FULL means that the data wasn't taken: output has to be collected before it is
    // submitted again.
    virtual AMF_RESULT SubmitInput(AMFData* data) = 0;
    virtual AMF_RESULT QueryOutput(AMFData** out) = 0;

protected:
    ~AMFComponentMiddle() = default;
};
class AMFComponent : public AMFGap<AMFComponentMiddle, 2> {
public:
    virtual AMF_RESULT GetCaps(AMFCaps** out) = 0;  // 26

protected:
    ~AMFComponent() = default;
};

// One for the process, never released.
class AMFFactory {
public:
    virtual AMF_RESULT CreateContext(AMFContext** out) = 0;
    virtual AMF_RESULT CreateComponent(AMFContext* context, const WCHAR* id, AMFComponent** out) = 0;

protected:
    ~AMFFactory() = default;
};

}  // namespace amf

extern "C" {
// C linkage keeps the names plain, so they can be looked up in the loaded library.
amf::AMF_RESULT AMFInit(uint64_t version, amf::AMFFactory** out);
amf::AMF_RESULT AMFQueryVersion(uint64_t* version);
}
