#pragma once

#include <atomic>

#include "CKivAIBasedContentDetectionWrapper.h"
#include "KivSourceSettings.h"

namespace torva {

// The detector that asks models what a shared screen shows, as far as the channel uses it: made when it is
// first wanted, and kept from then on. Any thread.
class CAIDetector {
public:
    using Engine = CKivAIBasedContentDetectionWrapper;

    CAIDetector(const KivSourceSettings& source, zelStore::ZelConfigHelper& store,
                CContentJudge::Callback report)
        : m_source(source), m_store(store), m_report(std::move(report)) {}

    bool Enable(bool on);        // false: there are no models
    KivPtr<Engine> Get() const;  // null: it isn't enabled
    // It hears which type the stream begins with, is changed to, and when that doesn't count any more. So does
    // the store.
    void Begin();
    void OnSwitched(uint32_t type);
    void End();

    // Where things happen on the screen, which has a switch of its own.
    void EnableRegions(bool on) { m_finds_regions = on; }
    KivRect FindRegion(IKivVideoSample* picture);  // no size: nowhere

private:
    KivPtr<Engine> Make();
    void Write(const char* key, uint32_t type);

    const KivSourceSettings& m_source;
    zelStore::ZelConfigHelper& m_store;
    const CContentJudge::Callback m_report;
    std::atomic<bool> m_enabled{false};
    std::atomic<bool> m_finds_regions{false};
    KivGuarded<KivPtr<Engine>> m_engine;
};

}  // namespace torva
