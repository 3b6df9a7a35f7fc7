#include "CBackSink.h"

#include <memory>
#include <mutex>
#include <vector>

#include "KivCatchNoMemory.h"
#include "KivLasting.h"

namespace torva {

IKivBgSubSink* CBackSink::Make(Receiver receiver) {
    static std::mutex mutex;
    static KivLasting<std::vector<IKivBgSubSink*>> sinks;  // guarded by it
    std::unique_ptr<CBackSink> sink(new CBackSink(std::move(receiver)));
    const std::lock_guard lock(mutex);
    (*sinks).push_back(sink.get());
    return sink.release();
}

KivResult CBackSink::Process(IKivVideoSample* sample) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [=, this] { return m_receiver(sample); });
}

}  // namespace torva
