#include "CKivVideoComposite.h"

#include <algorithm>
#include <utility>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivPictureView.h"

namespace torva {
namespace {

KivPictureSize SizeOf(const KivVideoFormat& format) {
    return {format.width, format.height};
}

}  // namespace

// Where a stream's pictures go. Its owner may keep it for longer than the composite, or than the stream.
class CKivVideoComposite::CInput final : public CPnUnknown<IKivVideoDeliverer> {
public:
    CInput(std::shared_ptr<CKivWeakLink<CKivVideoComposite>> composite,
           std::shared_ptr<CCompositeStream> stream)
        : m_composite(std::move(composite)), m_stream(std::move(stream)) {}

    KivResult DeliverRawImage(const VideoRawDataPack* pack) override {
        if (!pack) return ZEL_E_INVALIDARG;
        return Deliver([&](CKivVideoComposite& composite) { composite.OnRawImage(*m_stream, *pack); });
    }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        if (!KivHasPlanes(sample)) return ZEL_E_INVALIDARG;
        return Deliver([&](CKivVideoComposite& composite) { composite.OnImage(*m_stream, sample); });
    }

private:
    template <class Function>
    KivResult Deliver(Function deliver) {
        const KivPtr<CInput> self(this);  // a consumer may end the stream
        const KivPtr<CKivVideoComposite> composite = m_composite->Lock();
        if (!composite || m_stream->IsRemoved()) return ZEL_E_POINTER;
        return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
            if (composite->m_consumers.HasVideoDeliverer()) deliver(*composite);
            return ZEL_S_OK;
        });
    }

    const std::shared_ptr<CKivWeakLink<CKivVideoComposite>> m_composite;
    const std::shared_ptr<CCompositeStream> m_stream;
};

CKivVideoComposite::CKivVideoComposite(uint32_t video_type, KivPtr<IKivVideoSampleAllocator> pool,
                                       KivStillPictureDecoder decode)
    : m_link(std::make_shared<CKivWeakLink<CKivVideoComposite>>(this)),
      m_pool(std::move(pool)),
      m_decode(std::move(decode)),
      m_painter(m_pool) {
    m_param.output.video_type = video_type;
}

void CKivVideoComposite::OnLastRelease() {
    m_link->Cut();
    delete this;
}

KivResult CKivVideoComposite::SetProcessParam(const KivCompositeParam* param) {
    if (!param || param->kind == 0) return ZEL_E_INVALIDARG;
    const KivVideoFormat& output = param->output;
    if (output.video_type == 0 || output.width == 0 || output.height == 0) {
        KivLog(0, "CKivVideoComposite::SetProcessParam video_type=", static_cast<int32_t>(output.video_type),
               ", width=", output.width, ",height=", output.height);
        return ZEL_E_INVALIDARG;
    }
    const std::lock_guard lock(m_mutex);
    m_param = *param;
    return ZEL_S_OK;
}

KivCompositeParam CKivVideoComposite::GetParam() {
    const std::lock_guard lock(m_mutex);
    return m_param;
}

KivResult CKivVideoComposite::AddVideoStream(uint32_t stream_id, IKivVideoDeliverer** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        const std::lock_guard lock(m_mutex);
        const auto found = m_streams.find(stream_id);
        if (found != m_streams.end() && found->second.deliverer) {
            *out = found->second.deliverer.Get();
            return ZEL_S_OK;
        }
        auto stream = std::make_shared<CCompositeStream>(stream_id, m_pool);
        if (found != m_streams.end()) stream->Keep(found->second.stream->GetKept());
        const KivPtr<IKivVideoDeliverer> deliverer(new CInput(m_link, stream));
        m_streams.insert_or_assign(stream_id, Entry{deliverer, std::move(stream)});
        *out = deliverer.Get();
        return ZEL_S_OK;
    });
}

KivResult CKivVideoComposite::RemoveDeliverer(uint32_t stream_id) {
    KivPtr<IKivVideoDeliverer> removed;  // goes after the lock
    {
        const std::lock_guard lock(m_mutex);
        if (const auto found = m_streams.find(stream_id); found != m_streams.end() && found->second.deliverer) {
            found->second.stream->Remove();
            removed = std::exchange(found->second.deliverer, nullptr);
            if (!found->second.stream->GetKept()) m_streams.erase(found);
        }
    }
    if (removed) return ZEL_S_OK;
    KivLogThis(1, "CKivVideoComposite::RemoveDeliverer not exist deliver with nId = ", stream_id);
    return ZEL_E_FAIL;
}

KivResult CKivVideoComposite::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return m_consumers.AppendVideoDeliverer(deliverer);
}

KivResult CKivVideoComposite::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return m_consumers.RemoveVideoDeliverer(deliverer);
}

KivResult CKivVideoComposite::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    return callback ? m_consumers.ForEachVideoDeliverer(callback, context) : ZEL_E_INVALIDARG;
}

void CKivVideoComposite::OnRawImage(CCompositeStream& stream, const VideoRawDataPack& pack) {
    const KivResult result = Process(stream, pack);
    if (result == ZEL_S_OK) return;
    KivLogEvery(30, 0, "CKivVideoComposite::DeliverImage VideoRawDataPack ullOwnerID = ", stream.GetId(),
                " Error = ", result);
}

