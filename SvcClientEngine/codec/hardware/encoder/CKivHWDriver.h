#pragma once

#include <optional>

#include "CKivDriverThread.h"
#include "CKivHWOutput.h"
#include "IKivVideoSample.h"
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
    bool finer = false;  // shared pages are to be sharper
};

struct KivHWPictureInput {
    KivPtr<IKivVideoSample> source;  // as it came, for its regions
    KivPtr<IKivVideoSample> nv12;    // what is to be coded. Whoever reads it after Submit keeps a reference
    KivPictureView picture{};        // the same; both planes have one stride
    uint32_t time_stamp = 0;         // ms
    bool key = false;                // it has to become an IDR picture
};

// A vendor's side of an encoder, which alone talks to his runtime. All of it, also its end, runs on a thread of
// its own. Its owner fills the records and reads the answer between the steps.
class CKivHWDriver : public KivDriverWork {
public:
    struct Traits {
        const char* name;          // begins log lines
        const char* encode_frame;  // the same for lines of that call
        const char* protection;    // who asks whether a driver crashed before
        std::unique_ptr<CKivHWDriver> (*make)();
        uint32_t max_temporal_layers;
        KivPictureSize block;   // the coded pictures' sides are multiples; what is added repeats the edge
        bool view_info_always;  // else with key and intra pictures only
        bool has_strategies;
    };

    // The steps
    void Start();   // with the first record
    void Update();  // to the settings
    void Encode();  // the input

    KivEncodeParam record{};
    KivHWSettings settings;
    KivHWPictureInput input;

    struct Answer {
        KivResult result = ZEL_S_OK;  // of Start and Update; anything else is the owner's answer, too
        std::optional<KivHWCodedPicture> coded;  // lives until the next step
        bool needs_key = false;                  // a picture, or the request for a key picture, got lost
        // The adapter is lost: no picture is coded any more. What EncodeFrame answers from the next one on.
        std::optional<KivResult> failure;
    };
    const Answer& GetAnswer() const { return m_answer; }

protected:
    explicit CKivHWDriver(const Traits& traits) : m_traits(traits) {}

    // Open starts the driver; a failure's result is passed on as it is.
    virtual KivResult Open(const KivEncodeParam& param) = 0;
    // Called before the first picture and before the one after a change. ZEL_S_OK: the settings are in force.
    virtual KivResult Apply(const KivHWSettings& settings) = 0;
    // True: the picture is in the encoder, and with it the request for a key picture.
    virtual bool Submit(const KivHWPictureInput& input) = 0;
    // What is ready now: nothing, or one picture, which may be an earlier one. Also called when Submit failed.
    virtual std::optional<KivHWCodedPicture> Collect() = 0;

    void Fail(KivResult later) { m_answer.failure = later; }
    // For pictures that got lost on their way out: those that follow would refer to them.
    void RequestKeyFrame() { m_answer.needs_key = true; }

    const Traits& m_traits;

private:
    Answer m_answer;
};

}  // namespace torva
