#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "lumvex.h"

namespace kivtest {

struct DestroyInstance {
    void operator()(IVideoProcess* instance) const { DestroyVideoProcess(instance); }
};
using LumvexInstance = std::unique_ptr<IVideoProcess, DestroyInstance>;

inline LumvexInstance CreateLumvex() {
    IVideoProcess* created = nullptr;
    EXPECT_EQ(CreateVideoProcess(&created), 0);
    return LumvexInstance(created);
}

}  // namespace kivtest
