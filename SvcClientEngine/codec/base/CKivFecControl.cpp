#include "CKivFecControl.h"

#include "KivLog.h"

namespace torva {

int32_t CKivFecControl::GetFecProtectLevel(int32_t temporal_id, int32_t quality, int32_t temporal_layer_count) {
    // By temporal id 0 to 2, without and with the quality flag.
    static constexpr int8_t kLevels[5][3][2] = {
        {},
        {{0, -1}, {-1, -1}, {-1, -1}},
        {{0, -1}, {-1, -1}, {-1, -1}},
        {{0, 3}, {2, -1}, {-1, -1}},
        {{0, 3}, {1, -1}, {2, -1}},
    };
    if (temporal_layer_count < 1 || temporal_layer_count > 4) {
        KivLog(1, "CKivFecControl::GetFecProtectLevel unsupported temporal_layer_num: ", temporal_layer_count);
        return -1;
    }
    if (temporal_id < 0) return temporal_layer_count >= 3 ? 3 : -1;
    return temporal_id <= 2 ? kLevels[temporal_layer_count][temporal_id][quality != 0] : -1;
}

}  // namespace torva
