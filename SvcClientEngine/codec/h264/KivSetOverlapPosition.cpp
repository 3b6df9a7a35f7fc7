#include "KivSetOverlapPosition.h"

#include "ImmersiveVideoEncDec.h"

namespace torva {

int32_t KivSetOverlapPosition(CodecEncoder& codec, const KivOverlapPosition& value) {
    const CodecImmersivePosition position{0,
                                          static_cast<int32_t>(value.x),
                                          static_cast<int32_t>(value.y),
                                          static_cast<int32_t>(value.width),
                                          static_cast<int32_t>(value.height),
                                          static_cast<int32_t>(value.share_width),
                                          static_cast<int32_t>(value.share_height)};
    const CodecImmersiveRecord record{immersive::IMMERSIVE_POSITION, &position, nullptr};
    return codec.SetParam(ENCODER_OPTION_IMMERSIVE_RECORD, &record);
}

}  // namespace torva
