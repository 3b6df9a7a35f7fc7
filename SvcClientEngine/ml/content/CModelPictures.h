#pragma once

#include <vector>

#include "CKivVideoColorspaceConverter.h"
#include "KivPictureSize.h"

namespace torva {

// A picture as the models take it. Its rows lie close together.
struct ModelPicture {
    KivPictureSize size{};
    KivPictureSize source{};  // of the picture that it shows
    std::vector<uint8_t> bytes;
    uint32_t share = 0;  // which of the screens that were shared one after the other
};

// Makes small pictures for the models out of shared screens in I420: the longer side has 512 pixels. Calls must
// not overlap. False: there is nothing to scale.
class CModelPictures {
public:
    CModelPictures() { m_converter.Init(&m_framework); }

    static KivPictureSize FitToModel(KivPictureSize size);

    bool MakeLuma(const KivPictureView& picture, ModelPicture* out);
    bool MakeBgr(const KivPictureView& picture, ModelPicture* out);  // both sides are even

private:
    CKivVideoColorspaceConverter m_converter;
    kivvp::IKivVP* m_framework = nullptr;  // the converter's
    std::vector<uint8_t> m_scaled;         // in I420
};

}  // namespace torva
