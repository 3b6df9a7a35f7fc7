#include "CKivVideoDeliverer.h"

namespace torva {

bool CKivVideoDeliverer::Init(uint64_t input, CKivVideoDelivererSink* sink) {
    m_input = input;
    m_sink = sink;
    return true;
}

void CKivVideoDeliverer::DetachSink() {
    m_gate.Close(~0u);
}

KivResult CKivVideoDeliverer::DeliverRawImage(const VideoRawDataPack* pack) {
    if (!pack) return ZEL_E_INVALIDARG;
    const CKivCallGate::Call call(m_gate);
    return call && m_sink ? m_sink->DeliverRawImage(m_input, pack) : ZEL_E_POINTER;
}

KivResult CKivVideoDeliverer::DeliverImage(IKivVideoSample* sample) {
    if (!sample) return ZEL_E_INVALIDARG;
    const CKivCallGate::Call call(m_gate);
    if (!call || !m_sink) return ZEL_E_POINTER;
    KivPtr kept(sample);
    const KivResult result = m_sink->DeliverImage(m_input, sample);
    m_lastSample = std::move(kept);
    return result;
}

}  // namespace torva
