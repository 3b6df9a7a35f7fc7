/*
 * Declares the part of Direct3D 11 that makes textures, buffers, shaders and states and draws with
 * them. A device creates the objects from description records; the context binds them, copies
 * between them and draws. Views stand between the two: a texture is read through a shader resource
 * view and drawn to through a render target view. The context's calls mostly return nothing, so
 * failures show up when objects are created, in Map or in GetDeviceRemovedReason.
 */
#pragma once

// Direct3D 11: textures and other memory of a graphics adapter, and the programs that draw there.

#include "dxgi.h"

using UINT8 = uint8_t;
using FLOAT = float;

// With an adapter given, D3D11CreateDevice wants UNKNOWN; HARDWARE goes with a null adapter.
enum D3D_DRIVER_TYPE { D3D_DRIVER_TYPE_UNKNOWN = 0, D3D_DRIVER_TYPE_HARDWARE = 1 };
enum D3D_FEATURE_LEVEL {
    D3D_FEATURE_LEVEL_9_1 = 0x9100,
    D3D_FEATURE_LEVEL_9_2 = 0x9200,
    D3D_FEATURE_LEVEL_9_3 = 0x9300,
    D3D_FEATURE_LEVEL_10_0 = 0xA000,
    D3D_FEATURE_LEVEL_10_1 = 0xA100,
    D3D_FEATURE_LEVEL_11_0 = 0xB000,
    D3D_FEATURE_LEVEL_11_1 = 0xB100,
};
enum D3D11_CREATE_DEVICE_FLAG { D3D11_CREATE_DEVICE_VIDEO_SUPPORT = 0x800 };
constexpr UINT D3D11_SDK_VERSION = 7;

// IMMUTABLE needs its contents at creation, as nothing can write to it later. STAGING is memory
// for Map and can't be bound to the pipeline, so its bind flags must be 0; pixels get from there
// to a DEFAULT texture by a copy.
enum D3D11_USAGE { D3D11_USAGE_DEFAULT = 0, D3D11_USAGE_IMMUTABLE = 1, D3D11_USAGE_STAGING = 3 };
// Flags that can be joined: a texture that is drawn to and then read by a shader has 0x20 | 0x8 =
// 0x28. A view can only be made for a use that was named here.
enum D3D11_BIND_FLAG {
    D3D11_BIND_VERTEX_BUFFER = 0x1,
    D3D11_BIND_SHADER_RESOURCE = 0x8,
    D3D11_BIND_RENDER_TARGET = 0x20,
    D3D11_BIND_DEPTH_STENCIL = 0x40,
};
// Map for reading needs READ here and Map for writing needs WRITE; the numbers differ from those
// of D3D11_MAP.
enum D3D11_CPU_ACCESS_FLAG { D3D11_CPU_ACCESS_WRITE = 0x10000, D3D11_CPU_ACCESS_READ = 0x20000 };
// Lets another device open the texture through a handle, such as the one that Direct3D 9Ex's
// CreateTexture takes.
enum D3D11_RESOURCE_MISC_FLAG { D3D11_RESOURCE_MISC_SHARED = 0x2 };

// MipLevels 0 asks for the whole chain down to 1 by 1, so a plain picture needs 1. Subresources
// are numbered level + slice * MipLevels: with 3 levels, level 1 of slice 2 is number 7.
struct D3D11_TEXTURE2D_DESC {
    UINT Width;
    UINT Height;
    UINT MipLevels;
    UINT ArraySize;
    DXGI_FORMAT Format;
    DXGI_SAMPLE_DESC SampleDesc;
    D3D11_USAGE Usage;
    UINT BindFlags;
    UINT CPUAccessFlags;
    UINT MiscFlags;
};
struct D3D11_BUFFER_DESC {
    UINT ByteWidth;
    D3D11_USAGE Usage;
    UINT BindFlags;
    UINT CPUAccessFlags;
    UINT MiscFlags;
    UINT StructureByteStride;
};
// An array of these has one entry for each subresource. Buffers have no rows and ignore both
// pitches.
struct D3D11_SUBRESOURCE_DATA {
    const void* pSysMem;
    UINT SysMemPitch;
    UINT SysMemSlicePitch;
};
// Right, bottom and back lie just outside the box. A whole picture of 640 by 480 is 0, 0, 0, 640,
// 480, 1; with back 0 the box would be empty and nothing would be copied.
struct D3D11_BOX {
    UINT left;
    UINT top;
    UINT front;
    UINT right;
    UINT bottom;
    UINT back;
};

