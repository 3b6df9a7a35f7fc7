#include "KivAV1Libraries.h"

#include "KivLasting.h"

namespace torva {

CKivSharedModule& KivAV1DecodeModule() {
    static KivLasting<CKivSharedModule> module("libdav1d.dll",
                                               "CKivModule  Init decode Module g_pAV1DecodeModule is");
    return *module;
}

CKivSharedModule& KivAV1EncodeModule() {
    static KivLasting<CKivSharedModule> module("libqorenc.dll",
                                               "CKivModule InitAV1EncodeModule: pEncModule is ");
    return *module;
}

}  // namespace torva
