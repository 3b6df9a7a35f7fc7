#include "CMetadataUnits.h"

#include <utility>

#include "MetadataPayload.h"
#include "SeiUnit.h"

void CMetadataUnits::AllowMasks(bool allow) {
    if (std::exchange(m_masks, allow) && !allow) m_units[kRectInfo].fresh = false;
}

void CMetadataUnits::SetImmersive(CodecImmersiveRecord record) {
    if (!m_masks) {
        if (record.kind == immersive::IMMERSIVE_MASK) return;
        if (record.kind == immersive::IMMERSIVE_POSITION_AND_MASK) record.kind = immersive::IMMERSIVE_POSITION;
    }
    torva::PackImmersiveMetadataPayload(m_codec, record, m_payload);
    Write(kRectInfo);
}

void CMetadataUnits::SetRegions(const CodecROIRecord& regions) {
    torva::PackRoiMetadataPayload(regions, m_sequence, m_payload);
    Write(kMetaInfo);
}

void CMetadataUnits::Write(Kind kind) {
    Unit& unit = m_units[kind];
    unit.fresh = !m_payload.empty();
    if (unit.fresh) torva::WriteSeiUnit(unit.bytes, m_payload);
}

CodecSeiUnit CMetadataUnits::Take(Kind kind) {
    Unit& unit = m_units[kind];
    if (!std::exchange(unit.fresh, false)) return {};
    return {unit.bytes.data(), static_cast<uint32_t>(unit.bytes.size())};
}
