#include "CKivCrossbar.h"

#include <algorithm>

#include "DShowPins.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KivString.h"

namespace torva {

namespace {

constexpr LONG kFirstSoundType = 4096;

LPCWSTR KivPhysConnTypeName(LONG type) {
    static constexpr LPCWSTR kVideo[] = {KIV_W("Video Tuner"),
                                         KIV_W("Video Composite"),
                                         KIV_W("S-Video"),
                                         KIV_W("Video RGB"),
                                         KIV_W("Video YRYBY"),
                                         KIV_W("Video Serial Digital"),
                                         KIV_W("Video Parallel Digital"),
                                         KIV_W("Video SCSI"),
                                         KIV_W("Video AUX"),
                                         KIV_W("Video 1394"),
                                         KIV_W("Video USB"),
                                         KIV_W("Video Decoder"),
                                         KIV_W("Video Encoder")};
    static constexpr LPCWSTR kAudio[] = {
        KIV_W("Audio Tuner"),  KIV_W("Audio Line"),   KIV_W("Audio Microphone"), KIV_W("Audio AES/EBU Digital"),
        KIV_W("Audio S/PDIF"), KIV_W("Audio SCSI"),   KIV_W("Audio AUX"),        KIV_W("Audio 1394"),
        KIV_W("Audio USB"),    KIV_W("Audio Decoder")};
    if (type >= 1 && type <= static_cast<LONG>(std::size(kVideo))) return kVideo[type - 1];
    if (type >= kFirstSoundType && type < kFirstSoundType + static_cast<LONG>(std::size(kAudio)))
        return kAudio[type - kFirstSoundType];
    return KIV_W("Unknown Type");
}

KivResult GiveName(LONG type, char* name, uint32_t* length) {
    if (!length) return ZEL_E_INVALIDARG;
    const KivWString text = KivPhysConnTypeName(type);
    *length =
        KivWideToUtf8(name, static_cast<int32_t>(*length), text.data(), static_cast<int32_t>(text.size()));
    return ZEL_S_OK;
}

KivPtr<IPin> FindAnalogVideoInputPin(IBaseFilter* filter) {
    KivPtr<IEnumPins> pins;
    if (!filter || FAILED(filter->EnumPins(pins.Out())) || !pins) return nullptr;
    KivPtr<IPin> pin;
    while (pins->Next(1, pin.Out(), nullptr) == S_OK) {
        PIN_DIRECTION direction = PINDIR_OUTPUT;
        const auto properties = KivQueryObject<IKsPropertySet>(pin.Get(), IID_IKsPropertySet);
        GUID category{};
        DWORD returned = 0;
        if (SUCCEEDED(pin->QueryDirection(&direction)) && direction == PINDIR_INPUT && properties &&
            SUCCEEDED(
                properties->Get(AMPROPSETID_Pin, 0, nullptr, 0, &category, sizeof(category), &returned)) &&
            category == PIN_CATEGORY_ANALOGVIDEOIN)
            return pin;
    }
    return nullptr;
}

}  // namespace

std::shared_ptr<CKivCrossbar> CKivCrossbar::ProcessCrossBar(IBaseFilter* camera) {
    const auto fail = [](const char* failure, HRESULT result) {
        KivLog(0, "CKivVideoCapEngine::ProcessCrossBar() Failed to ", failure, ",hr=", result);
        return nullptr;
    };
    const KivPtr<IPin> input = FindAnalogVideoInputPin(camera);
    if (!input) {
        KivLog(2, "CKivVideoCapEngine::ProcessCrossBar() can not found analog video input pin.");
        return nullptr;
    }
    KivPtr<IPin> output;
    HRESULT result = input->ConnectedTo(output.Out());
    if (FAILED(result) || !output) return fail("ConnectedTo", result);
    PIN_INFO info{};
    result = output->QueryPinInfo(&info);
    if (FAILED(result)) return fail("QueryPinInfo", result);
    const KivPtr<IBaseFilter> filter = KivAdopt(info.pFilter);
    const auto found = std::make_shared<CKivCrossbar>();
    found->m_crossbar = KivQueryObject<IAMCrossbar>(filter.Get(), IID_IAMCrossbar);
    if (!found->m_crossbar) return fail("QI IAMCrossbar", E_NOINTERFACE);
    result = GetCrossbarIndexFromIPin(found->m_crossbar.Get(), &found->m_output, output.Get());
    if (FAILED(result)) return fail("GetCrossbarIndexFromIPin", result);
    LONG outputs = 0, inputs = 0, related = 0, type = 0;
    result = found->m_crossbar->get_PinCounts(&outputs, &inputs);
    if (FAILED(result)) return fail("get_PinCounts", result);
    result = found->m_crossbar->get_CrossbarPinInfo(FALSE, found->m_output, &related, &type);
    if (FAILED(result)) return fail("get_CrossbarPinInfo", result);
    return found->ListInputs(inputs) ? found : nullptr;
}

bool CKivCrossbar::ListInputs(LONG count) {
    for (LONG input = 0; input < count; ++input) {
        LONG related = 0, type = 0;
        const HRESULT result = m_crossbar->get_CrossbarPinInfo(TRUE, input, &related, &type);
        if (FAILED(result)) {
            KivLog(0,
                   "CKivVideoCapEngine::ProcessCrossBar() Failed to get_CrossbarPinInfo(TRUE).   hr=", result);
            return false;
        }
        if (type < kFirstSoundType && m_crossbar->CanRoute(m_output, input) == S_OK) m_inputs.push_back(input);
    }
    return true;
}

KivResult CKivCrossbar::GetCrossBarInput(int32_t index, char* name, uint32_t* length) const {
    if (!HasInput(index)) return ZEL_E_FAIL;
    LONG related = 0, type = 0;
    const HRESULT result = m_crossbar->get_CrossbarPinInfo(TRUE, m_inputs[index], &related, &type);
    if (SUCCEEDED(result)) return GiveName(type, name, length);
    KivLog(0, "CKivVideoCapEngine::GetCrossBarInput() Failed to get_CrossbarPinInfo ", m_inputs[index],
           "(in),hr=", result);
    return ZEL_E_FAIL;
}

KivResult CKivCrossbar::GetCrossBarOutput(int32_t index, char* name, uint32_t* length) const {
    if (index != 0) return ZEL_E_FAIL;
    LONG related = 0, type = 0;
    const HRESULT result = m_crossbar->get_CrossbarPinInfo(FALSE, m_output, &related, &type);
    if (SUCCEEDED(result)) return GiveName(type, name, length);
    KivLog(0, "CKivVideoCapEngine::GetCrossBarOutput() Failed to get_CrossbarPinInfo ", m_output,
           "(out),hr=", result);
    return ZEL_E_FAIL;
}

KivResult CKivCrossbar::ConnectCrossBar(int32_t input, int32_t output) const {
    if (output != 0 || !HasInput(input)) return ZEL_E_FAIL;
    const HRESULT result = m_crossbar->Route(m_output, m_inputs[input]);
    if (SUCCEEDED(result)) return ZEL_S_OK;
    KivLog(0, "CKivVideoCapEngine::ConnectCrossBar() Failed to Route ", m_output, "(out) <-> ", m_inputs[input],
           "(in). hr=", result);
    return ZEL_E_FAIL;
}

KivResult CKivCrossbar::GetCrossBarConnectedTo(int32_t* input, int32_t* output) const {
    if (!input || !output) return ZEL_E_INVALIDARG;
    LONG routed = -1;
    const HRESULT result = m_crossbar->get_IsRoutedTo(m_output, &routed);
    if (FAILED(result)) {
        KivLog(0, "CKivVideoCapEngine::GetCrossBarConnectedTo() Failed to get_IsRoutedTo ", m_output,
               "(out).   hr=", result);
        return ZEL_E_FAIL;
    }
    const auto found = std::ranges::find(m_inputs, routed);
    if (found == m_inputs.end()) return ZEL_E_FAIL;
    *input = static_cast<int32_t>(found - m_inputs.begin());
    *output = 0;
    return ZEL_S_OK;
}

}  // namespace torva
