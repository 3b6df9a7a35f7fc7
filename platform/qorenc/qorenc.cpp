#include "qorenc.h"

#include <cstdio>
#include <exception>

#include "AV1Encoder.h"
#include "KivFaults.h"

namespace {

constexpr size_t kTextSize = 16;

// Tests order failures by the entry point's name, and no exception leaves the library.
template <class Call>
int32_t GuardCall(const char* name, Call call) {
    if (const uint32_t fault = KivTakeFault(name)) return static_cast<int32_t>(fault);
    try {
        return call();
    } catch (const std::exception&) {
        return AV1Encoder::kFailed;
    }
}

}  // namespace

extern "C" {

int32_t av1_init_lib(char* text) {
    return GuardCall("av1_init_lib", [&]() -> int32_t {
        if (text) snprintf(text, kTextSize, "aom %s", aom_codec_version_str());
        return AV1Encoder::kOk;
    });
}

int32_t av1_encoder_make_default_encode_params(AV1ParamBlock* params) {
    return GuardCall("av1_encoder_make_default_encode_params", [&]() -> int32_t {
        if (!params) return AV1Encoder::kInvalid;
        *params = {};
        params->tile_rows = params->tile_cols = 1;
        params->num_tl = params->num_sl = 1;
        params->target_bitrate[0] = 1000000;
        params->speed_setting = 5;
        return AV1Encoder::kOk;
    });
}

AV1Encoder* av1_encoder_create(const AV1CallbackBlock* callbacks, void*) {
    AV1Encoder* encoder = nullptr;
    GuardCall("av1_encoder_create", [&]() -> int32_t {
        if (!callbacks || !callbacks->free_picture || !callbacks->jobs) return AV1Encoder::kInvalid;
        encoder = new AV1Encoder(*callbacks);
        return AV1Encoder::kOk;
    });
    return encoder;
}

int32_t av1_encoder_encode(AV1Encoder* encoder, const AV1ParamBlock* params) {
    return GuardCall("av1_encoder_encode", [&]() -> int32_t {
        return encoder && params ? encoder->Encode(*params) : AV1Encoder::kInvalid;
    });
}

int32_t av1_encoder_run(AV1Encoder* encoder) {
    return encoder ? encoder->Run() : AV1Encoder::kInvalid;
}

void av1_encoder_destroy(AV1Encoder* encoder) {
    delete encoder;
}

const AV1StatsRecord* av1_encoder_get_stats(AV1Encoder* encoder) {
    return encoder ? &encoder->GetStatistics() : nullptr;
}

int32_t av1_encoder_add_private_metadata(AV1Encoder* encoder, uint32_t, uint32_t type, const void* data,
                                         uint64_t length) {
    return GuardCall("av1_encoder_add_private_metadata", [&]() -> int32_t {
        if (!encoder || !data || length == 0) return AV1Encoder::kInvalid;
        encoder->GetMetadata().Add(type, {static_cast<const uint8_t*>(data), length});
        return AV1Encoder::kOk;
    });
}

int32_t av1_encoder_test_make_default_control_params(void*) {
    return AV1Encoder::kInvalid;  // there are none
}

}  // extern "C"
