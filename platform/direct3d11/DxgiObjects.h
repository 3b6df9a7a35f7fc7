#pragma once

#include "D3D11Texture.h"

class DxgiFactory : public CObject<IDXGIFactory2> {
public:
    HRESULT GetParent(REFIID, void**) override { return E_NOINTERFACE; }
    HRESULT EnumAdapters(UINT index, IDXGIAdapter** adapter) override;
    HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) override;
    HRESULT MakeWindowAssociation(HWND window, UINT flags) override;
    HRESULT CreateSwapChain(IUnknown* device, DXGI_SWAP_CHAIN_DESC* description,
                            IDXGISwapChain** swap_chain) override;
    HRESULT CreateSwapChainForHwnd(IUnknown* device, HWND window, const DXGI_SWAP_CHAIN_DESC1* description,
                                   const DXGI_SWAP_CHAIN_FULLSCREEN_DESC*, IDXGIOutput*,
                                   IDXGISwapChain1** swap_chain) override;

protected:
    void* Find(REFIID id) override;

private:
    const KivDrawingObject m_counted;
};

class DxgiAdapter : public CObject<IDXGIAdapter1> {
public:
    explicit DxgiAdapter(uint32_t index) : m_index(index) {}

    HRESULT GetParent(REFIID id, void** parent) override;
    HRESULT EnumOutputs(UINT index, IDXGIOutput** output) override;
    HRESULT GetDesc(DXGI_ADAPTER_DESC* description) override;

    uint32_t GetIndex() const { return m_index; }

protected:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }

private:
    const KivDrawingObject m_counted;
    const uint32_t m_index;  // in the list of adapters
};

class DxgiOutput : public CObject<IDXGIOutput> {
public:
    explicit DxgiOutput(const KivMonitor& monitor) : m_monitor(monitor) {}

    HRESULT GetParent(REFIID, void**) override { return E_NOINTERFACE; }
    HRESULT GetDesc(DXGI_OUTPUT_DESC* description) override;

protected:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }

private:
    const KivDrawingObject m_counted;
    const KivMonitor m_monitor;
};

// One buffer, which goes to the window.
class DxgiSwapChain : public CObject<IDXGISwapChain1> {
public:
    DxgiSwapChain(HWND window, uint32_t width, uint32_t height, std::shared_ptr<D3D11Health> health);

    HRESULT GetParent(REFIID, void**) override { return E_NOINTERFACE; }
    HRESULT Present(UINT sync_interval, UINT flags) override;
    HRESULT GetBuffer(UINT index, REFIID id, void** surface) override;
    HRESULT ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format, UINT flags) override;

protected:
    void* Find(REFIID id) override;

private:
    KivPtr<D3D11Texture> MakeBuffer(uint32_t width, uint32_t height) const;

    const KivDrawingObject m_counted;
    const HWND m_window;
    const std::shared_ptr<D3D11Health> m_health;
    KivPtr<D3D11Texture> m_buffer;
};
