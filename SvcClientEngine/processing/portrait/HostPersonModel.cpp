#include "IPersonModel.h"
#include "KivMLClient.h"

namespace torva {
namespace {

class CHostPersonModel final : public IPersonModel {
public:
    bool Start() override { return Client().start(); }
    bool Ask(const KivModelPicture& picture, KivFenwaModelOutput* output, bool skip_analysis) override {
        return Client().requestFenwaResult(picture, output, skip_analysis);
    }

    void SetFolder(const std::string& path, Folder folder) override { Client().setPath(path, folder); }
    void SetMode(uint32_t mode, bool large_pictures) override { Client().setModelType(mode, large_pictures); }
    void SetSkipping(bool on) override { Client().setAutoSkipVBG(on); }
    void UseRuntime(bool in_use) override { Client().enableVrk(in_use); }

    uint32_t GetMode() override {
        uint32_t mode = 0;
        Client().getModeType(&mode);
        return mode;
    }
    uint32_t GetLoadTime() override {
        uint32_t time = 0;
        Client().getModelLoadTime(&time);
        return time;
    }
    std::string GetVersion() override {
        std::string version;
        Client().getModelVersion(version);
        return version;
    }

private:
    static KivMLClient& Client() { return *KivMLClient::Instance(); }
};

}  // namespace

std::shared_ptr<IPersonModel> KivGetHostPersonModel() {
    return std::make_shared<CHostPersonModel>();
}

}  // namespace torva
