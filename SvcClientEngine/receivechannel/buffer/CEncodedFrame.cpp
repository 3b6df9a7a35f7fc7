#include "CEncodedFrame.h"

#include <algorithm>

#include "KivLog.h"

namespace torva {

namespace {

constexpr size_t kMostKeptBytes = 1 << 20;  // ordinary frames are far smaller
constexpr uint32_t kRotationBits = 3;

}  // namespace

bool CEncodedFrame::IsReference() const {
    return m_info.temporal_id != kNoTemporalId ? m_info.temporal_id == 0 : m_nal_ref_idc != 0;
}

void CEncodedFrame::Begin(const KivFrameInfo& info) {
    m_info = info;
    m_nal_ref_idc = 3;
    m_given_up = false;
    wait = {};
}

void CEncodedFrame::PushLayer(const KivPacketNode& node, uint64_t room) {
    if (m_given_up) return;
    const uint64_t length = uint64_t{kStartCode.size()} + node.length;
    if (m_layers.size() == kMostLayers || length > room) {
        KivLogEvery(30, 0,
                    "[fatal error]CEncodedFrame::PushLayer, layer array overwhelmed! units=", m_layers.size(),
                    ", bytes=", m_bytes.size());
        Clear();
        m_given_up = true;
        m_info.key_frame = false;
        return;
    }

    // All allocations come first: one that fails leaves the frame as it was.
    const size_t offset = m_bytes.size();
    if (offset + length > m_bytes.capacity())
        m_bytes.reserve(std::max(offset + length, 2 * m_bytes.capacity()));
    m_layers.push_back({static_cast<uint32_t>(offset), static_cast<uint32_t>(length), node.end_of_frame});
    m_bytes.insert(m_bytes.end(), kStartCode.begin(), kStartCode.end());
    m_bytes.insert(m_bytes.end(), node.data, node.data + node.length);

    if ((node.frame.time_stamp & kRotationBits) != 0) m_info.time_stamp = node.frame.time_stamp;
    m_info.key_frame |= node.frame.key_frame;
    if (m_info.codec != KIV_RTP_AV1) ReadNalHeader({node.data, node.length});
}

void CEncodedFrame::Clear() {
    m_layers.clear();
    m_bytes.clear();
    if (m_bytes.capacity() > kMostKeptBytes) m_bytes.shrink_to_fit();
}

void CEncodedFrame::ReadNalHeader(Bytes unit) {
    const uint8_t type = unit[0] & 0x1F;
    const bool svc = (type == 14 || type == 20) && unit.size() >= 4 && (unit[1] & 0x80) != 0;
    if (type == 5 || (type == 20 && svc && (unit[1] & 0x40) != 0)) m_info.key_frame = true;
    if (m_info.temporal_id != kNoTemporalId) return;
    if (svc) m_info.temporal_id = unit[3] >> 5;
    if (type >= 1 && type <= 5) m_nal_ref_idc = (unit[0] >> 5) & 3;
}

}  // namespace torva
