#pragma once

// What the libFuzzer target of hardware decoding runs, and the plain tests with its corpus.

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <span>

#include "KivProcessState.h"
#include "KivVideoDecoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"
#include "SilentMediaCodec.h"

namespace KivFuzz {

// A host's decoder that reads all it gets. Each set and access unit begins with a start code.
class ReadingCodec final : public kivtest::SilentMediaCodec {
public:
    KivResult SetParamSets(const zel::HWMediaCodecParamSets* sets) override {
        ReadSet(sets->sps, sets->sps_length);
        for (uint32_t i = 0; i < sets->pps_count; ++i) ReadSet(sets->pps[i], sets->pps_lengths[i]);
        return ZEL_S_OK;
    }
    KivResult DecodeFrame(const uint8_t* data, uint32_t length, uint32_t) override {
        Read(data, length);
        return length % 16 == 0;
    }

private:
    void ReadSet(const uint8_t* data, uint32_t length) {
        if (length > zel::kHWMediaMostSetBytes) std::abort();
        Read(data, length);
    }
    void Read(const uint8_t* data, uint32_t length) {
        if (length < 5 || data[0] != 0 || data[2] != 0 || data[3] != 1) std::abort();
        m_sum = std::accumulate(data, data + length, m_sum);
    }

    uint32_t m_sum = 0;
};

// The first byte chooses the kind of stream; then access units, each behind its length in two bytes.
inline void DecodeInHardware(std::span<const uint8_t> data) {
    if (data.empty()) return;
    torva::KivProcessState& state = torva::KivGetProcessState();
    state.hw_media_codec_factory = [](const char*, zel::IHWMediaCodec** out, zel::IHWMediaCodecSink*) {
        *out = new ReadingCodec;
    };
    const auto allocator = kivtest::MakeAllocator();
    kivtest::SilentDecoderSink sink;
    torva::IKivDecoder* decoder = torva::KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
        zel::ZelI420, data[0] & 1, 1, &sink, allocator.Get(), 1);
    state.hw_media_codec_factory = nullptr;
    data = data.subspan(1);
    for (uint32_t time = 0; data.size() > 2; time += 33) {
        const size_t size = std::min<size_t>(data[0] << 8 | data[1], data.size() - 2);
        uint8_t picture_out = 0;
        decoder->DecodeFrame(time, data.data() + 2, static_cast<int32_t>(size), &picture_out, 1);
        data = data.subspan(2 + size);
    }
    torva::KivVideoDecoderFactory::GetInstance()->ReleaseVideoDecoder(&decoder);
}

}  // namespace KivFuzz
