#include "CReferenceTracker.h"

#include <algorithm>
#include <utility>

#include "NalUnits.h"

namespace {

constexpr size_t kHeaderBytes = 1024;  // of a unit, more than any header takes
constexpr uint32_t kLeastBaseRefIdc = 2;
// Damage that lasts longer does not go away with the next picture of the base layer.
constexpr uint32_t kLongestPeriod = 8;
// A slice of some bytes may go on to the picture's end, also where others begin before: an access unit of some
// kB could keep the codec for minutes. So many macroblocks may lie ahead of its slices, added up. That is
// enough for a slice in each row of 3840 x 2160 pixels, or one in each packet.
constexpr uint64_t kLongestReach = 2'250'000;
constexpr uint64_t kReachOfByte = 16;

enum Mark : uint32_t {
    kForgetShort = 1,
    kForgetLong = 2,
    kMakeLong = 3,
    kLimitLong = 4,
    kForgetAll = 5,
    kSelfLong = 6
};

}  // namespace

CReferenceTracker::CReferenceTracker() : m_sets(std::make_unique<PictureSets>()) {
    m_references.reserve(kMaxReferences);
    m_list.reserve(kMaxReferences + m_slice.modifications.entries.size());
}

int32_t CReferenceTracker::Read(std::span<const uint8_t> access_unit) {
    const uint32_t idr_pic_id = m_picture.idr_pic_id;
    m_picture = {};
    m_picture.idr_pic_id = idr_pic_id;
    m_begun = false;
    m_reach = 0;
    const uint64_t longest_reach = kLongestReach + kReachOfByte * access_unit.size();
    int32_t state = 0;
    std::array<uint8_t, kHeaderBytes> buffer;
    for (auto unit = TakeNalUnit(access_unit); !unit.empty(); unit = TakeNalUnit(access_unit)) {
        const std::span<const uint8_t> plain = Unescape(unit, buffer);
        switch (GetNalType(plain)) {
            case kNalSps:
                if (const auto sps = ReadSps(plain)) m_sps = m_sets->sps[sps->id] = sps;
                break;
            case kNalPps:
                if (const auto pps = ReadPps(plain)) m_sets->pps[pps->id] = pps;
                break;
            case kNalSlice:
            case kNalPartitionA:
            case kNalIdr:
                state |= ReadSlice(plain);
                break;
            default:
                break;
        }
    }
    if (m_reach > longest_reach) {
        m_picture.damaged = true;
        state |= CODEC_STATE_BITSTREAM_ERROR;
    }
    if (m_begun) EndPicture();
    return state;
}

int32_t CReferenceTracker::ReadSlice(std::span<const uint8_t> unit) {
    m_picture.coded = true;
    const bool damaged = std::exchange(m_picture.damaged, true);
    const uint32_t pps_id = ReadPpsId(unit);
    const auto* pps = pps_id <= kMaxPpsId && m_sets->pps[pps_id] ? &*m_sets->pps[pps_id] : nullptr;
    if (!pps || !m_sets->sps[pps->sps_id]) return CODEC_STATE_NO_PARAMETER_SETS;
    const SequenceParameterSet& sps = *m_sets->sps[pps->sps_id];
    if (!sps.IsSupported()) return CODEC_STATE_DATA_NOT_SUPPORTED;
    const bool readable = ReadSliceHeader(unit, sps, *pps, m_slice);
    m_reach += sps.macroblocks - std::min(m_slice.first_macroblock, sps.macroblocks);
    if (!readable) return 0;
    m_picture.damaged = damaged;
    if (!m_begun) {
        m_begun = true;
        m_sps = sps;
        BeginPicture();
    }
    m_picture.damaged |= !m_slice.field && RefersToDamage();
    return 0;
}

void CReferenceTracker::BeginPicture() {
    m_picture.key = m_slice.idr;
    m_picture.base = m_slice.idr || m_slice.ref_idc >= kLeastBaseRefIdc;
    m_picture.frame_num = m_slice.frame_num;
    m_picture.quantiser = m_slice.quantiser;
    m_picture.damaged |= m_slice.first_macroblock != 0;
    if (m_slice.idr) {
        m_picture.idr_pic_id = m_slice.idr_pic_id;
        m_references.clear();
    } else if (!m_slice.field) {
        FillGap();
    }
}

// Reference pictures that never came take their places, so that nobody takes an older one for them.
void CReferenceTracker::FillGap() {
    const uint32_t lost = std::min(Wrap(m_slice.frame_num - m_lastFrameNum - 1), m_sps->reference_count);
    for (uint32_t i = lost; i > 0; --i) AddReference({Wrap(m_slice.frame_num - i), std::nullopt, true});
}

uint32_t CReferenceTracker::Wrap(uint32_t frame_num) const {
    return frame_num & ((1u << m_sps->frame_num_bits) - 1);
}

