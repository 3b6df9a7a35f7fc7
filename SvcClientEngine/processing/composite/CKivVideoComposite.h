#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "CCompositeStream.h"
#include "CDelivererMgr.h"
#include "CKivWeakLink.h"
#include "CPnUnknown.h"
#include "CompositePainter.h"
#include "IKivMultiVideoProcessing.h"
#include "IKivVideoProvider.h"

namespace torva {

// Decodes an encoded picture into the sample, of type zel::ZelBGRA32, that it gets for the picture's size. That
// has even sides: an odd last column or row is shown twice. Without a sample it fails.
using KivStillPictureDecoder =
    std::function<KivResult(uint32_t image_type, const uint8_t* data, uint32_t length,
                            const std::function<IKivVideoSample*(KivPictureSize)>& get_sample)>;

// Streams, parameters and the order of steps. Each stream prepares its pictures on the thread that brings them;
// one at a time is painted. Deliverers find the composite through a link, so a channel may keep one for longer.
class CKivVideoComposite final : public CPnUnknown<IKivMultiVideoProcessing, IKivVideoProvider> {
public:
    CKivVideoComposite(uint32_t video_type, KivPtr<IKivVideoSampleAllocator> pool,
                       KivStillPictureDecoder decode);
    bool IsReady() const { return m_painter.IsReady(); }

    KivResult SetProcessParam(const KivCompositeParam* param) override;
    KivResult AddVideoStream(uint32_t stream_id, IKivVideoDeliverer** out) override;
    KivResult RemoveDeliverer(uint32_t stream_id) override;
    KivResult Commit(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) override;

    KivResult AppendVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) override;
    KivResult ForEachVideoDeliverer(KivDelivererCallback callback, void* context) override;
    KivResult ConfigVideoDeliverInterval(IKivVideoDeliverer*, uint32_t) override { return ZEL_E_NOTIMPL; }

private:
    class CInput;
    struct Entry {
        KivPtr<IKivVideoDeliverer> deliverer;  // null: removed, and its last picture still contributes
        std::shared_ptr<CCompositeStream> stream;
    };
    using Pictures = std::vector<KivPtr<IKivVideoSample>>;

    void OnLastRelease() override;

    // A picture's way in
    void OnRawImage(CCompositeStream& stream, const VideoRawDataPack& pack);
    void OnImage(CCompositeStream& stream, IKivVideoSample* sample);
    KivResult Process(CCompositeStream& stream, const VideoRawDataPack& pack);
    KivResult ProcessStillPicture(CCompositeStream& stream, const VideoRawDataPack& pack);
    KivResult Process(CCompositeStream& stream, IKivVideoSample* sample);
    // `origin` is what the picture came as, for log lines.
    KivResult KeepOrPass(CCompositeStream& stream, KivResult prepared, KivPtr<IKivVideoSample> picture,
                         const char* origin);

    KivResult DoCommit(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count);

    // With the painter's lock held (CKivVideoCompositeCommit.cpp)
    bool Begin(const KivCompositeParam& param, uint32_t timestamp, const char* origin = "IKivVideoSample");
    KivResult PaintFitted(IKivVideoSample* picture, const KivCompositeParam& param, uint32_t timestamp,
                          const char* origin = "IKivVideoSample");
    void TakePictures(const uint32_t* stream_ids, uint32_t count);
    KivResult PaintStreams(const KivCompositeParam& param, const uint32_t* stream_ids);
    KivResult PaintThumbnails(const KivCompositeParam& param, const uint32_t* stream_ids,
                              IKivVideoSample** overlay);
    KivResult PaintMain(const KivCompositeParam& param, IKivVideoSample* overlay);
    void PaintOverlay(const KivCompositeParam& param, IKivVideoSample* overlay);

    KivCompositeParam GetParam();

    const std::shared_ptr<CKivWeakLink<CKivVideoComposite>> m_link;
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const KivStillPictureDecoder m_decode;
    CDelivererMgr m_consumers;

    std::mutex m_mutex;  // guards parameters and streams; a leaf
    KivCompositeParam m_param{};
    std::map<uint32_t, Entry> m_streams;

    std::mutex m_painter_mutex;  // guards these; taken before m_mutex
    CompositePainter m_painter;
    Pictures m_pictures;  // of the streams that are being committed
};

// ZEL_E_INVALIDARG: a null out-pointer; ZEL_E_FAIL: no pool, or the pixel framework doesn't start.
KivResult CreateMultiVideoProcessing(uint32_t video_type, KivPtr<IKivVideoSampleAllocator> pool,
                                     KivStillPictureDecoder decode, IKivMultiVideoProcessing** out);

}  // namespace torva
