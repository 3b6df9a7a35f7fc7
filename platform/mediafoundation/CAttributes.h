#pragma once

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string>
#include <variant>
#include <vector>

#include "CObject.h"
#include "mfapi.h"
#include "mfidl.h"

// An object that carries attributes. Any thread may use them.
template <class Interface>
class CAttributes : public CObject<Interface> {
public:
    HRESULT GetUINT32(REFGUID key, UINT32* value) override { return Get(key, value); }
    HRESULT GetUINT64(REFGUID key, UINT64* value) override { return Get(key, value); }
    HRESULT GetGUID(REFGUID key, GUID* value) override { return Get(key, value); }
    HRESULT GetAllocatedString(REFGUID key, LPWSTR* value, UINT32* length) override {
        std::u16string text;
        if (const HRESULT result = Get(key, &text); FAILED(result)) return result;
        const size_t size = (text.size() + 1) * sizeof(WCHAR);
        *value = static_cast<LPWSTR>(CoTaskMemAlloc(size));
        if (!*value) return E_OUTOFMEMORY;
        std::memcpy(*value, text.c_str(), size);
        *length = static_cast<UINT32>(text.size());
        return S_OK;
    }
    HRESULT GetUnknown(REFGUID key, REFIID id, LPVOID* value) override {
        KivPtr<IUnknown> object;
        const HRESULT result = Get(key, &object);
        return FAILED(result) ? result : object->QueryInterface(id, value);
    }
    HRESULT SetUINT32(REFGUID key, UINT32 value) override { return Set(key, value); }
    HRESULT SetUINT64(REFGUID key, UINT64 value) override { return Set(key, value); }
    HRESULT SetGUID(REFGUID key, REFGUID value) override { return Set(key, value); }
    HRESULT SetString(REFGUID key, LPCWSTR value) override { return Set(key, std::u16string(value)); }
    HRESULT SetUnknown(REFGUID key, IUnknown* value) override { return Set(key, KivPtr<IUnknown>(value)); }

protected:
    void* Find(REFIID id) override {
        return id == IID_IUnknown || id == IID_IMFAttributes ? static_cast<IMFAttributes*>(this) : nullptr;
    }

private:
    using Value = std::variant<UINT32, UINT64, GUID, std::u16string, KivPtr<IUnknown>>;
    struct Entry {
        GUID key;
        Value value;
    };

    auto FindEntry(REFGUID key) {
        return std::find_if(m_entries.begin(), m_entries.end(),
                            [&](const Entry& entry) { return entry.key == key; });
    }
    template <class T>
    HRESULT Get(REFGUID key, T* value) {
        std::lock_guard lock(m_lock);
        const auto entry = FindEntry(key);
        if (entry == m_entries.end()) return MF_E_ATTRIBUTENOTFOUND;
        const T* const found = std::get_if<T>(&entry->value);
        if (!found) return E_INVALIDARG;
        *value = *found;
        return S_OK;
    }
    HRESULT Set(REFGUID key, Value value) {
        std::lock_guard lock(m_lock);
        const auto entry = FindEntry(key);
        if (entry == m_entries.end()) {
            m_entries.push_back({key, std::move(value)});
        } else {
            entry->value.swap(value);
        }
        return S_OK;
    }

    std::mutex m_lock;
    std::vector<Entry> m_entries;  // guarded by m_lock
};

class CMediaType final : public CAttributes<IMFMediaType> {
protected:
    void* Find(REFIID id) override {
        return id == IID_IMFMediaType ? static_cast<IMFMediaType*>(this) : CAttributes::Find(id);
    }
};
