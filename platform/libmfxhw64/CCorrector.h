#pragma once

#include <algorithm>

#include <mfxvideo.h>

// Corrects values one by one and remembers how it went.
class CCorrector {
public:
    template <class Value>
    void Set(Value& value, Value right) {
        if (value == right) return;
        value = right;
        m_changed = true;
    }
    template <class Value>
    void Limit(Value& value, Value least, Value most) {
        Set(value, std::clamp(value, least, most));
    }
    // For what nothing can replace.
    template <class Value>
    void Demand(Value& value, bool holds) {
        if (holds) return;
        value = {};
        m_refused = true;
    }

    mfxStatus Result() const {
        if (m_refused) return MFX_ERR_UNSUPPORTED;
        return m_changed ? MFX_WRN_INCOMPATIBLE_VIDEO_PARAM : MFX_ERR_NONE;
    }

private:
    bool m_changed = false;
    bool m_refused = false;
};
