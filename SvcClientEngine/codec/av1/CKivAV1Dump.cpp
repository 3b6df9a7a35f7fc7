#include "CKivAV1Dump.h"

#include <cstdio>
#include <cstring>

#include "KivLog.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr size_t kMostBytes = 20 << 20;  // of a temporal unit

// All numbers are little-endian, as on every machine that this runs on.
struct IvfHeader {
    char signature[4]{'D', 'K', 'I', 'F'};
    uint16_t version = 0;
    uint16_t header_size = 32;
    char codec[4]{'A', 'V', '0', '1'};
    uint16_t width = 1280;  // players take the stream's own size
    uint16_t height = 720;
    uint32_t frame_rate = 1000;
    uint32_t time_scale = 1;
    uint32_t frame_count = 0;
    uint32_t unused = 0;
};
static_assert(sizeof(IvfHeader) == 32);
constexpr size_t kIvfFrameHeader = 12;  // the length in 4 bytes and a time stamp, left 0

}  // namespace

void CKivAV1Dump::Write(std::span<const uint8_t> unit, bool last_of_picture) {
    if (!m_stream.IsWanted()) {
        m_frame.clear();
        return;
    }
    ++m_units;
    KivLog(2, "CKivAV1Decoder::DecodeFrame: m_uObuCnt=", m_units, ", obu_size=", unit.size(),
           KivThis{m_decoder});
    if (m_frame.empty()) m_frame.resize(kIvfFrameHeader);
    if (m_frame.size() + unit.size() <= kMostBytes) m_frame.insert(m_frame.end(), unit.begin(), unit.end());
    if (!last_of_picture) return;

    const auto size = static_cast<uint32_t>(m_frame.size() - kIvfFrameHeader);
    KivLog(2, "CKivAV1Decoder::DecodeFrame: m_uObuCnt=", m_units, ", m_uFrameSize=", size, KivThis{m_decoder});
    char name[64];
    std::snprintf(name, sizeof(name), "OBU2Decoder_%p", m_decoder);
    if (CKivDataDumpFile* const file = m_stream.Open(name)) {
        if (file->frame_index == 0) {
            const IvfHeader header;
            CKivDataDumpManager::WriteDataDump(file, reinterpret_cast<const uint8_t*>(&header), sizeof(header));
        }
        std::memcpy(m_frame.data(), &size, sizeof(size));
        CKivDataDumpManager::WriteDataDump(file, m_frame.data(), static_cast<uint32_t>(m_frame.size()));
    }
    m_frame.clear();
    m_stream.EndPicture();
}

void CKivAV1Dump::Close() {
    m_stream = MakeStream();
    m_frame = {};
    m_units = 0;
}

}  // namespace torva
