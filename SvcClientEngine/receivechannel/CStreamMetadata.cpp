#include "CStreamMetadata.h"

#include <algorithm>
#include <array>

#include "CKivCodecTraceSink.h"
#include "IKivVideoSample.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KivSpeaker.h"

namespace torva {

void CStreamMetadata::Deleter::operator()(kivLjbig2::ikiv_jbig2Dec* coder) const {
    coder->Uninit();
    deleteKivJbig2Dec(coder);
}

const FrameMetadata* CStreamMetadata::Parse(std::span<const uint8_t> unit, uint32_t codec_type, bool act) {
    const bool is_av1 = codec_type == KIV_CODEC_AV1;
    if (is_av1 ? !m_av1 : !m_h264) {
        m_h264.reset();
        m_av1.reset();
        if (is_av1) {
            m_av1 = std::make_unique<BrovAV1ParserContext>();
        } else {
            m_h264 = std::make_unique<BrovH264ParserContext>();
        }
        m_region_units.Clear();
        m_mask_units.Clear();
        m_sharpness.reset();  // the other codec may have told something else since
        m_trace_level = KivGetTraceLevelFromConfig(codec_type);
    }
    BrovMetaParserBase& parser = m_h264 ? static_cast<BrovMetaParserBase&>(*m_h264) : *m_av1;
    parser.SetUp({.picture_width = m_width,
                  .picture_height = m_height,
                  .act = act,
                  .log = {KivH264Trace, this, m_trace_level}});
    const int32_t result = m_h264 ? int32_t{m_h264->ParseSEI(unit)} : int32_t{m_av1->ParseMetadataOBU(unit)};
    if (result == 0) return &parser.Results();
    KivLogEvery(
        1500, 2,
        "CKivVideoListenChannel::VideoParserSEI, BrovParserH264SEI() [JBIG2][SEI_RECT_INFO], ret=", result);
    return nullptr;
}

CStreamMetadata::Found CStreamMetadata::TakeUnit(std::span<const uint8_t> unit, uint32_t codec_type,
                                                 uint32_t time_stamp) {
    constexpr size_t kMost = 64 << 10;  // a hundred times what senders tell of a picture
    unit = unit.first(std::min(unit.size(), kMost));
    const std::lock_guard lock(m_mutex);
    const FrameMetadata* metadata = Parse(unit, codec_type, false);
    if (!metadata) return {};
    if (metadata->has_rect_info) m_mask_units.putSeiBufInPool(unit, codec_type, time_stamp);
    if (metadata->has_meta_info) m_region_units.putSeiBufInPool(unit, codec_type, time_stamp);
    if (metadata->has_media_source_info) {
        if (m_source_info != metadata->media_source_info) {
            KivLogEvery(10, 2,
                        "CKivVideoListenChannel SetMediaSourceInfoToListenChannel[SEI_MEDIA_SOURCE_INFO] "
                        "remoteClientType:",
                        metadata->media_source_info.remoteClientType,
                        " remoteOsType:", metadata->media_source_info.remoteOsType,
                        " remoteDownSampler:", metadata->media_source_info.remoteDownSampler,
                        " csi= ", m_settings.csi.load(), KivThis{this});
        }
        m_source_info = metadata->media_source_info;
    }
    Found found;
    if (metadata->has_view_info) found.view = metadata->view_info;
    if (metadata->has_content_info && m_sharpness != metadata->content_info.m_iSharpnessValue) {
        m_sharpness = found.sharpness = metadata->content_info.m_iSharpnessValue;
    }
    return found;
}

const FrameMetadata* CStreamMetadata::ParseKept(cSeiNalPool& pool, uint32_t time_stamp) {
    uint32_t codec_type = 0;
    const bool kept = pool.getSeiBufInPool(m_unit, codec_type, time_stamp);
    pool.removeSeiBufInPool(time_stamp);
    return kept ? Parse(m_unit, codec_type, true) : nullptr;
}

void CStreamMetadata::TakeRegions(uint32_t time_stamp) {
    if (m_width == 0 || m_height == 0) return;  // they are told as parts of a picture
    const FrameMetadata* found = ParseKept(m_region_units, time_stamp);
    if (!found || !found->has_meta_info) return;
    // A single region is the picture's main one, which says nothing about people.
    const uint32_t count = found->bDeliverROI && found->region_count > 1 ? found->region_count : 0;
    if (count != m_regions.size()) {
        KivLogThis(2, "CKivVideoListenChannel::VideoParserSEI[SEI_META_INFO] csi = ", m_settings.csi.load(),
                   " m_metaAreaInfoNum= ", count, " bDeliverROI= ", found->bDeliverROI);
    }
    m_regions.assign(found->regions.begin(), found->regions.begin() + count);
    m_regions_width = m_width;
    m_regions_height = m_height;
}

void CStreamMetadata::EndFrame(uint32_t time_stamp) {
    const std::lock_guard lock(m_mutex);
    TakeRegions(time_stamp);
}

void CStreamMetadata::OnStreamChanged() {
    const std::lock_guard lock(m_mutex);
    m_regions.clear();
    m_mask.pixels.clear();
}

std::optional<KivSharedRegionRecord> CStreamMetadata::AttachTo(IKivVideoSample* picture) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    const std::lock_guard lock(m_mutex);
    m_width = format.width;
    m_height = format.height;
    TakeRegions(format.timestamp);
    if (!m_regions.empty()) AttachRegionsTo(picture);
    const FrameMetadata* found = ParseKept(m_mask_units, format.timestamp);
    if (!found || !found->has_rect_info) return {};
    return TakePosition(found->rect_info);
}

