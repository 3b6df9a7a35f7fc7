#include "CVideoProcess.h"

#include <chrono>
#include <cstdio>
#include <new>
#include <utility>

#include "KivFaults.h"

std::shared_ptr<CVideoProcess::Slot> CVideoProcess::Find(uint32_t method) {
    std::lock_guard guard(m_lock);
    if (const auto found = m_slots.find(method); found != m_slots.end()) return found->second;
    auto created = CreateVideoMethod(method);
    if (!created) return nullptr;
    auto slot = std::make_shared<Slot>();
    slot->method = std::move(created);
    m_slots.emplace(method, slot);
    return slot;
}

int32_t CVideoProcess::Init(uint32_t method, const void* configuration, uint32_t flag) {
    Uninit(method);
    const auto slot = Find(method);
    if (!slot) return VP_RET_NOT_SUPPORTED;
    std::lock_guard guard(slot->lock);
    slot->method->SetFlag(flag);
    return slot->method->Init(configuration);
}

int32_t CVideoProcess::Uninit(uint32_t method) {
    std::lock_guard guard(m_lock);
    m_slots.erase(method);
    return VP_RET_SUCCESS;
}

int32_t CVideoProcess::Process(uint32_t method, const VPPictureInfo* source, VPPictureInfo* destination,
                               uint32_t) {
    if (const uint32_t fault = KivTakeFault("IVideoProcess::Process")) return static_cast<int32_t>(fault);
    const auto slot = Find(method);
    if (!slot) return VP_RET_NOT_SUPPORTED;
    int32_t result;
    bool changed;
    {
        std::lock_guard guard(slot->lock);
        const auto start = std::chrono::steady_clock::now();
        try {
            result = slot->method->Process(source, destination);
        } catch (const std::bad_alloc&) {
            result = VP_RET_OUT_OF_MEMORY;
        }
        slot->microseconds =
            std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
        changed = std::exchange(slot->result, result) != result;
    }
    if (changed && result != VP_RET_SUCCESS) TraceFailure(method, result, source, destination);
    return result;
}

int32_t CVideoProcess::SetOption(uint32_t method, uint32_t option, const void* value) {
    if (method == VP_METHOD_INSTANCE) return SetTraceOption(option, value);
    const auto slot = Find(method);
    if (!slot) return VP_RET_NOT_SUPPORTED;
    std::lock_guard guard(slot->lock);
    return slot->method->SetOption(option, value);
}

int32_t CVideoProcess::GetOption(uint32_t method, uint32_t option, void* value) {
    if (!value) return VP_RET_INVALID_PARAM;
    const auto slot = Find(method);
    if (!slot) return VP_RET_NOT_SUPPORTED;
    std::lock_guard guard(slot->lock);
    if (option != VP_OPTION_PROCESS_TIME) return slot->method->GetOption(option, value);
    *static_cast<double*>(value) = slot->microseconds;
    return VP_RET_SUCCESS;
}

int32_t CVideoProcess::SetTraceOption(uint32_t option, const void* value) {
    std::lock_guard guard(m_lock);
    if (option == VP_OPTION_TRACE_CONTEXT) {
        m_trace.context = const_cast<void*>(value);
        return VP_RET_SUCCESS;
    }
    if (!value) return VP_RET_INVALID_PARAM;
    switch (option) {
        case VP_OPTION_TRACE_LEVEL:
            m_trace.level = *static_cast<const int32_t*>(value);
            return VP_RET_SUCCESS;
        case VP_OPTION_TRACE_CALLBACK:
            m_trace.callback = *static_cast<const VPTraceCallback*>(value);
            return VP_RET_SUCCESS;
        default:
            return VP_RET_NOT_SUPPORTED;
    }
}

void CVideoProcess::TraceFailure(uint32_t method, int32_t result, const VPPictureInfo* source,
                                 const VPPictureInfo* destination) {
    Trace trace;
    {
        std::lock_guard guard(m_lock);
        trace = m_trace;
    }
    if (!trace.callback || trace.level < 0) return;
    const VPPictureInfo none{};
    const VPPictureInfo& from = source ? *source : none;
    const VPPictureInfo& to = destination ? *destination : none;
    char text[160];
    std::snprintf(text, sizeof(text), "method %u failed with %d: %dx%d, format 0x%x, to %dx%d, format 0x%x",
                  method, result, from.width, from.height, from.format, to.width, to.height, to.format);
    trace.callback(trace.context, 0, text);
}

void SetZelLoadLibrarySink(VPLoadLibrary) {}

int32_t CreateVideoProcess(IVideoProcess** out) {
    if (!out) return VP_RET_INVALID_PARAM;
    *out = nullptr;
    if (const uint32_t fault = KivTakeFault("CreateVideoProcess")) return static_cast<int32_t>(fault);
    *out = new (std::nothrow) CVideoProcess;
    return *out ? VP_RET_SUCCESS : VP_RET_OUT_OF_MEMORY;
}

void DestroyVideoProcess(IVideoProcess* instance) {
    delete static_cast<CVideoProcess*>(instance);
}
