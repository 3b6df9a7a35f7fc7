#include "CKivVideoSourceChannel.h"
#include "KivLog.h"
#include "cobh264.h"

namespace torva {

KivResult CKivVideoSourceChannel::VideoProcessForSharing(KivPtr<IKivVideoSample>& picture) {
    if (m_encoder.IsAV1RGB() && m_source.source_type == KIV_SOURCE_SHARE)
        return m_preparation.ConvertToRGBP(picture);
    const KivPtr<IKivVideoSample> delivered = picture;
    if (const KivResult result = m_preparation.ConvertToI420(picture); result != ZEL_S_OK) return result;
    const KivResult result =
        m_content.Detect(picture.Get(), m_encoder.SourceInfo().Get(), m_statistics.GetInputFps(),
                         m_preparation.GetLibrary(), m_ai.Get().Get());
    if (result != ZEL_S_OK) return result;
    const KivRect region = m_ai.FindRegion(picture.Get());
    if (region.width <= 0 || region.height <= 0) return ZEL_S_OK;
    if (picture == delivered) {  // others read it too
        if (const KivResult copied = m_preparation.Copy(picture); copied != ZEL_S_OK) return copied;
    }
    return picture->DrawRect(&region);
}

void CKivVideoSourceChannel::CheckVideoContentTypeChangedEvent() {
    const KivPtr<CAIDetector::Engine> detector = m_ai.Get();
    const std::optional<CContentDetection::Settled> settled =
        m_content.Settle(detector && detector->IsSwitchThresholdConfigEnabled() && !detector->IsSilent());
    if (!settled) return;
    if (settled->changed) {
        m_ai.OnSwitched(settled->type);
        KivLogThis(2, "CKivVideoSourceChannel::CheckVideoContentTypeChangedEvent, m_eKivVideoContentType=",
                   settled->type, " m_uVideoContentTypeTriggerTick = ", settled->time,
                   " m_eShareContentDetectedMethod = ", settled->method);
        m_content_changed = true;
    }
    m_notifier.Tell(CHostNotifier::kContentType, [=](IKivVideoSourceChannelNotifySink& sink) {
        sink.OnContentTypeChanged(settled->type, settled->time, settled->method);
    });
}

void CKivVideoSourceChannel::SetRoiInfoToEncForMeta(IKivVideoSample* picture) {
    if (m_people.PFProcessRoi(picture) == CKivVideoProcessPeopleFocus::Change::None) return;
    const KivFocusRegions& regions = m_people.Regions();
    std::array<CodecRect, 5> rects{};
    for (uint32_t i = 0; i < regions.count; ++i) {
        const KivRect& rect = regions.rects[i];
        rects[i] = {static_cast<uint32_t>(rect.x), static_cast<uint32_t>(rect.y),
                    static_cast<uint32_t>(rect.width), static_cast<uint32_t>(rect.height)};
    }
    const CodecROIRecord record{.count = regions.count,
                                .rects = rects.data(),
                                .tag = static_cast<uint32_t>(regions.background_type),
                                .width = regions.picture.width,
                                .height = regions.picture.height,
                                .people_focus = 1};
    m_encoder.SetOption(ENCODER_CONFIG_SEI_META_INFO, &record);
    if (regions.count > 0) {
        KivLogThis(3, "CKivVideoSourceChannel::SetRoiInfoToEncForMeta[SEI_META_INFO][ML_ROI] group x=",
                   regions.rects[0].x, " h =", regions.rects[0].height, " face x= ", regions.rects[1].x,
                   " roi num = ", regions.count, " video width=", record.width, "video height=", record.height);
    }
}

}  // namespace torva
