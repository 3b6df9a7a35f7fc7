#include "MediaFoundation.h"

HRESULT MFEnumDeviceSources(IMFAttributes* attributes, IMFActivate*** sources, UINT32* count) {
    return MediaFoundation::EnumDeviceSources(attributes, sources, count);
}
