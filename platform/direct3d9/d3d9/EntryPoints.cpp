/*
 * Checks the caller's SDK version, then leaves the making of the object to KivDirect3D9.h.
 */
#include "KivDirect3D9.h"

IDirect3D9* Direct3DCreate9(UINT version) {
    return version == D3D_SDK_VERSION ? KivCreateDirect3D9() : nullptr;
}

HRESULT Direct3DCreate9Ex(UINT version, IDirect3D9Ex** object) {
    *object = nullptr;
    return version == D3D_SDK_VERSION ? KivCreateDirect3D9Ex(object) : D3DERR_NOTAVAILABLE;
}
