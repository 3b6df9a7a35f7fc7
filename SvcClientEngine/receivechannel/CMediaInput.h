#pragma once

#include <optional>

#include "CKivDumpStream.h"
#include "CPictureStep.h"
#include "KivEncodedUnit.h"
#include "KivPacketNode.h"

namespace torva {

// Checks what the RTP stack hands over, finds key frames and says what the receiving buffer has to know. The
// RTP stack's thread.
class CMediaInput {
public:
    CMediaInput(const KivListenSettings& settings, CReceiveMetrics& metrics, CListenNotifier& notifier,
                CPictureStep& pictures)
        : m_settings(settings), m_metrics(metrics), m_notifier(notifier), m_pictures(pictures) {}

    // Not ZEL_S_OK: the unit is refused.
    KivResult Take(const KivEncodedUnit& unit, uint16_t sequence_number, KivPacketNode& node);

private:
    KivResult TakeAV1(const KivEncodedUnit& unit, bool* key_frame);
    bool IsH264KeyFrame(const KivEncodedUnit& unit) const;
    void OnKeyFrame(uint32_t rtp_time_stamp);
    void Dump(const KivEncodedUnit& unit, uint16_t sequence_number);

    const KivListenSettings& m_settings;
    CReceiveMetrics& m_metrics;
    CListenNotifier& m_notifier;
    CPictureStep& m_pictures;
    bool m_any = false;
    std::optional<uint32_t> m_key_frame;  // the RTP time stamp of the last one
    uint32_t m_key_frames = 0;
    std::optional<uint8_t> m_content;  // as AV1 streams tell it
    CKivDumpStream m_dump{KIV_DUMP_RECEIVED_FROM_RTP, {}};
};

}  // namespace torva
