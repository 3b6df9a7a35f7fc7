/*
 * The library's entry points: they set callbacks, fill in standard settings, and create and
 * destroy the two features. The callbacks lie in one global struct that setters change under a
 * lock. Reports from the features take a copy of it under the same lock and call the program only
 * after letting go.
 */
#include <mutex>

#include "CPresence.h"
#include "CRelighter.h"
#include "FenwaReports.h"
#include "fenwa.h"

namespace {

struct Callbacks {
    FenwaLogCallback log = nullptr;
    void* log_context = nullptr;
    int32_t log_level = 2;
    FenwaErrorCallback error = nullptr;
    FenwaFrameTimingCallback timing = nullptr;
    void* timing_context = nullptr;
};
std::mutex g_mutex;
Callbacks g_callbacks;  // guarded by it

// Runs the whole change under the lock, so that no report pairs a new callback with the context of
// the old one.
template <class Function>
void Change(Function function) {
    std::lock_guard lock(g_mutex);
    function(g_callbacks);
}

// Gives a copy so that the lock is free while the program's code runs. A callback may thus set
// callbacks itself without a deadlock, but one that was just replaced can still be called by a
// report that had copied it.
Callbacks GetCallbacks() {
    std::lock_guard lock(g_mutex);
    return g_callbacks;
}

}  // namespace

void FenwaLog(int32_t level, const char* text) {
    const Callbacks to = GetCallbacks();
    // Higher levels matter less: at a threshold of 2, level 2 gets through and level 3 is dropped.
    if (to.log && level <= to.log_level) to.log(to.log_context, level, text);
}

void FenwaReportTimes(uint64_t flags, const double (&durations)[4]) {
    // Names the part for each duration, in the same order.
    static constexpr int32_t kParts[] = {1, 2, 3, 4};
    const Callbacks to = GetCallbacks();
    if (to.timing) to.timing(to.timing_context, 0, 0, 0, 0, flags, 4, kParts, durations);
}

void FenwaReportError() {
    if (const FenwaErrorCallback error = GetCallbacks().error) error();
}

bool GetFenwaSDKVersion(FenwaSDKVersionInfo* version) {
    *version = {{1, 3, 2, 0}};
    return true;
}

void FenwaSDKSetLogFunctionV2(FenwaLogCallback callback, void* context, uint32_t) {
    Change([=](Callbacks& all) { all.log = callback, all.log_context = context; });
}
void FenwaSDKSetLogThresholdLevel(int32_t level) {
    Change([=](Callbacks& all) { all.log_level = level; });
}
void FenwaSDKSetUnrecoverableErrorCallbackFunction(FenwaErrorCallback callback, void*) {
    // The context isn't kept, because this callback takes no arguments.
    Change([=](Callbacks& all) { all.error = callback; });
}
void FenwaSDKSetFrameTimingCallbackFunction(FenwaFrameTimingCallback callback, void* context) {
    Change([=](Callbacks& all) { all.timing = callback, all.timing_context = context; });
}

// Fills the caller's room and returns that same pointer, so there is nothing to free.
const FenwaGPUSettings* GetSuggestedFenwaSDKGPUSettings_V2(FenwaGPUSettings* room) {
    *room = {};
    return room;
}
const FenwaBRBConfiguration* GetStandardBRBFeatureConfiguration(FenwaBRBConfiguration* room) {
    *room = {.OnHysteresisMaxMS = 5000,
             .OffHysteresisMaxMS = 500,
             .fMotionIOUThreshold = 0.99f,
             .fCompactnessThreshold = 0.3f};
    return room;
}

void CreateFenwaSDKBRBFeature(FenwaBRBFeature** out) {
    *out = new CPresence;
}
void DestroyFenwaSDKBRBFeature(FenwaBRBFeature* feature) {
    // The cast isn't checked, so the feature has to come from the matching create function. Null
    // does nothing.
    delete static_cast<CPresence*>(feature);
}
void CreateFenwaSDKRelightingFeature(FenwaRelightingFeature** out) {
    *out = new CRelighter;
}
void DestroyFenwaSDKRelightingFeature(FenwaRelightingFeature* feature) {
    delete static_cast<CRelighter*>(feature);
}
