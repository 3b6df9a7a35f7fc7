#include "CKivAV1Library.h"

#include "KivAV1Libraries.h"
#include "KivSpeaker.h"

namespace torva {

CKivAV1Library::CKivAV1Library() : m_module(KivAV1EncodeModule()) {}

KivResult CKivAV1Library::Load() {
    if (m_module.Acquire() != 0) return ZEL_E_OUTOFMEMORY;
    if (!FindFunctions()) {
        m_module.Release();
        return ZEL_E_FAIL;
    }
    av1_init_lib(nullptr);
    return ZEL_S_OK;
}

bool CKivAV1Library::FindFunctions() {
    return m_module.Find(av1_init_lib, "av1_init_lib") &&
           m_module.Find(av1_encoder_make_default_encode_params, "av1_encoder_make_default_encode_params") &&
           m_module.Find(av1_encoder_create, "av1_encoder_create") &&
           m_module.Find(av1_encoder_encode, "av1_encoder_encode") &&
           m_module.Find(av1_encoder_destroy, "av1_encoder_destroy") &&
           m_module.Find(av1_encoder_run, "av1_encoder_run") &&
           m_module.Find(av1_encoder_get_stats, "av1_encoder_get_stats") &&
           m_module.Find(av1_encoder_test_make_default_control_params,
                         "av1_encoder_test_make_default_control_params") &&
           m_module.Find(av1_encoder_add_private_metadata, "av1_encoder_add_private_metadata");
}

void CKivAV1Library::Unload() {
    DestroyEncoder();
    m_module.Release();
}

KivResult CKivAV1Library::CreateEncoder(const AV1CallbackBlock& callbacks, AV1ParamBlock& params,
                                        const void* owner) {
    if (av1_encoder_make_default_encode_params(&params) != 0) {
        KivLogEvery(30, 0, "CKivAV1Encoder::UpdateEncodeParam, Failed in set default AV1 encoder params",
                    KivThis{owner});
        return ZEL_E_FAIL;
    }
    if (av1_init_lib(m_text) != 0) {
        KivLogEvery(30, 0, "CKivAV1Encoder::UpdateEncodeParam, Failed in AV1 init lib", KivThis{owner});
        return ZEL_E_FAIL;
    }
    m_encoder = av1_encoder_create(&callbacks, nullptr);
    if (!m_encoder) {
        KivLogEvery(30, 0, "CKivAV1Encoder::UpdateEncodeParam, Failed in create AV1 encoder", KivThis{owner});
        return ZEL_E_FAIL;
    }
    return ZEL_S_OK;
}

int32_t CKivAV1Library::Run() {
    int32_t result = AV1_RUN_AGAIN;
    while (result == AV1_RUN_AGAIN) result = av1_encoder_run(m_encoder);
    return result;
}

void CKivAV1Library::DestroyEncoder() {
    if (m_encoder) av1_encoder_destroy(std::exchange(m_encoder, nullptr));
}

}  // namespace torva
