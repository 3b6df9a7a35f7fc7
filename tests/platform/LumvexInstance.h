/*
 * Gives tests an instance that destroys itself at the end of its scope and a picture record for it
 * to process.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "MovingPicture.h"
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

inline VPPictureInfo Describe(Picture& picture) {
    VPPictureInfo info{};
    for (int i = 0; i < 3; ++i) {
        // The record borrows these planes, so the picture has to outlive it and keep its memory in
        // place.
        info.planes[i] = picture.Plane(i);
        info.strides[i] = i == 0 ? picture.width : picture.width / 2;
    }
    info.width = picture.width;
    info.height = picture.height;
    info.format = 23;
    return info;
}

}  // namespace kivtest
