#include "CKivAmfHWBase.h"

#include <algorithm>

#include "KivAmfPtr.h"
#include "KivHardwareRuntimes.h"
#include "KivLog.h"
#include "KivString.h"

using namespace amf;

namespace torva {
namespace {

constexpr int32_t kSmallestSide = 197;
constexpr int32_t kLargestSide = 4096;
constexpr int64_t kHundredNanosecondsPerMs = 10000;

constexpr bool IsSide(int32_t length) {
    return length >= kSmallestSide && length <= kLargestSide;
}

// Where the surface takes the picture; rows that it lacks are cut off.
KivPictureView ViewSurface(AMFSurface& surface, const KivPictureView& picture) {
    KivPictureView view = picture;
    static constexpr AMF_PLANE_TYPE kPlanes[] = {AMF_PLANE_Y, AMF_PLANE_UV};
    for (size_t i = 0; i < std::size(kPlanes); ++i) {
        AMFPlane* const plane = surface.GetPlane(kPlanes[i]);
        view.planes[i] = plane ? static_cast<uint8_t*>(plane->GetNative()) : nullptr;
        if (!view.planes[i]) return {};
        view.strides[i] = plane->GetHPitch();
        view.height = std::min<uint32_t>(view.height, plane->GetVPitch() << i);
    }
    return view;
}

}  // namespace

template <class Function>
AMF_RESULT CKivAmfHWBase::Guard(CallName name, Function call) {
    AMF_RESULT result = AMF_FAIL;
    try {
        result = call();
    } catch (...) {  // the driver's
        KivLogThis(0, "CKivAmfHWBase::", name.name, " EXCEPTION!!!");
        return result;
    }
    if (result != AMF_OK && name.failure) {
        if (!name.count || (*name.count)++ % 30 == 0)
            KivLogThis(0, "CKivAmfHWBase::", name.failure, ", res return ", result);
    }
    return result;
}

template <class Function>
AMF_RESULT CKivAmfHWBase::Call(CallName name, const void* object, Function call) {
    return m_pFactory && object ? Guard(name, call) : AMF_FAIL;
}

AMF_RESULT CKivAmfHWBase::InitFactory() {
    const std::optional<KivAmfEntries> entries = KivGetAmfEntries();
    if (m_pFactory || !entries) return AMF_FAIL;
    uint64_t version = 0;
    AMF_RESULT result = Guard({"InitFactory", "InitFactory() KivAmfQueryVersion"},
                              [&] { return entries->QueryVersion(&version); });
    KivLog(3, "CKivAmfHWBase::InitFactory() KivAmfQueryVersion res = ", result, ", version = ", version);
    if (result != AMF_OK) return result;
    AMFFactory* factory = nullptr;
    result =
        Guard({"InitFactory", "InitFactory() KivAmfInit"}, [&] { return entries->Init(version, &factory); });
    if (result == AMF_OK) m_pFactory = factory;
    return result;
}

AMF_RESULT CKivAmfHWBase::CreateContext(AMFContext** context) {
    const AMF_RESULT result =
        Call({"CreateContext"}, m_pFactory, [&] { return m_pFactory->CreateContext(context); });
    KivLog(3, "CKivAmfHWBase::CreateContext res=", result, ", ppContext=", static_cast<void*>(*context));
    return result;
}

AMF_RESULT CKivAmfHWBase::CreateComponent(AMFContext* context, const WCHAR* id, AMFComponent** component) {
    const AMF_RESULT result = Call({"CreateComponent"}, m_pFactory,
                                   [&] { return m_pFactory->CreateComponent(context, id, component); });
    KivLog(3, "CKivAmfHWBase::CreateComponent id=", KivWStringToString(id),
           ", ppComponent = ", static_cast<void*>(*component), ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ComponentInit(AMFComponent* component, AMF_SURFACE_FORMAT format, int32_t width,
                                        int32_t height) {
    if (m_pFactory && component && !(IsSide(width) && IsSide(height))) {
        KivLogThis(0, "CKivAmfHWBase::ComponentInit, AMF_NOT_SUPPORTED return ", AMF_NOT_SUPPORTED);
        return AMF_NOT_SUPPORTED;
    }
    const AMF_RESULT result =
        Call({"ComponentInit"}, component, [&] { return component->Init(format, width, height); });
    KivLog(3, "CKivAmfHWBase::ComponentInit pComponent = ", static_cast<void*>(component),
           ", format = ", format, ", width = ", width, ", height = ", height, ". res = ", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ComponentReinit(AMFComponent* component, int32_t width, int32_t height) {
    return Call({"ComponentReInit", "ComponentReinit"}, component,
                [&] { return component->ReInit(width, height); });
}

AMF_RESULT CKivAmfHWBase::ComponentSubmitInput(AMFComponent* component, AMFData* data) {
    const AMF_RESULT result = Call({.name = "ComponentSubmitInput", .count = &m_failed_inputs}, component,
                                   [&] { return component->SubmitInput(data); });
    KivLog(3, "CKivAmfHWBase::ComponentSubmitInput pComponent = ", static_cast<void*>(component),
           ", pData = ", static_cast<void*>(data), ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ComponentQueryOutput(AMFComponent* component, AMFData** data) {
    const AMF_RESULT result =
        Call({"ComponentQueryOutput", nullptr}, component, [&] { return component->QueryOutput(data); });
    KivLog(3, "CKivAmfHWBase::ComponentQueryOutput pComponent = ", static_cast<void*>(component),
           ", pData = ", static_cast<void*>(*data), ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ComponentFlush(AMFComponent* component) {
    return Call({"ComponentFlush"}, component, [&] { return component->Flush(); });
}

AMF_RESULT CKivAmfHWBase::ComponentTerminate(AMFComponent* component) {
    const AMF_RESULT result = Call({"ComponentTerminate"}, component, [&] { return component->Terminate(); });
    KivLog(3, "CKivAmfHWBase::ComponentTerminate pComponent = ", static_cast<void*>(component),
           ". res = ", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ComponentGetCaps(AMFComponent* component, AMFCaps** caps) {
    const AMF_RESULT result = Call({"ComponentGetCaps"}, component, [&] { return component->GetCaps(caps); });
    KivLog(3, "CKivAmfHWBase::ComponentGetCaps pComponent = ", static_cast<void*>(component),
           ", ppCaps = ", static_cast<void*>(*caps), ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ContextInit(AMFContext* context, AMF_MEMORY_TYPE type) {
    const AMF_RESULT result = Call({"ContextInit"}, context, [&] {
        if (type == AMF_MEMORY_HOST) return AMF_OK;
        const AMF_RESULT started = context->InitDX11(nullptr, AMF_DX11_0);
        return started == AMF_ALREADY_INITIALIZED ? AMF_OK : started;
    });
    KivLog(3, "CKivAmfHWBase::ContextInit pContext = ", static_cast<void*>(context), ", memType = ", type,
           ", pDevice = null, res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ContextCreateSurfaceFromSample(AMFContext* context, AMF_MEMORY_TYPE type,
                                                         const KivPictureView& picture, uint32_t time_stamp,
                                                         AMFSurface** out) {
    const CallName name{"ContextCreateSurfaceFromSample", "ContextCreateSurfaceFromSample Host memory"};
    const AMF_RESULT result = Call(name, context, [&] {
        KivAmfPtr<AMFSurface> surface;
        const AMF_RESULT allocated =
            context->AllocSurface(AMF_MEMORY_HOST, AMF_SURFACE_NV12, static_cast<int32_t>(picture.width),
                                  static_cast<int32_t>(picture.height), surface.Out());
        if (allocated != AMF_OK) return allocated;
        const KivPictureView place = surface ? ViewSurface(*surface, picture) : KivPictureView();
        if (!place.planes[0]) return AMF_FAIL;
        KivCopyPicture(KivCutPicture(picture, 0, 0, place.width, place.height), place);
        // An adapter that can't move it takes it where it is.
        if (type != AMF_MEMORY_HOST) surface->Convert(type);
        surface->SetPts(time_stamp * kHundredNanosecondsPerMs);
        *out = surface.Detach();
        return AMF_OK;
    });
    KivLog(3, "CKivAmfHWBase::ContextCreateSurfaceFromSample pContext = ", static_cast<void*>(context),
           ", memType = ", type, ", width = ", picture.width, ", height = ", picture.height,
           ", pData = ", static_cast<void*>(*out), ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ContextTerminate(AMFContext* context) {
    const AMF_RESULT result = Call({"ContextTerminate"}, context, [&] { return context->Terminate(); });
    KivLog(3, "CKivAmfHWBase::ContextTerminate pContext = ", static_cast<void*>(context), ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::StorageSetProperty(AMFPropertyStorage* storage, const WCHAR* name, int64_t value) {
    return SetVariant(storage, name, {AMF_VARIANT_INT64, {.int64Value = value}}, value);
}

AMF_RESULT CKivAmfHWBase::StorageSetProperty(AMFPropertyStorage* storage, const WCHAR* name, AMFRate value) {
    return SetVariant(storage, name, {AMF_VARIANT_RATE, {.rateValue = value}}, value.num);
}

AMF_RESULT CKivAmfHWBase::SetVariant(AMFPropertyStorage* storage, const WCHAR* name, AMFVariantStruct variant,
                                     int64_t shown) {
    const AMF_RESULT result =
        Call({"StorageSetProperty", nullptr}, storage, [&] { return storage->SetProperty(name, variant); });
    KivLog(3, "CKivAmfHWBase::StorageSetProperty pProperty = ", static_cast<void*>(storage),
           ", name = ", KivWStringToString(name), ", value = ", shown, ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::GetProperty(AMFPropertyStorage* storage, const WCHAR* name, int64_t& value) {
    AMFVariantStruct variant{};
    const AMF_RESULT result =
        Call({"GetProperty", nullptr}, storage, [&] { return storage->GetProperty(name, &variant); });
    if (result != AMF_OK) return result;
    value = variant.type == AMF_VARIANT_BOOL    ? variant.boolValue
            : variant.type == AMF_VARIANT_INT64 ? variant.int64Value
                                                : 0;
    KivLog(3, "CKivAmfHWBase::GetProperty pProperty = ", static_cast<void*>(storage),
           ", name = ", KivWStringToString(name), ", value = ", value, ", res=", result);
    return result;
}

AMF_RESULT CKivAmfHWBase::ReadOutput(AMFData* data, AMFBuffer** out, Coded& coded) {
    return Call({.name = "ReadOutput", .count = &m_failed_outputs}, data, [&] {
        KivAmfPtr<AMFBuffer> buffer;
        const AMF_RESULT result = data->QueryInterface(AMFBuffer::kId, reinterpret_cast<void**>(buffer.Out()));
        if (result != AMF_OK) return result;
        if (!buffer) return AMF_FAIL;
        coded = {{static_cast<const uint8_t*>(buffer->GetNative()), buffer->GetSize()},
                 static_cast<uint32_t>(data->GetPts() / kHundredNanosecondsPerMs)};
        *out = buffer.Detach();
        return AMF_OK;
    });
}

}  // namespace torva
