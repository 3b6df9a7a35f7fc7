#include "KivScaler.h"

namespace torva {

KivScalerPtr KivCreateScaler(void* encoder) {
    KivScalerPtr scaler(KivCreateVideoProcess(encoder).release());
    if (!scaler) return nullptr;
    constexpr uint32_t on = 1;
    scaler->Init(VP_METHOD_SCALE, nullptr, 0);
    scaler->SetOption(VP_METHOD_SCALE, VP_OPTION_SCALE_KEEP_MEMORY, &on);
    scaler->SetOption(VP_METHOD_SCALE, VP_OPTION_SCALE_LANCZOS, &on);
    return scaler;
}

}  // namespace torva
