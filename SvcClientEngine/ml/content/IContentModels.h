#pragma once

#include <memory>
#include <string>

#include "CModelPictures.h"

namespace torva {

// Where content detection has its pictures looked at. Both questions wait for their answer, a JSON text; false:
// there is none.
class IContentModels {
public:
    virtual bool Start() = 0;  // doesn't wait; false: there are no models
    virtual bool FindContent(const ModelPicture& luma, std::string* answer) = 0;
    virtual bool FindRegions(const ModelPicture& bgr, std::string* answer) = 0;

    virtual ~IContentModels() = default;
};

// Those of the host process.
std::shared_ptr<IContentModels> KivGetHostModels();

}  // namespace torva
