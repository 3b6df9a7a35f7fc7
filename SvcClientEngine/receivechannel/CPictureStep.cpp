#include "CPictureStep.h"

#include <cstring>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivSpeaker.h"
#include "KoTime.h"

namespace torva {

CPictureStep::CPictureStep(KivListenSettings& settings, CReceiveMetrics& metrics, CListenNotifier& notifier,
                           CStreamMetadata& metadata, CPictureEnlarger& enlarger, CFlickerDetection& flicker)
    : m_settings(settings),
      m_metrics(metrics),
      m_notifier(notifier),
      m_metadata(metadata),
      m_enlarger(enlarger),
      m_flicker(flicker) {}

CPictureStep::~CPictureStep() {
    RemoveAllVideoDeliverers();
}

KivResult CPictureStep::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    const KivResult result = KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [=, this] { return Append(deliverer); });
    if (result != ZEL_S_OK) RemoveVideoDeliverer(deliverer);  // its window may know this object already
    return result;
}

KivResult CPictureStep::Append(IKivVideoDeliverer* deliverer) {
    KivPictureSize size{};
    if (const KivPtr<IKivVideoRenderer> renderer = KivQuery<IKivVideoRenderer>(deliverer)) {
        {
            const std::lock_guard lock(m_mutex);
            m_windows[renderer.Get()] = {};
        }
        renderer->SetRenderSink(this);
        renderer->GetRenderSize(&size.width, &size.height);
        const std::lock_guard lock(m_mutex);
        const auto window = m_windows.find(renderer.Get());
        if (window != m_windows.end() && !window->second.told) window->second.size = size;
        UpdateRenderSize();
    } else if (auto* info = dynamic_cast<IKivExternalRenderInfoSink*>(deliverer)) {
        info->GetRenderSize(&size.width, &size.height);
        const std::lock_guard lock(m_mutex);
        m_windows[deliverer] = {size, true};
        UpdateRenderSize();
    }
    const KivResult result = m_consumers.AppendVideoDeliverer(deliverer);
    if (const KivPtr<IKivVideoProvider> provider = GetProvider()) provider->AppendVideoDeliverer(deliverer);
    return result;
}

KivResult CPictureStep::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    if (!deliverer) return ZEL_E_INVALIDARG;
    const KivPtr<IKivVideoRenderer> renderer = KivQuery<IKivVideoRenderer>(deliverer);
    if (const auto holder = KivQuery<IKivRenderSinkHolder>(deliverer)) {
        holder->RemoveRenderSink(this);
    } else if (renderer) {
        renderer->SetRenderSink(nullptr);
    }
    {
        const std::lock_guard lock(m_mutex);
        m_windows.erase(renderer ? static_cast<const void*>(renderer.Get()) : deliverer);
        UpdateRenderSize();
    }
    if (const KivPtr<IKivVideoProvider> provider = GetProvider()) provider->RemoveVideoDeliverer(deliverer);
    return m_consumers.RemoveVideoDeliverer(deliverer);
}

// Takes no memory, so that whatever ends can end without.
template <class Function>
void CPictureStep::ForEachConsumer(Function function) {
    m_consumers.ForEachVideoDeliverer(
        [](IKivVideoDeliverer* deliverer, void* context) {
            (*static_cast<Function*>(context))(deliverer);
            return ZEL_S_OK;
        },
        &function);
}

void CPictureStep::RemoveAllVideoDeliverers() {
    ForEachConsumer([this](IKivVideoDeliverer* consumer) { RemoveVideoDeliverer(consumer); });
}

KivPtr<IKivVideoProvider> CPictureStep::GetProvider() {
    const std::lock_guard lock(m_mutex);
    return m_provider;
}

void CPictureStep::SetProvider(KivPtr<IKivVideoProvider> provider) {
    {
        const std::lock_guard lock(m_mutex);
        std::swap(m_provider, provider);
    }
    const KivPtr<IKivVideoProvider> now = GetProvider();
    if (now == provider) return;
    ForEachConsumer([&](IKivVideoDeliverer* consumer) {
        if (provider) provider->RemoveVideoDeliverer(consumer);
        if (now) now->AppendVideoDeliverer(consumer);
    });
    if (now) {
        KivLogThis(2, "AppendVideoDeliverer, decoder is a provider:", static_cast<const void*>(now.Get()));
    }
}

void CPictureStep::OnRenderSizeChanged(int32_t, int32_t, int32_t width, int32_t height,
                                       IKivVideoRenderer* renderer) {
    const std::lock_guard lock(m_mutex);
    const auto window = m_windows.find(renderer);
    if (window == m_windows.end()) return;
    window->second = {{static_cast<uint32_t>(std::max(width, 0)), static_cast<uint32_t>(std::max(height, 0))},
                      true};
    UpdateRenderSize();
}

void CPictureStep::UpdateRenderSize() {
    KivPictureSize largest{};
    for (const auto& [consumer, window] : m_windows) {
        largest = {std::max(largest.width, window.size.width), std::max(largest.height, window.size.height)};
    }
    m_enlarger.SetRenderSize(largest);
}