enum D3D11_MAP { D3D11_MAP_READ = 1, D3D11_MAP_WRITE = 2, D3D11_MAP_READ_WRITE = 3 };
// Makes Map fail at once instead of waiting while the adapter still works on the resource.
enum D3D11_MAP_FLAG { D3D11_MAP_FLAG_DO_NOT_WAIT = 0x100000 };
// RowPitch may be larger than the pixels of a row, so copy row by row: 100 pixels of 4 bytes fill
// 400 bytes, but the next row starts RowPitch bytes on. The pointer holds until Unmap.
struct D3D11_MAPPED_SUBRESOURCE {
    void* pData;
    UINT RowPitch;
    UINT DepthPitch;
};

enum D3D_SRV_DIMENSION { D3D_SRV_DIMENSION_TEXTURE2D = 4 };
using D3D11_SRV_DIMENSION = D3D_SRV_DIMENSION;
constexpr D3D11_SRV_DIMENSION D3D11_SRV_DIMENSION_TEXTURE2D = D3D_SRV_DIMENSION_TEXTURE2D;
// MipLevels counts from MostDetailedMip on; the highest UINT value takes all that are left.
struct D3D11_TEX2D_SRV {
    UINT MostDetailedMip;
    UINT MipLevels;
};
struct D3D11_SHADER_RESOURCE_VIEW_DESC {
    DXGI_FORMAT Format;  // parts of a picture whose planes or pixels lie together have formats of their own
    D3D11_SRV_DIMENSION ViewDimension;
    // The reserved array fixes the union at 16 bytes.
    union {
        D3D11_TEX2D_SRV Texture2D;
        UINT reserved[4];
    };
};
// An incomplete type can be passed by pointer but not filled in; a null pointer makes a view of
// the resource in its own format.
struct D3D11_RENDER_TARGET_VIEW_DESC;
struct D3D11_DEPTH_STENCIL_VIEW_DESC;

enum D3D11_INPUT_CLASSIFICATION { D3D11_INPUT_PER_VERTEX_DATA = 0 };
// SemanticName and SemanticIndex must match an input of the vertex shader. AlignedByteOffset
// counts from the start of a vertex: after a position of two floats the next element is at 8.
// InstanceDataStepRate must be 0 for data per vertex.
struct D3D11_INPUT_ELEMENT_DESC {
    LPCSTR SemanticName;
    UINT SemanticIndex;
    DXGI_FORMAT Format;
    UINT InputSlot;
    UINT AlignedByteOffset;
    D3D11_INPUT_CLASSIFICATION InputSlotClass;
    UINT InstanceDataStepRate;
};

// Linear filtering has a bit each for shrinking, enlarging and mipmaps: 0x10 | 0x4 | 0x1 = 0x15.
enum D3D11_FILTER { D3D11_FILTER_MIN_MAG_MIP_POINT = 0, D3D11_FILTER_MIN_MAG_MIP_LINEAR = 0x15 };
enum D3D11_TEXTURE_ADDRESS_MODE { D3D11_TEXTURE_ADDRESS_WRAP = 1, D3D11_TEXTURE_ADDRESS_CLAMP = 3 };
enum D3D11_COMPARISON_FUNC { D3D11_COMPARISON_NEVER = 1 };
constexpr FLOAT D3D11_FLOAT32_MAX = 3.402823466e+38f;
// The address modes have no value 0, so AddressW must be set too, though a 2D texture is sampled
// by two coordinates. MaxLOD 0 would hold sampling at the largest level; D3D11_FLOAT32_MAX leaves
// it open.
struct D3D11_SAMPLER_DESC {
    D3D11_FILTER Filter;
    D3D11_TEXTURE_ADDRESS_MODE AddressU;
    D3D11_TEXTURE_ADDRESS_MODE AddressV;
    D3D11_TEXTURE_ADDRESS_MODE AddressW;
    FLOAT MipLODBias;
    UINT MaxAnisotropy;
    D3D11_COMPARISON_FUNC ComparisonFunc;
    FLOAT BorderColor[4];
    FLOAT MinLOD;
    FLOAT MaxLOD;
};

enum D3D11_BLEND {
    D3D11_BLEND_ZERO = 1,
    D3D11_BLEND_ONE = 2,
    D3D11_BLEND_SRC_ALPHA = 5,
    D3D11_BLEND_INV_SRC_ALPHA = 6,
};
enum D3D11_BLEND_OP { D3D11_BLEND_OP_ADD = 1 };
enum D3D11_COLOR_WRITE_ENABLE { D3D11_COLOR_WRITE_ENABLE_ALL = 15 };
struct D3D11_RENDER_TARGET_BLEND_DESC {
    BOOL BlendEnable;
    D3D11_BLEND SrcBlend;
    D3D11_BLEND DestBlend;
    D3D11_BLEND_OP BlendOp;
    D3D11_BLEND SrcBlendAlpha;
    D3D11_BLEND DestBlendAlpha;
    D3D11_BLEND_OP BlendOpAlpha;
    UINT8 RenderTargetWriteMask;
};
// Unless IndependentBlendEnable is set, RenderTarget[0] holds for all targets and the other seven
// are ignored.
struct D3D11_BLEND_DESC {
    BOOL AlphaToCoverageEnable;
    BOOL IndependentBlendEnable;
    D3D11_RENDER_TARGET_BLEND_DESC RenderTarget[8];
};

