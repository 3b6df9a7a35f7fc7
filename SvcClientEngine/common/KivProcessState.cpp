#include "KivProcessState.h"

namespace torva {

KivProcessState& KivGetProcessState() {
    static KivProcessState& state = *new KivProcessState;
    return state;
}

}  // namespace torva
