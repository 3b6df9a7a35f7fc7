#pragma once

#include <atomic>

#include "IKivVideoListenChannelNotifySink.h"

// What the engine tells of an incoming stream. Hosts need little of it; the request for key frames is a must.
class ListenEvents : public torva::IKivVideoListenChannelNotifySink {
public:
    KivResult OnRenderBlocked(uint32_t, bool, uint32_t) override { return ZEL_S_OK; }
    KivResult OnParsedNalUnit(const torva::KivVideoFormat*, const uint8_t*, uint32_t, uint8_t,
                              uint32_t) override {
        return ZEL_S_OK;
    }
    KivResult OnRenderIndication(uint32_t) override { return ZEL_S_OK; }
    KivResult OnStreamNotify(uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnKeyFrameRequestTimeout() override { return ZEL_S_OK; }
    KivResult OnOcrResult(uint32_t, int32_t, uint32_t, const torva::KivOcrRecord*) override { return ZEL_S_OK; }
    KivResult OnChannelEvent(uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnVideoOverlapShareFramePos(const int32_t*, const int32_t*) override { return ZEL_S_OK; }
    KivResult OnDetectFlickering(bool, uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }

protected:
    // For OnRequestKeyFrame: without it the next request comes after half a second at the earliest. The channel
    // reads it on other threads.
    static void HearEachLoss(uint8_t* host_request) { std::atomic_ref(*host_request).store(1); }
};
