/*
 * Copies, frees and compares media types, whose format block and pUnk reference belong to the
 * struct. FreeMediaType releases the contents, DeleteMediaType the CoTaskMemAlloc memory of the
 * struct as well. CMediaType builds its assignment on these.
 */
#include <cstring>

#include "streams.h"

// Overwrites target without freeing it, so anything it owned must be released first.
HRESULT CopyMediaType(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source) {
    *target = *source;
    // Cleared at once, so a failed copy never shares the source's block, which would then be freed
    // twice.
    target->pbFormat = nullptr;
    if (target->pUnk) target->pUnk->AddRef();
    if (source->cbFormat == 0 || !source->pbFormat) {
        target->cbFormat = 0;
        return S_OK;
    }
    target->pbFormat = static_cast<BYTE*>(CoTaskMemAlloc(source->cbFormat));
    if (!target->pbFormat) {
        target->cbFormat = 0;
        return E_OUTOFMEMORY;
    }
    std::memcpy(target->pbFormat, source->pbFormat, source->cbFormat);
    return S_OK;
}

void FreeMediaType(AM_MEDIA_TYPE& type) {
    CoTaskMemFree(type.pbFormat);
    if (type.pUnk) type.pUnk->Release();
    type.cbFormat = 0;
    type.pbFormat = nullptr;
    type.pUnk = nullptr;
}

AM_MEDIA_TYPE* CreateMediaType(const AM_MEDIA_TYPE* source) {
    auto* type = static_cast<AM_MEDIA_TYPE*>(CoTaskMemAlloc(sizeof(AM_MEDIA_TYPE)));
    if (!type || SUCCEEDED(CopyMediaType(type, source))) return type;
    DeleteMediaType(type);
    return nullptr;
}

void DeleteMediaType(AM_MEDIA_TYPE* type) {
    if (!type) return;
    FreeMediaType(*type);
    CoTaskMemFree(type);
}

CMediaType& CMediaType::operator=(const CMediaType& other) {
    // Freeing first would destroy the source of a self-assignment.
    if (this != &other) {
        FreeMediaType(*this);
        CopyMediaType(this, &other);
    }
    return *this;
}

bool CMediaType::operator==(const CMediaType& other) const {
    // pUnk and the sample sizes take no part.
    return majortype == other.majortype && subtype == other.subtype && formattype == other.formattype &&
           cbFormat == other.cbFormat &&
           (cbFormat == 0 || std::memcmp(pbFormat, other.pbFormat, cbFormat) == 0);
}
