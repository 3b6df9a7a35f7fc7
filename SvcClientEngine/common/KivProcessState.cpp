#include "KivProcessState.h"

#include "KivLasting.h"

namespace torva {

KivProcessState& KivGetProcessState() {
    static KivLasting<KivProcessState> state;
    return *state;
}

}  // namespace torva
