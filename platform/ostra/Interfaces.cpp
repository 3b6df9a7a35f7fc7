#include "KoInterface.h"

#include "KivFaults.h"
#include "KivString.h"

namespace {

class CComOperate final : public IComOperate {
public:
    int init() override { return 0; }
    HRESULT CreateInstance(REFCLSID class_id, LPUNKNOWN outer, DWORD context, REFIID id, void** out) override {
        return CoCreateInstance(class_id, outer, context, id, out);
    }
};

class CRegConfig final : public IRegConfig {
public:
    ~CRegConfig() override {
        if (m_key) RegCloseKey(m_key);
    }
    int init(HKEY root, const char* path, uint32_t rights) override {
        return RegOpenKeyExW(root, KivStringToWString(path).c_str(), 0, rights, &m_key);
    }
    int32_t Read(const char* name, int32_t kind, ConfigData& value) override {
        if (kind != kText) return ERROR_NOT_SUPPORTED;
        const KivWString wide_name = KivStringToWString(name);
        DWORD type = 0, size = 0;
        LSTATUS result = RegQueryValueExW(m_key, wide_name.c_str(), nullptr, &type, nullptr, &size);
        KivWString text(size / sizeof(WCHAR), 0);
        size = static_cast<DWORD>(text.size() * sizeof(WCHAR));
        if (result == ERROR_SUCCESS) {
            result = RegQueryValueExW(m_key, wide_name.c_str(), nullptr, &type,
                                      reinterpret_cast<LPBYTE>(text.data()), &size);
        }
        if (result != ERROR_SUCCESS || type != REG_SZ) return ERROR_FILE_NOT_FOUND;
        text.resize(std::min(text.find(WCHAR{0}), text.size()));
        value = ConfigData(KivWStringToString(text));
        return 0;
    }

private:
    HKEY m_key = nullptr;
};

template <class Object, class Interface>
int32_t Make(Interface*& out, const char* fault_name) {
    if (const uint32_t fault = KivTakeFault(fault_name)) return static_cast<int32_t>(fault);
    out = new Object;
    return 0;
}

}  // namespace

int32_t newInterface(IComOperate*& out) {
    return Make<CComOperate>(out, "newInterface IComOperate");
}
int32_t newInterface(IRegConfig*& out) {
    return Make<CRegConfig>(out, "newInterface IRegConfig");
}
int32_t newHookInterface(ICreateDevEnum**, REFCLSID, LPUNKNOWN, DWORD) {
    return ERROR_NOT_SUPPORTED;
}
