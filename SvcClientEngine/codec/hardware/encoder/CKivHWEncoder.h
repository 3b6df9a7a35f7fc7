#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>

#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "CKivHWMetadata.h"
#include "CKivHWOutput.h"
#include "CKivHWPicture.h"
#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivPictureView.h"
#include "KivSourceInfo.h"

namespace torva {

// What a stream is to be coded with from the next picture on.
struct KivHWSettings {
    KivPictureSize size{};  // of the coded pictures: never larger than those that come, and upright as they are
    float frame_rate = 0;
    int32_t bitrate = 0;  // bit/s
    uint32_t profile_level_idc = 0;
    uint32_t temporal_layers = 0;
    int32_t source_type = 0;  // KivVideoSourceType
    uint32_t input_type = 0;  // zel::ZelVideoType of the pictures that come
    KivPictureSize input{};
};

struct KivHWPictureInput {
    IKivVideoSample* source;  // as it came, for its regions
    IKivVideoSample* nv12;    // what is to be coded. Whoever reads it after Submit keeps a reference
    KivPictureView picture;   // the same; both planes have one stride
    uint32_t time_stamp;      // ms
    bool key;                 // it has to become an IDR picture
};

// What the graphics adapters' encoders share: one stream of an H.264 encoder whose pictures a driver codes. The
// vendors' classes only talk to their runtime.
//
// It takes no lock: its owner serialises all calls but EncodeKeyFrame. Sinks may call back, except to code a
// picture or for Uninit, and may give back the last reference.
class CKivHWEncoder : public CKivVideoEncoder {
public:
    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) final;
    KivResult Uninit() final;
    KivResult SetEncodeParam(const KivEncodeParam* param) final;
    KivResult EncodeFrame(IKivVideoSample* sample) final;
    KivResult EncodeRawFrame(const KivVideoFormat*, const uint8_t*, uint32_t) final { return ZEL_S_OK; }
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) final;
    KivResult SetOption(uint32_t option, const void* value) override;

protected:
    struct Traits {
        const char* name;          // begins log lines
        const char* encode_frame;  // the same for lines of that call
        const char* protection;    // who asks whether a driver crashed before
        uint32_t max_temporal_layers;
        KivPictureSize block;   // the coded pictures' sides are multiples; what is added repeats the edge
        bool view_info_always;  // else with key and intra pictures only
    };
    explicit CKivHWEncoder(const Traits& traits);
    ~CKivHWEncoder() override;  // derived classes call Uninit in theirs

    // The vendor's side, called by the owner's thread.
    //
    // Open starts the driver; a failure's result is passed on as it is. Close gives back whatever there is. It
    // is called once after each Open, also a failed one.
    virtual KivResult Open(const KivEncodeParam& param) = 0;
    virtual void Close() = 0;
    // Called before the first picture and before the one after a change. ZEL_S_OK: the settings are in force,
    // and the owner hears of them. Anything else is EncodeFrame's answer.
    virtual KivResult Apply(const KivHWSettings& settings) = 0;
    // True: the picture is in the encoder, and with it the request for a key picture.
    virtual bool Submit(const KivHWPictureInput& input) = 0;
    // What is ready now: nothing, or one picture, which may be an earlier one. Also called when Submit failed.
    virtual std::optional<KivHWCodedPicture> Collect() = 0;

    // The adapter is lost: no picture is coded any more. The running EncodeFrame answers ZEL_E_VIDEO_HW_ENCODE,
    // the later ones `later`.
    void Fail(KivResult later) { m_failure = later; }
    // For pictures that got lost on their way out: those that follow would refer to them.
    void RequestKeyFrame() { m_key_requested = true; }
    void RequestApply() { m_changed = true; }

private:
    bool TrackFrameRate(uint32_t time_stamp);
    void TrackInput(const KivVideoFormat& format);
    KivResult Update();
    KivResult Encode(IKivVideoSample* sample, uint32_t time_stamp);
    void CheckSilence(uint32_t time_stamp, bool coded);
    void Deliver(const KivEncodedOutput& output);
    KivResult SetTemporalLayers(uint32_t count);
    KivResult Start(const KivEncodeParam& param);
    void End();

    const Traits m_traits;
    KivEncodeParam m_record{};  // the owner's own
    KivSourceInfo m_source{};
    KivVideoFormat m_input{};  // the last picture's
    KivPictureSize m_size{};   // of the coded pictures
    uint32_t m_temporal_layers = 2;
    bool m_changed = false;  // what Apply gets
    bool m_ended = false;
    std::atomic<bool> m_key_requested{true};
    std::optional<KivResult> m_failure;
    uint32_t m_silent_pictures = 0;  // after which nothing came; the first one's time stamp:
    uint32_t m_silent_since = 0;

    CFrameRateMonitor m_frame_rate_monitor;
    CFrameRateFilter m_frame_rate_filter;
    std::unique_ptr<CKivHWPicture> m_picture;
    CKivHWMetadata m_metadata;
    CKivHWOutput m_output;
};

}  // namespace torva
