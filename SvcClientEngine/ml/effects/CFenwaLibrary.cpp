#include "CFenwaLibrary.h"

#include <cstring>
#include <mutex>

#include "CZelDebugFileConfig.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KivProcessState.h"
#include "ZelConfigHelper.h"

namespace torva {
namespace {

constexpr char kLoadTag[] = "CKivFenwaPostNode::LoadFenwaSDKModulePath";

int32_t GetFenwaSDKLogThreshold() {
    int32_t level = 2;
    CZelDebugFileConfig::instance().GetValueInt("zel_trace_level", level);
    return level >= -1 && level <= 4 ? level : -1;
}

}  // namespace

const CFenwaLibrary* CFenwaLibrary::Load() {
    static KivLasting<std::mutex> mutex;
    static const CFenwaLibrary* loaded = nullptr;  // guarded by it
    const std::lock_guard lock(*mutex);
    if (loaded) return loaded;
    std::unique_ptr<CFenwaLibrary> library(new CFenwaLibrary);
    if (!library->m_module.IsLoaded()) {
        KivLogTag(0, kLoadTag, "zel_load_library_s failed");
        return nullptr;
    }
    if (!library->FindEntryPoints()) {
        KivLogTag(0, kLoadTag, "get_proc_address failed");
        return nullptr;
    }
    return loaded = library.release();
}

bool CFenwaLibrary::FindEntryPoints() {
    const auto find = [&]<class Function>(Function& function, const char* name) {
        function = reinterpret_cast<Function>(m_module.GetProcAddress(name));
        return function != nullptr;
    };
    return find(GetFenwaSDKVersion, "GetFenwaSDKVersion") &&
           find(FenwaSDKSetLogFunctionV2, "FenwaSDKSetLogFunctionV2") &&
           find(FenwaSDKSetLogThresholdLevel, "FenwaSDKSetLogThresholdLevel") &&
           find(FenwaSDKSetUnrecoverableErrorCallbackFunction,
                "FenwaSDKSetUnrecoverableErrorCallbackFunction") &&
           find(GetSuggestedFenwaSDKGPUSettings_V2, "GetSuggestedFenwaSDKGPUSettings_V2") &&
           find(CreateFenwaSDKBRBFeature, "CreateFenwaSDKBRBFeature") &&
           find(DestroyFenwaSDKBRBFeature, "DestroyFenwaSDKBRBFeature") &&
           find(GetStandardBRBFeatureConfiguration, "GetStandardBRBFeatureConfiguration") &&
           find(CreateFenwaSDKRelightingFeature, "CreateFenwaSDKRelightingFeature") &&
           find(DestroyFenwaSDKRelightingFeature, "DestroyFenwaSDKRelightingFeature") &&
           find(FenwaSDKSetFrameTimingCallbackFunction, "FenwaSDKSetFrameTimingCallbackFunction");
}

void CFenwaLibrary::Introduce(void* user) const {
    if (FenwaSDKVersionInfo version{}; GetFenwaSDKVersion(&version)) {
        std::string text = "v";
        for (const uint32_t number : version.numbers) {
            if (text.size() > 1) text += '.';
            text += std::to_string(number);
        }
        KivLog(2, "CKivFenwaPostNode::InitializeFenwaSDK, FenwaSDK version: ", text);
        zelStore::ZelConfigHelper store;
        store.SetCallId(0);
        store.SetZelConfig("FenwaSDKVersion", std::string_view(text), 5, false, false);
    } else {
        KivLog(0, "CKivFenwaPostNode::GetFenwaSDKVersionString, failed to get FenwaSDK version");
    }
    FenwaSDKSetLogFunctionV2(FenwaSDKLogCallback, user, 1);
    FenwaSDKSetLogThresholdLevel(GetFenwaSDKLogThreshold());
    if (const FenwaErrorCallback callback = KivGetProcessState().fenwa_error_callback) {
        FenwaSDKSetUnrecoverableErrorCallbackFunction(callback, user);
    }
}

const CFenwaLibrary* CFenwaUse::Load() {
    if (const CFenwaLibrary* known = m_library) return known;
    const CFenwaLibrary* library = CFenwaLibrary::Load();
    const CFenwaLibrary* none = nullptr;
    if (library && m_library.compare_exchange_strong(none, library)) library->Introduce(this);
    return library;
}

void FenwaSDKLogCallback(void*, int32_t level, const char* text) {
    if (level < 0 || level > 4) level = -1;
    if (!text || level > get_external_trace_mask()) return;
    util_adapter_trace(level, "FenwaSDK", text, static_cast<uint32_t>(std::strlen(text)));
}

void FenwaSDKFrameTimingCallback(void*, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t flags, int32_t count,
                                 const int32_t* parts, const double* durations) {
    constexpr int32_t kParts = 4, kWindow = 1000;
    struct Sums {
        double ms[kParts]{};
        int32_t counts[kParts]{};
        uint64_t flags = 0;
    };
    static KivLasting<std::mutex> mutex;
    static Sums sums;  // guarded by it
    const std::lock_guard lock(*mutex);
    if (sums.counts[0] >= kWindow || flags != sums.flags) {
        const auto average = [](int32_t part) {
            return sums.counts[part] ? sums.ms[part] / sums.counts[part] : 0.0;
        };
        KivLog(2, "FenwaSDKFrameTimingCallback, FrameProcessingFlags=", flags,
               ", average complete frame: ", average(0), "ms", ", average data upload: ", average(1), "ms",
               ", average gpu processing: ", average(2), "ms", ", average data download: ", average(3), "ms",
               ", frame count: ", sums.counts[0]);
        sums = {.flags = flags};
    }
    for (int32_t i = 0; i < count; ++i) {
        const int32_t part = parts[i] - 1;
        if (part >= 0 && part < kParts) {
            sums.ms[part] += durations[i];
            ++sums.counts[part];
        } else {
            KivLog(1, "FenwaSDKFrameTimingCallback, invalid interval index: ", part);
        }
    }
}

}  // namespace torva
