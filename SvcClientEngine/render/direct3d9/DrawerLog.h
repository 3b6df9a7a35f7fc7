#pragma once

#include <string>

#include "KivLog.h"

namespace torva {

// A surface's type by its letters; RGB types by their number.
inline std::string FourCCToString(uint32_t fourcc) {
    if (fourcc == 0) return "BI_RGB";
    if (fourcc < 256) return std::to_string(fourcc);
    std::string letters;
    for (uint32_t shift = 0; shift < 32; shift += 8) letters += static_cast<char>(fourcc >> shift);
    return letters;
}

}  // namespace torva

// The drawer's parts speak in its name, which each keeps as m_drawer.
#define KivLogOfDrawer(drawer, level, ...) KivLog(level, __VA_ARGS__, " [this=", drawer, "]")
#define KivLogDrawer(level, ...) KivLogOfDrawer(m_drawer, level, __VA_ARGS__)
#define KivLogDrawerEvery(n, level, ...) KivLogEvery(n, level, __VA_ARGS__, " [this=", m_drawer, "]")
