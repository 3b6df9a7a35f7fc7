#include "KivGuidText.h"

#include <bit>

#include "KivMediaUtil.h"

namespace torva {

std::string KivGuidText(const GUID& guid) {
    return KivGuidToString(std::bit_cast<KivIid>(guid));
}

}  // namespace torva
