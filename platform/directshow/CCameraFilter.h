/*
 * Declares the filter that stands for a camera in a graph and the pin class for its analog input.
 * CAnalogPin derives straight from CBasePin, so it can be connected but has no part in allocators
 * or sample delivery; its direction is an argument, so one class serves both ends of a cable.
 */
#pragma once

#include "CCapturePin.h"

// A pin that carries no data through memory: it stands for a cable.
class CAnalogPin final : public CBasePin, public IKsPropertySet {
public:
    CAnalogPin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name, PIN_DIRECTION direction)
        : CBasePin(filter, lock, name, direction) {}

    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT GetMediaType(int position, CMediaType* type) override;
    HRESULT QueryInterface(REFIID id, void** out) override;
    // Both bases declare AddRef and Release; these send calls through either one to the same
    // count.
    ULONG AddRef() override { return CBasePin::AddRef(); }
    ULONG Release() override { return CBasePin::Release(); }
    HRESULT Set(REFGUID, DWORD, LPVOID, DWORD, LPVOID, DWORD) override { return E_NOTIMPL; }
    HRESULT Get(REFGUID set, DWORD id, LPVOID, DWORD, LPVOID data, DWORD size, DWORD* returned) override;
    HRESULT QuerySupported(REFGUID, DWORD, DWORD*) override { return E_NOTIMPL; }
};

// A camera in a graph.
class CCameraFilter final : public CBaseFilter, public IAMCameraControl, public ISpecifyPropertyPages {
public:
    DECLARE_IUNKNOWN

    explicit CCameraFilter(std::shared_ptr<CCamera> camera);
    // The body runs before any member is destroyed, so m_camera is still held here.
    ~CCameraFilter() override { m_camera->EnterDriver(); }

    CAnalogPin* GetAnalogInput() const { return m_analog_input.get(); }  // null: it has none
    void ReportLoss();                                                   // on its streaming thread

    int GetPinCount() override { return m_analog_input ? 2 : 1; }
    CBasePin* GetPin(int index) override;
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    HRESULT Run(REFERENCE_TIME start) override;
    HRESULT Stop() override;
    HRESULT Get(LONG property, LONG* value, LONG* flags) override;
    HRESULT GetPages(CAUUID* pages) override;

private:
    // The order matters: the pins are given the address of m_lock, and the initialisers of both
    // pins read m_camera, since the constructor's argument has been moved from by then.
    CCritSec m_lock;
    const std::shared_ptr<CCamera> m_camera;
    CCapturePin m_output;
    const std::unique_ptr<CAnalogPin> m_analog_input;
};
