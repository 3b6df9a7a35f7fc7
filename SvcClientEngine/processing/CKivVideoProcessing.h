#pragma once

#include <memory>

#include "CPnUnknown.h"
#include "IKivVideoProcessing.h"
#include "IKivVideoProvider.h"

namespace torva {

class CFramePipeline;

// What hosts hold of a pipeline: its end is theirs, while pictures and filters may still be in the pipeline
// itself.
class CKivVideoProcessing final : public CPnUnknown<IKivVideoProcessing, IKivVideoProvider> {
public:
    explicit CKivVideoProcessing(IKivVideoSampleAllocator* pool);

    // IKivVideoProcessing
    KivResult DeliverRawImage(const VideoRawDataPack* pack) override;
    KivResult DeliverImage(IKivVideoSample* sample) override;
    KivResult SetProcessParams(const KivVideoProcessParams* params) override;
    KivResult SetOption(int32_t option, const void* value, int32_t size) override;
    KivResult GetOption(uint32_t option, void* value, int32_t size) override;
    KivResult SetNotifySink(IKivVideoProcessingNotifySink* sink) override;

    // IKivVideoProvider
    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer, uint32_t interval_ms) override;

private:
    ~CKivVideoProcessing() override;

    const std::shared_ptr<CFramePipeline> m_pipeline;
};

// ZEL_E_FAIL: there is no pool.
KivResult CreateVideoProcessing(uint32_t video_type, IKivVideoSampleAllocator* pool, IKivVideoProcessing** out);

}  // namespace torva
