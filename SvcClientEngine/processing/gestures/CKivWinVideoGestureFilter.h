#pragma once

#include <memory>
#include <mutex>

#include "CGestureWorker.h"
#include "CKivVideoColorspaceConverter.h"
#include "CPnUnknown.h"
#include "IKivVideoGestureFilter.h"
#include "IKivVideoProvider.h"

namespace torva {

// Takes every fifth picture, makes it as small as the gesture model wants it and leaves the rest to its worker.
// It has no consumers, though it can be asked for them.
class CKivWinVideoGestureFilter final : public CPnUnknown<IKivVideoGestureFilter, IKivVideoProvider> {
public:
    // IKivVideoGestureFilter, for the pipeline
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override;
    // for the host
    KivResult InitConverter() override;
    KivResult SetGestureSink(IKivGestureSink* sink) override;
    KivResult SetOption(int32_t option, const void* value, int32_t size) override;
    KivResult SetStatSink(IKivGestureStatSink* sink) override;
    KivResult setReportAllGestures(bool all) override;

    // IKivVideoProvider
    KivResult AppendVideoDeliverer(IKivVideoDeliverer*) override { return ZEL_E_NOTIMPL; }
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer*) override { return ZEL_E_NOTIMPL; }
    KivResult ForEachVideoDeliverer(KivDelivererCallback, void*) override { return ZEL_E_NOTIMPL; }
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer*, uint32_t) override { return ZEL_E_NOTIMPL; }

private:
    ~CKivWinVideoGestureFilter() override { m_worker->End(); }

    bool Shrink(IKivVideoSample* sample);

    std::mutex m_lock;  // guards the next four
    CKivVideoColorspaceConverter m_converter;
    kivvp::IKivVP* m_framework = nullptr;  // the converter's
    uint32_t m_pictures = 0;               // since the last one that was taken
    CGestureWorker::Picture m_small = CGestureWorker::MakePicture();

    // The last to be made: only the destructor ends its thread.
    const std::shared_ptr<CGestureWorker> m_worker = std::make_shared<CGestureWorker>();
};

// ZEL_E_FAIL: no memory, or no pixel framework.
KivResult CreateGestureFilter(IKivVideoGestureFilter** out);

}  // namespace torva
