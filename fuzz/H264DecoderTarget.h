#pragma once

// What the libFuzzer target of the engine's H.264 decoder runs, and the plain tests with its corpus.

#include <algorithm>
#include <span>

#include "KivVideoDecoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

namespace KivFuzz {

// The first byte chooses the kind of stream and the pictures' type; then access units, each behind its length
// in two bytes.
inline void DecodeH264(std::span<const uint8_t> data) {
    static constexpr uint32_t kTypes[] = {zel::ZelI420, zel::ZelNV12, zel::ZelRGB24, torva::kKivParseOnly};
    if (data.empty()) return;
    const auto allocator = kivtest::MakeAllocator();
    kivtest::SilentDecoderSink sink;
    const KivPtr<torva::IKivDecoder> decoder =
        KivAdopt(torva::KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
            kTypes[data[0] >> 1 & 3], data[0] & 1, 0, &sink, allocator.Get(), 0));
    data = data.subspan(1);
    for (uint32_t time = 0; data.size() > 2; time += 33) {
        const size_t size = std::min<size_t>(data[0] << 8 | data[1], data.size() - 2);
        uint8_t picture_out = 0;
        decoder->DecodeFrame(time, data.data() + 2, static_cast<int32_t>(size), &picture_out, 1);
        data = data.subspan(2 + size);
    }
}

}  // namespace KivFuzz
