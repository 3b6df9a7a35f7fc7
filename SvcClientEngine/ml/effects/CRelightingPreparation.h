#pragma once

#include <memory>
#include <mutex>

#include "CFenwaLibrary.h"
#include "KoThread.h"

namespace torva {

// Makes the SDK's object for relighting and touch-up on a thread of its own: it sets up the graphics card,
// which neither hosts nor pictures can wait for.
class CRelightingPreparation {
public:
    struct Prepared {
        std::unique_ptr<FenwaRelightingFeature, void (*)(FenwaRelightingFeature*)> feature;
        uint32_t requirements[6];  // 1 to 6, in this order; 1 where the SDK tells none
    };

    CRelightingPreparation() = default;
    CRelightingPreparation(const CRelightingPreparation&) = delete;
    CRelightingPreparation& operator=(const CRelightingPreparation&) = delete;
    ~CRelightingPreparation();  // waits for the thread

    // Begins, unless it is done or under way. From any thread.
    void Start(const CFenwaLibrary& library);
    // Null: not ready. It stays as long as this object, for one thread at a time.
    const Prepared* Get();

private:
    void CreateThread();
    void InitializeRelightingFeature(const CFenwaLibrary& library);

    AKoThread* m_pInitRelightingThread = nullptr;  // made by whoever begins first
    std::mutex m_mutex;                            // guards these
    bool m_under_way = false;
    std::unique_ptr<Prepared> m_prepared;
};

}  // namespace torva