void CKivVideoComposite::OnImage(CCompositeStream& stream, IKivVideoSample* sample) {
    const KivResult result = Process(stream, sample);
    if (result == ZEL_S_OK) return;
    KivLogEvery(30, 0, "CKivVideoComposite::DeliverImage IKivVideoSample ullOwnerID = ", stream.GetId(),
                " Error = ", result);
}

KivResult CKivVideoComposite::Process(CCompositeStream& stream, const VideoRawDataPack& pack) {
    const auto is_null = [](auto value) { return !value; };
    if (pack.format.video_type == 0 || pack.format.width == 0 || pack.format.height == 0 ||
        pack.data_length == 0 || std::ranges::any_of(pack.planes, is_null) ||
        std::ranges::any_of(pack.strides, is_null)) {
        return ZEL_E_INVALIDARG;
    }
    if (pack.format.video_type == zel::ZelMJPG || pack.format.video_type == zel::ZelEncodedPicture) {
        return ProcessStillPicture(stream, pack);
    }
    KivPtr<IKivVideoSample> picture;
    const KivResult result = stream.Prepare(pack, &picture);
    return KeepOrPass(stream, result, std::move(picture), "VideoPack");
}

KivResult CKivVideoComposite::ProcessStillPicture(CCompositeStream& stream, const VideoRawDataPack& pack) {
    if (!m_decode) return ZEL_E_FAIL;
    KivVideoFormat format = pack.format;
    format.video_type = zel::ZelBGRA32;
    format.width += format.width % 2;
    format.height += format.height % 2;
    KivPtr<IKivVideoSample> picture;
    // Not before the file was read: a few bytes may tell any size.
    const auto get_sample = [&](KivPictureSize size) {
        const bool fits = size == SizeOf(format);
        if (fits) m_pool->GetSample(&format, picture.Out(), false);
        if (fits && !picture) {
            KivLogEvery(30, 0,
                        "CKivVideoComposite::Process(VideoPack),Failed to GetSample(pDstSample) on "
                        "VideoSampleAllocator!");
        }
        return picture.Get();
    };
    const KivResult result = m_decode(pack.format.video_type, pack.planes[0], pack.data_length, get_sample);
    return result == ZEL_S_OK ? Process(stream, picture.Get()) : result;
}

KivResult CKivVideoComposite::Process(CCompositeStream& stream, IKivVideoSample* sample) {
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    // Peers may send a mere line, of which nothing can be drawn.
    if (format.video_type == 0 || format.width < 2 || format.height < 2) return ZEL_E_INVALIDARG;
    const KivCompositeParam param = GetParam();
    if (param.layout.compose_mode == KIV_COMPOSE_PASS_THROUGH &&
        param.layout.single_layout == KIV_SINGLE_LAYOUT_FITTED &&
        format.video_type == param.output.video_type && SizeOf(format) == SizeOf(param.output) &&
        format.rotation == 0) {
        m_consumers.DoDeliverImage(sample);
        return ZEL_S_OK;
    }
    KivPtr<IKivVideoSample> picture;
    const KivResult result = stream.Prepare(sample, &picture);
    return KeepOrPass(stream, result, std::move(picture), "IKivVideoSample");
}

KivResult CKivVideoComposite::KeepOrPass(CCompositeStream& stream, KivResult prepared,
                                         KivPtr<IKivVideoSample> picture, const char* origin) {
    if (prepared == ZEL_E_OUTOFMEMORY) {
        KivLogEvery(30, 0, "CKivVideoComposite::Process(", origin,
                    "),Failed to GetSample(pCscSample) on VideoSampleAllocator!");
    } else if (prepared != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivVideoComposite::Process(", origin, "),Failed to do CSC convert");
    }
    if (prepared != ZEL_S_OK) return prepared;
    const KivCompositeParam param = GetParam();
    if (param.layout.compose_mode != KIV_COMPOSE_PASS_THROUGH) {
        stream.Keep(std::move(picture));
        return ZEL_S_OK;
    }
    if (param.layout.single_layout != KIV_SINGLE_LAYOUT_FITTED) return ZEL_S_OK;
    {
        const std::lock_guard lock(m_painter_mutex);
        KivVideoFormat format;
        picture->GetVideoFormat(&format);
        if (SizeOf(format) == SizeOf(param.output)) {
            picture = m_painter.Convert(std::move(picture), param.output.video_type);
        } else {
            const KivResult result = PaintFitted(picture.Get(), param, format.timestamp, origin);
            if (result != ZEL_S_OK) {
                m_painter.Abandon();
                return result;
            }
            picture = m_painter.Finish(param.output.video_type);
        }
    }
    if (!picture) return ZEL_E_FAIL;
    m_consumers.DoDeliverImage(picture.Get());
    return ZEL_S_OK;
}

KivResult CreateMultiVideoProcessing(uint32_t video_type, KivPtr<IKivVideoSampleAllocator> pool,
                                     KivStillPictureDecoder decode, IKivMultiVideoProcessing** out) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    if (!pool) return ZEL_E_FAIL;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        KivPtr composite(new CKivVideoComposite(video_type, std::move(pool), std::move(decode)));
        if (!composite->IsReady()) return ZEL_E_FAIL;
        *out = composite.Detach();
        return ZEL_S_OK;
    });
}

}  // namespace torva
