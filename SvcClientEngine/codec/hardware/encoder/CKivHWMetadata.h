#pragma once

#include <array>
#include <span>
#include <vector>

#include "CKivVideoSEIEncoder.h"
#include "KivEncoderOption.h"

namespace torva {

// The units of metadata that go out ahead of a picture. Where there is no library to make them, there are none.
class CKivHWMetadata {
public:
    // Who speaks in log lines.
    CKivHWMetadata(const char* name, const void* owner) : m_name(name), m_owner(owner) {}

    void Start() { m_encoder.CreatEncodeSEI(); }
    void End() { m_encoder.UninitEncodeSEI(); }

    // ENCODER_CONFIG_OVERLAP_POS and the like; other options are accepted without effect.
    KivResult SetOption(uint32_t option, const void* value);

    // Those of the next picture; they stay until the next call. `view_info`: also where the viewer looks.
    std::span<const KivSeiUnit> TakeUnits(bool view_info, const char* encode_frame);

private:
    CodecEncoder* GetCodec() const { return m_encoder.GetEncodeSEI(); }
    KivResult SetPosition(const KivOverlapPosition& value);
    void SetMask(const CodecImmersiveRecord& value);
    void SetRegions(CodecROIRecord value);

    const char* const m_name;
    const void* const m_owner;
    CKivVideoSEIEncoder m_encoder;
    std::array<std::vector<uint8_t>, 3> m_buffers;
    std::array<KivSeiUnit, 3> m_units{};
};

}  // namespace torva
