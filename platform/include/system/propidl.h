#pragma once

// A value of one of many kinds, as files' metadata and positions in media come. Here: plain numbers alone.

#include "objbase.h"

constexpr VARTYPE VT_BOOL = 11;
constexpr VARTYPE VT_UI1 = 17;
constexpr VARTYPE VT_UI2 = 18;
constexpr VARTYPE VT_I8 = 20;

using VARIANT_BOOL = int16_t;
constexpr VARIANT_BOOL VARIANT_TRUE = -1;
constexpr VARIANT_BOOL VARIANT_FALSE = 0;

struct PROPVARIANT {
    VARTYPE vt;
    WORD wReserved1;
    WORD wReserved2;
    WORD wReserved3;
    union {
        BYTE bVal;
        WORD uiVal;
        VARIANT_BOOL boolVal;
        LARGE_INTEGER hVal;
        void* reserved[2];
    };
};
static_assert(sizeof(PROPVARIANT) == 24);
using REFPROPVARIANT = const PROPVARIANT&;
HRESULT PropVariantClear(PROPVARIANT* value);
