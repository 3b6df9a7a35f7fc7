/*
 * Codes pictures on the calling thread and queues the results. Init makes the coder; SubmitInput
 * then reads the properties afresh through GetSettings, codes the surface and appends a CAmfBuffer
 * to m_ready, from which QueryOutput hands out the oldest. Flush and Terminate drop what still
 * waits, and Terminate also ends the coder, so that input fails until the next Init.
 */
#include "CAmfEncoder.h"

#include "CAmfSurface.h"
#include "SystemControl.h"

using namespace amf;

namespace {

constexpr size_t kMostWaiting = 4;
constexpr int64_t kHundredNanosecondsPerMs = 10000;
constexpr int32_t kMostTemporalLayers = 4;

class CCaps final : public CAmfStorage<AMFCaps> {
public:
    explicit CCaps(int64_t layers)
        : CAmfStorage({{u"ROIMap", {AMF_VARIANT_BOOL, {.boolValue = false}}},
                       {u"MaxTemporalLayers", AmfNumber(layers)}}) {}
};

}  // namespace

// Only these can be set.
CAmfEncoder::CAmfEncoder()
    : CAmfStorage({{u"Usage", AmfNumber(0)},
                   {u"Profile", AmfNumber(100)},
                   {u"IDRPeriod", AmfNumber(30)},
                   {u"SlicesPerFrame", AmfNumber(1)},
                   {u"RateControlMethod", AmfNumber(0)},
                   {u"NumOfTemporalEnhancmentLayers", AmfNumber(1)},
                   {u"TargetBitrate", AmfNumber(20000000)},
                   {u"TL0.QL0.TargetBitrate", AmfNumber(0)},
                   {u"TL1.QL0.TargetBitrate", AmfNumber(0)},
                   {u"TL2.QL0.TargetBitrate", AmfNumber(0)},
                   {u"TL3.QL0.TargetBitrate", AmfNumber(0)},
                   {u"MinQP", AmfNumber(0)},
                   {u"MaxQP", AmfNumber(51)},
                   {u"FrameRate", {AMF_VARIANT_RATE, {.rateValue = {30, 1}}}}}) {}

AMF_RESULT CAmfEncoder::SetProperty(const WCHAR* name, AMFVariantStruct value) {
    // The constructor's list serves as the schema: a name outside it, or a value of another type,
    // fails before the base class is asked. This keeps the types that GetSettings relies on.
    const AMFVariantStruct* const old = Find(name);
    return old && old->type == value.type ? CAmfStorage::SetProperty(name, value) : AMF_FAIL;
}

AMF_RESULT CAmfEncoder::Init(AMF_SURFACE_FORMAT format, int32_t width, int32_t height) {
    if (const auto fault = AmfFault("AMFComponent::Init")) return *fault;
    if (format != AMF_SURFACE_NV12) return AMF_NOT_SUPPORTED;
    m_width = width;
    m_height = height;
    // A new coder each time, so nothing of the former stream carries over.
    m_coder = std::make_unique<CNv12Coder>();
    return m_coder->Configure(GetSettings()) ? AMF_OK : AMF_FAIL;
}

AMF_RESULT CAmfEncoder::ReInit(int32_t width, int32_t height) {
    if (const auto fault = AmfFault("AMFComponent::ReInit")) return *fault;
    // Works only while there is a coder. As it goes through Init, a failure ordered for
    // "AMFComponent::Init" strikes here too.
    return m_coder ? Init(AMF_SURFACE_NV12, width, height) : AMF_FAIL;
}

AMF_RESULT CAmfEncoder::Terminate() {
    if (const auto fault = AmfFault("AMFComponent::Terminate")) return *fault;
    m_ready.clear();
    m_coder.reset();
    return AMF_OK;
}

