#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "KivVideoReceivingBuffer.h"
#include "KoTime.h"

// A buffer whose frames go to a function.
struct BufferSink final : torva::IKivVideoReceivingBufferSink {
    using Function = std::function<bool(torva::KivVideoReceivingBuffer&, torva::CEncodedFrame&)>;

    explicit BufferSink(Function function) : on_frame(std::move(function)) {}
    bool OnFrameReady(torva::KivVideoReceivingBuffer& buffer, torva::CEncodedFrame& frame) override {
        return on_frame(buffer, frame);
    }
    Function on_frame;
};

inline std::shared_ptr<torva::KivVideoReceivingBuffer> MakeBuffer(BufferSink::Function on_frame,
                                                                  bool synchronous = false) {
    auto buffer = std::make_shared<torva::KivVideoReceivingBuffer>(
        false, std::make_shared<BufferSink>(std::move(on_frame)));
    buffer->Init(synchronous);
    return buffer;
}

// An H.264 slice that other pictures refer to, which ends its frame.
constexpr char kSlice[] = "\x61slice";

inline torva::KivPacketNode MakeUnit(uint32_t rtp_time_stamp, std::string_view bytes = kSlice,
                                     bool end_of_frame = true) {
    torva::KivPacketNode node;
    node.data = reinterpret_cast<const uint8_t*>(bytes.data());
    node.length = static_cast<uint32_t>(bytes.size());
    node.end_of_frame = end_of_frame;
    node.frame.rtp_time_stamp = rtp_time_stamp;
    node.frame.arrival_time = static_cast<uint32_t>(KivNowMs());
    return node;
}
