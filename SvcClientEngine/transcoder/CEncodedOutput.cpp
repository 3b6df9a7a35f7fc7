#include "CEncodedOutput.h"

#include <utility>

namespace torva {

KivResult CEncodedOutput::OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                                        uint32_t flags) {
    if (!format || (!data && length != 0)) return ZEL_E_INVALIDARG;
    const std::lock_guard lock(m_mutex);
    m_waiting.bytes.insert(m_waiting.bytes.end(), data, data + length);
    m_waiting.units.push_back({*format, length, flags});
    return ZEL_S_OK;
}

void CEncodedOutput::HandOut() {
    std::unique_lock lock(m_mutex);
    if (m_handing_out) return;
    m_handing_out = true;
    while (!m_waiting.units.empty()) {
        std::swap(m_waiting, m_leaving);
        lock.unlock();
        const uint8_t* data = m_leaving.bytes.data();
        for (const Unit& unit : m_leaving.units) {
            m_sink.Call([&](IKivTranscoderSink& sink) {
                sink.OnTranscodedUnit(0, &unit.format, data, unit.length, unit.flags);
            });
            data += unit.length;
        }
        m_leaving.units.clear();
        m_leaving.bytes.clear();
        lock.lock();
    }
    m_handing_out = false;
}

}  // namespace torva
