#pragma once

#include "IPnUnknown.h"
#include "KivSampleSideData.h"
#include "KivVideoFormat.h"

namespace torva {

struct KivGpuData;

constexpr uint32_t kKivMaxSampleRects = 4;
constexpr uint32_t kKivMaxSampleRecords = 256;
constexpr uint32_t kKivMaxPlanes = 4;

// A picture with everything that travels with it. It belongs to a pool: the last Release hands it back there.
// One producer fills it before it is delivered; from then on it is read only.
//
// Every out-pointer is filled on success only, and a null one gives ZEL_E_INVALIDARG.
class IKivVideoSample : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x74FA6D67, 0x4C8A, 0x403D, {0x95, 0xB3, 0xE2, 0x4C, 0x99, 0x91, 0xF0, 0xFE}};

    virtual KivResult GetBufferSize(uint32_t* size) = 0;  // the reserved prefix and the picture
    virtual KivResult GetBufferPointer(uint8_t** buffer) = 0;
    virtual KivResult GetVideoFormat(KivVideoFormat* format) = 0;
    virtual KivResult GetDataPointer(uint8_t** data) = 0;
    virtual KivResult GetPitch(uint32_t* pitch) = 0;  // packed types: bytes per row; planar: length / height
    virtual KivResult GetDataLength(uint32_t* length) = 0;
    virtual KivResult IsPlanar(uint8_t* planar) = 0;
    virtual KivResult GetPlaneCount(uint32_t* count) = 0;  // 0 for packed types
    virtual KivResult GetPlanePointer(uint8_t** plane, uint32_t index) = 0;
    virtual KivResult GetPlaneStride(uint32_t* stride, uint32_t index) = 0;
    virtual KivResult GetExtInfo(KivSampleExtInfo* info) = 0;
    virtual KivResult GetRectListTag(uint32_t* tag) = 0;
    // *count: in the room, out the number copied.
    virtual KivResult GetRectListA(KivRect* rects, uint32_t* count, uint32_t* tag) = 0;
    virtual KivResult GetRectListB(KivRect* rects, uint32_t* count, uint32_t* tag) = 0;
    virtual KivResult GetUserFlag(uint8_t* flag) = 0;

    // A sample that has a type takes only the same type in the same or a smaller size, and keeps its layout;
    // one without a type is laid out for the new format. Both refuse what does not fit behind the data pointer.
    virtual KivResult SetVideoFormatEx(const KivVideoFormatEx* format) = 0;
    virtual KivResult SetVideoFormat(const KivVideoFormat* format) = 0;
    // These refuse what lies outside the sample's own buffer.
    virtual KivResult SetDataPointer(uint8_t* data) = 0;
    virtual KivResult SetDataLength(uint32_t length) = 0;
    virtual KivResult SetPlanePointer(uint8_t* plane, uint32_t index) = 0;

    virtual KivResult SetExtInfo(const KivSampleExtInfo* info) = 0;
    // At most four are kept. The tag is stored also when the list is refused; list A keeps the old one for -1.
    virtual KivResult SetRectListA(const KivRect* rects, int32_t count, int32_t tag) = 0;
    virtual KivResult SetRectListB(const KivRect* rects, int32_t count, uint32_t tag) = 0;
    virtual KivResult DrawRect(const KivRect* rect) = 0;  // paints on I420 only
    virtual KivResult SetUserFlag(uint8_t flag) = 0;
    virtual KivResult Reserved29() = 0;
    // Undoes what SetVideoFormat, SetDataPointer and SetPlanePointer changed since the pool gave the sample.
    virtual KivResult RestoreOriginalLayout() = 0;

    // zel::ZelRGBA32 only. *size: in the room, out the size needed.
    virtual KivResult ConvertToRGB32(int32_t type, uint8_t* buffer, uint32_t* size) = 0;
    virtual KivResult Reserved32() = 0;
    virtual KivResult SetImsRectInfo(const KivSharedRegionRecord* record) = 0;
    virtual KivResult GetImsRectInfo(KivSharedRegionRecord* record) = 0;  // fails when there is none

    // One byte per pixel; its size is independent of the picture's.
    virtual KivResult SaveMask(const uint8_t* mask, int32_t width, int32_t height) = 0;
    virtual const uint8_t* GetMask(uint32_t* width, uint32_t* height) = 0;  // null: none
    virtual KivResult GetScaledMask(uint8_t* buffer, int32_t width, int32_t height) = 0;
    virtual KivResult SetExtFlag(uint32_t flag) = 0;  // 1: a mask is attached
    virtual KivResult GetExtFlag(uint32_t* flag) = 0;
    virtual KivResult SetRecords(const KivRect* records, int32_t count) = 0;  // at most 256 are kept
    virtual KivResult GetRecords(KivRect* records, uint32_t* count) = 0;

    // Unchecked: for pictures in memory that the caller keeps alive. The caller answers for sizes and indices.
    virtual KivResult ResetVideoFormatEx(const KivVideoFormatEx* format) = 0;
    virtual KivResult SetDataPointerRaw(uint8_t* data) = 0;
    virtual KivResult SetDataLengthRaw(uint32_t length) = 0;
    virtual KivResult GetVideoFormatEx(KivVideoFormatEx* format) = 0;  // leaves the unused fields as they were
    virtual KivResult SetPitch(uint32_t pitch) = 0;
    virtual KivResult SetPlaneStride(uint32_t stride, uint32_t index) = 0;
    virtual KivResult SetPlanePointerRaw(uint8_t* plane, uint32_t index) = 0;

    // Pictures that live on a graphics adapter; others answer ZEL_E_NOTIMPL.
    virtual KivResult GetTexture(KivGpuData** texture) = 0;
    virtual KivResult MapToRead() = 0;
    virtual KivResult UnmapToWrite(bool write_back) = 0;
    virtual bool IsAbandoned() = 0;  // its memory is lost: the pool deletes it in place of keeping it
    virtual uint8_t GetAccessFlag() = 0;
};

}  // namespace torva
