#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "CKivPictureFitter.h"
#include "CListenNotifier.h"
#include "IFlickerDetectionIntegration.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"
#include "ZelConfigHelper.h"

namespace torva {

// Looks for flickering lamps in a camera's pictures and leaves the last word with the notifier. Hosts switch it
// while pictures come: one lock holds all of it.
class CFlickerDetection {
public:
    CFlickerDetection(CReceiveMetrics& metrics, CListenNotifier& notifier,
                      KivPtr<IKivVideoSampleAllocator> pool);

    void SetLibrary(IVideoProcess* library);
    // InitializeFlickerDetectionModule and its end. Begins anew, with the version that the store wants now.
    KivResult Enable(bool on, const zelStore::ZelConfigHelper& store);
    bool IsWanted() const { return m_wanted; }  // by the host, whatever the store allows
    void OnStreamChanged();                     // another source: what was told of the one before has ended

    // The decoder's thread
    void Detect(IKivVideoSample* picture);

private:
    KivResult DoFlickerDetection(IKivVideoSample* picture);  // the caller holds the lock

    CReceiveMetrics& m_metrics;
    CListenNotifier& m_notifier;
    std::atomic<bool> m_wanted{false};
    std::atomic<bool> m_enabled{false};

    std::mutex m_mutex;  // guards all below
    IVideoProcess* m_library = nullptr;
    std::unique_ptr<IFlickerDetectionIntegration> m_integration;
    CKivPictureFitter m_fitter;
    uint32_t m_session_type = 0;
};

}  // namespace torva
