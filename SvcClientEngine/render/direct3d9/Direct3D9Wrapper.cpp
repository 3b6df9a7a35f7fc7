#include "Direct3D9Wrapper.h"

#include "KivLog.h"

namespace torva {

namespace {

class Direct3D9DeviceExWrapperImpl : public IDirect3D9DeviceWrapper {
public:
    explicit Direct3D9DeviceExWrapperImpl(KivPtr<IDirect3DDevice9Ex> device) : m_device(std::move(device)) {
        KivLogThis(2,
                   "Direct3D9DeviceExWrapperImpl::Direct3D9DeviceExWrapperImpl(IDirect3DDevice9Ex* "
                   "pD3D9DeviceEx)");
    }
    ~Direct3D9DeviceExWrapperImpl() override {
        KivLogThis(2, "Direct3D9DeviceExWrapperImpl::~Direct3D9DeviceExWrapperImpl()");
    }

    IDirect3DDevice9* GetDevice() const override { return m_device.Get(); }
    HRESULT ResetEx(D3DPRESENT_PARAMETERS* parameters) override {
        return m_device->ResetEx(parameters, nullptr);
    }
    HRESULT CheckDeviceState(HWND window) override { return m_device->CheckDeviceState(window); }
    HRESULT PresentEx(const RECT* source, const RECT* target) override {
        return m_device->PresentEx(source, target, nullptr, nullptr, 0);
    }

private:
    const KivPtr<IDirect3DDevice9Ex> m_device;
};

class Direct3D9DeviceWrapperImpl : public IDirect3D9DeviceWrapper {
public:
    explicit Direct3D9DeviceWrapperImpl(KivPtr<IDirect3DDevice9> device) : m_device(std::move(device)) {
        KivLogThis(2, "Direct3D9DeviceWrapperImpl::Direct3D9DeviceWrapperImpl()");
    }
    ~Direct3D9DeviceWrapperImpl() override {
        KivLogThis(2, "Direct3D9DeviceWrapperImpl::~Direct3D9DeviceWrapperImpl()");
    }

    IDirect3DDevice9* GetDevice() const override { return m_device.Get(); }
    HRESULT ResetEx(D3DPRESENT_PARAMETERS* parameters) override { return m_device->Reset(parameters); }
    HRESULT CheckDeviceState(HWND) override { return m_device->TestCooperativeLevel(); }
    HRESULT PresentEx(const RECT* source, const RECT* target) override {
        return m_device->Present(source, target, nullptr, nullptr);
    }

private:
    const KivPtr<IDirect3DDevice9> m_device;
};

class Direct3D9ExWrapperImpl : public IDirect3D9Wrapper {
public:
    explicit Direct3D9ExWrapperImpl(KivPtr<IDirect3D9Ex> object) : m_object(std::move(object)) {}

    IDirect3D9* GetDirect3D() const override { return m_object.Get(); }
    HRESULT GetAdapterDisplayModeEx(UINT adapter, D3DDISPLAYMODEEX* mode) override {
        return m_object->GetAdapterDisplayModeEx(adapter, mode, nullptr);
    }
    HRESULT CreateDeviceEx(UINT adapter, DWORD flags, D3DPRESENT_PARAMETERS* parameters,
                           std::unique_ptr<IDirect3D9DeviceWrapper>* device) override {
        KivPtr<IDirect3DDevice9Ex> made;
        const HRESULT result =
            m_object->CreateDeviceEx(adapter, D3DDEVTYPE_HAL, nullptr, flags, parameters, nullptr, made.Out());
        if (SUCCEEDED(result)) *device = std::make_unique<Direct3D9DeviceExWrapperImpl>(std::move(made));
        return result;
    }

    bool CanShareResources() const override { return true; }
    bool NeedsDeviceCheckEachFrame() const override { return false; }
    bool CanResetOnResize() const override { return true; }

private:
    const KivPtr<IDirect3D9Ex> m_object;
};

class Direct3D9WrapperImpl : public IDirect3D9Wrapper {
public:
    explicit Direct3D9WrapperImpl(KivPtr<IDirect3D9> object) : m_object(std::move(object)) {}

    IDirect3D9* GetDirect3D() const override { return m_object.Get(); }
    HRESULT GetAdapterDisplayModeEx(UINT adapter, D3DDISPLAYMODEEX* mode) override {
        D3DDISPLAYMODE plain{};
        const HRESULT result = m_object->GetAdapterDisplayMode(adapter, &plain);
        if (FAILED(result)) return result;
        mode->Width = plain.Width;
        mode->Height = plain.Height;
        mode->RefreshRate = plain.RefreshRate;
        mode->Format = plain.Format;
        return result;
    }
    HRESULT CreateDeviceEx(UINT adapter, DWORD flags, D3DPRESENT_PARAMETERS* parameters,
                           std::unique_ptr<IDirect3D9DeviceWrapper>* device) override {
        KivPtr<IDirect3DDevice9> made;
        const HRESULT result =
            m_object->CreateDevice(adapter, D3DDEVTYPE_HAL, nullptr, flags, parameters, made.Out());
        if (SUCCEEDED(result)) *device = std::make_unique<Direct3D9DeviceWrapperImpl>(std::move(made));
        return result;
    }

    bool CanShareResources() const override { return false; }
    bool NeedsDeviceCheckEachFrame() const override { return true; }
    bool CanResetOnResize() const override { return false; }

private:
    const KivPtr<IDirect3D9> m_object;
};

}  // namespace

Direct3D9WrapperFactory::Direct3D9WrapperFactory() {
    if (!m_library.Get()) {
        KivLogThis(0, "Direct3D9WrapperFactory::Direct3D9WrapperFactory(), load d3d9.dll failed");
        return;
    }
    if (!m_library.Find(m_create_extended, "Direct3DCreate9Ex"))
        KivLogThis(0, "Direct3D9WrapperFactory::Direct3D9WrapperFactory(), m_pfnDirect3DCreate9Ex is NULL");
    if (!m_library.Find(m_create, "Direct3DCreate9"))
        KivLogThis(0, "Direct3D9WrapperFactory::Direct3D9WrapperFactory(), m_pfnDirect3DCreate9 is NULL");
}

std::unique_ptr<IDirect3D9Wrapper> Direct3D9WrapperFactory::CreateDirect3D9Wrapper() const {
    if (m_create_extended) {
        KivPtr<IDirect3D9Ex> object;
        const HRESULT result = m_create_extended(D3D_SDK_VERSION, object.Out());
        if (SUCCEEDED(result) && object) return std::make_unique<Direct3D9ExWrapperImpl>(std::move(object));
        if (FAILED(result)) {
            KivLogThis(
                0, "Direct3D9WrapperFactory::CreateDirect3D9Wrapper(), Direct3DCreate9Ex failed! errorcode = ",
                result);
        }
    }
    if (m_create) {
        if (auto object = KivAdopt(m_create(D3D_SDK_VERSION)))
            return std::make_unique<Direct3D9WrapperImpl>(std::move(object));
        KivLogThis(0, "Direct3D9WrapperFactory::CreateDirect3D9Wrapper(), Direct3DCreate failed");
    }
    return nullptr;
}

}  // namespace torva