void CPictureStep::OnStreamChanged() {
    m_metadata.OnStreamChanged();
    m_flicker.OnStreamChanged();
}

void CPictureStep::Stop() {
    m_last_shown = 0;
    const std::lock_guard lock(m_mutex);
    m_picture.format.width = m_picture.format.height = 0;
}

CPictureStep::Picture CPictureStep::GetPicture() {
    const std::lock_guard lock(m_mutex);
    return m_picture;
}

// The stream tells its rotation in the low bits of the time stamp; consumers see it in the format.
void CPictureStep::TakeFormat(KivVideoFormat& format) {
    const uint32_t csi = m_settings.csi;
    const uint32_t source = csi == kUnknownCsi ? 0 : csi >> 1 & 15;
    const uint32_t rotation = (format.timestamp & 3) * 90;
    bool turned = false;
    bool resized = false;
    {
        const std::lock_guard lock(m_mutex);
        KivVideoFormat& last = m_picture.format;
        turned = (rotation + last.rotation) % 180 != 0;
        resized = format.width != last.width || format.height != last.height;
        if (resized) {
            KivLogThis(
                2, "CKivVideoListenChannel::OnDecoded, Size changed, m_uSourceId=", m_settings.source_id.load(),
                ",Width=", format.width, ", Height=", format.height, ",Old Width=", last.width,
                ",Old Height=", last.height, ",iColorSpace=", format.video_type,
                ",TimeStamp=", format.timestamp, ",[CheckPoint],", m_settings.Tag());
        }
        if (rotation != last.rotation) {
            KivLogEvery(10, 2, "CKivVideoListenChannel::OnDecoded, newRotation = ", rotation,
                        ", m_format.rotation = ", last.rotation, ", cvo rotation changed.", KivThis{this});
        }
        last.video_type = format.video_type;
        last.timestamp = format.timestamp;
        last.width = format.width;
        last.height = format.height;
        last.rotation = rotation;
        last.extra = source == 4 ? 2 : source != 0 ? 1 : 0;
        format = last;
    }
    if (resized) m_metrics.OnSizeChanged();
    if (resized || turned) m_notifier.OnSizeChanged(format.width, format.height, rotation, turned);
}

KivResult CPictureStep::OnDecoded(IKivVideoSample* sample, uint8_t with_errors) {
    const std::shared_ptr<void> owner = m_owner.lock();
    if (!owner) return ZEL_S_OK;  // it ends, and waits for this decoder
    KivPtr<IKivVideoSample> picture(sample);
    const bool behind_decoder = m_settings.codec_type == KIV_CODEC_AV1 || m_settings.super_resolution_1pt5;
    if (behind_decoder && !m_settings.is_share) {
        if (KivPtr<IKivVideoSample> larger = m_enlarger.UnifiedSuperResolution(sample))
            picture = std::move(larger);
    }
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    if (!with_errors) m_last_intact = format.timestamp;
    TakeFormat(format);

    if (m_settings.hidden) {
        m_metrics.OnPictureHidden();
        return ZEL_S_OK;
    }
    if (m_settings.HidesRelayed()) return ZEL_S_OK;
    m_metrics.OnPicture(with_errors != 0);
    m_dumps.DumpPicture(picture.Get());
    picture->SetVideoFormat(&format);
    m_notifier.OnPicture();
    m_metrics.CountDecoded();
    if (m_settings.ware_type == 1) m_notifier.ClearRequest();
    m_metrics.OnPictureShown();
    m_last_shown = format.timestamp;

    if (const auto position = m_metadata.AttachTo(picture.Get())) m_notifier.OnPosition(*position);
    const KivSharedRegionRecord position = m_notifier.GetPosition();
    if (!m_settings.is_share) picture->SetImsRectInfo(&position);
    if (position.ismask == 1) m_metadata.AttachMaskTo(picture.Get());
    m_dumps.DumpRegions(picture.Get());
    m_dumps.DumpMask(picture.Get());
    m_flicker.Detect(picture.Get());
    Deliver(picture.Get());
    return ZEL_S_OK;
}

void CPictureStep::Deliver(IKivVideoSample* picture) {
    const uint64_t start = timer_fact<tick_policy>::now();
    m_consumers.DoDeliverImage(picture);
    const uint64_t took = timer_fact<tick_policy>::now() - start;
    m_consumers_us.fetch_add(took, std::memory_order_relaxed);
    const std::lock_guard lock(m_mutex);
    m_delivery_us += took;
    ++m_deliveries;
    const uint64_t now = KivNowMs();
    if (now - m_last_report < 30000 && !m_metrics.IsFirstPicture()) return;
    KivLogThis(2, "CKivVideoListenChannel::OnDecoded, DoDeliverImage elapsed time = ",
               m_delivery_us / 1000 / m_deliveries, " ms per frame,  frame count is ", m_deliveries);
    m_delivery_us = 0;
    m_deliveries = 0;
    m_last_report = now;
}

