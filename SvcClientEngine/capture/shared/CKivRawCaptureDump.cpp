#include "CKivRawCaptureDump.h"

namespace torva {

void CKivRawCaptureDump::Write(const KivVideoFormat& format, const uint8_t* data, uint32_t length) {
    if (!m_stream.IsWanted()) return;
    const bool compressed = format.video_type == zel::ZelMJPG;
    if (compressed != m_compressed) {
        m_compressed = compressed;
        m_stream = MakeStream(compressed);
    }
    if (CKivDataDumpFile* file = m_stream.Open(m_name)) {
        const KivDumpBlob blobs[] = {{sizeof(format.video_type), &format.video_type},
                                     {sizeof(format.timestamp), &format.timestamp},
                                     {sizeof(format.width), &format.width},
                                     {sizeof(format.height), &format.height}};
        CKivDataDumpManager::WriteDataDump(file, data, length, blobs);
    }
    m_stream.EndPicture();
}

}  // namespace torva
