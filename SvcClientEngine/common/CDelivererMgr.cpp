#include "CDelivererMgr.h"

#include <algorithm>
#include <atomic>
#include <functional>

#include "CKivCallGate.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {

struct CDelivererMgr::Consumer {
    explicit Consumer(IKivVideoDeliverer* consumer) : address(consumer), deliverer(consumer) {}

    bool IsIntervalReached();

    const std::shared_ptr<CKivCallGate> gate = std::make_shared<CKivCallGate>();  // stays for later removals
    const IKivVideoDeliverer* const address;
    KivPtr<IKivVideoDeliverer> deliverer;  // used behind the gate only
    std::atomic<bool> given_back{false};
    std::atomic<uint32_t> interval{0};  // ms
    std::atomic<uint64_t> last{0};      // ms; 0: never
};

bool CDelivererMgr::Consumer::IsIntervalReached() {
    const uint32_t least = interval.load(std::memory_order_relaxed);
    if (least == 0) return true;
    const uint64_t now = timer_fact<low_tick_policy>::now() / 1000;
    const uint64_t before = last.load(std::memory_order_relaxed);
    if (before != 0 && now - before < least) return false;
    last.store(now, std::memory_order_relaxed);
    return true;
}

CDelivererMgr::CDelivererMgr() : m_consumers(std::make_shared<Consumers>()) {}

CDelivererMgr::~CDelivererMgr() {
    RemoveAllVideoDeliverers();
}

KivResult CDelivererMgr::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        std::lock_guard lock(m_mutex);
        if (Find(*m_consumers, deliverer) != m_consumers->end()) return ZEL_S_OK;
        KivLogThis(2, "CDelivererMgr::AppendVideoDeliverer pVideoDeliverer=", static_cast<void*>(deliverer));
        auto consumers = std::make_shared<Consumers>(*m_consumers);
        consumers->push_back(std::make_shared<Consumer>(deliverer));
        m_consumers = std::move(consumers);
        return ZEL_S_OK;
    });
}

KivResult CDelivererMgr::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    Remove(deliverer);
    return ZEL_S_OK;
}

void CDelivererMgr::RemoveAllVideoDeliverers() {
    Remove(nullptr);
}

// Null: all.
void CDelivererMgr::Remove(const IKivVideoDeliverer* deliverer) {
    const auto ends = [=](const auto& consumer) { return !deliverer || consumer->address == deliverer; };
    Consumers removed;
    const bool taken_out = KivCatchNoMemory(false, [&] {
        std::lock_guard lock(m_mutex);
        auto left = std::make_shared<Consumers>();
        left->reserve(m_consumers->size());
        removed.reserve(m_consumers->size() + m_removed.size());
        m_removed.reserve(removed.capacity());
        for (const auto& consumer : *m_consumers) (ends(consumer) ? removed : *left).push_back(consumer);
        if (deliverer && !removed.empty()) {
            KivLogThis(
                2, "CDelivererMgr::RemoveVideoDeliverer pVideoDeliverer=", static_cast<const void*>(deliverer));
        }
        m_consumers = std::move(left);
        for (const Removed& earlier : m_removed) {
            if (auto consumer = earlier.consumer.lock()) {
                removed.push_back(std::move(consumer));
            } else {
                earlier.gate->Close(0);  // waits for nothing, but the caller now sees all that the calls did
            }
        }
        m_removed.clear();
        for (const auto& consumer : removed) m_removed.push_back({consumer, consumer->gate});
        return true;
    });
    if (!taken_out) {  // they stay in the list, but aren't called any more
        for (const auto& consumer : *Snapshot()) {
            if (ends(consumer)) Close(*consumer);
        }
        return;
    }
    std::erase_if(removed, std::not_fn(ends));  // without the lock, as a consumer may go for good here
    for (const auto& consumer : removed) Close(*consumer);
}

KivResult CDelivererMgr::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    if (!callback) return ZEL_E_INVALIDARG;
    const auto consumers = Snapshot();  // the callback may remove some
    for (const auto& consumer : *consumers) {
        const CKivCallGate::Call call(*consumer->gate);
        if (call && callback(consumer->deliverer.Get(), context) != ZEL_S_OK) break;
    }
    return ZEL_S_OK;
}

KivResult CDelivererMgr::ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    KivLogThis(2, "CDelivererMgr::ConfigVideoDeliverInterval - videorender=", static_cast<void*>(deliverer),
               ",intervalMS=", interval_ms);
    std::lock_guard lock(m_mutex);
    const auto found = Find(*m_consumers, deliverer);
    if (found != m_consumers->end()) {
        (*found)->interval.store(interval_ms, std::memory_order_relaxed);
        (*found)->last.store(0, std::memory_order_relaxed);
    }
    return ZEL_S_OK;
}

bool CDelivererMgr::HasVideoDeliverer() {
    return !Snapshot()->empty();
}

void CDelivererMgr::DoDeliverImage(IKivVideoSample* sample) {
    Deliver([sample](IKivVideoDeliverer& deliverer) { deliverer.DeliverImage(sample); });
}

void CDelivererMgr::DoDeliverImage(const VideoRawDataPack* pack) {
    Deliver([pack](IKivVideoDeliverer& deliverer) { deliverer.DeliverRawImage(pack); });
}

template <class Call>
void CDelivererMgr::Deliver(Call deliver) {
    // The pass keeps its consumers: one of them may end the producer, and this object with it.
    const auto consumers = Snapshot();
    for (const auto& consumer : *consumers) {
        const CKivCallGate::Call call(*consumer->gate);
        if (call && consumer->IsIntervalReached()) deliver(*consumer->deliverer);
    }
}

CDelivererMgr::Consumers::const_iterator CDelivererMgr::Find(const Consumers& consumers,
                                                             const IKivVideoDeliverer* deliverer) {
    return std::ranges::find_if(
        consumers, [=](const auto& entry) { return entry->address == deliverer && !entry->gate->IsClosed(); });
}

std::shared_ptr<const CDelivererMgr::Consumers> CDelivererMgr::Snapshot() {
    std::lock_guard lock(m_mutex);
    return m_consumers;
}

// A running pass still holds the entry. The consumer itself is given back here, by the first to find it idle.
void CDelivererMgr::Close(Consumer& consumer) {
    switch (consumer.gate->Close(1200)) {
        case CKivCallGate::End::kIdle:
            if (!consumer.given_back.exchange(true)) consumer.deliverer.Reset();
            break;
        case CKivCallGate::End::kTimedOut:
            KivLogThis(
                0, "CDelivererMgr::WaitForDeliverDone, deliver callback blocked for more than 1.2 seconds.");
            break;
        case CKivCallGate::End::kInOwnCall:
            break;
    }
}

}  // namespace torva
