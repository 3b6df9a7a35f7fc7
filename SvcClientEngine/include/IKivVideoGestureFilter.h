#pragma once

#include "IKivVideoDeliverer.h"

namespace torva {

class IKivGestureSink;
class IKivGestureStatSink;

// Looks for hand gestures in the I420 pictures that a pipeline shows it, and gives none back. It reads them
// during the call only: the pipeline changes them afterwards.
class IKivVideoGestureFilter : public IKivVideoDeliverer {
public:
    virtual KivResult InitConverter() = 0;
    virtual KivResult SetGestureSink(IKivGestureSink* sink) = 0;
    // 29: (4) which device runs the model, to be set before the first picture. 0: any, 2: the processor.
    virtual KivResult SetOption(int32_t option, const void* value, int32_t size) = 0;
    virtual KivResult SetStatSink(IKivGestureStatSink* sink) = 0;
    virtual KivResult setReportAllGestures(bool all) = 0;
};

}  // namespace torva
