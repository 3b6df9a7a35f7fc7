#pragma once

#include <map>

#include "CDraw.h"
#include "DrawGeometry.h"

namespace torva {

// What all drawers keep of their settings. `Resource` is what a drawer makes of a picture: it goes with the
// picture, or earlier when the drawer clears it.
template <class Resource>
class CDraw2 : public CDraw {
public:
    bool IsFourCCSupported(uint32_t fourcc) override { return fourcc == 0; }
    bool WantsAlpha() const override { return false; }
    bool IsSharedSurfaceSupported() override { return false; }
    bool VADraw(const SharedSurfaceDesc*, const RECT*, const RECT*) override { return false; }
    // An entry keeps its resource while it shows the same bitmap.
    bool AddPicture(uint32_t id, const KivDrawPicture& picture) override {
        Picture& entry = m_pictures[id];
        if (entry.description.picture != picture.picture || entry.description.color_key != picture.color_key)
            entry.resource = {};
        entry.description = picture;
        return true;
    }
    void RemovePicture(uint32_t id) override { m_pictures.erase(id); }
    void SetBkgnd(const KivBackground& background) override {
        m_background_resource = {};
        m_background = background;
    }
    void SetAspectRatioMode(uint32_t mode) override { m_placing.mode = mode; }
    void SetEffect(uint32_t effects) override { m_effects = effects; }
    void SetRects(const RECT& source, const RECT& target) override {
        m_placing.user_source = source;
        m_placing.user_target = target;
    }
    void SetImmersiveShare(bool on) override { m_bEnableImmersiveShare = on; }
    bool UpdateDrawTargetRectangle(const RECT*) override { return true; }
    void WindowThreadAction() override {}
    bool NeedReleaseInWindowThread() override { return false; }
    void SetFramePitch(uint32_t) override {}

protected:
    struct Picture {
        KivDrawPicture description{};
        Resource resource{};

        bool IsOnFrame() const { return (description.flags & KIV_ON_THE_FRAME) != 0; }
    };

    bool HasPictures(bool on_frame) const {
        for (const auto& [id, picture] : m_pictures)
            if (picture.IsOnFrame() == on_frame) return true;
        return false;
    }

    uint32_t m_effects = 0;
    KivPlacing m_placing;
    KivBackground m_background;
    Resource m_background_resource{};
    std::map<uint32_t, Picture> m_pictures;  // drawn in this order
    bool m_bEnableImmersiveShare = false;
};

}  // namespace torva
