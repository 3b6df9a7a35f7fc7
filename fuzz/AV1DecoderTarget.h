#pragma once

// What the libFuzzer target of the engine's AV1 decoder runs, and the plain tests with its corpus.

#include <algorithm>
#include <span>
#include <vector>

#include "HostPools.h"
#include "KivEncodeParam.h"
#include "KivVideoDecoderFactory.h"
#include "SilentDecoderSink.h"

namespace KivFuzz {

// The first byte chooses the pictures' type and the pool's alignment; then units, each behind its length in two
// bytes.
inline void DecodeAV1(std::span<const uint8_t> data) {
    static constexpr uint32_t kTypes[] = {zel::ZelI420, zel::ZelNV12, zel::ZelRGB24, zel::ZelYUY2};
    if (data.empty()) return;
    const KivPtr<torva::IKivVideoSampleAllocator> pool(new kivtest::LimitedPool(data[0] & 4 ? 1 : 64));
    kivtest::SilentDecoderSink sink;
    const KivPtr<torva::IKivDecoder> decoder =
        KivAdopt(torva::KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
            kTypes[data[0] & 3], torva::KIV_CODEC_AV1, 0, &sink, pool.Get(), 0));
    data = data.subspan(1);
    for (uint32_t time = 0; data.size() > 2; time += 33) {
        const size_t size = std::min<size_t>(data[0] << 8 | data[1], data.size() - 2);
        std::vector<uint8_t> unit{0, 0, 0, 1};
        unit.insert(unit.end(), data.begin() + 2, data.begin() + 2 + size);
        uint8_t picture_out = 0;
        decoder->DecodeFrame(time, unit.data(), static_cast<int32_t>(unit.size()), &picture_out, 1);
        data = data.subspan(2 + size);
    }
}

}  // namespace KivFuzz
