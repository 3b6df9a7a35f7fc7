#include "CKivTorvaInterface.h"

#include <new>
#include <utility>

#include "KivFactoryResult.h"
#include "KivGuarded.h"
#include "KoTrace.h"

namespace torva {

namespace {

KivGuarded<KivInjectHook>& Hook() {
    static auto& hook = *new KivGuarded<KivInjectHook>;
    return hook;
}

}  // namespace

KivInjectHook setInjectHook(KivInjectHook hook) {
    KivLogTag(2, KivGetTraceModuleName(nullptr), "torva::setInjectHook",
              "<IKivTorvaInterface,CKivTorvaInterface>", hook ? " ptr" : " nullptr");
    return Hook().Use([&](KivInjectHook& installed) { return std::exchange(installed, std::move(hook)); });
}

int newInterface(IKivTorvaInterface*& out) {
    if (const KivInjectHook hook = Hook().Get()) return hook(out);
    out = new (std::nothrow) CKivTorvaInterface;
    return out ? 0 : static_cast<int>(ZEL_E_OUTOFMEMORY);
}

CKivTorvaInterface::CKivTorvaInterface() {
    KivLogTag(2, KivGetTraceModuleName(nullptr), "torva::CKivTorvaInterface::CKivTorvaInterface",
              " [this=", static_cast<const void*>(this), "]");
}

CKivTorvaInterface::~CKivTorvaInterface() {
    KivLogTag(2, KivGetTraceModuleName(nullptr), "torva::CKivTorvaInterface::~CKivTorvaInterface",
              " [this=", static_cast<const void*>(this), "]");
}

KivResult CKivTorvaInterface::CreateVideoCapDevicesNotifier(uint32_t kind,
                                                            IKivVideoCapDevicesNotifierSink* sink,
                                                            IPnUnknown** out) {
    if (!sink) return ZEL_E_INVALIDARG;
    return KivNotMade(out, kind == 0 ? ZEL_E_OUTOFMEMORY : ZEL_E_FAIL);
}

KivResult CKivTorvaInterface::CreateEnumVideoCapDevice(uint32_t, IKivEnumVideoCapDevice** out) {
    return KivNotMade(out, ZEL_E_OUTOFMEMORY);
}

KivResult CKivTorvaInterface::CreateVideoCapEngine(IKivVideoCapDevice*, const KivVideoFormat*,
                                                   IKivVideoSampleAllocator*, IKivVideoCapEngine** out) {
    return KivNotMade(out, ZEL_E_OUTOFMEMORY);
}

}  // namespace torva
