#include "KivParamTable.h"

namespace torva {

KivResult KivCheckParam(const char* call, const char* name, const void* channel, const KivParamShape& shape,
                        const uint32_t* value, void** record, uint32_t length) {
    const bool fits = *record && length == shape.length;
    KivResult result = shape.reads_value && !value ? ZEL_E_INVALIDARG : ZEL_S_OK;
    switch (shape.kind) {
        case KivParamRecord::kNone:
            *record = nullptr;
            break;
        case KivParamRecord::kOptional:
            if (!fits) *record = nullptr;
            break;
        case KivParamRecord::kWithValue:
            if (!value || *value == 0) {
                *record = nullptr;
                break;
            }
            [[fallthrough]];
        case KivParamRecord::kExact:
            if (!fits) result = *record ? shape.wrong_length : shape.no_record;
            break;
        case KivParamRecord::kAtLeastOrUnknown:
            if (*record && length == 0) break;
            [[fallthrough]];
        case KivParamRecord::kAtLeast:
            if (!*record || length < shape.length) result = *record ? shape.wrong_length : shape.no_record;
            break;
    }
    if (result != ZEL_S_OK && shape.log_level >= 0) {
        KivLog(shape.log_level, call, "(", name, ") Invalid parameters, dwValue = ", value ? *value : 0,
               ", pParam = ", static_cast<const void*>(*record), ", size = ", length, ", result = ", result,
               " [this=", channel, "]");
    }
    return result;
}

}  // namespace torva
