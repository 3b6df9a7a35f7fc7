#include "CKivHWOutput.h"

#include <algorithm>

#include "KivNalHeader.h"
#include "TakeNalUnit.h"

namespace torva {
namespace {

constexpr uint32_t kStartCodeLength = 4;

// Prefix units and slices of scalable streams name the layer; others have that of the unit before.
bool HasTemporalId(std::span<const uint8_t> unit) {
    const uint8_t type = GetNalUnitType(unit.data());
    return unit.size() >= 4 && (type == 14 || type == 20 || type == 21);
}

}  // namespace

void CKivHWOutput::SetStream(const KivEncodeParam& record, KivPictureSize size, uint32_t temporal_layers) {
    m_output = {};
    m_output.stream_count = record.stream_count;
    m_output.stream_index = record.stream_index[0];
    m_output.width = size.width;
    m_output.height = size.height;
    m_output.resolution_idx = record.resolution_idx[0];
    m_output.hardware_encoded = 1;
    m_output.codec_type = record.codec_array[0];
    m_output.nal_count = 1;
    m_output.frame_idc = 1;
    m_output.spatial_id = record.stream_index[0];
    m_output.max_temporal_id = temporal_layers;
    m_output.max_spatial_id = record.stream_count - 1;
    m_output.vid_count = std::min<uint8_t>(record.vids[0].nNumVids, kMaxStreamVids);
    std::copy_n(record.vids[0].aVidArray, m_output.vid_count, m_output.vids);

    CodecEncodeParam layers{};
    layers.frame_rate = record.encode_frame_rate[0];
    layers.temporal_layer_num = static_cast<int32_t>(temporal_layers);
    layers.spatial_layer_num = 1;
    layers.layers[0].frame_rate = layers.frame_rate;
    m_priorities->Init(&layers);
}

void CKivHWOutput::Deliver(const KivHWCodedPicture& picture, std::span<const KivSeiUnit> metadata) {
    m_output.time_stamp = picture.time_stamp;
    m_output.frame_type = picture.frame_type;
    uint32_t temporal_id = 0;
    std::span<const uint8_t> rest = picture.bytes;
    for (std::span<const uint8_t> unit = TakeNalUnit(rest); !unit.empty();) {
        const std::span<const uint8_t> next = TakeNalUnit(rest);
        if (HasTemporalId(unit)) temporal_id = GetNalTemporalId(unit.data());
        if (CKivVideoSEIEncoder::IsVclNal(unit)) {
            for (const KivSeiUnit& sei : metadata) {
                if (sei.valid && sei.length > kStartCodeLength)
                    Deliver({sei.data + kStartCodeLength, sei.length - kStartCodeLength}, false, temporal_id);
            }
            metadata = {};
        }
        Deliver(unit, next.empty(), temporal_id);
        unit = next;
    }
}

void CKivHWOutput::Deliver(std::span<const uint8_t> unit, bool last, uint32_t temporal_id) {
    const auto length = static_cast<uint32_t>(unit.size());
    m_output.bs_buf = unit.data();
    m_output.nal_lengths = &length;
    m_output.nTotalLen = length;
    m_output.nal_ref_idc = temporal_id == 0;
    m_output.temporal_id = temporal_id;
    m_output.priority = m_priorities->GetPriority(0, static_cast<uint8_t>(temporal_id), 0);
    m_output.vcl = last;
    m_sink(m_output);
}

}  // namespace torva
