#include "CKivKeptOptions.h"

#include <cstring>

namespace torva {

void CKivKeptOptions::Keep(uint32_t option, const void* value) {
    for (Entry& entry : m_entries) {
        if (entry.option != option) continue;
        std::memcpy(entry.value.data(), value, entry.size);
        entry.sent = true;
    }
}

void CKivKeptOptions::GiveTo(IKivEncoder& encoder) const {
    for (const Entry& entry : m_entries) {
        if (entry.sent) encoder.SetOption(entry.option, entry.value.data());
    }
}

}  // namespace torva
