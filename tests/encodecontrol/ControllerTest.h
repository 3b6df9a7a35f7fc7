/*
 * Gives the controller tests a common fixture, a sink that records what the controller tells it,
 * and builders for receivers. The fixture connects the sink to a simulcast controller. When the
 * record changes, the controller calls the sink, which reads the record back at once, so
 * sink.param shows the state at the last notification, while Record asks the controller directly.
 */
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <vector>

#include "IKivEncodeController.h"
#include "KivEncodeParam.h"
#include "KivSourceInfo.h"
#include "KivSubscribedStreams.h"
#include "KivTesting.h"
#include "KivUplinkStat.h"
#include "KivVideoFormat.h"

namespace torva {

// Remembers what the controller said, and reads the record back as the send channel does.
class RecordingSink final : public IKivEncodeControllerSink {
public:
    // Sizes are in macroblocks of 16 x 16 pixels, rounded up on each side: 1920x1080 is 120 x 68 =
    // 8160 and 640x360 is 40 x 23 = 920.
    struct Limit {
        uint32_t max_subscribed, encoded, reason;
        bool operator==(const Limit&) const = default;
    };

    KivResult OnEncodeParamModified() override {
        ++modified;
        // This calls back into the controller from within its own notification. With a null
        // controller the change is only counted.
        if (controller) controller->GetEncodeConfiguration(&param);
        return ZEL_S_OK;
    }
    KivResult NotifyCaptureFormatChange(const KivCameraCapability* capability) override {
        formats.push_back(*capability);
        return ZEL_S_OK;
    }
    KivResult NotifyEncodeResolutionLimit(uint32_t max_subscribed, uint32_t encoded, uint32_t reason) override {
        limits.push_back({max_subscribed, encoded, reason});
        return ZEL_S_OK;
    }

    IKivEncodeController* controller = nullptr;
    int modified = 0;
    KivEncodeParam param{};
    std::vector<KivCameraCapability> formats;
    std::vector<Limit> limits;
};

// The low byte is left free for the level, which Receiver puts in with an or.
constexpr uint32_t kHighProfile = 0x640C00;

// A receiver that decodes H.264 of a level.
inline KivVideoEncCapability Receiver(uint32_t level, uint32_t max_bitrate,
                                      std::initializer_list<uint8_t> vids = {}) {
    // Size limits stay zero, so the level alone bounds the picture unless WithSize adds them.
    KivVideoEncCapability receiver{};
    receiver.uProfileLevelID = kHighProfile | level;
    receiver.uMaxFPS = 30;
    receiver.uMaxBitRate = max_bitrate;
    for (const uint8_t vid : vids) receiver.aVids[receiver.uNumVids++] = vid;
    return receiver;
}

inline KivVideoEncCapability WithSize(KivVideoEncCapability receiver, uint32_t width, uint32_t height) {
    receiver.uMaxWidth = width;
    receiver.uMaxHeight = height;
    return receiver;
}

inline KivVideoEncCapability WithAV1(KivVideoEncCapability receiver, uint8_t level, uint32_t max_pic_size) {
    receiver.level = level;
    receiver.maxPicSize = max_pic_size;
    // The factor is widened before multiplying, since the product may not fit in 32 bits. The rate
    // allows 30 of the largest pictures per second.
    receiver.MaxDecodeRate = uint64_t{max_pic_size} * 30;
    return receiver;
}

class ControllerTest : public testing::Test {
protected:
    ControllerTest() {
        sink.controller = controller.Get();
        controller->SetEncodeControllerSink(&sink);
    }
    ~ControllerTest() override { controller->SetEncodeControllerSink(nullptr); }

    KivResult Subscribe(std::initializer_list<KivVideoEncCapability> receivers) {
        KivSubscribedStreams streams{};
        for (const KivVideoEncCapability& receiver : receivers)
            streams.stStream[streams.uNumStreams++] = receiver;
        return controller->SetSubscribedStreams(&streams);
    }
    // A bandwidth of 0 counts as not measured, and one close to the last is left out, though the
    // call succeeds in both cases.
    void SetUplink(uint32_t bandwidth) {
        KivUplinkStat statistics{};
        statistics.bandwidth = bandwidth;
        EXPECT_EQ(controller->UpdateUpLinkStat(&statistics, 1), ZEL_S_OK);
    }
    void SetSource(int32_t type, int32_t width, int32_t height, float frame_rate = 30) {
        const KivSourceInfo info{type, width, height, frame_rate};
        EXPECT_EQ(controller->SetSourceInfo(&info), ZEL_S_OK);
    }
    KivEncodeParam Record() {
        KivEncodeParam param;
        EXPECT_EQ(controller->GetEncodeConfiguration(&param), ZEL_S_OK);
        return param;
    }

    // Members are destroyed in reverse order, so the controller goes before the sink it points to,
    // and the scope goes last.
    KivTestScope scope;
    RecordingSink sink;
    KivPtr<IKivEncodeController> controller = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
};

}  // namespace torva
