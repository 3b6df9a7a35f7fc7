#pragma once

#include <array>

#include "CKivHeapMem.h"
#include "CPnUnknown.h"
#include "IKivReservedBytesExtend.h"
#include "IKivVideoSample.h"

namespace torva {

class CKivVideoSampleAllocator;

// A picture in the process's memory. Its buffer starts with the reserved prefix, and a pool uses it again and
// again. CKivVideoSample.cpp has the layout, ...SideData.cpp what travels with the pixels, ...Convert.cpp what
// needs a colour converter.
class CKivVideoSample : public CPnUnknown<IKivVideoSample, IKivReservedBytesExtend> {
public:
    CKivVideoSample(uint32_t alignment, CKivVideoSampleAllocator* pool);

    // For the pool. Makes the sample ready for another picture of `size` bytes; false: no memory.
    virtual bool Prepare(const KivVideoFormatEx& format, uint32_t size);
    uint64_t GetCapacity() const { return m_memory.GetCapacity(); }

    KivResult GetBufferSize(uint32_t* size) override;
    KivResult GetBufferPointer(uint8_t** buffer) override;
    KivResult GetVideoFormat(KivVideoFormat* format) override;
    KivResult GetDataPointer(uint8_t** data) override;
    KivResult GetPitch(uint32_t* pitch) override;
    KivResult GetDataLength(uint32_t* length) override;
    KivResult IsPlanar(uint8_t* planar) override;
    KivResult GetPlaneCount(uint32_t* count) override;
    KivResult GetPlanePointer(uint8_t** plane, uint32_t index) override;
    KivResult GetPlaneStride(uint32_t* stride, uint32_t index) override;
    KivResult GetExtInfo(KivSampleExtInfo* info) override;
    KivResult GetRectListTag(uint32_t* tag) override;
    KivResult GetRectListA(KivRect* rects, uint32_t* count, uint32_t* tag) override;
    KivResult GetRectListB(KivRect* rects, uint32_t* count, uint32_t* tag) override;
    KivResult GetUserFlag(uint8_t* flag) override;
    KivResult SetVideoFormatEx(const KivVideoFormatEx* format) override;
    KivResult SetVideoFormat(const KivVideoFormat* format) override;
    KivResult SetDataPointer(uint8_t* data) override;
    KivResult SetDataLength(uint32_t length) override;
    KivResult SetPlanePointer(uint8_t* plane, uint32_t index) override;
    KivResult SetExtInfo(const KivSampleExtInfo* info) override;
    KivResult SetRectListA(const KivRect* rects, int32_t count, int32_t tag) override;
    KivResult SetRectListB(const KivRect* rects, int32_t count, uint32_t tag) override;
    KivResult DrawRect(const KivRect* rect) override;
    KivResult SetUserFlag(uint8_t flag) override;
    KivResult Reserved29() override { return ZEL_S_OK; }
    KivResult RestoreOriginalLayout() override;
    KivResult ConvertToRGB32(int32_t type, uint8_t* buffer, uint32_t* size) override;
    KivResult Reserved32() override { return ZEL_E_SAMPLE_SLOT; }
    KivResult SetImsRectInfo(const KivSharedRegionRecord* record) override;
    KivResult GetImsRectInfo(KivSharedRegionRecord* record) override;
    KivResult SaveMask(const uint8_t* mask, int32_t width, int32_t height) override;
    const uint8_t* GetMask(uint32_t* width, uint32_t* height) override;
    KivResult GetScaledMask(uint8_t* buffer, int32_t width, int32_t height) override;
    KivResult SetExtFlag(uint32_t flag) override;
    KivResult GetExtFlag(uint32_t* flag) override;
    KivResult SetRecords(const KivRect* records, int32_t count) override;
    KivResult GetRecords(KivRect* records, uint32_t* count) override;
    KivResult ResetVideoFormatEx(const KivVideoFormatEx* format) override;
    KivResult SetDataPointerRaw(uint8_t* data) override;
    KivResult SetDataLengthRaw(uint32_t length) override;
    KivResult GetVideoFormatEx(KivVideoFormatEx* format) override;
    KivResult SetPitch(uint32_t pitch) override;
    KivResult SetPlaneStride(uint32_t stride, uint32_t index) override;
    KivResult SetPlanePointerRaw(uint8_t* plane, uint32_t index) override;
    KivResult GetTexture(KivGpuData**) override { return ZEL_E_NOTIMPL; }
    KivResult MapToRead() override { return ZEL_E_NOTIMPL; }
    KivResult UnmapToWrite(bool) override { return ZEL_E_NOTIMPL; }
    bool IsAbandoned() override { return false; }
    uint8_t GetAccessFlag() override { return 0; }

    KivResult GetReservedBytes(uint32_t* size) override;

protected:
    void OnLastRelease() override;

    // Where the pixels are; samples that keep them elsewhere fill it while the process can see them.
    struct Layout {
        uint8_t* data = nullptr;
        uint32_t pitch = 0;
        uint32_t length = 0;
        KivVideoFormat format{};
        uint8_t planar = 0;
        uint32_t plane_count = 0;
        std::array<uint8_t*, kKivMaxPlanes> planes{};
        std::array<uint32_t, kKivMaxPlanes> strides{};
    };
    Layout m_layout;

    void ForgetSideData();

private:
    friend class CKivVideoSampleList;  // the members at the end

    template <uint32_t kRoom>
    struct RectList {
        std::array<KivRect, kRoom> rects;
        uint32_t count;

        KivResult Set(const KivRect* source, int32_t source_count);
        KivResult Get(KivRect* out, uint32_t* out_count) const;
    };
    using ShortList = RectList<kKivMaxSampleRects>;
    // Cleared whole for each picture.
    struct SideData {
        KivSampleExtInfo ext_info;
        uint32_t ext_flag;
        uint32_t list_tag;
        ShortList list_a;
        ShortList list_b;
        uint8_t user_flag;
        KivSharedRegionRecord region;
        uint32_t mask_width;
        uint32_t mask_height;
    };

    template <class T>
    static KivResult Give(T* out, const T& value) {
        if (!out) return ZEL_E_INVALIDARG;
        *out = value;
        return ZEL_S_OK;
    }
    template <class T>
    static KivResult Take(T& member, const T* value) {
        return value ? Give(&member, *value) : ZEL_E_INVALIDARG;
    }

    KivResult GetShortList(const ShortList& list, KivRect* rects, uint32_t* count, uint32_t* tag) const;
    bool IsInBuffer(const uint8_t* position) const;
    uint64_t GetRoom() const;
    void LayOut(const KivVideoFormatEx& format, uint32_t length);
    void Paint(int64_t left, int64_t right, int64_t top, int64_t bottom);

    const uint32_t m_prefix;
    CKivHeapMem m_memory;
    Layout m_original;  // what RestoreOriginalLayout goes back to
    SideData m_side{};
    RectList<kKivMaxSampleRecords> m_records;
    CKivHeapMem m_mask{16};

    CKivVideoSampleAllocator* const m_pool;  // referenced while the sample is out of it
    // Guarded by the pool's lock.
    CKivVideoSample* m_next = nullptr;
    uint32_t m_lastUse = 0;  // ms
    bool m_free = false;
};

}  // namespace torva
