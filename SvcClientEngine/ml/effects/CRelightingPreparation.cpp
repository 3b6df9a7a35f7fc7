#include "CRelightingPreparation.h"

#include "KivLog.h"

namespace torva {

CRelightingPreparation::~CRelightingPreparation() {
    if (!m_pInitRelightingThread) return;
    m_pInitRelightingThread->Stop();
    m_pInitRelightingThread->Join();
    m_pInitRelightingThread->Destory();
}

void CRelightingPreparation::Start(const CFenwaLibrary& library) {
    {
        const std::lock_guard lock(m_mutex);
        if (m_prepared || m_under_way) return;
        m_under_way = true;
    }
    // Also when the thread drops the event.
    const std::shared_ptr<void> end(nullptr, [this](void*) {
        const std::lock_guard lock(m_mutex);
        m_under_way = false;
    });
    if (!m_pInitRelightingThread) CreateThread();
    if (!m_pInitRelightingThread) return;
    KoPostInvoke(m_pInitRelightingThread, [this, &library, end] { InitializeRelightingFeature(library); });
}

void CRelightingPreparation::CreateThread() {
    if (CreateUserTaskThread("init_relighting_thread", &m_pInitRelightingThread) != ZEL_S_OK) {
        m_pInitRelightingThread = nullptr;
        KivLogThis(0, "CKivFenwaPostNode::CreateThread(), CreateUserTaskThread() fail.");
        return;
    }
    KivLogThis(2,
               "CKivFenwaPostNode::CreateThread(), CreateUserTaskThread() success, m_pInitRelightingThread = ",
               static_cast<const void*>(m_pInitRelightingThread));
}

const CRelightingPreparation::Prepared* CRelightingPreparation::Get() {
    const std::lock_guard lock(m_mutex);
    return m_prepared.get();
}

void CRelightingPreparation::InitializeRelightingFeature(const CFenwaLibrary& library) {
    FenwaRelightingFeature* made = nullptr;
    library.CreateFenwaSDKRelightingFeature(&made);
    if (!made) {
        KivLogThis(0, "CKivFenwaPostNode::InitializeRelightingFeature, no FenwaRelightingFeature was made");
        return;
    }
    auto prepared = std::make_unique<Prepared>(
        Prepared{{made, library.DestroyFenwaSDKRelightingFeature}, {1, 1, 1, 1, 1, 1}});
    FenwaGPUSettings settings{};
    settings = *library.GetSuggestedFenwaSDKGPUSettings_V2(&settings);
    KivLogThis(2, "CKivFenwaPostNode::InitializeRelightingFeature, GPU settings - passExecutionStrategy: ",
               settings.passExecutionStrategy, ", powerPreference: ", settings.powerPreference,
               ", debugDisposition: ", settings.debugDisposition,
               ", validationDisposition: ", settings.validationDisposition,
               ", backendPreference: ", settings.backendPreference,
               ", backendDisposition: ", settings.backendDisposition,
               ", objectLabelDisposition: ", settings.objectLabelDisposition);
    if (const int32_t result = made->Initialize(2, &settings); result != 0) {
        KivLogThis(0, "CKivFenwaPostNode::InitializeRelightingFeature, FenwaRelightingFeature Init failed: ",
                   result, ", relighting feature will not work");
        return;
    }
    for (uint32_t i = 0; i < std::size(prepared->requirements); ++i) {
        made->Query(1, i + 1, &prepared->requirements[i]);
    }
    library.FenwaSDKSetFrameTimingCallbackFunction(FenwaSDKFrameTimingCallback, nullptr);
    KivLogThis(2, "CKivFenwaPostNode::InitializeRelightingFeature, FenwaRelightingFeature Init successfully!");
    const std::lock_guard lock(m_mutex);
    m_prepared = std::move(prepared);
}

}  // namespace torva