bool CReferenceTracker::RefersToDamage() {
    if (m_slice.type == SliceType::I || m_slice.type == SliceType::SI) return false;
    const auto is_damaged = [](const Reference& reference) { return reference.damaged; };
    if (m_references.empty()) return true;
    if (m_slice.type == SliceType::B) return std::ranges::any_of(m_references, is_damaged);

    // The list as it is without modifications: the newest first, then long-term references by their index.
    m_list.clear();
    for (auto i = m_references.rbegin(); i != m_references.rend(); ++i) {
        if (!i->long_term) m_list.push_back(&*i);
    }
    const size_t shorts = m_list.size();
    for (const Reference& reference : m_references) {
        if (reference.long_term) m_list.push_back(&reference);
    }
    std::sort(m_list.begin() + shorts, m_list.end(),
              [](const Reference* a, const Reference* b) { return *a->long_term < *b->long_term; });

    uint32_t predicted = m_slice.frame_num;
    size_t place = 0;
    for (const ReferenceOperation& change : m_slice.modifications) {
        const Reference* wanted = nullptr;
        if (change.code == 2) {
            wanted = FindLong(change.value);
        } else {
            predicted = change.code == 0 ? predicted - change.value - 1 : predicted + change.value + 1;
            wanted = FindShort(Wrap(predicted));
        }
        if (!wanted) return true;
        m_list.insert(m_list.begin() + place++, wanted);
        m_list.erase(std::remove(m_list.begin() + place, m_list.end(), wanted), m_list.end());
    }
    const size_t used = std::min<size_t>(m_slice.reference_count, m_list.size());
    return std::any_of(m_list.begin(), m_list.begin() + used,
                       [&](const Reference* i) { return is_damaged(*i); });
}

void CReferenceTracker::EndPicture() {
    m_isReference = m_slice.ref_idc != 0;
    if (m_isReference) {
        Reference self{m_slice.frame_num, std::nullopt, m_picture.damaged};
        if (m_slice.idr && m_slice.long_term) self.long_term = 0;
        if (!m_slice.idr && !m_slice.sliding) ApplyMarks(self);
        m_picture.long_term = self.long_term.has_value();
        m_lastFrameNum = self.frame_num;
        AddReference(self);
    }
    if (m_picture.base) m_baseDamaged = m_picture.damaged;
    m_damagedInRow = m_picture.damaged ? m_damagedInRow + 1 : 0;
}

void CReferenceTracker::ApplyMarks(Reference& self) {
    for (const ReferenceOperation& mark : m_slice.marks) {
        switch (mark.code) {
            case kForgetShort:
                Forget(FindShort(Wrap(m_slice.frame_num - mark.value - 1)));
                break;
            case kForgetLong:
                Forget(FindLong(mark.value));
                break;
            case kMakeLong:
                Forget(FindLong(mark.index));
                if (Reference* found = FindShort(Wrap(m_slice.frame_num - mark.value - 1)))
                    found->long_term = mark.index;
                break;
            case kLimitLong:
                std::erase_if(m_references,
                              [&](const Reference& i) { return i.long_term && *i.long_term >= mark.value; });
                break;
            case kForgetAll:
                m_references.clear();
                self.frame_num = 0;
                break;
            case kSelfLong:
                Forget(FindLong(mark.value));
                self.long_term = mark.value;
                break;
        }
    }
}

void CReferenceTracker::AddReference(const Reference& reference) {
    const size_t room = std::max(m_sps->reference_count, 1u);
    while (m_references.size() >= room) {
        const auto oldest = std::ranges::find_if(m_references, [](const Reference& i) { return !i.long_term; });
        m_references.erase(oldest == m_references.end() ? m_references.begin() : oldest);
    }
    m_references.push_back(reference);
}

CReferenceTracker::Reference* CReferenceTracker::FindShort(uint32_t frame_num) {
    const auto found = std::ranges::find_if(
        m_references, [&](const Reference& i) { return !i.long_term && i.frame_num == frame_num; });
    return found == m_references.end() ? nullptr : &*found;
}

CReferenceTracker::Reference* CReferenceTracker::FindLong(uint32_t index) {
    const auto found =
        std::ranges::find_if(m_references, [&](const Reference& i) { return i.long_term == index; });
    return found == m_references.end() ? nullptr : &*found;
}

void CReferenceTracker::Forget(const Reference* reference) {
    if (reference) m_references.erase(m_references.begin() + (reference - m_references.data()));
}

void CReferenceTracker::MarkDamaged() {
    if (m_picture.damaged) return;
    m_picture.damaged = true;
    ++m_damagedInRow;
    if (m_picture.base) m_baseDamaged = true;
    if (m_isReference && !m_references.empty()) m_references.back().damaged = true;
}

CodecLossState CReferenceTracker::GetLossState() const {
    if (m_picture.base) return CODEC_LOSS_BASE;
    return m_baseDamaged || m_damagedInRow > kLongestPeriod ? CODEC_LOSS_BELOW : CODEC_LOSS_CONTAINED;
}
