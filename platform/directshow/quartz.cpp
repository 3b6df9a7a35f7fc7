/*
 * Hands out class factories for the classes that a program asks for by CLSID. DllGetClassObject
 * picks the type, Give makes a factory for it and queries that for the wanted interface, and the
 * factory's CreateInstance makes the object itself. Reference counts decide how long factories and
 * objects live.
 */
#include "CCaptureGraph.h"
#include "CDeviceList.h"
#include "CFilterGraph.h"
#include "KivPtr.h"

namespace {

template <class Object>
class CFactory final : public CUnknown, public IClassFactory {
public:
    DECLARE_IUNKNOWN

    CFactory() : CUnknown(nullptr, nullptr) {}

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override {
        if (id == IID_IClassFactory || id == IID_IUnknown)
            return GetInterface(static_cast<IClassFactory*>(this), out);
        return CUnknown::NonDelegatingQueryInterface(id, out);
    }
    HRESULT CreateInstance(IUnknown* outer, REFIID id, void** out) override {
        if (outer) return CLASS_E_NOAGGREGATION;
        Object* const object = new Object;
        // A new object has no references yet. This one covers the query: after success the
        // caller's reference outlasts the release below, after failure the release deletes the
        // object.
        object->NonDelegatingAddRef();
        const HRESULT result = object->NonDelegatingQueryInterface(id, out);
        object->NonDelegatingRelease();
        return result;
    }
    HRESULT LockServer(BOOL) override { return S_OK; }
};

template <class Object>
HRESULT Give(REFIID id, void** out) {
    // Lets go of the factory on return; the reference from a successful query keeps it alive.
    const KivPtr<IClassFactory> factory(new CFactory<Object>);
    return factory->QueryInterface(id, out);
}

}  // namespace

extern "C" [[gnu::visibility("default")]] HRESULT DllGetClassObject(REFCLSID class_id, REFIID id, void** out) {
    if (class_id == CLSID_SystemDeviceEnum) return Give<CDeviceList>(id, out);
    if (class_id == CLSID_FilterGraph) return Give<CFilterGraph>(id, out);
    if (class_id == CLSID_CaptureGraphBuilder2) return Give<CCaptureGraph>(id, out);
    return CLASS_E_CLASSNOTAVAILABLE;
}
