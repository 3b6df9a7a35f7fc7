/*
 * Queues encoded units as copies under a lock and delivers them to the host with that lock
 * released. Two buffers trade places: callers append to one while whoever hands out reads the
 * other, so units leave in the order they came.
 */
#include "CEncodedOutput.h"

#include <utility>

#include "KivCatchNoMemory.h"

namespace torva {

KivResult CEncodedOutput::OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                                        uint32_t flags) {
    if (!format || (!data && length != 0)) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [=, this] {
        const std::lock_guard lock(m_mutex);
        const size_t begin = m_waiting.bytes.size();
        m_waiting.bytes.insert(m_waiting.bytes.end(), data, data + length);
        // An offset and not a pointer, because the byte vector may move when it grows.
        m_waiting.units.push_back({*format, begin, length, flags});
        return ZEL_S_OK;
    });
}

void CEncodedOutput::HandOut() {
    std::unique_lock lock(m_mutex);
    // A sink that calls back into this returns here; the loop already running picks up what it
    // added.
    if (m_handing_out) return;
    m_handing_out = true;
    while (!m_waiting.units.empty()) {
        std::swap(m_waiting, m_leaving);
        lock.unlock();
        for (const Unit& unit : m_leaving.units) {
            m_sink.Call([&](IKivTranscoderSink& sink) {
                sink.OnTranscodedUnit(0, &unit.format, m_leaving.bytes.data() + unit.begin, unit.length,
                                      unit.flags);
            });
        }
        m_leaving.units.clear();
        m_leaving.bytes.clear();
        lock.lock();
    }
    m_handing_out = false;
}

}  // namespace torva
