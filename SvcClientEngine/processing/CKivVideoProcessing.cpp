#include "CKivVideoProcessing.h"

#include "CFramePipeline.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"

namespace torva {
namespace {

// Any call may lead to the host, which may end the object there: so each one keeps the pipeline, and touches
// nothing else behind it.
template <class Function>
KivResult Call(std::shared_ptr<CFramePipeline> pipeline, Function function) {
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return function(*pipeline); });
}

}  // namespace

// Not by make_shared: filters' sinks find the pipeline for as long as the process, and would keep its memory.
CKivVideoProcessing::CKivVideoProcessing(IKivVideoSampleAllocator* pool)
    : m_pipeline(new CFramePipeline(KivPtr(pool))) {
    KivLogThis(
        2, "CKivVideoProcessing::CKivVideoProcessing pipeline=", static_cast<const void*>(m_pipeline.get()));
}

CKivVideoProcessing::~CKivVideoProcessing() {
    m_pipeline->End();
}

KivResult CKivVideoProcessing::DeliverRawImage(const VideoRawDataPack* pack) {
    if (!pack) return ZEL_S_OK;
    return Call(m_pipeline, [=](CFramePipeline& pipeline) {
        pipeline.Deliver(*pack);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoProcessing::DeliverImage(IKivVideoSample* sample) {
    if (!KivHasPlanes(sample)) return ZEL_E_INVALIDARG;
    return Call(m_pipeline, [=](CFramePipeline& pipeline) {
        pipeline.Deliver(sample);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoProcessing::SetProcessParams(const KivVideoProcessParams* params) {
    return m_pipeline->SetProcessParams(params);
}

KivResult CKivVideoProcessing::SetOption(int32_t option, const void* value, int32_t size) {
    return Call(m_pipeline, [=](CFramePipeline& pipeline) { return pipeline.SetOption(option, value, size); });
}

KivResult CKivVideoProcessing::GetOption(uint32_t option, void* value, int32_t size) {
    return m_pipeline->GetOption(option, value, size);
}

KivResult CKivVideoProcessing::SetNotifySink(IKivVideoProcessingNotifySink* sink) {
    return Call(m_pipeline, [=](CFramePipeline& pipeline) { return pipeline.SetNotifySink(sink); });
}

KivResult CKivVideoProcessing::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return m_pipeline->GetConsumers().AppendVideoDeliverer(deliverer);
}

KivResult CKivVideoProcessing::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    const auto pipeline = m_pipeline;
    return pipeline->GetConsumers().RemoveVideoDeliverer(deliverer);
}

KivResult CKivVideoProcessing::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    const auto pipeline = m_pipeline;
    return pipeline->GetConsumers().ForEachVideoDeliverer(callback, context);
}

KivResult CKivVideoProcessing::ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms) {
    return m_pipeline->GetConsumers().ConfigVideoDeliverInterval(deliverer, interval_ms);
}

KivResult CreateVideoProcessing(uint32_t, IKivVideoSampleAllocator* pool, IKivVideoProcessing** out) {
    if (!out) return ZEL_E_INVALIDARG;
    if (!pool) return ZEL_E_FAIL;
    *out = KivPtr(new CKivVideoProcessing(pool)).Detach();
    return ZEL_S_OK;
}

}  // namespace torva
