#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "IKivVideoDeliverer.h"
#include "IKivVideoProvider.h"

namespace torva {

class CKivCallGate;

// The consumers of one producer, which forwards its IKivVideoProvider operations here. Pictures go to them in
// the order of appending, on the producer's thread and outside the lock. Consumers may append and remove, also
// themselves, while they are called.
class CDelivererMgr {
public:
    CDelivererMgr();
    ~CDelivererMgr();
    CDelivererMgr(const CDelivererMgr&) = delete;
    CDelivererMgr& operator=(const CDelivererMgr&) = delete;

    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer);
    // Both return when the consumers are not being called any more, whoever removed them first; a consumer that
    // is still being called after 1.2 s, or that removes itself, is not waited for.
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer);
    void RemoveAllVideoDeliverers();
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context);
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms);
    bool HasVideoDeliverer();

    void DoDeliverImage(IKivVideoSample* sample);
    void DoDeliverImage(const VideoRawDataPack* pack);

private:
    struct Consumer;
    struct Removed {
        std::weak_ptr<Consumer> consumer;  // lives on while its calls may still be running
        std::shared_ptr<CKivCallGate> gate;
    };
    struct Lists {
        std::vector<std::shared_ptr<Consumer>> consumers;
        std::vector<Removed> removed;
    };

    static bool IsRemoved(const std::shared_ptr<Consumer>& consumer);
    Consumer* Find(const IKivVideoDeliverer* deliverer);
    std::shared_ptr<const Lists> Snapshot();
    void Remove(const IKivVideoDeliverer* deliverer);
    std::shared_ptr<const Lists> TakeOutClosed();
    void Close(Consumer& consumer);
    template <class Call>
    void Deliver(Call deliver);

    std::mutex m_mutex;                    // guards the pointer
    std::shared_ptr<const Lists> m_lists;  // replaced whole, so that a pass needs no lock
};

}  // namespace torva
