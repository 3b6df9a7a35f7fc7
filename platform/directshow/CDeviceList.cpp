/*
 * Lists the cameras as monikers, lets a program read their names and paths, and turns a chosen one
 * into a filter. CreateClassEnumerator wraps what CCamera::List gives; from a moniker,
 * BindToStorage makes a property bag and BindToObject a new CCameraFilter. The moniker shares
 * ownership of its camera, so its description can still be read after the camera is unplugged.
 * GetPath decides for both the bag and the display name whether a camera counts as a device or as
 * software.
 */
#include "CDeviceList.h"

#include "CCamera.h"
#include "CCameraFilter.h"
#include "CEnumerator.h"
#include "Fault.h"
#include "LocalFiles.h"

namespace {

constexpr HRESULT kDeviceIsGone = static_cast<HRESULT>(0x8007048F);
constexpr HRESULT kNoSuchValue = static_cast<HRESULT>(0x80070002);

// Holds its own copies of the strings, so the bag does not depend on the moniker that made it.
class CProperties final : public CUnknown, public IPropertyBag {
public:
    DECLARE_IUNKNOWN

    CProperties(std::string path, std::optional<std::string> name)
        : CUnknown(nullptr, nullptr), m_path(std::move(path)), m_name(std::move(name)) {}

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override {
        if (id == IID_IPropertyBag || id == IID_IUnknown)
            return GetInterface(static_cast<IPropertyBag*>(this), out);
        return CUnknown::NonDelegatingQueryInterface(id, out);
    }
    HRESULT Read(LPCOLESTR name, VARIANT* value, IErrorLog*) override {
        if (const HRESULT fault = TakeFault("IPropertyBag::Read")) return fault;
        const std::u16string_view wanted(name);
        // A camera without a path, or without a name, lacks the value altogether and gives
        // kNoSuchValue. A name that is there but empty is still told.
        if (wanted == u"DevicePath" && !m_path.empty()) return Tell(m_path, value);
        if (wanted == u"FriendlyName" && m_name) return Tell(*m_name, value);
        return kNoSuchValue;
    }

private:
    static HRESULT Tell(const std::string& text, VARIANT* value) {
        const std::u16string wide = KivWiden(text);
        value->vt = VT_BSTR;
        // The string belongs to the caller, who frees it with VariantClear or SysFreeString.
        value->bstrVal = SysAllocStringLen(wide.data(), static_cast<UINT>(wide.size()));
        return S_OK;
    }

    const std::string m_path;
    const std::optional<std::string> m_name;
};

class CCameraMoniker final : public CUnknown, public IMoniker {
public:
    DECLARE_IUNKNOWN

    explicit CCameraMoniker(std::shared_ptr<CCamera> camera)
        : CUnknown(nullptr, nullptr), m_camera(std::move(camera)) {}

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override {
        if (id == IID_IMoniker || id == IID_IUnknown) return GetInterface(static_cast<IMoniker*>(this), out);
        return CUnknown::NonDelegatingQueryInterface(id, out);
    }
    HRESULT BindToObject(IBindCtx*, IMoniker*, REFIID id, void** out) override {
        if (const HRESULT fault = TakeFault("IMoniker::BindToObject")) return fault;
        // The name holds for a camera that was plugged in again.
        auto camera = m_camera->IsPlugged() ? m_camera : CCamera::Find(m_camera->GetDescription().instance);
        // Reached with null if the camera is unplugged and no other is found under the same
        // instance.
        if (!camera) return kDeviceIsGone;
        // Each call makes a new filter, even for the same camera. The local pointer lets go on
        // return, so the caller's reference is the one from QueryInterface.
        const KivPtr<IBaseFilter> filter(new CCameraFilter(std::move(camera)));
        return filter->QueryInterface(id, out);
    }
    HRESULT BindToStorage(IBindCtx*, IMoniker*, REFIID id, void** out) override {
        if (const HRESULT fault = TakeFault("IMoniker::BindToStorage")) return fault;
        // Does not ask whether the camera is plugged in; the description is enough.
        const KivPtr<IPropertyBag> properties(new CProperties(GetPath(), m_camera->GetDescription().name));
        return properties->QueryInterface(id, out);
    }
    HRESULT GetDisplayName(IBindCtx*, IMoniker*, LPOLESTR* name) override {
        if (const HRESULT fault = TakeFault("IMoniker::GetDisplayName")) return fault;
        const std::string path = GetPath();
        const std::u16string text =
            KivWiden(path.empty() ? m_camera->GetDescription().software_name : "@device:pnp:" + path);
        *name = static_cast<LPOLESTR>(CoTaskMemAlloc((text.size() + 1) * sizeof(OLECHAR)));
        // The extra character is the closing zero. The caller frees the text with CoTaskMemFree.
        std::copy_n(text.c_str(), text.size() + 1, *name);
        return S_OK;
    }

private:
    std::string GetPath() const {
        const KivTesting::Camera& camera = m_camera->GetDescription();
        // The empty path is a signal: the bag then has no DevicePath, and GetDisplayName falls
        // back to software_name.
        if (!camera.software_name.empty()) return "";
        return "\\\\?\\" + camera.instance + "#{65e8773d-8f56-11d0-a3b9-00a0c9223196}\\global";
    }

    const std::shared_ptr<CCamera> m_camera;
};

}  // namespace

HRESULT CDeviceList::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (id == IID_ICreateDevEnum || id == IID_IUnknown)
        return GetInterface(static_cast<ICreateDevEnum*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

HRESULT CDeviceList::CreateClassEnumerator(REFCLSID category, IEnumMoniker** monikers, DWORD) {
    if (!monikers) return E_POINTER;
    *monikers = nullptr;
    if (const HRESULT fault = TakeFault("ICreateDevEnum::CreateClassEnumerator")) return fault;
    std::vector<KivPtr<IMoniker>> list;
    if (category == CLSID_VideoInputDeviceCategory) {
        // The list is fixed at this moment; cameras that come later need a new enumerator.
        for (const auto& camera : CCamera::List()) list.emplace_back(new CCameraMoniker(camera));
    }
    // An empty category, or any other than video input, gives S_FALSE and a null enumerator. That
    // passes a SUCCEEDED test, so callers must compare with S_OK or check the pointer.
    if (list.empty()) return S_FALSE;
    using Enumerator = CEnumerator<IEnumMoniker, IMoniker>;
    *monikers = KivPtr<IEnumMoniker>(new Enumerator(IID_IEnumMoniker, std::move(list))).Detach();
    return S_OK;
}
