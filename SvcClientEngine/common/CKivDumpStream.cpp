#include "CKivDumpStream.h"

#include "KoTime.h"

namespace torva {

bool CKivDumpStream::IsWanted() {
    if (CKivDataDumpManager::IsDataDumpFlagSet(m_flag)) return true;
    Close();
    return false;
}

void CKivDumpStream::Close() {
    m_file.reset();
    m_opened.reset();
}

CKivDataDumpFile* CKivDumpStream::Open(std::string_view name) {
    if (m_name != name) Close();
    if (!m_opened) {
        m_name = name;
        m_opened = KivNowMs();
        m_pictures = 0;
        CKivDataDumpManager::OpenDataDumpFile(name, &m_file);
    }
    return m_file.get();
}

void CKivDumpStream::EndPicture() {
    ++m_pictures;
    if (!m_opened || !CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_LIMITED)) return;
    if ((m_limit.pictures != 0 && m_pictures >= m_limit.pictures) ||
        (m_limit.ms != 0 && KivNowMs() - *m_opened > m_limit.ms)) {
        CKivDataDumpManager::ClearDataDumpFlag(m_flag);
        Close();
    }
}

}  // namespace torva
