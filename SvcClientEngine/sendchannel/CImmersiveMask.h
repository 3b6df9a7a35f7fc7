#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "KivEncoderOption.h"
#include "KivSourceSettings.h"
#include "cobh264.h"
#include "ikiv_jbig2.h"

namespace torva {

class IKivEncoder;
class IKivVideoSample;

// For a camera picture that receivers lay over a shared screen: tells with each picture where it lies and which
// part of it is the person. Its user holds the encoder lock.
class CImmersiveMask {
public:
    explicit CImmersiveMask(const KivSourceSettings& source) : m_source(source) {}

    void Open();
    void Enable(bool on) {
        m_enabled = on;
        m_position = {};
    }
    void SetPosition(const KivOverlapPosition& position);  // any side of 0 or less: nowhere
    // The mask lies on the delivered picture; copies have none.
    void Attach(IKivVideoSample* delivered, IKivEncoder& encoder);

private:
    struct Deleter {
        void operator()(kivLjbig2::ikiv_jbig2Enc* coder) const;
    };

    const KivSourceSettings& m_source;
    bool m_enabled = false;
    KivOverlapPosition m_position{};
    std::optional<CodecImmersivePosition> m_told;  // with the last mask
    std::unique_ptr<kivLjbig2::ikiv_jbig2Enc, Deleter> m_coder;
    std::vector<uint8_t> m_pixels;
    std::vector<uint8_t> m_stream;
    bool m_missing_told = false;
    uint64_t m_last_log = 0;  // ms
};

}  // namespace torva
