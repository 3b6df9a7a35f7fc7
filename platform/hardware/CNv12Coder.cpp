/*
 * Codes NV12 pictures into H.264 access units by way of CStreamCoder. Configure only checks and
 * stores settings; the next Encode applies them, splits the chroma, measures what changed, and
 * codes. The coded units are then gathered in m_unit, with parameter sets and prefixes where
 * needed. Encode reuses m_chroma and m_unit, so a result must be used before the next call.
 */
#include "CNv12Coder.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include <libyuv/planar_functions.h>

#include "NalUnits.h"

namespace {

constexpr int32_t kLeastSide = 16;
constexpr int32_t kLargestSide = 16384;
constexpr int32_t kLeastBitrate = 1000;
constexpr int32_t kBaselineProfile = 66;

// Tells a slice's temporal layer to packers, which can't read it from the slice itself.
std::array<uint8_t, 9> MakePrefix(uint8_t slice_header, bool key, int32_t temporal_id) {
    const auto importance = static_cast<uint8_t>(slice_header & 0x60);
    // A start code of four bytes, the unit's header with the slice's own importance bits, then the
    // extension. A key picture turns 0x80 into 0xC0, and temporal layer 2 gives 0x40 | 0x7 = 0x47.
    return {0,
            0,
            0,
            1,
            static_cast<uint8_t>(importance | kNalPrefix),
            static_cast<uint8_t>(0x80 | key << 6),         // an extension of scalable streams
            0x80,                                          // no spatial layer below
            static_cast<uint8_t>(temporal_id << 5 | 0x7),  // shown
            0x20};                                         // nothing else is told
}

}  // namespace

bool CNv12Coder::Configure(const Nv12CoderSettings& settings) {
    const auto is_size = [](int32_t side) {
        // Sides must be even because each chroma plane has half the width and half the height.
        return side >= kLeastSide && side <= kLargestSide && side % 2 == 0;
    };
    // Only the size can be refused, and then settings already waiting stay as they are. Most other
    // values are brought into range below.
    if (!is_size(settings.width) || !is_size(settings.height)) return false;

    StreamSettings stream;
    stream.format.width = settings.width;
    stream.format.height = settings.height;
    stream.format.profile = settings.profile;
    // The Baseline profile doesn't allow CABAC.
    stream.format.cabac = settings.profile > kBaselineProfile;
    // A slice gets at least one row of macroblocks, 16 lines: a height of 720 allows 45 slices.
    // The least side of 16 keeps the upper bound at 1 or more.
    stream.slices.count = std::clamp(settings.slices, 1, settings.height / 16);
    stream.key_interval = std::max(settings.key_interval, 0);
    stream.rate.bitrate = std::max(settings.bitrate, kLeastBitrate);
    stream.rate.max_bitrate = stream.rate.bitrate;
    stream.rate.frame_rate = std::max(settings.frame_rate, 1.0);
    stream.rate.temporal_layers = std::clamp(settings.temporal_layers, 1, kMaxTemporalLayers);
    stream.rate.max_qp = std::clamp(settings.max_qp, 1, 51);
    // Comes after max_qp, which is its upper bound: 40 with a max_qp of 30 becomes 30.
    stream.rate.min_qp = std::clamp(settings.min_qp, 1, stream.rate.max_qp);
    stream.ChooseLevel(0);
    m_newSettings = stream;
    return true;
}

std::optional<CNv12Coder::Coded> CNv12Coder::Encode(const Nv12Picture& picture, int64_t time_ms, bool key,
                                                    std::span<const CodecRect> regions) {
    // Taken out, so they are applied once; of several Configure calls between two pictures, the
    // last one counts.
    if (const auto settings = std::exchange(m_newSettings, std::nullopt))
        m_coder.Configure(*settings, KeyReason::Start);
    const StreamSettings::Format& format = m_coder.Settings().format;
    // SplitChroma reads the stream's full size, so a smaller picture would be read past its end.
    // Of a larger one, the top left part is coded.
    if (!m_coder.IsOpen() || picture.width < format.width || picture.height < format.height) return {};
    if (key) m_coder.RequestKeyPicture(KeyReason::Request);

    const PictureView view = SplitChroma(picture);
    const SourceInfo source = {view.width, view.height, time_ms, m_changeMeter.Measure(view), regions};
    CStreamCoder::Picture coded;
    if (m_coder.Encode(view, source, coded) != CStreamCoder::Result::Coded) return {};

    m_unit.clear();
    const bool is_key = coded.frame_type == CODEC_FRAME_IDR;
    if (is_key) Append(m_coder.ParameterSets());
    if (m_coder.Settings().rate.temporal_layers > 1) {
        AppendWithPrefixes(coded.units, is_key, coded.temporal_id);
    } else {
        Append(coded.units);
    }
    return Coded{m_unit, is_key, coded.temporal_id};
}

PictureView CNv12Coder::SplitChroma(const Nv12Picture& picture) {
    const StreamSettings::Format& format = m_coder.Settings().format;
    const int32_t width = format.width / 2;
    const int32_t height = format.height / 2;
    const size_t size = static_cast<size_t>(width) * height;
    // U comes first, then V: 1280 by 720 takes twice 640 * 360 = 230400 bytes.
    m_chroma.resize(2 * size);
    uint8_t* const u = m_chroma.data();
    uint8_t* const v = u + size;
    libyuv::SplitUVPlane(picture.chroma, picture.pitch, u, width, v, width, width, height);
    return {{picture.luma, u, v}, {picture.pitch, width, width}, format.width, format.height};
}

void CNv12Coder::Append(const UnitGroup& units) {
    // The units lie end to end, so the sum of their lengths covers them in one copy.
    const int32_t size = std::accumulate(units.lengths.begin(), units.lengths.end(), 0);
    m_unit.insert(m_unit.end(), units.data, units.data + size);
}

void CNv12Coder::AppendWithPrefixes(const UnitGroup& units, bool key, int32_t temporal_id) {
    const uint8_t* unit = units.data;
    for (const int32_t length : units.lengths) {
        // The header follows the start code with which each unit must begin. Its low five bits are
        // the type: 0x65 gives 5.
        const uint8_t header = unit[kStartCode.size()];
        const uint8_t type = header & 0x1F;
        if (type == kNalSlice || type == kNalIdr) {
            std::ranges::copy(MakePrefix(header, key, temporal_id), std::back_inserter(m_unit));
        }
        m_unit.insert(m_unit.end(), unit, unit + length);
        unit += length;
    }
}
