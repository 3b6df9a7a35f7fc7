#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace torva {

constexpr uint32_t kFacePictureWidth = 160, kFacePictureHeight = 90;

// Who finds the faces in a picture.
class IFaceModel {
public:
    virtual ~IFaceModel() = default;
    virtual bool Start() = 0;  // doesn't wait; false: there is no model
    // R, G, B bytes without gaps. Waits for the answer, a JSON text; false: there is none.
    virtual bool FindFaces(const uint8_t* picture, std::string* answer) = 0;
};

// That of the host process.
std::shared_ptr<IFaceModel> KivGetHostFaceModel();

}  // namespace torva
