/*
 * Runs the content models in a host process by passing each request on to the one KivMLClient. The
 * class keeps no state of its own, and Start has to succeed before there is a host that can
 * answer.
 */
#include "IContentModels.h"
#include "KivMLClient.h"
#include "KivVrkFolder.h"
#include "Messages.h"

namespace torva {
namespace {

// Hands over a pointer into picture.bytes, so the vector must not change or go while the result is
// in use.
KivModelPicture Describe(const ModelPicture& picture) {
    return {picture.size.width, picture.size.height, picture.bytes.data(),
            static_cast<uint32_t>(picture.bytes.size())};
}

class CHostModels final : public IContentModels {
public:
    bool Start() override {
        KivMLClient& client = *KivMLClient::Instance();
        if (!client.start()) return false;
        // Now, as there must be a host to hear of it.
        if (const std::string folder = GetVrkLibraryPath(); KivHasVrk(folder)) {
            client.setPath(folder, ipc::Command::kVrkFolder);
        }
        // A missing library folder doesn't make the start fail.
        return true;
    }
    bool FindContent(const ModelPicture& luma, std::string* answer) override {
        return KivMLClient::Instance()->requestContentbox(Describe(luma), *answer);
    }
    bool FindRegions(const ModelPicture& bgr, std::string* answer) override {
        return KivMLClient::Instance()->requestScreenROI(Describe(bgr), *answer);
    }
};

}  // namespace

std::shared_ptr<IContentModels> KivGetHostModels() {
    return std::make_shared<CHostModels>();
}

}  // namespace torva
