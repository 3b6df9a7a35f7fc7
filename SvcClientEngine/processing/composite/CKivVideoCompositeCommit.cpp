#include <algorithm>
#include <span>
#include <utility>

#include "CKivVideoComposite.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"

namespace torva {
namespace {

KivPictureSize SizeOf(IKivVideoSample* picture) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    return {format.width, format.height};
}

}  // namespace

bool CKivVideoComposite::Begin(const KivCompositeParam& param, uint32_t timestamp, const char* origin) {
    KivVideoFormat format = param.output;
    format.timestamp = timestamp;
    if (m_painter.Begin(format)) return true;
    KivLogEvery(30, 0, "CKivVideoComposite::Process(", origin,
                "),Failed to GetSample on VideoSampleAllocator!");
    return false;
}

KivResult CKivVideoComposite::PaintFitted(IKivVideoSample* picture, const KivCompositeParam& param,
                                          uint32_t timestamp, const char* origin) {
    if (!Begin(param, timestamp, origin)) return ZEL_E_OUTOFMEMORY;
    const CompositeRect place = FitIntoOutput(SizeOf(picture), {param.output.width, param.output.height});
    if (const int32_t result = m_painter.Draw(picture, place); result != 0) {
        KivLogEvery(30, 0, "CKivVideoComposite::Process(", origin, "), resample failure! lrt = ", result);
        return ZEL_E_FAIL;
    }
    return ZEL_S_OK;
}

KivResult CKivVideoComposite::Commit(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) {
    if (!stream_ids || count == 0) return ZEL_E_INVALIDARG;
    const KivPtr<CKivVideoComposite> self(this);  // a consumer may give back the last reference
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return DoCommit(timestamp, stream_ids, count); });
}

KivResult CKivVideoComposite::DoCommit(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) {
    KivPtr<IKivVideoSample> composed;
    {
        const std::lock_guard lock(m_painter_mutex);
        const KivCompositeParam param = GetParam();
        TakePictures(stream_ids, count);
        KivResult result = ZEL_S_OK;
        bool paints = true;
        if (count > 1) {
            paints = param.layout.compose_mode == KIV_COMPOSE_STREAMS;
            if (paints) result = Begin(param, timestamp) ? PaintStreams(param, stream_ids) : ZEL_E_OUTOFMEMORY;
        } else if (!m_pictures[0]) {
            KivLogThis(1,
                       "CKivVideoComposite::Commit cannot find video sample with streamId = ", stream_ids[0]);
            result = ZEL_E_FAIL;
        } else {
            paints = param.layout.single_layout == KIV_SINGLE_LAYOUT_FITTED;
            if (paints) result = PaintFitted(m_pictures[0].Get(), param, timestamp);
        }
        m_pictures.clear();
        if (!paints || result != ZEL_S_OK) {
            m_painter.Abandon();
            return result;
        }
        composed = m_painter.Finish(param.output.video_type);
    }
    if (!composed) return ZEL_E_FAIL;
    m_consumers.DoDeliverImage(composed.Get());
    return ZEL_S_OK;
}

// What was removed and isn't named any more goes.
void CKivVideoComposite::TakePictures(const uint32_t* stream_ids, uint32_t count) {
    const std::span ids(stream_ids, count);
    const std::lock_guard lock(m_mutex);
    m_pictures.clear();  // what a commit without memory has left
    for (const uint32_t id : ids) {
        const auto found = m_streams.find(id);
        m_pictures.push_back(found == m_streams.end() ? nullptr : found->second.stream->GetKept());
    }
    std::erase_if(m_streams, [&](const auto& stream) {
        return !stream.second.deliverer && std::ranges::find(ids, stream.first) == ids.end();
    });
}

KivResult CKivVideoComposite::PaintStreams(const KivCompositeParam& param, const uint32_t* stream_ids) {
    IKivVideoSample* overlay = nullptr;
    const KivResult result = PaintThumbnails(param, stream_ids, &overlay);
    if (result != ZEL_S_OK) return result;
    if (m_pictures[0]) return PaintMain(param, overlay);
    if (overlay) PaintOverlay(param, overlay);
    KivLogThis(1, "CKivVideoComposite::Commit cannot find main video sample with streamId = ", stream_ids[0]);
    return ZEL_S_OK;
}

KivResult CKivVideoComposite::PaintThumbnails(const KivCompositeParam& param, const uint32_t* stream_ids,
                                              IKivVideoSample** overlay) {
    const auto count = static_cast<uint32_t>(m_pictures.size() - 1);
    for (uint32_t i = 0; i < count; ++i) {
        IKivVideoSample* const picture = m_pictures[i + 1].Get();
        const uint32_t id = stream_ids[i + 1];
        if (!picture) {
            KivLogThis(1, "CKivVideoComposite::Commit cannot find video sample with streamId = ", id);
            continue;
        }
        KivSharedRegionRecord region;
        if (picture->GetImsRectInfo(&region) == ZEL_S_OK) {
            *overlay = picture;
            return ZEL_S_OK;
        }
        const int32_t result = m_painter.Draw(picture, PlaceThumbnail(SizeOf(picture), param, i, count));
        if (result != 0) {
            KivLogEvery(30, 0, "CKivVideoComposite::Process(IKivVideoSample), thumb video ", id,
                        " resample failure! lrt = ", result);
            return ZEL_E_FAIL;
        }
    }
    return ZEL_S_OK;
}

KivResult CKivVideoComposite::PaintMain(const KivCompositeParam& param, IKivVideoSample* overlay) {
    IKivVideoSample* const picture = m_pictures[0].Get();
    if (!overlay) {
        const int32_t result = m_painter.Draw(picture, PlaceMainPicture(SizeOf(picture), param));
        if (result == 0) return ZEL_S_OK;
        KivLogEvery(
            30, 0, "CKivVideoComposite::Process(IKivVideoSample), main video resample failure! lrt = ", result);
        return ZEL_E_FAIL;
    }
    const int32_t result = m_painter.Draw(picture, {0, 0, param.output.width, param.output.height});
    if (result == 0) {
        PaintOverlay(param, overlay);
        return ZEL_S_OK;
    }
    KivLogEvery(
        30, 0,
        "CKivVideoComposite::Process(IKivVideoSample), ImsShare main video resample failure! lrt = ", result);
    return ZEL_E_FAIL;
}

// A peer tells the region, so what can't be drawn is left out. Without a main picture it counts as it stands.
void CKivVideoComposite::PaintOverlay(const KivCompositeParam& param, IKivVideoSample* overlay) {
    KivSharedRegionRecord region;
    overlay->GetImsRectInfo(&region);
    int32_t result = -1;
    if (m_pictures[0]) {
        const auto place = PlaceOverlay(region, {param.output.width, param.output.height});
        if (!place) {
            KivLogEvery(
                30, 0,
                "CKivVideoComposite::Process(IKivVideoSample), ImsRect size wrong! desert video stream.");
            return;
        }
        if (region.ismask != 0) result = m_painter.Blend(overlay, *place);
        if (result != 0) result = m_painter.Draw(overlay, *place);
    } else {
        if (region.width <= 0 || region.height <= 0 || region.x < 0 || region.y < 0) return;
        result = m_painter.Draw(overlay, {region.x, region.y, region.width, region.height});
    }
    if (result == 0) return;
    KivLogEvery(
        30, 0,
        "CKivVideoComposite::Process(IKivVideoSample), ImsShare main video resample failure! lrt = ", result);
}

}  // namespace torva
