#include "PortraitTrace.h"

#include "KivLog.h"

namespace torva {
namespace {

void TraceOption(const char* which, const KivVideoEffectOption& option, const void* filter) {
    KivLog(2, which, ", bEnablePEF = ", option.bEnablePEF, ", blurSigma = ", option.blurSigma,
           ", enable C Base VBG = ", option.enable_c_base_vbg, ", bEnableIPC = ", option.bEnableIPC,
           ", CNN Use cur Engine = ", option.cnn_engine, ", CNN Use cur Engie Device = ", option.cnn_device,
           ", bEnableSkipVBG = ", option.bEnableSkipVBG, " [this=", filter, "]");
}

void TraceBudget(const char* which, uint32_t before, uint32_t now, const void* filter) {
    if (before != now) KivLog(2, which, before, " to ", now, " [this=", filter, "]");
}

}  // namespace

void TraceBudgets(const EffectBudgets& before, const EffectBudgets& now, const void* filter) {
    TraceBudget("CKivVideoPortraitFilter::updateEffectsStatus from ", before.required, now.required, filter);
    TraceBudget("CKivVideoPortraitFilter::updateEffectsStatus, set m_iReuqiredInferFps from ", before.infer,
                now.infer, filter);
    TraceBudget("CKivVideoPortraitFilter::updateEffectsStatus, set m_iReuqiredSkipFps from ", before.skip,
                now.skip, filter);
    KivLog(2, "CKivVideoPortraitFilter::updateEffectsStatus, current fps m_iRequiredFps = ", now.required,
           ", m_iRequiredInferFps = ", now.infer, ", m_iRequiredSkipFps = ", now.skip, " [this=", filter, "]");
}

void TraceEffectOption(const KivVideoEffectOption& given, const KivVideoEffectOption& before,
                       const void* filter) {
    TraceOption("CKivVideoPortraitFilter::SetVideoEffectOption option", given, filter);
    TraceOption("CKivVideoPortraitFilter::SetVideoEffectOption this->mVPEoption", before, filter);
}

void TraceEffectOptionSet(const PortraitSettings& settings, bool large_pictures, const void* filter) {
    const KivVideoEffectOption& option = settings.option;
    KivLog(2, "CKivWinVideoPortraitFilter::SetVideoEffectOption, bEnablePEF = ", option.bEnablePEF,
           ", bEnableIPC = ", option.bEnableIPC, ", blurSigma = ", option.blurSigma,
           ", modeType = ", option.modeType, " [this=", filter, "]");
    if (option.bEnableIPC == 0) return;
    KivLog(2, "CKivWinVideoPortraitFilter::SetVideoEffectOption, m_devCapacity is ", large_pictures,
           ", model input resolution is ", settings.model_size.height, "x", settings.model_size.width,
           ", autoSkip is ", option.bEnableSkipVBG, " [this=", filter, "]");
}

}  // namespace torva
