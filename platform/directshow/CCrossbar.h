#pragma once

#include "CCameraFilter.h"

// The inputs of a capture card, one of which leads to its video decoder.
class CCrossbar final : public CBaseFilter, public IAMCrossbar {
public:
    DECLARE_IUNKNOWN

    static constexpr int kInputs = 4;  // their pins come first

    CCrossbar();
    int GetPinCount() override { return kInputs + 1; }
    CBasePin* GetPin(int index) override;
    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;

    HRESULT get_PinCounts(LONG* outputs, LONG* inputs) override;
    HRESULT CanRoute(LONG output, LONG input) override;
    HRESULT Route(LONG output, LONG input) override;
    HRESULT get_IsRoutedTo(LONG output, LONG* input) override;
    HRESULT get_CrossbarPinInfo(BOOL is_input, LONG index, LONG* related, LONG* physical_type) override;

private:
    CCritSec m_lock;
    std::unique_ptr<CAnalogPin> m_pins[kInputs + 1];
    std::atomic<LONG> m_route{0};
};
