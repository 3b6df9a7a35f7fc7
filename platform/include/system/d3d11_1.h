#pragma once

// Direct3D 11.1's device and context. Nothing is called on them: having them says that the system is new
// enough.

#include "d3d11.h"
#include "dxgi1_2.h"

struct ID3D11Device1 : ID3D11Device {
protected:
    ~ID3D11Device1() = default;
};
inline constexpr IID IID_ID3D11Device1{
    0xA04BFB29, 0x08EF, 0x43D6, {0xA4, 0x9C, 0xA9, 0xBD, 0xBD, 0xCB, 0xE6, 0x86}};

struct ID3D11DeviceContext1 : ID3D11DeviceContext {
protected:
    ~ID3D11DeviceContext1() = default;
};
inline constexpr IID IID_ID3D11DeviceContext1{
    0xBB2C6FAA, 0xB5FB, 0x4082, {0x8E, 0x6B, 0x38, 0x8B, 0x8C, 0xFA, 0x90, 0xE1}};
