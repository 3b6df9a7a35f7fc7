#pragma once

#include <memory>
#include <string>

#include "CAskPause.h"
#include "CFollowedFace.h"
#include "CKivVideoColorspaceConverter.h"
#include "FaceList.h"
#include "IFaceModel.h"
#include "IKivVideoReframing.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"

namespace torva {

// Modes: with 1 the window is the followed face itself, else a square that moves with it. 3 and 4 draw what was
// found into the picture.
//
// A model that doesn't answer is asked less and less often; until then Process fails at once, and the window
// stays.
class CKivVideoReframing final : public IKivVideoReframing {
public:
    explicit CKivVideoReframing(std::shared_ptr<IFaceModel> model = KivGetHostFaceModel());

    // The arguments are for other models.
    KivResult Start(uint32_t mode, uint8_t face, uint8_t talk, uint8_t ml_face) override;
    KivResult Process(IKivVideoSample* sample, IKivVideoSample* output) override;
    KivResult GetCostTime(uint32_t* milliseconds) override;
    KivResult SetMode(uint32_t mode) override;
    KivResult GetCropWindow(KivRect* window) override;
    KivResult GetFaceRects(KivRect* faces, int32_t* count) override;
    // Of these the model tells nothing: they are 0.
    KivResult GetFaceValues(uint64_t* values, int32_t* count) override;
    KivResult GetPointSetA(uint32_t* points, int32_t face) override;
    KivResult GetPointSetB(uint32_t* points, int32_t face) override;
    KivResult GetFaceRecord(uint32_t* values, int32_t face) override;
    // To be called before the first picture. The value only has to be there: the converter is the object's own.
    KivResult SetForScalor(IKivVideoSampleAllocator* allocator, uint64_t converter) override;

private:
    KivResult FindFaces(const KivPictureView& picture);
    KivResult Shrink(const KivPictureView& picture);
    void Render(const KivPictureView& picture) const;
    KivResult GiveZeros(uint32_t* values, size_t count, int32_t face) const;

    const std::shared_ptr<IFaceModel> m_model;
    uint32_t m_mode = 1;
    uint32_t m_cost = 0;  // ms
    FaceList m_faces;
    CFollowedFace m_followed;
    CAskPause m_start_pause;
    CAskPause m_pause;

    CKivVideoColorspaceConverter m_converter;
    KivPtr<IKivVideoSample> m_small;
    KivPtr<IKivVideoSample> m_rgb;  // as the model takes it
    std::string m_answer;
};

}  // namespace torva
