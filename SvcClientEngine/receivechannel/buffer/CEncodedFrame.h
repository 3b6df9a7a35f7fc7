#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "KivPacketNode.h"

namespace torva {

// Where a unit lies in the bytes of its frame, start code included.
struct CEncodedLayer {
    uint32_t offset;
    uint32_t length;
    bool end_of_frame;
};

// The units of one picture, back to back, each behind a start code. Used for one frame after the other, so that
// its memory grows to what the stream needs and stays.
class CEncodedFrame {
public:
    static constexpr std::array<uint8_t, 4> kStartCode{0, 0, 0, 1};
    static constexpr size_t kMostLayers = 1280;
    using Bytes = std::span<const uint8_t>;

    // Of the first unit, with the rotation and the key-frame flag of whichever unit carries them.
    const KivFrameInfo& GetInfo() const { return m_info; }
    // All units in one piece, as H.264 decoders take them.
    Bytes GetBytes() const { return m_bytes; }
    // Empty: the frame was given up, and only keeps its place until the next one begins.
    const std::vector<CEncodedLayer>& GetLayers() const { return m_layers; }
    Bytes GetBytes(const CEncodedLayer& layer) const { return GetBytes().subspan(layer.offset, layer.length); }
    Bytes GetPayload(const CEncodedLayer& layer) const { return GetBytes(layer).subspan(kStartCode.size()); }
    bool IsComplete() const { return !m_layers.empty() && m_layers.back().end_of_frame; }
    bool IsReference() const;  // later frames may depend on it

    // What the sink notes while it holds the frame back.
    struct Wait {
        std::optional<uint32_t> play_time;
        uint32_t logged = 0;  // ms of waiting that a log line told of
    };
    Wait wait;

    // The rest is for the buffer. A new frame is empty, and one that ends has to be cleared.
    void Begin(const KivFrameInfo& info);
    // Copies the unit. A frame whose next unit has no room is given up and takes no more.
    void PushLayer(const KivPacketNode& node, uint64_t room);
    void Clear();

private:
    void ReadNalHeader(Bytes unit);

    KivFrameInfo m_info;
    std::vector<uint8_t> m_bytes;
    std::vector<CEncodedLayer> m_layers;
    uint8_t m_nal_ref_idc = 3;  // of the latest slice
    bool m_given_up = false;
};

}  // namespace torva
