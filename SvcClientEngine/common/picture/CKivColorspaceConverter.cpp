#include "CKivVideoColorspaceConverter.h"
#include "CPnUnknown.h"
#include "KivCatchNoMemory.h"

namespace torva {
namespace {

// The engine's converter with a reference count, for hosts.
class CKivColorspaceConverter : public CPnUnknown<IKivVideoColorspaceConverter> {
public:
    CKivColorspaceConverter() { m_converter.Init(nullptr); }

    KivResult ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source, uint32_t offset) override {
        return m_converter.ConvertPack(destination, source, offset);
    }
    KivResult Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) override {
        return m_converter.Convert(source, destination, offset);
    }

private:
    CKivVideoColorspaceConverter m_converter;
};

}  // namespace

KivResult CreateColorspaceConverter(IKivVideoColorspaceConverter** out) {
    if (!out) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_FAIL, [&] {
        *out = KivPtr(new CKivColorspaceConverter).Detach();
        return ZEL_S_OK;
    });
}

}  // namespace torva
