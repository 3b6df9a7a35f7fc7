#pragma once

#include <map>
#include <mutex>

#include "VideoMethod.h"

// Routes calls to the methods and keeps them apart: a long Process holds up nobody but callers of the same
// method.
class CVideoProcess final : public IVideoProcess {
public:
    int32_t Reserved0() override { return VP_RET_NOT_SUPPORTED; }
    int32_t Init(uint32_t method, const void* configuration, uint32_t flag) override;
    int32_t Uninit(uint32_t method) override;
    int32_t Process(uint32_t method, const VPPictureInfo* source, VPPictureInfo* destination,
                    uint32_t flag) override;
    int32_t Reserved4() override { return VP_RET_NOT_SUPPORTED; }
    int32_t SetOption(uint32_t method, uint32_t option, const void* value) override;
    int32_t GetOption(uint32_t method, uint32_t option, void* value) override;

private:
    struct Slot {
        std::mutex lock;  // guards the rest
        std::unique_ptr<VideoMethod> method;
        double microseconds = 0;  // of the last Process
        int32_t result = VP_RET_SUCCESS;
    };

    // The method's slot, made when it is first asked for; null for numbers without a method.
    std::shared_ptr<Slot> Find(uint32_t method);
    int32_t SetTraceOption(uint32_t option, const void* value);
    void TraceFailure(uint32_t method, int32_t result, const VPPictureInfo* source,
                      const VPPictureInfo* destination);

    struct Trace {
        int32_t level = -1;
        VPTraceCallback callback = nullptr;
        void* context = nullptr;
    };

    std::mutex m_lock;  // guards the next two; never held while a method or the callback runs
    std::map<uint32_t, std::shared_ptr<Slot>> m_slots;
    Trace m_trace;
};
