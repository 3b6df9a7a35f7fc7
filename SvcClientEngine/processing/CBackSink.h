#pragma once

#include <functional>

#include "IKivVideoProcessing.h"

namespace torva {

// Where filters hand their pictures back to a pipeline. Nobody counts sinks, and a filter may call one whenever
// it likes: so it stays for as long as the process, small as it is, and refuses pictures once its pipeline is
// gone.
class CBackSink final : public IKivBgSubSink {
public:
    // It must find the pipeline without keeping it.
    using Receiver = std::function<KivResult(IKivVideoSample*)>;

    static IKivBgSubSink* Make(Receiver receiver);

    KivResult Process(IKivVideoSample* sample) override;

private:
    explicit CBackSink(Receiver receiver) : m_receiver(std::move(receiver)) {}

    const Receiver m_receiver;
};

}  // namespace torva
