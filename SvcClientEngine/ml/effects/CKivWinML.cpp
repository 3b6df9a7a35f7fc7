#include "CKivWinML.h"

#include "KivLog.h"
#include "KivSystemVersion.h"

namespace torva {

CKivWinML::~CKivWinML() {
    if (m_pWinMLModel) m_pfnDestroyModel(m_pWinMLModel);
}

KivResult CKivWinML::Init(uint32_t device) {
    KivLogThis(2, "CKivWinML::Init begin..., nResID=", kModelResource);
    if (!m_pModule && KivIsMLSupported()) m_pModule = std::make_unique<CKivModule>("kivml.dll");
    if (!m_pModule) {
        KivLogThis(0, "CKivWinML::Init fail to load libaray");
        return ZEL_E_MODULE_LOAD;
    }
    if (!FindEntryPoints()) {
        KivLogThis(0, "CKivWinML::Init fail to querymethod");
        return ZEL_E_FAIL;
    }
    if (!m_pWinMLModel) m_pfnCreateModel(&m_pWinMLModel);
    if (!m_pWinMLModel) {
        KivLogThis(0, "CKivWinML::Init fail to create ml model");
        return ZEL_E_FAIL;
    }
    constexpr uint32_t kDevices = 6, kDefaultDevice = 1;
    const int32_t result =
        m_pWinMLModel->InitModel(kModelResource, device < kDevices ? device : kDefaultDevice);
    if (result == 0) {
        KivLogThis(2, "CKivWinML::Init end..., nResID=", kModelResource);
        return ZEL_S_OK;
    }
    KivLogThis(0, "CKivWinML::Init init model failed, ret=", result);
    return result == MODEL_E_DEVICE_UNSUPPORTED ? ZEL_E_MODEL_INIT : ZEL_E_FAIL;
}

bool CKivWinML::FindEntryPoints() {
    if (m_pfnCreateModel && m_pfnDestroyModel) return true;
    m_pfnCreateModel =
        reinterpret_cast<decltype(m_pfnCreateModel)>(m_pModule->GetProcAddress("CreateKivMLModel"));
    m_pfnDestroyModel =
        reinterpret_cast<decltype(m_pfnDestroyModel)>(m_pModule->GetProcAddress("DestroyKivMLModel"));
    return m_pfnCreateModel && m_pfnDestroyModel;
}

}  // namespace torva
