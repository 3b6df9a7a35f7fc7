#pragma once

#include "ConfigData.h"
#include "Iinit.h"
#include "objbase.h"

struct ICreateDevEnum;

// Makes the system's objects.
class IComOperate : public Iinit<> {
public:
    static constexpr const char* kName = "IComOperate";

    virtual HRESULT CreateInstance(REFCLSID class_id, LPUNKNOWN outer, DWORD context, REFIID id,
                                   void** out) = 0;
};

// Reads one key of the registry, which init names with the rights that are needed.
class IRegConfig : public Iinit<HKEY, const char*, uint32_t> {
public:
    static constexpr const char* kName = "IRegConfig";
    static constexpr int32_t kText = 1;

    virtual int32_t Read(const char* name, int32_t kind, ConfigData& value) = 0;  // 0 for success
};

// 0 for success; the caller deletes the object.
int32_t newInterface(IComOperate*& out);
int32_t newInterface(IRegConfig*& out);
// Another list of devices in place of the system's own. Not 0: there is none.
int32_t newHookInterface(ICreateDevEnum** out, REFCLSID class_id, LPUNKNOWN outer, DWORD context);
