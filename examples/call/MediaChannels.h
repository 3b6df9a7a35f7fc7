#pragma once

#include <stdexcept>
#include <vector>

#include "IKivPortraitFilter.h"
#include "IKivVideoProcessing.h"
#include "IKivVideoProvider.h"
#include "KivClient.h"
#include "KivVideoEffectOption.h"
#include "PictureSource.h"
#include "RtpLink.h"

// The channels of a call, as a host sets them up.

inline void Check(KivResult result) {
    if (result != ZEL_S_OK) throw std::runtime_error("the engine refused a call; its log says why");
}

// For pictures of PictureSource's size. It sends nothing until a viewer subscribes to it.
inline KivPtr<torva::IKivVideoSourceChannel> OpenSourceChannel(torva::IKivEngine& engine, uint32_t id,
                                                               torva::KivVideoSourceType type,
                                                               torva::IKivRtpChannel& rtp) {
    KivPtr<torva::IKivVideoSourceChannel> channel;
    Check(engine.CreateVideoSourceChannel(id, 0, type, nullptr, channel.Out()));
    torva::KivSourceInfo info{type, PictureSource::kWidth, PictureSource::kHeight, PictureSource::kFrameRate};
    Check(channel->SetParams(torva::KIV_SOURCE_INFO, nullptr, &info, sizeof(info)));
    const uint32_t largest_unit = RtpLink::kPacketSize;
    Check(channel->SetParams(torva::KIV_MAX_PAYLOAD_SIZE, &largest_unit, nullptr, 0));
    Check(channel->SetRTPChannel(&rtp));
    return channel;
}

inline void ReportBandwidth(torva::IKivVideoSourceChannel& channel, uint32_t bits_per_second) {
    torva::KivUplinkStat uplink{};
    uplink.bandwidth = bits_per_second;
    Check(channel.UpdateUpLinkStat(&uplink, 0));
}

// What a viewer can take whose window has that size, by H.264 or AV1. His VID is still missing.
inline torva::KivVideoEncCapability DescribeWindow(uint32_t width, uint32_t height) {
    torva::KivVideoEncCapability viewer{};
    viewer.uProfileLevelID = 66 << 16 | 31;  // H.264 baseline profile, level 3.1
    viewer.uMaxFS = (width + 15) / 16 * ((height + 15) / 16);
    viewer.uMaxFPS = PictureSource::kFrameRate;
    viewer.uMaxMBPS = viewer.uMaxFS * viewer.uMaxFPS;
    viewer.uMaxBitRate = width * height * 4;
    viewer.level = 8;  // AV1 level 4.0
    viewer.maxPicSize = width * height;
    viewer.MaxDecodeRate = uint64_t{viewer.maxPicSize} * viewer.uMaxFPS;
    return viewer;
}

// The pipeline between a camera and its channel. It makes dark rooms brighter. Pictures come from the pool;
// null: the engine's own.
inline KivPtr<torva::IKivVideoProcessing> OpenPipeline(torva::IKivVideoDeliverer& consumer,
                                                       torva::IKivVideoSampleAllocator* pool = nullptr) {
    KivPtr<torva::IKivVideoProcessing> pipeline;
    Check(TorvaKivCreateVideoProcessing(zel::ZelI420, pool, pipeline.Out(), false));
    torva::KivVideoProcessParams params;
    params.output = {
        zel::ZelI420, PictureSource::kWidth, PictureSource::kHeight, PictureSource::kFrameRate, 0, 0, 0};
    params.resize_method = torva::KIV_RESIZE_CROP;
    Check(pipeline->SetProcessParams(&params));
    const uint32_t automatic = 1;
    Check(pipeline->SetOption(torva::KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, &automatic, sizeof(automatic)));
    Check(KivQuery<torva::IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(&consumer));
    return pipeline;
}

// What stands behind the person before a camera.
enum class Background { kOwn, kPicture, kBlurred };

inline void AddPortraitFilter(torva::IKivVideoProcessing& pipeline, Background background) {
    const uint8_t on = 1;
    Check(pipeline.SetOption(torva::KIV_PROCESSING_OPTION_FACE_DETECT, &on, sizeof(on)));
    KivPtr<torva::IKivPortraitFilter> filter;
    Check(TorvaKivCreatePortraitFilter(filter.Out(), false));
    if (background != Background::kOwn) {
        torva::KivVideoEffectOption option;
        option.bEnableIPC = 1;
        option.modeType = 2;
        Check(filter->SetOption(torva::KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option)));
        torva::KivVideoFormatEx format{.format = {.video_type = zel::ZelI420, .width = 640, .height = 360}};
        std::vector<uint8_t> sky(640 * 360 * 3 / 2, 120);
        for (uint32_t i = 0; i < 640 * 360; ++i) sky[i] = static_cast<uint8_t>(220 - i / 640 / 4);
        const bool blurred = background == Background::kBlurred;
        Check(filter->SetBgImg(&format, blurred ? nullptr : sky.data(),
                               blurred ? 0 : static_cast<uint32_t>(sky.size()), 0));
    }
    // Only now, or the room would be seen while pictures are on their way.
    Check(pipeline.SetOption(torva::KIV_PROCESSING_OPTION_PORTRAIT_FILTER, filter.Get(), sizeof(void*)));
}

// Still without consumers and units.
inline KivPtr<torva::IKivVideoListenChannel> OpenListenChannel(
    torva::IKivEngine& engine, uint32_t id, torva::KivVideoSourceType sees,
    torva::IKivVideoListenChannelNotifySink& sink, torva::IKivVideoSampleAllocator* pool = nullptr) {
    constexpr uint32_t kDecodeOnThreads = 1;
    KivPtr<torva::IKivVideoListenChannel> channel;
    Check(engine.CreateVideoListenChannel(id, kDecodeOnThreads, zel::ZelI420, torva::KIV_CODEC_H264, 0, pool,
                                          channel.Out()));
    const uint32_t screen = sees == torva::KIV_SOURCE_SHARE;
    Check(channel->SetParams(torva::KIV_IS_APPLICATION_SHARING, &screen, nullptr, 0));
    Check(channel->SetNotifySink(&sink));
    return channel;
}
