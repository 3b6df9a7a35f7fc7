#include "CKivVideoCapDevicesNotifier.h"

#include <new>

#include "CKivDevicesWindow.h"

namespace torva {

bool CKivVideoCapDevicesNotifier::Init(IKivVideoCapDevicesNotifierSink* sink) {
    m_window = CKivDevicesWindow::Create(m_sink);
    if (m_window) m_sink->Set(sink);
    return m_window != nullptr;
}

CKivVideoCapDevicesNotifier::~CKivVideoCapDevicesNotifier() {
    m_sink->Set(nullptr);
    if (m_window) m_window->Close();
}

KivResult CreateVideoCapDevicesNotifier(IKivVideoCapDevicesNotifierSink* sink, IPnUnknown** out) {
    if (!out) return ZEL_E_INVALIDARG;
    try {
        KivPtr notifier(new CKivVideoCapDevicesNotifier);
        if (!notifier->Init(sink)) return ZEL_E_FAIL;
        *out = notifier.Detach();
    } catch (const std::bad_alloc&) {
        return ZEL_E_OUTOFMEMORY;
    }
    return ZEL_S_OK;
}

}  // namespace torva
