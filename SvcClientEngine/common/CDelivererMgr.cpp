#include "CDelivererMgr.h"

#include <algorithm>
#include <atomic>
#include <utility>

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

CDelivererMgr::CDelivererMgr() : m_lists(std::make_shared<Lists>()) {}

CDelivererMgr::~CDelivererMgr() {
    RemoveAllVideoDeliverers();
}

KivResult CDelivererMgr::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        std::lock_guard lock(m_mutex);
        if (Find(deliverer)) return ZEL_S_OK;
        KivLogThis(2, "CDelivererMgr::AppendVideoDeliverer pVideoDeliverer=", static_cast<void*>(deliverer));
        auto lists = std::make_shared<Lists>(*m_lists);
        lists->consumers.push_back(std::make_shared<Consumer>(deliverer));
        m_lists = std::move(lists);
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

// Null: all. Consumers go by the closing of their gates, which needs no memory; without any, they are still
// listed.
void CDelivererMgr::Remove(const IKivVideoDeliverer* deliverer) {
    const auto ends = [=](const Consumer& consumer) { return !deliverer || consumer.address == deliverer; };
    const auto lists = Snapshot();
    for (const auto& consumer : lists->consumers) {
        if (!ends(*consumer)) continue;
        if (deliverer && !IsRemoved(consumer)) {
            KivLogThis(
                2, "CDelivererMgr::RemoveVideoDeliverer pVideoDeliverer=", static_cast<const void*>(deliverer));
        }
        Close(*consumer);
    }
    for (const Removed& earlier : lists->removed) {
        const auto consumer = earlier.consumer.lock();
        if (consumer && ends(*consumer)) Close(*consumer);
    }
    const auto before = TakeOutClosed();  // goes without the lock, as a consumer may go for good with it
}

std::shared_ptr<const CDelivererMgr::Lists> CDelivererMgr::TakeOutClosed() {
    return KivCatchNoMemory(std::shared_ptr<const Lists>(), [&] {
        std::lock_guard lock(m_mutex);
        auto left = std::make_shared<Lists>();
        for (const auto& consumer : m_lists->consumers) {
            if (!IsRemoved(consumer)) {
                left->consumers.push_back(consumer);
            } else if (!consumer->given_back) {
                left->removed.push_back({consumer, consumer->gate});
            }
        }
        for (const Removed& earlier : m_lists->removed) {
            if (earlier.consumer.expired()) {
                earlier.gate->Close(0);  // waits for nothing, but the caller now sees all that the calls did
            } else {
                left->removed.push_back(earlier);
            }
        }
        return std::exchange(m_lists, std::move(left));
    });
}

KivResult CDelivererMgr::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    if (!callback) return ZEL_E_INVALIDARG;
    const auto lists = Snapshot();  // the callback may remove some
    for (const auto& consumer : lists->consumers) {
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
    if (Consumer* const consumer = Find(deliverer)) {
        consumer->interval.store(interval_ms, std::memory_order_relaxed);
        consumer->last.store(0, std::memory_order_relaxed);
    }
    return ZEL_S_OK;
}

bool CDelivererMgr::HasVideoDeliverer() {
    return !std::ranges::all_of(Snapshot()->consumers, IsRemoved);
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
    const auto lists = Snapshot();
    for (const auto& consumer : lists->consumers) {
        const CKivCallGate::Call call(*consumer->gate);
        if (call && consumer->IsIntervalReached()) deliver(*consumer->deliverer);
    }
}

bool CDelivererMgr::IsRemoved(const std::shared_ptr<Consumer>& consumer) {
    return consumer->gate->IsClosed();
}

// To be called under the lock.
CDelivererMgr::Consumer* CDelivererMgr::Find(const IKivVideoDeliverer* deliverer) {
    const auto found = std::ranges::find_if(m_lists->consumers, [=](const auto& consumer) {
        return consumer->address == deliverer && !IsRemoved(consumer);
    });
    return found == m_lists->consumers.end() ? nullptr : found->get();
}

std::shared_ptr<const CDelivererMgr::Lists> CDelivererMgr::Snapshot() {
    std::lock_guard lock(m_mutex);
    return m_lists;
}

// A running pass still holds the entry. The consumer itself is given back here, by the first to find it idle.
void CDelivererMgr::Close(Consumer& consumer) {
    switch (consumer.gate->Close(kKivLongestCallMs)) {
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
