#pragma once

#include <mfxvideo.h>

#include "CNv12Coder.h"

// The buffer of that kind; null: there is none.
template <class Buffer>
Buffer* FindBuffer(mfxExtBuffer* const* buffers, mfxU16 count, mfxU32 id) {
    for (mfxU16 i = 0; i < count; ++i) {
        if (buffers[i] && buffers[i]->BufferId == id) return reinterpret_cast<Buffer*>(buffers[i]);
    }
    return nullptr;
}

// The encoder's parameters: the record and what this runtime knows of the buffers that hang on it.
class CEncodeParam {
public:
    explicit CEncodeParam(const mfxVideoParam& param);

    // Puts in order what can't be: MFX_WRN_INCOMPATIBLE_VIDEO_PARAM when there was something,
    // MFX_ERR_UNSUPPORTED when it had to clear what nothing can replace.
    mfxStatus Correct();
    // Into the record and the buffers that hang on it.
    void Write(mfxVideoParam& param) const;

    const mfxInfoMFX& Info() const { return m_param.mfx; }
    Nv12CoderSettings GetCoderSettings() const;

private:
    mfxVideoParam m_param;
    mfxExtAvcTemporalLayers m_layers{};
    mfxExtCodingOption2 m_quantisers{};
    bool m_known;  // all buffers are
};