void CStreamMetadata::AttachRegionsTo(IKivVideoSample* picture) {
    std::array<KivRect, FrameMetadata::kMaxRegions> scaled;
    const auto scale = [](int32_t value, uint32_t size, uint32_t from) {
        return static_cast<int32_t>(int64_t{value} * size / from);
    };
    std::ranges::transform(m_regions, scaled.begin(), [&](const KivRect& region) {
        return KivRect{scale(region.x, m_width, m_regions_width), scale(region.y, m_height, m_regions_height),
                       scale(region.width, m_width, m_regions_width),
                       scale(region.height, m_height, m_regions_height)};
    });
    picture->SetRecords(scaled.data(), static_cast<int32_t>(m_regions.size()));
    const KivBoundingBox people = CalcRectsBoundingBox({scaled.data(), m_regions.size()});
    KivLogEvery(240, 2, "CKivVideoListenChannel::OnDecoded [SEI_META_INFO] Timer x=", scaled[0].x,
                " y=", scaled[0].y, " w=", scaled[0].width, " h=", scaled[0].height,
                " csi= ", m_settings.csi.load(), " roi num =", m_regions.size(), " iMinx ", people.min_x,
                " iMiny ", people.min_y, " iMaxx ", people.max_x, " iMaxy ", people.max_y,
                " video width=", m_width, " video height=", m_height);
}

void CStreamMetadata::AttachMaskTo(IKivVideoSample* picture) {
    const std::lock_guard lock(m_mutex);
    if (m_mask.pixels.empty()) return;
    picture->SetExtFlag(1);
    picture->SaveMask(m_mask.pixels.data(), m_mask.width, m_mask.height);
}

// None: the record says nothing of the place.
std::optional<KivSharedRegionRecord> CStreamMetadata::TakePosition(const immersive::ImmersiveRecord& record) {
    if (record.kind == immersive::IMMERSIVE_END) return KivSharedRegionRecord{-1, -1, 0, 0, 0, 0, ~0u};
    const bool has_mask = record.kind == immersive::IMMERSIVE_POSITION_AND_MASK;
    if (!has_mask && record.kind != immersive::IMMERSIVE_POSITION) return {};
    if (has_mask) DecodeMask(record);
    const auto word = [](uint32_t value) { return static_cast<int32_t>(value); };
    return KivSharedRegionRecord{
        word(record.share_width), word(record.share_height), word(record.x), word(record.y),
        word(record.width),       word(record.height),       has_mask};
}

void CStreamMetadata::DecodeMask(const immersive::ImmersiveRecord& record) {
    const auto width = static_cast<int32_t>(record.mask_width);
    const auto height = static_cast<int32_t>(record.mask_height);
    if (record.mask.empty()) return;
    if (!m_coder || m_spare.width != width || m_spare.height != height) {
        m_coder.reset();
        kivLjbig2::ikiv_jbig2Dec* coder = nullptr;
        if (createKivJbig2Dec(&coder) != 0) return;
        m_coder.reset(coder);
        coder->SetLogCallback(KivJbig2Trace);
        if (coder->init(width, height, 1) < 0) {  // refuses sizes that no mask has
            m_coder.reset();
            return;
        }
    }
    m_spare.width = width;
    m_spare.height = height;
    m_spare.pixels.resize(static_cast<size_t>(width) * height);
    kivLjbig2::Bit8Image image{record.mask_width, record.mask_height, record.mask_width, m_spare.pixels.data()};
    if (m_coder->decodeOneGenericRegion(record.mask.data(), static_cast<uint32_t>(record.mask.size()), &image,
                                        kivLjbig2::IMAGE_8_BIT, 0, 0) < 0) {
        KivLogEvery(750, 2,
                    "CKivVideoListenChannel::VideoParserSEI,SEI_RECTMASKINFO [JBIG2] jbig2 decode failed");
        return;
    }
    std::swap(m_mask.pixels, m_spare.pixels);
    m_mask.width = width;
    m_mask.height = height;
}

MediaSourceInfo CStreamMetadata::GetSourceInfo() {
    const std::lock_guard lock(m_mutex);
    return m_source_info;
}

}  // namespace torva
