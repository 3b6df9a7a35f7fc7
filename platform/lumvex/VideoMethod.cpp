#include "VideoMethod.h"

#include "AdjustMethod.h"
#include "BoostMethod.h"
#include "ColorMethod.h"
#include "ContentMethod.h"
#include "DenoiseMethod.h"
#include "FlickerMethod.h"
#include "MediaMethod.h"
#include "ScaleMethod.h"
#include "SceneChangeMethod.h"

std::unique_ptr<VideoMethod> CreateVideoMethod(uint32_t method) {
    switch (method) {
        case VP_METHOD_COLORSPACE:
            return std::make_unique<ColorMethod>();
        case VP_METHOD_DENOISE:
            return std::make_unique<DenoiseMethod>();
        case VP_METHOD_BOOST:
            return std::make_unique<BoostMethod>();
        case VP_METHOD_SCENE_CHANGE:
            return std::make_unique<SceneChangeMethod>();
        case VP_METHOD_ADJUST:
            return std::make_unique<AdjustMethod>();
        case VP_METHOD_CONTENT_DETECTION:
            return std::make_unique<ContentMethod>();
        case VP_METHOD_SCALE:
            return std::make_unique<ScaleMethod>(ScaleMethod::IntoGivenPlanes);
        case VP_METHOD_SUPER_RESOLUTION:
            return std::make_unique<ScaleMethod>(ScaleMethod::IntoOwnMemory);
        case VP_METHOD_MEDIA_READER:
            return std::make_unique<MediaMethod>();
        case VP_METHOD_FLICKER_V1:
            return std::make_unique<FlickerMethod>(FlickerMethod::OfEachPicture);
        case VP_METHOD_FLICKER_V2:
            return std::make_unique<FlickerMethod>(FlickerMethod::Settled);
        default:
            return nullptr;
    }
}
