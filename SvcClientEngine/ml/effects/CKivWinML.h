#pragma once

#include <memory>

#include "CKivModule.h"
#include "KivResult.h"
#include "kivml.h"

namespace torva {

// The gesture model that runs inside this process. For one thread at a time.
class CKivWinML {
public:
    CKivWinML() = default;
    CKivWinML(const CKivWinML&) = delete;
    CKivWinML& operator=(const CKivWinML&) = delete;
    ~CKivWinML();

    // Device 2 is the processor. ZEL_E_MODEL_INIT: the machine has no such device, and another call may ask for
    // another one. ZEL_E_MODULE_LOAD: the system can't run models.
    KivResult Init(uint32_t device);
    IKivMLModel* GetModel() const { return m_pWinMLModel; }  // null: none was made

private:
    bool FindEntryPoints();

    std::unique_ptr<CKivModule> m_pModule;
    decltype(&CreateKivMLModel) m_pfnCreateModel = nullptr;
    decltype(&DestroyKivMLModel) m_pfnDestroyModel = nullptr;
    IKivMLModel* m_pWinMLModel = nullptr;
};

}  // namespace torva