KivResult CPictureStep::OnDecodedAndRendered(uint32_t time_stamp, uint32_t width, uint32_t height) {
    m_last_intact = m_last_shown = time_stamp;
    KivVideoFormat format{.width = width, .height = height, .timestamp = time_stamp};
    TakeFormat(format);
    m_metrics.OnPicture(false);
    m_notifier.OnPicture();
    m_metrics.CountDecoded();
    m_notifier.ClearRequest();
    m_metrics.OnPictureShown();
    return ZEL_S_OK;
}

KivResult CPictureStep::OnParsedNalUnit(const KivVideoFormat* format, const uint8_t* unit, uint32_t length,
                                        uint8_t last_of_picture) {
    constexpr uint32_t kStartCode = 4;
    if (length < kStartCode) return ZEL_E_INVALIDARG;
    m_notifier.Tell([&](IKivVideoListenChannelNotifySink& sink) {
        sink.OnParsedNalUnit(format, unit + kStartCode, length - kStartCode, last_of_picture,
                             m_settings.relay_flags);
    });
    return ZEL_S_OK;
}

KivResult CPictureStep::OnKeyFrameLost() {
    m_notifier.OnKeyFrameLost();
    return ZEL_S_OK;
}

// Decoders may ask to go on from a picture that both sides still hold. A key frame is what senders answer with.
KivResult CPictureStep::LTRrecoveryRequest(const uint8_t* request) {
    if (!request) return ZEL_E_POINTER;
    const uint64_t now = KivNowMs();
    const uint64_t least = m_settings.is_share ? 1500 : 500;
    if (m_last_recovery_request != 0 && now - m_last_recovery_request < least) {
        KivLogThis(2, "CKivVideoListenChannel::LTRrecoveryRequest, Ignored Due to Small Time Diff (",
                   now - m_last_recovery_request, "<", least, "),m_uSourceId=", m_settings.source_id.load());
        return ZEL_S_OK;
    }
    m_last_recovery_request = now;
    KivLogThis(2, "CKivVideoListenChannel::LTRrecoveryRequest, m_uSourceId=", m_settings.source_id.load());
    return ZEL_S_OK;
}

KivResult CPictureStep::OnLTRMarking(const uint8_t* marking) {
    if (!marking) return ZEL_E_POINTER;
    KivLogThis(3, "CKivVideoListenChannel::OnLTRMarking, m_uSourceId=", m_settings.source_id.load());
    return ZEL_S_OK;
}

KivResult CPictureStep::OnErrorConcealment() {
    m_metrics.OnConcealed();
    return ZEL_S_OK;
}

KivResult CPictureStep::OnDataNotSupported() {
    m_metrics.OnUnsupported();
    return ZEL_S_OK;
}

KivResult CPictureStep::OnCodecXWareTypeChange(uint32_t ware_type) {
    KivLogThis(2, "OnCodecXWareTypeChange OnCodecXWareTypeChange wareType ", ware_type);
    m_settings.ware_type = ware_type;
    if (const KivPtr<IKivVideoProvider> provider = GetProvider()) {
        ForEachConsumer([&](IKivVideoDeliverer* consumer) {
            if (ware_type == 1) provider->AppendVideoDeliverer(consumer);
            if (ware_type == 0) provider->RemoveVideoDeliverer(consumer);
        });
    }
    return ZEL_S_OK;
}

// Of a film a damaged picture is better than none; damaged text is worse than none.
KivResult CPictureStep::OnDecodeContentChange(int32_t content, uint32_t, uint32_t) {
    const bool motion = content == KIV_CONTENT_MOTION;
    if (!m_settings.concealment_by_host) {
        m_settings.concealment_mode = motion ? 7 : 0;
        m_settings.TellDecoder();
    }
    if (m_settings.motion_content.exchange(motion) != motion) {
        KivLogThis(2, "CKivVideoListenChannel::OnDecodeContentChange", motion ? "motion" : "sharpness");
    }
    return ZEL_S_OK;
}

KivResult CPictureStep::OnDecodedSize(const KivDecodedSize* size) {
    const std::lock_guard lock(m_mutex);
    m_picture.told = *size;
    return ZEL_S_OK;
}

KivResult CPictureStep::OnDecodeSEIImmersiveSharingVideoPos(const uint32_t position[7]) {
    KivSharedRegionRecord record;
    std::memcpy(&record, position, sizeof(record));
    m_notifier.OnPosition(record);
    return ZEL_S_OK;
}

KivResult CPictureStep::SetSuperResSideData(uint64_t side_data) {
    m_enlarger.SetSideData(side_data);
    return ZEL_S_OK;
}

KivResult CPictureStep::ApplySuperResolutionStrategy(const CodecPictureInfo* info, uint8_t* const planes[3],
                                                     uint32_t* width, uint32_t* height,
                                                     VPPictureInfo* picture) {
    return m_enlarger.ApplySuperResolutionStrategy(*info, planes, width, height, picture);
}

KivResult CPictureStep::OnDecodeColorInfo(const KivColorDescription* color) {
    const std::lock_guard lock(m_mutex);
    m_picture.color = *color;
    return ZEL_S_OK;
}

}  // namespace torva
