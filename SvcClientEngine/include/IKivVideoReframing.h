#pragma once

#include <cstdint>
#include <memory>

#include "KivResult.h"
#include "KivSampleSideData.h"

namespace torva {

class IKivVideoSample;
class IKivVideoSampleAllocator;

// Finds faces in pictures and keeps a window that follows one of them. The calls of one user must not overlap.
// Counts: in the room, out the number of faces told.
class IKivVideoReframing {
public:
    virtual ~IKivVideoReframing() = default;
    virtual KivResult Start(uint32_t mode, uint8_t face, uint8_t talk, uint8_t ml_face) = 0;
    virtual KivResult Process(IKivVideoSample* sample, IKivVideoSample* output) = 0;
    virtual KivResult GetCostTime(uint32_t* milliseconds) = 0;
    virtual KivResult SetMode(uint32_t mode) = 0;
    virtual KivResult GetCropWindow(KivRect* window) = 0;
    virtual KivResult GetFaceRects(KivRect* faces, int32_t* count) = 0;
    virtual KivResult GetFaceValues(uint64_t* values, int32_t* count) = 0;
    virtual KivResult GetPointSetA(uint32_t* points, int32_t face) = 0;   // ten x, y
    virtual KivResult GetPointSetB(uint32_t* points, int32_t face) = 0;   // six x, y
    virtual KivResult GetFaceRecord(uint32_t* values, int32_t face) = 0;  // ten
    virtual KivResult SetForScalor(IKivVideoSampleAllocator* allocator, uint64_t converter) = 0;
};

// Makes one that pictures can be given to once it is started, with samples of that pool; null: it can't be
// made.
using KivReframingMaker = std::unique_ptr<IKivVideoReframing> (*)(IKivVideoSampleAllocator* pool);

}  // namespace torva
