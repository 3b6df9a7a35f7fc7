#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "BrovAV1ParserContext.h"
#include "BrovH264ParserContext.h"
#include "KivListenSettings.h"
#include "cSeiNalPool.h"
#include "ikiv_jbig2.h"

namespace torva {

class IKivVideoSample;

// What senders put into the stream beside the pictures: regions of people, where the camera picture lies on a
// shared screen and its cut-out, views, the kind of content, the sending client. Regions and cut-outs wait
// until their picture comes out of the decoder. One lock; results are copied out.
class CStreamMetadata {
public:
    struct Found {
        std::optional<uint8_t> sharpness;  // it has changed
        std::optional<KivViewInfo> view;
    };

    explicit CStreamMetadata(const KivListenSettings& settings) : m_settings(settings) {}

    // The decode thread: a unit with its start code, of the frame with that time stamp.
    Found TakeUnit(std::span<const uint8_t> unit, uint32_t codec_type, uint32_t time_stamp);
    // A frame is through. Its regions count even if it gave no picture: senders tell them once.
    void EndFrame(uint32_t time_stamp);

    // The decoder's thread: gives a picture its regions, and tells its position if that is new.
    std::optional<KivSharedRegionRecord> AttachTo(IKivVideoSample* picture);
    // Then its cut-out, where the position says that there is one. The sender repeats it with each picture; one
    // that got lost is replaced by the one before.
    void AttachMaskTo(IKivVideoSample* picture);
    void OnStreamChanged();  // another source begins

    MediaSourceInfo GetSourceInfo();

private:
    struct Deleter {
        void operator()(kivLjbig2::ikiv_jbig2Dec* coder) const;
    };
    struct Mask {
        std::vector<uint8_t> pixels;
        int32_t width = 0;
        int32_t height = 0;
    };

    // With the lock held:
    const FrameMetadata* Parse(std::span<const uint8_t> unit, uint32_t codec_type, bool act);
    const FrameMetadata* ParseKept(cSeiNalPool& pool, uint32_t time_stamp);
    void TakeRegions(uint32_t time_stamp);
    void AttachRegionsTo(IKivVideoSample* picture);
    std::optional<KivSharedRegionRecord> TakePosition(const immersive::ImmersiveRecord& record);
    void DecodeMask(const immersive::ImmersiveRecord& record);

    const KivListenSettings& m_settings;
    cSeiNalPool m_region_units;
    cSeiNalPool m_mask_units;

    std::mutex m_mutex;                             // guards all below
    std::unique_ptr<BrovH264ParserContext> m_h264;  // one of the two, once there was a unit
    std::unique_ptr<BrovAV1ParserContext> m_av1;
    uint32_t m_trace_level = 0;
    std::vector<uint8_t> m_unit;
    uint32_t m_width = 0;  // of the last picture
    uint32_t m_height = 0;
    std::vector<KivRect> m_regions;  // in a picture of that size:
    uint32_t m_regions_width = 0;
    uint32_t m_regions_height = 0;
    std::unique_ptr<kivLjbig2::ikiv_jbig2Dec, Deleter> m_coder;
    Mask m_mask;   // the last good one
    Mask m_spare;  // also tells for which size the coder is set up
    std::optional<uint8_t> m_sharpness;
    MediaSourceInfo m_source_info{};
};

}  // namespace torva
