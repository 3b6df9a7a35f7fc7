#include "CImmersiveMask.h"

#include "CKivCodecTraceSink.h"
#include "IKivEncoder.h"
#include "IKivVideoSample.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr int32_t kWidth = 160;
constexpr int32_t kHeight = 90;
constexpr int32_t kForeground = 100;
constexpr uint32_t kPosition = 17;
constexpr uint32_t kPositionAndMask = 19;

}  // namespace

void CImmersiveMask::Deleter::operator()(kivLjbig2::ikiv_jbig2Enc* coder) const {
    coder->Uninit();
    deleteKivJbig2Enc(coder);
}

void CImmersiveMask::Open() {
    kivLjbig2::ikiv_jbig2Enc* coder = nullptr;
    if (createKivJbig2Enc(&coder) != 0) return;
    m_coder.reset(coder);
    KivLogThis(2, "[JBIG2], m_pjbig2Enc creat successful, version=", coder->GetVersion());
    if (coder->init(kWidth, kHeight, 1) < 0) {
        KivLogThis(0, "CKivVideoSourceChannel::InputMediaFrame, [JBIG2] m_pjbig2Enc->init() failed");
        m_coder.reset();
        return;
    }
    coder->SetLogCallback(KivJbig2Trace);
}

void CImmersiveMask::SetPosition(const KivOverlapPosition& position) {
    const auto is_size = [](uint32_t side) { return static_cast<int32_t>(side) > 0; };
    const bool somewhere = is_size(position.width) && is_size(position.height) &&
                           is_size(position.share_width) && is_size(position.share_height);
    m_position = somewhere ? position : KivOverlapPosition{};
}

void CImmersiveMask::Attach(IKivVideoSample* delivered, IKivEncoder& encoder) {
    const uint32_t enabled = m_enabled;
    encoder.SetOption(ENCODER_CONFIG_IMMERSIVE_SWITCH, &enabled);
    const bool cuts = m_enabled && m_coder && (m_source.IsCamera() || m_source.source_type == KIV_SOURCE_FILE);
    if (!cuts) {
        if (!m_told) return;
        // Receivers cut by the last mask until they hear of the place alone.
        const CodecImmersiveMask no_mask{};
        const CodecImmersiveRecord record{kPosition, &*m_told, &no_mask};
        encoder.SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &record);
        m_told.reset();
        return;
    }

    m_pixels.resize(kWidth * kHeight);
    if (delivered->GetScaledMask(m_pixels.data(), kWidth, kHeight) != ZEL_S_OK) {
        if (!m_missing_told) {
            KivLogThis(0, "CKivVideoSourceChannel::InputMediaFrame, [JBIG2] can not get vbg mask");
        }
        m_missing_told = true;
        return;
    }
    m_stream.resize(m_coder->GetOutBufSize(kWidth, kHeight));
    uint32_t length = static_cast<uint32_t>(m_stream.size());
    const kivLjbig2::Bit8Image image{kWidth, kHeight, kWidth, m_pixels.data()};
    if (m_coder->encodeOneGenericRegion(m_stream.data(), &length, &image, kForeground, kivLjbig2::IMAGE_8_BIT,
                                        0, 0) < 0) {
        KivLogThis(
            0, "CKivVideoSourceChannel::InputMediaFrame, [JBIG2] m_pjbig2Enc->encodeOneGenericRegion() failed");
        return;
    }
    m_missing_told = false;

    const CodecImmersivePosition position{.layout = 0,
                                          .x = static_cast<int32_t>(m_position.x),
                                          .y = static_cast<int32_t>(m_position.y),
                                          .width = static_cast<int32_t>(m_position.width),
                                          .height = static_cast<int32_t>(m_position.height),
                                          .share_width = static_cast<int32_t>(m_position.share_width),
                                          .share_height = static_cast<int32_t>(m_position.share_height)};
    CodecImmersiveMask mask{};
    mask.data = m_stream.data();
    mask.length = length;
    mask.width = kWidth;
    mask.height = kHeight;
    const uint64_t now = KivNowMs();
    if (now - m_last_log > 5000) {
        m_last_log = now;
        KivLogThis(2, "CKivVideoSourceChannel::[SEI_RECT_INFO][JBIG2] ImsEnable", enabled, ", x=", position.x,
                   ", y=", position.y, ", w=", position.width, ", h=", position.height,
                   " mask width = ", kWidth, " mask height= ", kHeight, " mask len=", length);
    }
    const CodecImmersiveRecord record{kPositionAndMask, &position, &mask};
    encoder.SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &record);
    m_told = position;
}

}  // namespace torva
