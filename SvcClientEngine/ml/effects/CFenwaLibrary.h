#pragma once

#include <atomic>
#include <memory>

#include "CKivModule.h"
#include "fenwa.h"

namespace torva {

// The effects SDK, once in the process. It stays loaded: it has threads of its own, which call back.
class CFenwaLibrary {
public:
    // Loads it, if nobody did so before. Null: it isn't there, or misses an entry point; the next call tries
    // again.
    static const CFenwaLibrary* Load();
    // Lets it write into the log and call the host on errors. `user` is handed on to the host.
    void Introduce(void* user) const;

    decltype(&::GetFenwaSDKVersion) GetFenwaSDKVersion;
    decltype(&::FenwaSDKSetLogFunctionV2) FenwaSDKSetLogFunctionV2;
    decltype(&::FenwaSDKSetLogThresholdLevel) FenwaSDKSetLogThresholdLevel;
    decltype(&::FenwaSDKSetUnrecoverableErrorCallbackFunction) FenwaSDKSetUnrecoverableErrorCallbackFunction;
    decltype(&::GetSuggestedFenwaSDKGPUSettings_V2) GetSuggestedFenwaSDKGPUSettings_V2;
    decltype(&::CreateFenwaSDKBRBFeature) CreateFenwaSDKBRBFeature;
    decltype(&::DestroyFenwaSDKBRBFeature) DestroyFenwaSDKBRBFeature;
    decltype(&::GetStandardBRBFeatureConfiguration) GetStandardBRBFeatureConfiguration;
    decltype(&::CreateFenwaSDKRelightingFeature) CreateFenwaSDKRelightingFeature;
    decltype(&::DestroyFenwaSDKRelightingFeature) DestroyFenwaSDKRelightingFeature;
    decltype(&::FenwaSDKSetFrameTimingCallbackFunction) FenwaSDKSetFrameTimingCallbackFunction;

private:
    CFenwaLibrary() : m_module("FenwaSDK.dll") {}
    bool FindEntryPoints();

    CKivModule m_module;
};

// One user's way to the SDK, which is loaded when it is first needed. For any thread.
class CFenwaUse {
public:
    const CFenwaLibrary* Load();  // null: there is none

private:
    std::atomic<const CFenwaLibrary*> m_library{nullptr};
};

// The SDK's reports, as it calls them.
void FenwaSDKLogCallback(void* context, int32_t level, const char* text);
void FenwaSDKFrameTimingCallback(void* context, uint64_t, uint64_t, uint64_t, uint64_t, uint64_t flags,
                                 int32_t count, const int32_t* parts, const double* durations);

}  // namespace torva
