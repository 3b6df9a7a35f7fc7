#include "KivCodecTrace.h"

#include "CKivCodecTraceSink.h"
#include "KivMediaUtil.h"

namespace torva {
namespace {

void TraceWithSpeaker(void* context, uint32_t level_bit, const char* text) {
    if (!context) return KivH264Trace(nullptr, level_bit, text);
    const auto& speaker = *static_cast<const KivSpeaker*>(context);
    KivLogTag(CKivCodecTraceSink::MapTraceLevel(static_cast<int32_t>(level_bit)), "brov", text, ",",
              speaker.identity.IdentityToString(), ",this=", speaker.object);
}

template <class Codec>
KivCodecTraceResult HookUp(Codec& codec, const KivSpeaker* speaker, int32_t callback_option,
                           int32_t context_option, int32_t level_option) {
    const CodecTraceCallback callback = speaker ? TraceWithSpeaker : KivH264Trace;
    const uint32_t level = KivGetTraceLevelFromConfig(0);
    // The context first: the codec may speak as soon as it has the callback.
    int32_t sink = speaker ? codec.SetParam(context_option, speaker) : 0;
    if (sink == 0) sink = codec.SetParam(callback_option, &callback);
    return {sink, codec.SetParam(level_option, &level)};
}

}  // namespace

KivCodecTraceResult KivTraceCodec(CodecEncoder& codec, const KivSpeaker* speaker) {
    return HookUp(codec, speaker, ENCODER_OPTION_TRACE_CALLBACK, ENCODER_OPTION_EXTERNAL_TRACE_SINK,
                  ENCODER_OPTION_TRACE_LEVEL);
}

KivCodecTraceResult KivTraceCodec(CodecDecoder& codec, const KivSpeaker* speaker) {
    return HookUp(codec, speaker, DECODER_OPTION_TRACE_CALLBACK, DECODER_OPTION_EXTERNAL_TRACE_THIS_SINK,
                  DECODER_OPTION_TRACE_LEVEL);
}

}  // namespace torva
