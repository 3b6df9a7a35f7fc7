#include "CHostNotifier.h"

#include <algorithm>

namespace torva {

void CHostNotifier::SetSink(IKivVideoSourceChannelNotifySink* sink) {
    m_sink.Set(sink);
    m_has_sink = sink != nullptr;
}

void CHostNotifier::Tell(Kind kind, Notice notice) {
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_waiting, [=](const Entry& entry) { return entry.kind == kind; });
    m_waiting.push_back({kind, std::move(notice)});
    m_any = true;
}

void CHostNotifier::HandOut() {
    if (!m_any || !m_has_sink) return;
    std::vector<Entry> entries;
    while (true) {
        {
            const std::lock_guard lock(m_mutex);
            if (entries.empty() && m_handing_out) return;
            entries.clear();
            entries.swap(m_waiting);
            m_any = false;
            m_handing_out = !entries.empty();
            if (!m_handing_out) return;
        }
        for (const Entry& entry : entries) m_sink.Call(std::ref(entry.notice));  // a copy would need memory
    }
}

}  // namespace torva
