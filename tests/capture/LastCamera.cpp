#include <gtest/gtest.h>

#include "CKivBaseVideoCapDevice.h"

namespace {

// A camera that a test has released may still be closing on another thread when the program ends, which the
// leak checker would take for a leak.
class LastCamera final : public testing::Environment {
    void TearDown() override { torva::KivAwaitLastCamera(); }
};

[[maybe_unused]] const testing::Environment* const g_environment =
    testing::AddGlobalTestEnvironment(new LastCamera);

}  // namespace
