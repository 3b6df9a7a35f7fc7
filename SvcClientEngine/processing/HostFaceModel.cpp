#include "IFaceModel.h"
#include "KivMLClient.h"

namespace torva {
namespace {

class CHostFaceModel final : public IFaceModel {
public:
    bool Start() override { return KivMLClient::Instance()->start(); }
    bool FindFaces(const uint8_t* picture, std::string* answer) override {
        return KivMLClient::Instance()->requestFaceROI(picture, *answer);
    }
};

}  // namespace

std::shared_ptr<IFaceModel> KivGetHostFaceModel() {
    return std::make_shared<CHostFaceModel>();
}

}  // namespace torva
