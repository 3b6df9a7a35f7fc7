#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>

#include "CFrameRateFilter.h"
#include "CFrameRateMonitor.h"
#include "CKivPriorityGenerator.h"
#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivPictureSize.h"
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
    bool finer = false;       // a shared page that the host wants sharper
};

struct KivHWPictureInput {
    IKivVideoSample* source;  // as it came, for its regions
    KivPictureView picture;   // NV12, the adapter's own until the call returns
    uint32_t time_stamp;      // ms
    bool key;                 // it has to become an IDR picture
    bool new_settings;        // since the last picture
};

struct KivHWCodedPicture {
    std::span<const uint8_t> bytes;  // units behind start codes; valid until the next call
    uint32_t time_stamp;             // ms
    uint32_t frame_type;             // KivFrameType; 0: unknown
};

// What the graphics adapters' encoders share: one stream of an H.264 encoder whose pictures a driver codes. The
// vendors' classes only talk to their runtime.
//
// It takes no lock: its owner serialises all calls but EncodeKeyFrame.
class CKivHWEncoder : public CKivVideoEncoder {
public:
    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) final;
    KivResult Uninit() final;
    KivResult SetEncodeParam(const KivEncodeParam* param) final;
    KivResult EncodeFrame(IKivVideoSample* sample) final;
    KivResult EncodeRawFrame(const KivVideoFormat*, const uint8_t*, uint32_t) final { return ZEL_S_OK; }
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) final;
    KivResult SetOption(uint32_t option, const void* value) final;

protected:
    struct Traits {
        const char* name;             // begins log lines
        const char* protection_name;  // the same, where the mark of a crashed driver is read
        uint32_t max_temporal_layers;
        KivPictureSize
            block;  // a picture's sides are multiples of these; its edge is repeated in what is added
    };
    explicit CKivHWEncoder(const Traits& traits);
    ~CKivHWEncoder() override;  // derived classes call Uninit in theirs

    // The vendor's side, called by the owner's thread.
    //
    // Open starts the driver; a failure's result is passed on as it is. What it made is given back by Close,
    // which is called once after each Open, and may be called after a failure in the middle of it.
    virtual KivResult Open(const KivEncodeParam& param) = 0;
    virtual void Close() = 0;
    virtual KivResult Apply(const KivHWSettings& settings) = 0;
    // True: the picture is in the encoder, and with it the request for a key picture.
    virtual bool Submit(const KivHWPictureInput& input) = 0;
    // What is ready now: nothing, or one picture, which may be an earlier one.
    virtual std::optional<KivHWCodedPicture> Collect() = 0;

    // The adapter is lost: no picture is coded any more. The first EncodeFrame answers ZEL_E_VIDEO_HW_ENCODE,
    // the later ones `later`.
    void Fail(KivResult later);

private:
    const Traits m_traits;
    KivEncodeParam m_record{};
};

}  // namespace torva
