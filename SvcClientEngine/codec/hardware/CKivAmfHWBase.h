#pragma once

#include <cstdint>
#include <span>

#include "KivPictureView.h"
#include "amf.h"

namespace torva {

// The only place where the engine calls the AMD runtime. It belongs to one encoder and its thread. Results are
// the runtime's own, and no exception leaves it. Without a factory, or without the object that it is about, a
// call answers AMF_FAIL. What is handed out carries a reference.
class CKivAmfHWBase {
public:
    amf::AMF_RESULT InitFactory();  // AMF_FAIL: there is no runtime, or a factory already

    amf::AMF_RESULT CreateContext(amf::AMFContext** context);
    amf::AMF_RESULT CreateComponent(amf::AMFContext* context, const WCHAR* id, amf::AMFComponent** component);

    // AMF_NOT_SUPPORTED also for sizes that these adapters don't code.
    amf::AMF_RESULT ComponentInit(amf::AMFComponent* component, amf::AMF_SURFACE_FORMAT format, int32_t width,
                                  int32_t height);
    amf::AMF_RESULT ComponentReinit(amf::AMFComponent* component, int32_t width, int32_t height);
    amf::AMF_RESULT ComponentSubmitInput(amf::AMFComponent* component, amf::AMFData* data);
    amf::AMF_RESULT ComponentQueryOutput(amf::AMFComponent* component, amf::AMFData** data);
    amf::AMF_RESULT ComponentFlush(amf::AMFComponent* component);
    amf::AMF_RESULT ComponentTerminate(amf::AMFComponent* component);
    amf::AMF_RESULT ComponentGetCaps(amf::AMFComponent* component, amf::AMFCaps** caps);

    amf::AMF_RESULT ContextInit(amf::AMFContext* context, amf::AMF_MEMORY_TYPE type);
    // Copies an NV12 picture, to memory of that type where the adapter agrees.
    amf::AMF_RESULT ContextCreateSurfaceFromSample(amf::AMFContext* context, amf::AMF_MEMORY_TYPE type,
                                                   const KivPictureView& picture, uint32_t time_stamp,
                                                   amf::AMFSurface** surface);
    amf::AMF_RESULT ContextTerminate(amf::AMFContext* context);

    amf::AMF_RESULT StorageSetProperty(amf::AMFPropertyStorage* storage, const WCHAR* name, int64_t value);
    amf::AMF_RESULT StorageSetProperty(amf::AMFPropertyStorage* storage, const WCHAR* name, amf::AMFRate value);
    // A failure leaves the value as it is.
    amf::AMF_RESULT GetProperty(amf::AMFPropertyStorage* storage, const WCHAR* name, int64_t& value);

    struct Coded {
        std::span<const uint8_t> bytes;  // as long as the buffer lives
        uint32_t time_stamp;             // ms
    };
    amf::AMF_RESULT ReadOutput(amf::AMFData* data, amf::AMFBuffer** buffer, Coded& coded);

private:
    struct CallName {
        const char* name;
        const char* failure = name;  // begins the line on a bad result; null: such results are normal
        uint32_t* count = nullptr;   // of those that may come with each picture: one in 30 is written
    };
    template <class Function>
    amf::AMF_RESULT Guard(CallName name, Function call);
    template <class Function>
    amf::AMF_RESULT Call(CallName name, const void* object, Function call);
    amf::AMF_RESULT SetVariant(amf::AMFPropertyStorage* storage, const WCHAR* name,
                               amf::AMFVariantStruct variant, int64_t shown);

    amf::AMFFactory* m_pFactory = nullptr;  // the runtime's own
    uint32_t m_failed_inputs = 0;
    uint32_t m_failed_outputs = 0;
};

}  // namespace torva