// Maps -1 to 1 of the shader's output to pixels, with y pointing up there and down here: at Width
// 640, x = 0 lands on TopLeftX + 320. Unlike in Direct3D 9, pixel centres lie at halves.
struct D3D11_VIEWPORT {
    FLOAT TopLeftX;
    FLOAT TopLeftY;
    FLOAT Width;
    FLOAT Height;
    FLOAT MinDepth;
    FLOAT MaxDepth;
};
// Three vertices for each triangle and none shared, so a rectangle takes 6.
enum D3D_PRIMITIVE_TOPOLOGY { D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST = 4 };
using D3D11_PRIMITIVE_TOPOLOGY = D3D_PRIMITIVE_TOPOLOGY;
constexpr D3D11_PRIMITIVE_TOPOLOGY D3D11_PRIMITIVE_TOPOLOGY_TRIANGLELIST = D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
enum D3D11_CLEAR_FLAG { D3D11_CLEAR_DEPTH = 1, D3D11_CLEAR_STENCIL = 2 };

// What a device makes.
struct ID3D11DeviceChild : IUnknown {
protected:
    ~ID3D11DeviceChild() = default;
};
struct ID3D11Resource : ID3D11DeviceChild {
protected:
    ~ID3D11Resource() = default;
};
struct ID3D11Buffer : ID3D11Resource {
protected:
    ~ID3D11Buffer() = default;
};
struct ID3D11Texture2D : ID3D11Resource {
    virtual void GetDesc(D3D11_TEXTURE2D_DESC* description) = 0;

protected:
    ~ID3D11Texture2D() = default;
};
inline constexpr IID IID_ID3D11Texture2D{
    0x6F15AAF2, 0xD208, 0x4E89, {0x9A, 0xB4, 0x48, 0x95, 0x35, 0xD3, 0x4F, 0x9C}};
struct ID3D11ShaderResourceView : ID3D11DeviceChild {
protected:
    ~ID3D11ShaderResourceView() = default;
};
struct ID3D11RenderTargetView : ID3D11DeviceChild {
protected:
    ~ID3D11RenderTargetView() = default;
};
struct ID3D11DepthStencilView : ID3D11DeviceChild {
protected:
    ~ID3D11DepthStencilView() = default;
};
struct ID3D11InputLayout : ID3D11DeviceChild {
protected:
    ~ID3D11InputLayout() = default;
};
struct ID3D11VertexShader : ID3D11DeviceChild {
protected:
    ~ID3D11VertexShader() = default;
};
struct ID3D11PixelShader : ID3D11DeviceChild {
protected:
    ~ID3D11PixelShader() = default;
};
struct ID3D11SamplerState : ID3D11DeviceChild {
protected:
    ~ID3D11SamplerState() = default;
};
struct ID3D11BlendState : ID3D11DeviceChild {
protected:
    ~ID3D11BlendState() = default;
};
struct ID3D11ClassInstance;
struct ID3D11ClassLinkage;

