#pragma once

#include <cstdint>
#include <span>

#include "CKivModuleUse.h"
#include "KivResult.h"
#include "qorenc.h"

namespace torva {

// The AV1 encoder library and, once it is made, one encoder of it. Run may be called on any thread while a
// picture is coded; the owner serialises everything else.
class CKivAV1Library {
public:
    CKivAV1Library();
    ~CKivAV1Library() { Unload(); }

    KivResult Load();  // ZEL_E_OUTOFMEMORY: no module. ZEL_E_FAIL: no library, or one that lacks a function
    void Unload();

    // Makes an encoder and presets the parameters. After a failure there is none.
    KivResult CreateEncoder(const AV1CallbackBlock& callbacks, AV1ParamBlock& params, const void* owner);
    void DestroyEncoder();
    bool HasEncoder() const { return m_encoder != nullptr; }

    int32_t Encode(const AV1ParamBlock& params) { return av1_encoder_encode(m_encoder, &params); }
    int32_t Run();  // does one job to its end
    int32_t AddMetadata(uint32_t flag, uint32_t type, std::span<const uint8_t> payload) {
        return av1_encoder_add_private_metadata(m_encoder, flag, type, payload.data(), payload.size());
    }
    const AV1StatsRecord* GetStatistics() { return av1_encoder_get_stats(m_encoder); }
    const char* GetText() const { return m_text; }

private:
    bool FindFunctions();

    CKivModuleUse m_module;
    AV1Encoder* m_encoder = nullptr;
    char m_text[17]{};  // as the library told it, with an end

    // The library's functions, under their own names.
    decltype(&::av1_init_lib) av1_init_lib = nullptr;
    decltype(&::av1_encoder_make_default_encode_params) av1_encoder_make_default_encode_params = nullptr;
    decltype(&::av1_encoder_create) av1_encoder_create = nullptr;
    decltype(&::av1_encoder_encode) av1_encoder_encode = nullptr;
    decltype(&::av1_encoder_run) av1_encoder_run = nullptr;
    decltype(&::av1_encoder_destroy) av1_encoder_destroy = nullptr;
    decltype(&::av1_encoder_get_stats) av1_encoder_get_stats = nullptr;
    decltype(&::av1_encoder_add_private_metadata) av1_encoder_add_private_metadata = nullptr;
    decltype(&::av1_encoder_test_make_default_control_params) av1_encoder_test_make_default_control_params =
        nullptr;
};

}  // namespace torva
