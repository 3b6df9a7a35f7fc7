#pragma once

#include <atomic>

#include "KivPtr.h"
#include "objbase.h"

// Counts the references to an object; its maker has the first one. What it can be asked for, it names by Find.
template <class... Interfaces>
class CObject : public Interfaces... {
public:
    CObject() = default;
    CObject(const CObject&) = delete;
    CObject& operator=(const CObject&) = delete;
    virtual ~CObject() = default;

    ULONG AddRef() final { return ++m_references; }
    ULONG Release() final {
        const ULONG left = --m_references;
        if (left == 0) delete this;
        return left;
    }
    HRESULT QueryInterface(REFIID id, void** out) final {
        if (!out) return E_POINTER;
        *out = Find(id);
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }

protected:
    virtual void* Find(REFIID id) = 0;  // null: it has none of that name

private:
    std::atomic<ULONG> m_references{1};
};
