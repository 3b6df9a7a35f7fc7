#pragma once

#include <memory>
#include <string>

#include "KivFenwaModelOutput.h"

namespace torva {

struct KivModelPicture;

// The process that runs the models, as far as portrait filters need it. Any thread may call; only Ask and
// GetMode wait.
class IPersonModel {
public:
    enum Folder : uint32_t { kRuntime = 0, kModels = 1 };

    virtual ~IPersonModel() = default;

    virtual bool Start() = 0;
    // B, G, R bytes. The output says whether it was answered. False: there is no process yet.
    virtual bool Ask(const KivModelPicture& picture, KivFenwaModelOutput* output, bool skip_analysis) = 0;

    virtual void SetFolder(const std::string& path, Folder folder) = 0;
    virtual void SetMode(uint32_t mode, bool large_pictures) = 0;
    virtual void SetSkipping(bool on) = 0;     // of pictures that hardly differ
    virtual void UseRuntime(bool in_use) = 0;  // counted

    virtual uint32_t GetMode() = 0;
    virtual uint32_t GetLoadTime() = 0;  // ms; 0: not told yet
    virtual std::string GetVersion() = 0;
};

std::shared_ptr<IPersonModel> KivGetHostPersonModel();

}  // namespace torva