AMF_RESULT CAmfEncoder::Flush() {
    if (const auto fault = AmfFault("AMFComponent::Flush")) return *fault;
    m_ready.clear();
    // Later pictures may build on the dropped ones, which the receiver never gets, so coding has
    // to start anew with a key picture.
    m_keyPicture = true;
    return AMF_OK;
}

AMF_RESULT CAmfEncoder::SubmitInput(AMFData* data) {
    const CDriverWork work;
    if (const auto fault = AmfFault("AMFComponent::SubmitInput")) return *fault;
    auto* const surface = dynamic_cast<CAmfSurface*>(data);
    if (!m_coder || !surface) return AMF_FAIL;
    // Checked before coding, so that a refused picture leaves the coder as it was and can be
    // submitted again once QueryOutput has made room.
    if (m_ready.size() == kMostWaiting) return AMF_INPUT_FULL;

    const Nv12Picture picture = surface->GetPicture();
    // Configure runs for each picture, which is how properties changed since the last one take
    // effect.
    if (picture.width != m_width || picture.height != m_height || !m_coder->Configure(GetSettings())) {
        return AMF_FAIL;
    }
    // The coder gets whole milliseconds, the buffer the exact time: 333667 becomes 33 here and
    // stays 333667 in the output.
    const auto coded = m_coder->Encode(picture, surface->GetPts() / kHundredNanosecondsPerMs,
                                       surface->WantsKeyPicture() || m_keyPicture);
    if (!coded) return AMF_FAIL;
    // Cleared only after success; a failed picture leaves the demand for the next one.
    m_keyPicture = false;
    m_ready.emplace_back(new CAmfBuffer(coded->bytes, coded->key, surface->GetPts()));
    return AMF_OK;
}

AMF_RESULT CAmfEncoder::QueryOutput(AMFData** out) {
    const CDriverWork work;
    *out = nullptr;
    if (const auto fault = AmfFault("AMFComponent::QueryOutput")) return *fault;
    // Nothing is ready yet, which is no failure: the caller submits more or asks again.
    if (m_ready.empty()) return AMF_REPEAT;
    *out = m_ready.front().release();
    m_ready.pop_front();
    return AMF_OK;
}

AMF_RESULT CAmfEncoder::GetCaps(AMFCaps** out) {
    if (const auto fault = AmfFault("AMFComponent::GetCaps")) return *fault;
    // The system value wins where it is set; otherwise the answer is kMostTemporalLayers.
    std::string layers;
    *out = new CCaps(KoGetSystemValue("AMFCaps::MaxTemporalLayers", layers) ? std::stoi(layers)
                                                                            : kMostTemporalLayers);
    return AMF_OK;
}

// With temporal layers each has a rate of its own, which includes those below it.
Nv12CoderSettings CAmfEncoder::GetSettings() const {
    // The highest layer's rate covers the whole stream: 3 layers read "TL2.QL0.TargetBitrate".
    // With a single layer the name built here goes unused and "TargetBitrate" counts.
    const int32_t layers = Number(u"NumOfTemporalEnhancmentLayers");
    const std::u16string top =
        u"TL" + std::u16string(1, static_cast<char16_t>(u'0' + layers - 1)) + u".QL0.TargetBitrate";
    // Find can't return null here: the constructor sets FrameRate, no value is ever removed, and
    // SetProperty keeps its type.
    const AMFRate rate = Find(u"FrameRate")->rateValue;
    Nv12CoderSettings settings;
    settings.width = m_width;
    settings.height = m_height;
    settings.bitrate = Number(layers > 1 ? top.c_str() : u"TargetBitrate");
    settings.frame_rate = static_cast<double>(rate.num) / rate.den;
    settings.temporal_layers = layers;
    settings.slices = Number(u"SlicesPerFrame");
    settings.key_interval = Number(u"IDRPeriod");
    settings.min_qp = Number(u"MinQP");
    settings.max_qp = Number(u"MaxQP");
    settings.profile = Number(u"Profile");
    return settings;
}
