#pragma once

// Objects by name, their properties and the pages that show them.

#include "objbase.h"

struct IBindCtx;
struct IErrorLog;

struct IPersist : IUnknown {
    virtual HRESULT GetClassID(CLSID* class_id) = 0;

protected:
    ~IPersist() = default;
};
inline constexpr IID IID_IPersist{0x10C, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

// Names an object that is made when somebody binds to it.
struct IMoniker : IUnknown {
    virtual HRESULT BindToObject(IBindCtx* context, IMoniker* left, REFIID id, void** out) = 0;
    virtual HRESULT BindToStorage(IBindCtx* context, IMoniker* left, REFIID id, void** out) = 0;
    virtual HRESULT GetDisplayName(IBindCtx* context, IMoniker* left,
                                   LPOLESTR* name) = 0;  // the caller frees it

protected:
    ~IMoniker() = default;
};
inline constexpr IID IID_IMoniker{0xF, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

struct IEnumMoniker : IUnknown {
    virtual HRESULT Next(ULONG count, IMoniker** monikers, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumMoniker** copy) = 0;

protected:
    ~IEnumMoniker() = default;
};
inline constexpr IID IID_IEnumMoniker{0x102, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

struct IPropertyBag : IUnknown {
    virtual HRESULT Read(LPCOLESTR name, VARIANT* value, IErrorLog* errors) = 0;

protected:
    ~IPropertyBag() = default;
};
inline constexpr IID IID_IPropertyBag{
    0x55272A00, 0x42CB, 0x11CE, {0x81, 0x35, 0x00, 0xAA, 0x00, 0x4B, 0xB8, 0x51}};

struct CAUUID {
    ULONG cElems;
    GUID* pElems;  // freed by whoever asked
};
static_assert(sizeof(CAUUID) == 16);
struct ISpecifyPropertyPages : IUnknown {
    virtual HRESULT GetPages(CAUUID* pages) = 0;

protected:
    ~ISpecifyPropertyPages() = default;
};
inline constexpr IID IID_ISpecifyPropertyPages{
    0xB196B28B, 0xBAB4, 0x101A, {0xB6, 0x9C, 0x00, 0xAA, 0x00, 0x34, 0x1D, 0x07}};

// Shows the objects' pages and returns when the user has closed them.
using LCID = DWORD;
HRESULT OleCreatePropertyFrame(HWND parent, UINT x, UINT y, LPCOLESTR caption, ULONG object_count,
                               LPUNKNOWN* objects, ULONG page_count, CLSID* pages, LCID locale, DWORD reserved,
                               LPVOID reserved_pointer);
