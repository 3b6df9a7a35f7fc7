#include "CModelSetup.h"

#include "FileExists.h"
#include "KivLog.h"
#include "ModelFolders.h"

namespace torva {

CModelSetup::~CModelSetup() {
    if (m_uses_runtime) m_model->UseRuntime(false);
}

void CModelSetup::Start() {
    if (!m_model->Start()) KivLogThis(0, "CKivWinVideoPortraitFilter::Init(), initIPC fail.");
    m_neural_processor = HasNeuralProcessor("intel");
    m_fast = IsFastProcessor(AskProcessor());
    KivLogThis(2, "CKivWinVideoPortraitFilter::CheckCPUCapacity, UseHighQualityModel is ", m_fast,
               ", m_bNPUSupported = ", m_neural_processor);
}

void CModelSetup::SetOption(KivVideoEffectOption& option, bool relighting) {
    const std::lock_guard lock(m_mutex);
    m_mode = option.modeType;
    if (option.bEnableIPC == 0) {
        KivLogThis(0,
                   "CKivWinVideoPortraitFilter::SetVideoEffectOption,  bEnableIPC is false, isUseIPC() :", 0);
        return;
    }
    m_large_pictures = m_fast;
    m_model->SetFolder(GetEffectsModelFolder(), IPersonModel::kModels);
    Tell(relighting);
    if (option.bEnableSkipVBG == 0) m_model->SetSkipping(false);
    option.modeType = m_mode;
}

void CModelSetup::UpdateModelType(bool relighting) {
    const std::lock_guard lock(m_mutex);
    if (m_mode != 0) Tell(relighting);  // else the model is another filter's
}

void CModelSetup::WantRuntime(bool wanted) {
    const std::lock_guard lock(m_mutex);
    m_runtime_wanted = wanted;
    m_runtime = ChooseRuntime(wanted);
}

uint32_t CModelSetup::GetMode() const {
    const std::lock_guard lock(m_mutex);
    return m_mode;
}

void CModelSetup::Tell(bool relighting) {
    if (!m_runtime.valid) m_runtime = ChooseRuntime(m_runtime_wanted);
    ModelWishes wishes{
        .relighting = relighting, .runtime = m_runtime.enabled, .neural_processor = m_neural_processor};
    if (NeedsRuntime(wishes)) {
        const std::string folder = GetRuntimeFolder();
        wishes.runtime_exists = FileExists((folder + "\\vrk.dll").c_str());
        if (wishes.runtime_exists) m_model->SetFolder(folder, IPersonModel::kRuntime);
    }
    m_mode = ChooseModel(m_mode, wishes);
    const bool uses_runtime = RunsOnRuntime(m_mode);
    if (uses_runtime != m_uses_runtime) m_model->UseRuntime(uses_runtime);
    m_uses_runtime = uses_runtime;
    m_model->SetMode(m_mode, m_large_pictures);
}

}  // namespace torva
