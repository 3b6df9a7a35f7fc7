#pragma once

#include "IPnUnknown.h"
#include "KivVideoFormat.h"

namespace torva {

class IKivVideoSample;
struct KivGpuDevice;

// A pool of samples. Each sample out of the pool keeps it alive. Samples come with one reference for the caller
// and room for their picture, laid out; ZEL_E_OUTOFMEMORY and an untouched out-pointer when none can be made.
class IKivVideoSampleAllocator : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x2DE0FAB1, 0x0BE8, 0x4021, {0xB1, 0xE0, 0x13, 0x2C, 0xDA, 0xF1, 0x8E, 0x1D}};

    virtual KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool unused) = 0;
    virtual KivResult GetSample(const KivVideoFormat* format, IKivVideoSample** out, bool unused) = 0;
    virtual KivResult GetSampleBySize(uint32_t size, IKivVideoSample** out) = 0;  // has no video type
    virtual KivResult Reserved7() = 0;
    // A copy of an I420 picture with its rectangles, records and extension information.
    virtual KivResult DuplicateSample(IKivVideoSample* source, IKivVideoSample** out) = 0;
    virtual KivResult GetDevice(KivGpuDevice** device) = 0;  // pools on a graphics adapter only
};

// Free samples go after max_idle ms, looked for at most every reduce_interval ms; 0 for either: never.
KivResult CreateVideoSampleAllocator2(uint32_t alignment, IKivVideoSampleAllocator** out,
                                      uint32_t reduce_interval, uint32_t max_idle);
KivResult CreateVideoSampleAllocator(uint32_t alignment, IKivVideoSampleAllocator** out);  // 10 s and 10 s

// Names a graphics adapter, as the system's LUID does; zeros: the first one.
struct KivAdapterLuid {
    uint32_t low;
    int32_t high;
};
// The same for pictures in an adapter's memory, ZelBGRA32Flip and ZelNV12 of even size: one pool for each
// adapter. ZEL_E_PLATFORM: it can't hold any.
//
// Send channels, pipelines and composites take a picture that is mapped (MapToRead) and stays so: its last
// Release ends that. Renderers refuse it all the same, as the engine does such a pool where it wants one for
// pictures of its own.
KivResult CreateVideoSampleGpuAllocator2(KivAdapterLuid adapter, IKivVideoSampleAllocator** out,
                                         uint32_t reduce_interval, uint32_t max_idle);
KivResult CreateVideoSampleGpuAllocator(KivAdapterLuid adapter, IKivVideoSampleAllocator** out);

}  // namespace torva
