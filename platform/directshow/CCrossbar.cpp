/*
 * Presents a capture card's input selector as a filter with four input pins and one output. Route
 * only records the chosen input for get_IsRoutedTo; no pictures pass through. GetPin counts the
 * inputs first and then the output, whereas the IAMCrossbar calls number inputs and outputs
 * separately, each from 0.
 */
#include "CCrossbar.h"

#include "Fault.h"

namespace {

constexpr CLSID kCrossbarClass{0x71F96460, 0x78F3, 0x11D0, {0xA1, 0x8C, 0x00, 0xA0, 0xC9, 0x11, 0x89, 0x56}};
// Tuner, composite, S-Video, a sound input.
constexpr LONG kInputTypes[CCrossbar::kInputs] = {1, 2, 3, 4097};
constexpr LONG kVideoDecoder = 12;

// Connector types from 4096 up are for sound, so inputs 0 to 2 pass and input 3, with 4097, does
// not.
bool IsVideoInput(LONG input) {
    return input >= 0 && input < CCrossbar::kInputs && kInputTypes[input] < 4096;
}

}  // namespace

CCrossbar::CCrossbar() : CBaseFilter(nullptr, nullptr, &m_lock, kCrossbarClass) {
    // The loop includes kInputs itself: pins "0" to "3" are inputs and pin "4" is the output.
    for (int i = 0; i <= kInputs; ++i) {
        const WCHAR name[] = {static_cast<WCHAR>(u'0' + i), 0};
        m_pins[i] =
            std::make_unique<CAnalogPin>(this, &m_lock, name, i < kInputs ? PINDIR_INPUT : PINDIR_OUTPUT);
    }
}

CBasePin* CCrossbar::GetPin(int index) {
    return index >= 0 && index <= kInputs ? m_pins[index].get() : nullptr;
}

HRESULT CCrossbar::NonDelegatingQueryInterface(REFIID id, void** out) {
    if (id == IID_IAMCrossbar) return GetInterface(static_cast<IAMCrossbar*>(this), out);
    return CBaseFilter::NonDelegatingQueryInterface(id, out);
}

HRESULT CCrossbar::get_PinCounts(LONG* outputs, LONG* inputs) {
    if (const HRESULT fault = TakeFault("IAMCrossbar::get_PinCounts")) return fault;
    *outputs = 1;
    *inputs = kInputs;
    return S_OK;
}

HRESULT CCrossbar::CanRoute(LONG output, LONG input) {
    return output == 0 && IsVideoInput(input) ? S_OK : S_FALSE;
}

HRESULT CCrossbar::Route(LONG output, LONG input) {
    if (const HRESULT fault = TakeFault("IAMCrossbar::Route")) return fault;
    // CanRoute says no with S_FALSE, which is a success code, so FAILED would let it through.
    if (CanRoute(output, input) != S_OK) return E_FAIL;
    m_route = input;
    return S_OK;
}

HRESULT CCrossbar::get_IsRoutedTo(LONG output, LONG* input) {
    if (output != 0) return E_INVALIDARG;
    *input = m_route;
    return S_OK;
}

HRESULT CCrossbar::get_CrossbarPinInfo(BOOL is_input, LONG index, LONG* related, LONG* physical_type) {
    if (const HRESULT fault = TakeFault("IAMCrossbar::get_CrossbarPinInfo")) return fault;
    // Inputs may be 0 to 3, the output only 0. The -1 below means that no other pin belongs with
    // this one.
    if (index < 0 || index >= (is_input ? kInputs : 1)) return E_INVALIDARG;
    *related = -1;
    *physical_type = is_input ? kInputTypes[index] : kVideoDecoder;
    return S_OK;
}
