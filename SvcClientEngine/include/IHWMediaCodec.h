#pragma once

namespace zel {
class IHWMediaCodec;
class IHWMediaCodecSink;
}  // namespace zel

// Makes a hardware decoder of the host's, which gives its pictures to the sink. *out stays null when there is
// none for that codec.
using HWMediaCodecFactory = void (*)(const char* codec, zel::IHWMediaCodec** out, zel::IHWMediaCodecSink* sink);
