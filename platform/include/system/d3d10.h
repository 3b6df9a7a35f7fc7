#pragma once

// Of Direct3D 10 alone what Direct3D 11's devices still answer to.

#include "objbase.h"

// Lets several threads use a device context at once.
struct ID3D10Multithread : IUnknown {
    virtual BOOL SetMultithreadProtected(BOOL on) = 0;  // gives what it was before

protected:
    ~ID3D10Multithread() = default;
};
inline constexpr IID IID_ID3D10Multithread{
    0x9B7E4E00, 0x342C, 0x4106, {0xA1, 0x9F, 0x4F, 0x27, 0x04, 0xF6, 0x89, 0xF0}};
