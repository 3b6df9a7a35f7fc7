#pragma once

#include "IPnUnknown.h"

namespace torva {

class IKivVideoDeliverer;
struct KivCompositeParam;

// Makes one stream of pictures of several. It is an IKivVideoProvider too: consumers of the result are
// connected there. Any thread may call, also from inside a delivery; consumers are called without a lock, on
// the thread that brought the picture or committed.
class IKivMultiVideoProcessing : public IPnUnknown {
public:
    virtual KivResult SetProcessParam(const KivCompositeParam* param) = 0;
    // Where the stream's pictures go. Turned ones are set upright; encoded ones (zel::ZelMJPG,
    // zel::ZelEncodedPicture) are dropped if they haven't the size that their pack tells. It belongs to the
    // composite: AddRef it to keep it; the same number gives the same one until it is removed.
    virtual KivResult AddVideoStream(uint32_t stream_id, IKivVideoDeliverer** out) = 0;
    // The stream's last picture stays until a Commit doesn't name it.
    virtual KivResult RemoveDeliverer(uint32_t stream_id) = 0;
    // Composes the newest pictures of these streams and delivers the result. The first is the main one. A
    // picture that says where it lies on a shared screen (GetImsRectInfo) is laid over the main one, which then
    // fills the whole picture; those named behind it are not drawn.
    virtual KivResult Commit(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) = 0;
};

}  // namespace torva
