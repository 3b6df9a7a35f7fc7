#include "WindowsCodecs.h"

namespace {

class CClassFactory final : public CObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown* outer, REFIID id, void** out) override {
        return outer ? CLASS_E_NOAGGREGATION : WindowsCodecs::CreateFactory()->QueryInterface(id, out);
    }
    HRESULT LockServer(BOOL) override { return S_OK; }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown || id == IID_IClassFactory ? this : nullptr; }
};

}  // namespace

// The system's table of classes leads here with the imaging factory alone.
extern "C" [[gnu::visibility("default")]] HRESULT DllGetClassObject(REFCLSID, REFIID id, void** out) {
    return KivAdopt(new CClassFactory)->QueryInterface(id, out);
}
