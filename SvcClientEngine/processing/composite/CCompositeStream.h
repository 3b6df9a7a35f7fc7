#pragma once

#include <atomic>
#include <mutex>

#include "CKivVideoColorspaceConverter.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"

namespace torva {

// One of the streams: makes its pictures fit for composing and keeps the newest.
class CCompositeStream {
public:
    CCompositeStream(uint32_t id, KivPtr<IKivVideoSampleAllocator> pool);

    uint32_t GetId() const { return m_id; }

    // The picture in I420 and upright, with its mask and its place on a shared screen. One that is so already
    // is handed back itself. ZEL_E_OUTOFMEMORY: the pool gave no sample; others are the converter's.
    KivResult Prepare(IKivVideoSample* source, KivPtr<IKivVideoSample>* out);
    KivResult Prepare(const VideoRawDataPack& source, KivPtr<IKivVideoSample>* out);

    void Keep(KivPtr<IKivVideoSample> picture);
    KivPtr<IKivVideoSample> GetKept();

    // Its deliverer was taken out: what still comes through it doesn't count.
    void Remove() { m_removed = true; }
    bool IsRemoved() const { return m_removed; }

private:
    const uint32_t m_id;
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    std::atomic<bool> m_removed{false};

    std::mutex m_converter_mutex;  // guards the converter
    CKivVideoColorspaceConverter m_converter;

    std::mutex m_kept_mutex;  // guards the kept picture
    KivPtr<IKivVideoSample> m_kept;
};

}  // namespace torva
