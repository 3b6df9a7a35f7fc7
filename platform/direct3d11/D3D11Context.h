/*
 * Declares the immediate context: one set of pipeline bindings, a lock that callers may switch on,
 * and the health record it shares with its device. Methods pass through Enter() before they read
 * or change the bindings, and Draw hands the work on to D3D11Pipeline.
 */
#pragma once

#include <mutex>

#include "D3D11Pipeline.h"
#include "d3d10.h"

// Callers reach the lock switch through ID3D10Multithread and all else through the context
// interface; both lead to this one object and its one count.
class D3D11Context : public CObject<ID3D11DeviceContext1, ID3D10Multithread> {
public:
    explicit D3D11Context(std::shared_ptr<D3D11Health> health) : m_health(std::move(health)) {}

    // Swaps and returns the former setting in one atomic step. Only calls that enter afterwards
    // take the lock, so switch it on before a second thread starts using the context.
    BOOL SetMultithreadProtected(BOOL on) override { return m_protected.exchange(on); }

    void PSSetShaderResources(UINT first, UINT count, ID3D11ShaderResourceView* const* views) override;
    void PSSetShader(ID3D11PixelShader* shader, ID3D11ClassInstance* const*, UINT) override;
    void PSSetSamplers(UINT first, UINT count, ID3D11SamplerState* const* samplers) override;
    void VSSetShader(ID3D11VertexShader* shader, ID3D11ClassInstance* const*, UINT) override;
    void Draw(UINT vertices, UINT first) override;
    HRESULT Map(ID3D11Resource* resource, UINT subresource, D3D11_MAP access, UINT flags,
                D3D11_MAPPED_SUBRESOURCE* mapped) override;
    void Unmap(ID3D11Resource* resource, UINT subresource) override;
    void IASetInputLayout(ID3D11InputLayout* layout) override;
    void IASetVertexBuffers(UINT first, UINT count, ID3D11Buffer* const* buffers, const UINT* strides,
                            const UINT* offsets) override;
    void IASetPrimitiveTopology(D3D11_PRIMITIVE_TOPOLOGY topology) override;
    void OMSetRenderTargets(UINT count, ID3D11RenderTargetView* const* views,
                            ID3D11DepthStencilView* depth) override;
    void OMSetBlendState(ID3D11BlendState* state, const FLOAT* factor, UINT sample_mask) override;
    void RSSetViewports(UINT count, const D3D11_VIEWPORT* viewports) override;
    void CopySubresourceRegion(ID3D11Resource* target, UINT target_subresource, UINT x, UINT y, UINT z,
                               ID3D11Resource* source, UINT source_subresource, const D3D11_BOX* box) override;
    void UpdateSubresource(ID3D11Resource* target, UINT subresource, const D3D11_BOX* box, const void* data,
                           UINT row_pitch, UINT depth_pitch) override;
    void ClearRenderTargetView(ID3D11RenderTargetView* view, const FLOAT* color) override;
    void ClearDepthStencilView(ID3D11DepthStencilView* view, UINT flags, FLOAT depth, UINT8 stencil) override;
    void ClearState() override;

protected:
    void* Find(REFIID id) override;

private:
    // Nothing holds two threads apart that didn't ask for it.
    std::unique_lock<std::mutex> Enter() {
        // Without protection the returned lock owns no mutex and costs nothing. Callers must keep
        // the result in a named local, since a discarded temporary would unlock at once.
        return m_protected ? std::unique_lock(m_lock) : std::unique_lock<std::mutex>();
    }

    const KivDrawingObject m_counted;
    // Compared by address with the one in a view, to tell whether that view came from the same
    // device.
    const std::shared_ptr<D3D11Health> m_health;
    std::atomic<BOOL> m_protected{FALSE};
    // Not recursive: a method that has entered must not call another one that enters, or it would
    // wait for itself once protection is on.
    std::mutex m_lock;
    // Holds its objects from one draw to the next, until they are replaced or ClearState drops
    // them.
    D3D11Pipeline m_pipeline;
};
