#include "KivAV1Libraries.h"

namespace torva {

CKivSharedModule& KivAV1DecodeModule() {
    static auto& module =
        *new CKivSharedModule("libdav1d.dll", "CKivModule  Init decode Module g_pAV1DecodeModule is");
    return module;
}

CKivSharedModule& KivAV1EncodeModule() {
    static auto& module =
        *new CKivSharedModule("libqorenc.dll", "CKivModule InitAV1EncodeModule: pEncModule is ");
    return module;
}

}  // namespace torva
