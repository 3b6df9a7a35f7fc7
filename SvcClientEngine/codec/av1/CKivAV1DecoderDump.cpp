#include "CKivAV1DecoderDump.h"

#include <cstdio>
#include <cstring>

#include "KivIvf.h"
#include "KivLog.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr size_t kMostBytes = 20 << 20;  // of a temporal unit

constexpr size_t kIvfFrameHeader = 12;  // the length in 4 bytes and a time stamp, left 0

}  // namespace

void CKivAV1DecoderDump::Write(std::span<const uint8_t> unit, bool last_of_picture) {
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
            const KivIvfHeader header{.width = 1280, .height = 720};
            CKivDataDumpManager::WriteDataDump(file, reinterpret_cast<const uint8_t*>(&header), sizeof(header));
        }
        std::memcpy(m_frame.data(), &size, sizeof(size));
        CKivDataDumpManager::WriteDataDump(file, m_frame.data(), static_cast<uint32_t>(m_frame.size()));
    }
    m_frame.clear();
    m_stream.EndPicture();
}

void CKivAV1DecoderDump::Close() {
    m_stream = MakeStream();
    m_frame = {};
    m_units = 0;
}

}  // namespace torva