// One thread at a time. What is bound stays referenced until something else takes its place.
struct ID3D11DeviceContext : ID3D11DeviceChild {
    // `views` must point to `count` entries; null entries unbind. A texture can't be read and
    // drawn to at once, so unbind its view here before making it a render target.
    virtual void PSSetShaderResources(UINT first, UINT count, ID3D11ShaderResourceView* const* views) = 0;
    virtual void PSSetShader(ID3D11PixelShader* shader, ID3D11ClassInstance* const* instances, UINT count) = 0;
    virtual void PSSetSamplers(UINT first, UINT count, ID3D11SamplerState* const* samplers) = 0;
    virtual void VSSetShader(ID3D11VertexShader* shader, ID3D11ClassInstance* const* instances, UINT count) = 0;
    virtual void Draw(UINT vertices, UINT first) = 0;
    // Reading waits until the copies and draws queued for the resource are done, unless the flags
    // forbid waiting.
    virtual HRESULT Map(ID3D11Resource* resource, UINT subresource, D3D11_MAP access, UINT flags,
                        D3D11_MAPPED_SUBRESOURCE* mapped) = 0;
    virtual void Unmap(ID3D11Resource* resource, UINT subresource) = 0;
    virtual void IASetInputLayout(ID3D11InputLayout* layout) = 0;
    virtual void IASetVertexBuffers(UINT first, UINT count, ID3D11Buffer* const* buffers, const UINT* strides,
                                    const UINT* offsets) = 0;
    virtual void IASetPrimitiveTopology(D3D11_PRIMITIVE_TOPOLOGY topology) = 0;
    virtual void OMSetRenderTargets(UINT count, ID3D11RenderTargetView* const* views,
                                    ID3D11DepthStencilView* depth) = 0;
    // A null state means no blending. The mask has a bit for each sample, so 0xFFFFFFFF is the
    // usual value and 0 draws nothing.
    virtual void OMSetBlendState(ID3D11BlendState* state, const FLOAT* factor, UINT sample_mask) = 0;
    virtual void RSSetViewports(UINT count, const D3D11_VIEWPORT* viewports) = 0;
    // Copies without stretching or converting; x, y and z say where the box's corner goes. A null
    // box takes the whole subresource.
    virtual void CopySubresourceRegion(ID3D11Resource* target, UINT target_subresource, UINT x, UINT y, UINT z,
                                       ID3D11Resource* source, UINT source_subresource,
                                       const D3D11_BOX* box) = 0;
    virtual void UpdateSubresource(ID3D11Resource* target, UINT subresource, const D3D11_BOX* box,
                                   const void* data, UINT row_pitch, UINT depth_pitch) = 0;
    virtual void ClearRenderTargetView(ID3D11RenderTargetView* view, const FLOAT* color) = 0;
    virtual void ClearDepthStencilView(ID3D11DepthStencilView* view, UINT flags, FLOAT depth,
                                       UINT8 stencil) = 0;
    // Unbinds everything and thereby drops the references that bindings hold, for instance before
    // a swap chain's buffers are resized.
    virtual void ClearState() = 0;

protected:
    ~ID3D11DeviceContext() = default;
};

// Any thread may call it.
struct ID3D11Device : IUnknown {
    virtual HRESULT CreateBuffer(const D3D11_BUFFER_DESC* description, const D3D11_SUBRESOURCE_DATA* data,
                                 ID3D11Buffer** buffer) = 0;
    virtual HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC* description, const D3D11_SUBRESOURCE_DATA* data,
                                    ID3D11Texture2D** texture) = 0;
    virtual HRESULT CreateShaderResourceView(ID3D11Resource* resource,
                                             const D3D11_SHADER_RESOURCE_VIEW_DESC* description,
                                             ID3D11ShaderResourceView** view) = 0;
    virtual HRESULT CreateRenderTargetView(ID3D11Resource* resource,
                                           const D3D11_RENDER_TARGET_VIEW_DESC* description,
                                           ID3D11RenderTargetView** view) = 0;
    virtual HRESULT CreateDepthStencilView(ID3D11Resource* resource,
                                           const D3D11_DEPTH_STENCIL_VIEW_DESC* description,
                                           ID3D11DepthStencilView** view) = 0;
    // The code is that of the compiled vertex shader, against whose inputs the elements are
    // checked.
    virtual HRESULT CreateInputLayout(const D3D11_INPUT_ELEMENT_DESC* elements, UINT count, const void* code,
                                      SIZE_T size, ID3D11InputLayout** layout) = 0;
    virtual HRESULT CreateVertexShader(const void* code, SIZE_T size, ID3D11ClassLinkage* linkage,
                                       ID3D11VertexShader** shader) = 0;
    virtual HRESULT CreatePixelShader(const void* code, SIZE_T size, ID3D11ClassLinkage* linkage,
                                      ID3D11PixelShader** shader) = 0;
    virtual HRESULT CreateBlendState(const D3D11_BLEND_DESC* description, ID3D11BlendState** state) = 0;
    virtual HRESULT CreateSamplerState(const D3D11_SAMPLER_DESC* description, ID3D11SamplerState** state) = 0;
    // Once this is a failure, the device stays unusable and everything it made has to be created
    // anew on another.
    virtual HRESULT GetDeviceRemovedReason() = 0;  // S_OK: it is still there

protected:
    ~ID3D11Device() = default;
};

// Level and context may be null.
HRESULT D3D11CreateDevice(IDXGIAdapter* adapter, D3D_DRIVER_TYPE type, HMODULE software, UINT flags,
                          const D3D_FEATURE_LEVEL* levels, UINT level_count, UINT version,
                          ID3D11Device** device, D3D_FEATURE_LEVEL* level, ID3D11DeviceContext** context);
