#include "cSeiNalPool.h"

#include <algorithm>
#include <new>

#include "KivLog.h"

namespace torva {

cSeiNalPool::Slot* cSeiNalPool::Find(uint32_t time_stamp) {
    const auto found = std::ranges::find_if(
        m_slots, [=](const Slot& slot) { return slot.in_use && slot.time_stamp == time_stamp; });
    return found != m_slots.end() ? found : nullptr;
}

cSeiNalPool::Slot* cSeiNalPool::FreeSlot() {
    const auto found = std::ranges::find(m_slots, false, &Slot::in_use);
    return found != m_slots.end() ? found : nullptr;
}

void cSeiNalPool::putSeiBufInPool(std::span<const uint8_t> unit, uint32_t codec_type, uint32_t time_stamp) {
    std::lock_guard guard(m_lock);
    Slot* slot = FreeSlot();
    if (!slot) {
        for (Slot& old : m_slots) old.in_use = old.time_stamp == m_last_time_stamp;
        slot = FreeSlot();
        if (!slot) return;
    }
    try {
        slot->unit.assign(unit.begin(), unit.end());
    } catch (const std::bad_alloc&) {
        KivLog(2, "[SEI_RECT_INFO], m_SeiMaskPool[idx].pMaskAddr Creat Failed !");
        return;
    }
    slot->codec_type = codec_type;
    slot->time_stamp = m_last_time_stamp = time_stamp;
    slot->in_use = true;
}

bool cSeiNalPool::getSeiBufInPool(std::vector<uint8_t>& unit, uint32_t& codec_type, uint32_t time_stamp) {
    std::lock_guard guard(m_lock);
    const Slot* slot = Find(time_stamp);
    if (!slot) {
        if (std::ranges::any_of(m_slots, &Slot::in_use)) {
            KivLog(3, "cSeiNalPool::getSeiBufInPool,  cant Get_SEI_NAL From pool due to loss,  timestamp: ",
                   time_stamp);
        }
        return false;
    }
    unit = slot->unit;
    codec_type = slot->codec_type;
    return true;
}

void cSeiNalPool::removeSeiBufInPool(uint32_t time_stamp) {
    std::lock_guard guard(m_lock);
    if (Find(time_stamp)) {
        for (Slot& slot : m_slots) slot.in_use = slot.in_use && slot.time_stamp != time_stamp;
    } else if (!FreeSlot()) {
        for (Slot& lost : m_slots) lost.in_use = false;
    }
}

void cSeiNalPool::Clear() {
    std::lock_guard guard(m_lock);
    m_slots = {};
    m_last_time_stamp = 0;
}

}  // namespace torva
