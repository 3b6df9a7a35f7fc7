#pragma once

#include <memory>
#include <mutex>
#include <utility>

#include "IPersonModel.h"
#include "KivVideoEffectOption.h"
#include "ModelChoice.h"

namespace torva {

// Chooses the model that suits the machine and the effects, and tells the process that runs it. Any thread may
// call; the process hears of settings in their order.
class CModelSetup {
public:
    explicit CModelSetup(std::shared_ptr<IPersonModel> model) : m_model(std::move(model)) {}
    ~CModelSetup();

    void Start();
    bool LikesLargePictures() const { return m_fast; }  // after Start

    // What the program set; its mode type becomes the one that runs.
    void SetOption(KivVideoEffectOption& option, bool relighting);
    void UpdateModelType(bool relighting);
    void WantRuntime(bool wanted);
    uint32_t GetMode() const;

private:
    void Tell(bool relighting);

    const std::shared_ptr<IPersonModel> m_model;
    bool m_fast = false;
    bool m_neural_processor = false;

    mutable std::mutex m_mutex;  // guards the rest; held while the model is told, which doesn't wait
    uint32_t m_mode = 0;
    bool m_large_pictures = false;
    bool m_runtime_wanted = false;
    RuntimeChoice m_runtime;
    bool m_uses_runtime = false;  // and has told so
};

}  // namespace torva
