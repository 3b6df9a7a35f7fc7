#include "CKivDumpStream.h"

#include <utility>

#include "KoTime.h"

namespace torva {

bool CKivDumpStream::IsWanted() {
    if (CKivDataDumpManager::IsDataDumpFlagSet(m_flag)) return true;
    Close();
    return false;
}

void CKivDumpStream::Close() {
    m_last = nullptr;
    m_files.clear();
    m_opened.reset();
}

CKivDataDumpFile* CKivDumpStream::Open(std::string_view name) {
    if (!m_opened) {
        m_opened = KivNowMs();
        m_pictures = 0;
    }
    const auto [found, is_new] = m_files.try_emplace(std::string(name));
    CKivDataDumpFile* const last = std::exchange(m_last, nullptr);
    if (is_new) CKivDataDumpManager::OpenDataDumpFile(name, &found->second);
    m_last = found->second.get();
    if (last && last != m_last) last->PutAside();
    return m_last;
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
