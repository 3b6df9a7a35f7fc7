#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "CKivHWDriver.h"
#include "CKivHWMetadata.h"
#include "CKivHWOutput.h"
#include "CKivHWPicture.h"
#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivPictureView.h"
#include "KivSourceInfo.h"

namespace torva {

// One stream of H.264, coded by a graphics adapter.
//
// It takes no lock: its owner serialises all calls but EncodeKeyFrame. Sinks may call back, except to code a
// picture or for Uninit, and may give back the last reference.
class CKivHWEncoder final : public CKivVideoEncoder {
public:
    explicit CKivHWEncoder(const CKivHWDriver::Traits& vendor);

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override;
    KivResult Uninit() override;
    KivResult SetEncodeParam(const KivEncodeParam* param) override;
    KivResult EncodeFrame(IKivVideoSample* sample) override;
    KivResult EncodeRawFrame(const KivVideoFormat*, const uint8_t*, uint32_t) override { return ZEL_S_OK; }
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) override;
    KivResult SetOption(uint32_t option, const void* value) override;

private:
    ~CKivHWEncoder() override { CKivHWEncoder::Uninit(); }
    bool TrackFrameRate(uint32_t time_stamp);
    void TrackInput(const KivVideoFormat& format);
    KivResult Update();
    KivResult Encode(IKivVideoSample* sample, uint32_t time_stamp);
    void CheckSilence(uint32_t time_stamp, bool coded);
    void Deliver(const KivEncodedOutput& output);
    KivResult SetTemporalLayers(uint32_t count);
    KivResult SetStrategy(KivVideoStrategy strategy);
    KivResult Start(const KivEncodeParam& param);
    bool Run(void (CKivHWDriver::*step)());
    void End();

    const CKivHWDriver::Traits& m_traits;
    KivEncodeParam m_record{};  // the owner's own
    KivSourceInfo m_source{};
    KivVideoFormat m_input{};  // the last picture's
    KivPictureSize m_size{};   // of the coded pictures
    uint32_t m_temporal_layers = 2;
    bool m_changed = false;  // what the driver is set to
    bool m_ended = false;
    std::atomic<bool> m_key_requested{true};
    std::optional<KivResult> m_failure;  // the adapter is lost
    uint32_t m_silent_pictures = 0;      // after which nothing came; the first one's time stamp:
    uint32_t m_silent_since = 0;

    CFrameRateMonitor m_frame_rate_monitor;
    CFrameRateFilter m_frame_rate_filter;
    std::unique_ptr<CKivHWPicture> m_picture;
    CKivHWMetadata m_metadata;
    CKivHWOutput m_output;
    CKivHWDriver* m_driver = nullptr;  // the thread's
    std::unique_ptr<CKivDriverThread> m_thread;
};

}  // namespace torva
