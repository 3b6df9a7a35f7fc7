#pragma once

#include <atomic>

#include "CPnUnknown.h"
#include "IKivImageDecoder.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// Plays a film in real time for a caller who asks whenever he needs a picture: what fell due since the last
// call is decoded, and the newest is handed out. A film that nobody asked for in a while begins again.
class CKivBaseMP4Decoder : public CPnUnknown<IKivImageDecoder> {
public:
    KivResult Process(uint32_t, const void*, int32_t, IKivVideoSample*) override { return ZEL_S_OK; }
    IKivVideoSample* GetSample(IKivVideoSampleAllocator* allocator) final;
    uint32_t GetDecoderKind() final { return m_kind; }
    KivResult Seek(uint32_t position) override;

protected:
    explicit CKivBaseMP4Decoder(uint32_t kind) : m_kind(kind) {}
    ~CKivBaseMP4Decoder() override;

    // Puts the next picture into m_pending, out of m_allocator, and tells its duration. After the last one
    // comes the first again.
    virtual KivResult ReadOneSample() = 0;
    virtual void UnInit();

    void SetDuration(int64_t milliseconds);

    std::atomic<bool> m_running{false};  // a file is open
    KivPtr<IKivVideoSampleAllocator> m_allocator;
    KivPtr<IKivVideoSample> m_pending;  // decoded and not yet handed out

private:
    void Forget();

    const uint32_t m_kind;
    KivPtr<IKivVideoSample> m_current;  // handed out last; again while nothing newer is due
    uint64_t m_interval = 0;            // ms that the last picture read is shown; 0: none was
    uint64_t m_due = 0;                 // ms; when the next one is
};

}  // namespace torva
