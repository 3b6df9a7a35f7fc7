#include "CKivDumpStream.h"

#include "KoTime.h"

namespace torva {

CKivDataDumpFile* CKivDumpStream::Open(std::string_view name) {
    if (!m_file) {
        CKivDataDumpManager::OpenDataDumpFile(name, &m_file);
        m_pictures = 0;
        m_opened = KivNowMs();
    }
    return m_file.get();
}

void CKivDumpStream::EndPicture() {
    if (!m_file) return;
    ++m_pictures;
    if (!CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_LIMITED)) return;
    const bool full = (m_limit.pictures != 0 && m_pictures >= m_limit.pictures) ||
                      (m_limit.ms != 0 && KivNowMs() - m_opened >= m_limit.ms);
    if (!full) return;
    CKivDataDumpManager::ClearDataDumpFlag(m_flag);
    m_file.reset();
}

}  // namespace torva
