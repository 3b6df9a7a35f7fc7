#pragma once

#include "CKivCallGate.h"
#include "CPnUnknown.h"
#include "IKivVideoDeliverer.h"
#include "IKivVideoSample.h"

namespace torva {

// Takes the pictures of several inputs, each with its number.
class CKivVideoDelivererSink {
public:
    virtual KivResult DeliverRawImage(uint64_t input, const VideoRawDataPack* pack) = 0;
    virtual KivResult DeliverImage(uint64_t input, IKivVideoSample* sample) = 0;

protected:
    ~CKivVideoDelivererSink() = default;
};

// One input of an owner with several: passes pictures on with the input's number and keeps the last one.
class CKivVideoDeliverer : public CPnUnknown<IKivVideoDeliverer> {
public:
    bool Init(uint64_t input, CKivVideoDelivererSink* sink);  // the sink is not referenced
    // For an owner that goes: on return the sink is not called any more.
    void DetachSink();

    KivResult DeliverRawImage(const VideoRawDataPack* pack) override;
    KivResult DeliverImage(IKivVideoSample* sample) override;

private:
    uint64_t m_input = 0;
    CKivVideoDelivererSink* m_sink = nullptr;
    CKivCallGate m_gate;  // in front of the sink
    KivPtr<IKivVideoSample> m_lastSample;
};

}  // namespace torva
