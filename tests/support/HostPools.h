#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <stdexcept>
#include <vector>

#include "CPnUnknown.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureLayout.h"
#include "KivPtr.h"

// Pools as hosts may bring them, on top of one of the engine's.
namespace kivtest {

class HostPool : public torva::CPnUnknown<torva::IKivVideoSampleAllocator> {
public:
    explicit HostPool(uint32_t alignment) { torva::CreateVideoSampleAllocator(alignment, m_pool.Out()); }

    KivResult GetSample(const torva::KivVideoFormat* format, torva::IKivVideoSample** out, bool) override {
        const torva::KivVideoFormatEx whole{.format = *format};
        return GetSampleEx(&whole, out, true);
    }
    KivResult GetSampleBySize(uint32_t size, torva::IKivVideoSample** out) override {
        return m_pool->GetSampleBySize(size, out);
    }
    KivResult Reserved7() override { return ZEL_E_NOTIMPL; }
    KivResult DuplicateSample(torva::IKivVideoSample* source, torva::IKivVideoSample** out) override {
        return m_pool->DuplicateSample(source, out);
    }
    KivResult GetDevice(torva::KivGpuDevice**) override { return ZEL_E_NOTIMPL; }

protected:
    KivPtr<torva::IKivVideoSampleAllocator> m_pool;
};

// Has no large pictures: a few bytes from the network can ask for gigabytes.
class LimitedPool final : public HostPool {
public:
    explicit LimitedPool(uint32_t alignment, uint64_t most_bytes = 4 << 20)
        : HostPool(alignment), m_most_bytes(most_bytes) {}

    KivResult GetSampleEx(const torva::KivVideoFormatEx* format, torva::IKivVideoSample** out, bool) override {
        if (torva::KivCalcVideoFrameSizeEx(*format) > m_most_bytes) return ZEL_E_OUTOFMEMORY;
        return m_pool->GetSampleEx(format, out, true);
    }

private:
    const uint64_t m_most_bytes;
};

// Each picture lies between two pages that can't be touched, and ends at the second: libraries that sanitizers
// don't see crash when they write outside. Its memory goes with the pool, which has to outlive its samples.
class GuardedPool final : public HostPool {
public:
    explicit GuardedPool(uint32_t alignment) : HostPool(alignment), m_alignment(alignment) {}

    KivResult GetSampleEx(const torva::KivVideoFormatEx* format, torva::IKivVideoSample** out, bool) override {
        const size_t size = torva::KivCalcVideoFrameSizeEx(*format);
        if (size == 0 || GetSampleBySize(1, out) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
        const size_t page = getpagesize();
        const size_t odd = m_alignment == 1 ? 7 : 0;  // pictures' sizes alone would align them
        const size_t whole = (size + odd + page - 1) / page * page;
        void* const memory =
            mmap(nullptr, whole + 2 * page, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) throw std::runtime_error("mmap");
        m_memory.push_back({memory, whole + 2 * page});
        uint8_t* const begin = static_cast<uint8_t*>(memory) + page;
        mprotect(begin, whole, PROT_READ | PROT_WRITE);
        std::memset(begin, 0x5A, whole);  // as pools have it: old pictures
        (*out)->SetDataPointerRaw(begin + (whole - size - odd) / m_alignment * m_alignment);
        (*out)->ResetVideoFormatEx(format);
        return ZEL_S_OK;
    }

private:
    ~GuardedPool() override {
        for (const auto& [memory, size] : m_memory) munmap(memory, size);
    }

    const uint32_t m_alignment;
    std::vector<std::pair<void*, size_t>> m_memory;
};

}  // namespace kivtest
