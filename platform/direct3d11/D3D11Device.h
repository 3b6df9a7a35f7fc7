/*
 * Declares the device, a factory whose creation methods leave no trace in it: they return objects
 * and keep no list of them. Besides its multithread flag the device's own members are fixed at
 * construction. The health record is shared with the context and the views, so it lives on as long
 * as one of them holds it.
 */
#pragma once

#include "D3D11Objects.h"
#include "d3d10.h"

/* Three interfaces share one object and one count. Find picks the base for each identifier, and
   IUnknown goes through ID3D11Device1. */
class D3D11Device : public CObject<ID3D11Device1, IDXGIDevice, ID3D10Multithread> {
public:
    D3D11Device(uint32_t adapter, std::shared_ptr<D3D11Health> health)
        : m_adapter(adapter), m_health(std::move(health)) {}

    /* Parents aren't offered through this general route; GetAdapter is the way to the adapter. */
    HRESULT GetParent(REFIID, void**) override { return E_NOINTERFACE; }
    HRESULT GetAdapter(IDXGIAdapter** adapter) override;

    HRESULT CreateBuffer(const D3D11_BUFFER_DESC* description, const D3D11_SUBRESOURCE_DATA* data,
                         ID3D11Buffer** buffer) override;
    HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC* description, const D3D11_SUBRESOURCE_DATA* data,
                            ID3D11Texture2D** texture) override;
    HRESULT CreateShaderResourceView(ID3D11Resource* resource,
                                     const D3D11_SHADER_RESOURCE_VIEW_DESC* description,
                                     ID3D11ShaderResourceView** view) override;
    HRESULT CreateRenderTargetView(ID3D11Resource* resource, const D3D11_RENDER_TARGET_VIEW_DESC*,
                                   ID3D11RenderTargetView** view) override;
    HRESULT CreateDepthStencilView(ID3D11Resource* resource, const D3D11_DEPTH_STENCIL_VIEW_DESC*,
                                   ID3D11DepthStencilView** view) override;
    HRESULT CreateInputLayout(const D3D11_INPUT_ELEMENT_DESC* elements, UINT count, const void* code,
                              SIZE_T size, ID3D11InputLayout** layout) override;
    HRESULT CreateVertexShader(const void* code, SIZE_T size, ID3D11ClassLinkage*,
                               ID3D11VertexShader** shader) override;
    HRESULT CreatePixelShader(const void* code, SIZE_T size, ID3D11ClassLinkage*,
                              ID3D11PixelShader** shader) override;
    HRESULT CreateBlendState(const D3D11_BLEND_DESC* description, ID3D11BlendState** state) override;
    HRESULT CreateSamplerState(const D3D11_SAMPLER_DESC* description, ID3D11SamplerState** state) override;
    /* Returns the former value. This flag is separate from the context's: setting one leaves the
       other alone, and only the context's decides whether its calls lock. */
    BOOL SetMultithreadProtected(BOOL on) override { return m_protected.exchange(on); }
    /* The answer comes from the shared record, not from state of the device's own. */
    HRESULT GetDeviceRemovedReason() override { return m_health->GetRemovedReason(); }

    /* The reference is good only while the device lives. Copy the pointer to keep the record
       longer. */
    const std::shared_ptr<D3D11Health>& GetHealth() const { return m_health; }

protected:
    void* Find(REFIID id) override;

private:
    const KivDrawingObject m_counted;
    /* A position in KivGetAdapters(), checked against its size by D3D11CreateDevice before the
       device is built. */
    const uint32_t m_adapter;
    std::atomic<BOOL> m_protected = FALSE;
    /* Its address also stands for this device when the context checks a view. */
    const std::shared_ptr<D3D11Health> m_health;
};
