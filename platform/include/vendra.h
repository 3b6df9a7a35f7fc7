#pragma once

// The configuration store's plain functions and its statistics entities. Its client class is ZelConfigHelper.

#include <cstdint>

struct VideoStreamStat;  // the sending side's record of one stream; there are always six

// Gathers what a call's sending side reports. Any thread may call; nothing behind a pointer is kept.
class VideoStatInfo {
public:
    virtual void Reserved0() {}
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void Reserved5() {}
    virtual uint32_t GetCallId() const = 0;
    virtual void SetBitrate(uint32_t last_second, uint32_t average, float encoded_fps) = 0;
    virtual void SetEncodeLimits(uint32_t first, uint32_t second, uint32_t third) = 0;
    virtual void SetQualityStreak(uint32_t first, uint32_t second) = 0;
    virtual void SetNoiseLevel(uint32_t level) = 0;
    virtual void SetRoiArea(uint32_t mean, uint32_t last) = 0;  // percent of the picture
    virtual void SetResolution(uint32_t resolution) = 0;
    virtual void Reserved13() {}
    virtual void SetFrameRates(const float* rates, uint32_t count) = 0;
    virtual void SetProcessingTimes(uint32_t denoise_ms, uint32_t downsample_ms) = 0;  // all ones: none
    virtual void Reset() = 0;
    virtual void SetCodec(uint32_t kind, const char* name, const char* detail) = 0;
    virtual void OnKeyFrameRequest(uint32_t requests, const VideoStreamStat* streams, uint32_t count_or_index,
                                   bool all_streams) = 0;
    virtual void OnKeyFrameSent(uint32_t sent, const VideoStreamStat* streams, uint32_t stream) = 0;
    virtual void SetSendingBuffer(const float* ratios, uint32_t stream) = 0;  // six
    virtual void SetStreamWords(const uint32_t* words, uint32_t count) = 0;
    virtual void SetEncodeStreams(uint32_t count, uint32_t codec_type) = 0;
    virtual void OnStreamEncoded(const VideoStreamStat* streams, uint32_t stream, bool size_changed,
                                 uint32_t frames) = 0;
    virtual void SetStreams(const VideoStreamStat* streams) = 0;
    virtual void OnStreamsChanged(const VideoStreamStat* streams, uint32_t count) = 0;
    virtual void SetEncodedFrames(uint32_t frames) = 0;
    virtual void SetDeliveredFrames(uint32_t frames) = 0;
    virtual void SetInputFrames(uint32_t frames) = 0;
    virtual void SetRates(float input_fps, float delivered_fps, uint32_t oversize_units, uint32_t codec_type,
                          uint32_t longest_full_ms, uint32_t largest_key_frame, uint32_t av1_speed) = 0;

protected:
    ~VideoStatInfo() = default;  // releaseVendraEntity ends it
};

// kind: 1 for video, 2 for shared screens, 17 for anything else. 0 is success.
int32_t createVendraEntity(uint32_t kind, uint32_t call_id, VideoStatInfo** entity);
// Refuses an entity that was not made for this kind and call.
int32_t releaseVendraEntity(uint32_t kind, uint32_t call_id, VideoStatInfo* entity);
