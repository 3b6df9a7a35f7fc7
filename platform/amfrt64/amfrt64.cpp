/*
 * Holds the runtime's two entry points. AMFInit hands out the factory, which makes contexts and
 * encoders; these start with one reference that belongs to the caller, while the factory is a
 * single static object that nobody releases.
 */
#include "CAmfContext.h"
#include "CAmfEncoder.h"

using namespace amf;

namespace {

constexpr uint64_t kVersion = 1ull << 48 | 4ull << 32;  // 1.4.0.0

class CFactory final : public AMFFactory {
public:
    AMF_RESULT CreateContext(AMFContext** out) override {
        if (const auto fault = AmfFault("AMFFactory::CreateContext")) return *fault;
        *out = new CAmfContext;
        return AMF_OK;
    }
    AMF_RESULT CreateComponent(AMFContext* context, const WCHAR* id, AMFComponent** out) override {
        if (const auto fault = AmfFault("AMFFactory::CreateComponent")) return *fault;
        // The context only has to be there; the encoder doesn't keep it.
        if (!context || std::u16string_view(id) != u"AMFVideoEncoderVCE_SVC") return AMF_NOT_SUPPORTED;
        *out = new CAmfEncoder;
        return AMF_OK;
    }
};

}  // namespace

AMF_RESULT AMFQueryVersion(uint64_t* version) {
    if (const auto fault = AmfFault("AMFQueryVersion")) return *fault;
    *version = kVersion;
    return AMF_OK;
}

AMF_RESULT AMFInit(uint64_t version, AMFFactory** out) {
    if (const auto fault = AmfFault("AMFInit")) return *fault;
    if (version > kVersion) return AMF_NOT_SUPPORTED;
    static CFactory factory;
    *out = &factory;
    return AMF_OK;
}
