#include <algorithm>

#include "CKivVideoRenderer.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"

namespace torva {

RECT CKivVideoRenderer::ToRect(const KivRenderRect& rect) {
    const auto end = [](int32_t begin, int32_t size) {
        return static_cast<LONG>(std::clamp<int64_t>(int64_t{begin} + size, INT32_MIN, INT32_MAX));
    };
    return {rect.x, rect.y, end(rect.x, rect.width), end(rect.y, rect.height)};
}

KivResult CKivVideoRenderer::AddRenderPicture(uint32_t id, const KivRenderPicture* picture) {
    if (!picture) {
        KivLog(0, "CKivVideoRenderer::AddRenderPicture() invalid argument. uiID = ", id,
               ",pPicData = ", static_cast<const void*>(picture));
        return ZEL_E_INVALIDARG;
    }
    if (!picture->bitmap) {
        KivLog(0, "CKivVideoRenderer::AddRenderPicture() invalid argument. pPicData->bitMap is empty.");
        return ZEL_E_INVALIDARG;
    }
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        const KivBitmapBits bits = KivReadBitmap(static_cast<HBITMAP>(picture->bitmap));
        if (bits.pixels.empty()) {
            KivLog(0,
                   "CKivVideoRenderer::AddRenderPicture() invalid argument. pPicData->bitMap can't be read.");
            return ZEL_E_INVALIDARG;
        }
        const Hold hold(m_lock);
        return m_settings.pictures.Add(id, *picture, bits, GetDrawer()) ? ZEL_S_OK : ZEL_E_OUTOFMEMORY;
    });
}

KivResult CKivVideoRenderer::RemoveRenderPicture(uint32_t id) {
    const Hold hold(m_lock);
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        m_settings.pictures.Remove(id, GetDrawer());
        return ZEL_S_OK;
    });
}

KivResult CKivVideoRenderer::GetRenderPictureDesc(uint32_t id, KivRenderPicture* out) {
    if (!out) {
        KivLog(0, "CKivVideoRenderer::GetRenderPictureDesc() invalid argument. uiID = ", id,
               ",pPicData = ", static_cast<const void*>(out));
        return ZEL_E_INVALIDARG;
    }
    const Hold hold(m_lock);
    const KivRenderPicture* const picture = m_settings.pictures.Find(id);
    if (!picture) return ZEL_E_FAIL;
    *out = *picture;
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::SetBKColor(uint32_t color) {
    KivLog(2, "CKivVideoRenderer::SetBKColor(), color = ", KivHex(color));
    const Hold hold(m_lock);
    m_settings.background = color;
    m_beside_is_old = true;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        if (GetDrawer()) GetDrawer()->SetBkgnd(m_settings.GetBackground());
        return ZEL_S_OK;
    });
}

KivResult CKivVideoRenderer::SetAspectRatioMode(uint32_t mode) {
    KivLogThis(2, "CKivVideoRenderer::SetAspectRatioMode mode = ", mode);
    if (mode > KIV_ASPECT_USER) {
        KivLog(0, "CKivVideoRenderer::SetAspectRatioMode() invalid argument. mode = ", mode);
        return ZEL_E_INVALIDARG;
    }
    const Hold hold(m_lock);
    m_settings.aspect_mode = mode;
    m_beside_is_old = true;
    if (GetDrawer()) GetDrawer()->SetAspectRatioMode(m_settings.GetDrawMode());
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::GetAspectRatioMode(uint32_t* mode) {
    if (!mode) return ZEL_E_INVALIDARG;
    const Hold hold(m_lock);
    *mode = m_settings.aspect_mode;
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::SetRectForUserScalingMode(const KivRenderRect* source,
                                                       const KivRenderRect* target) {
    if (!source || !target) return ZEL_E_INVALIDARG;
    KivLogThis(2, "CKivVideoRenderer::SetRectForUserScalingMode rcSrc.origin.x = ", source->x,
               ", rcSrc.origin.y = ", source->y, ", rcSrc.size.width = ", source->width,
               ", rcSrc.size.height = ", source->height, ", rcDst.origin.x = ", target->x,
               ", rcDst.origin.y = ", target->y, ", rcDst.size.width = ", target->width,
               ", rcDst.size.height = ", target->height);
    const Hold hold(m_lock);
    m_settings.user_source = ToRect(*source);
    m_settings.user_target = ToRect(*target);
    if (!GetDrawer()) return ZEL_S_OK;
    GetDrawer()->SetRects(m_settings.user_source, m_settings.user_target);
    Redraw();
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::SetEffect(uint32_t effect, const uint32_t* on) {
    KivLog(2, "CKivVideoRenderer::SetEffect(), type = ", effect, ",detail = ", static_cast<const void*>(on));
    if (effect != KIV_EFFECT_FLIP && effect != KIV_EFFECT_MIRROR) {
        KivLog(0, "CKivVideoRenderer::SetEffect() invalid argument. type = ", effect);
        return ZEL_E_INVALIDARG;
    }
    if (!on) return ZEL_E_INVALIDARG;
    return ChangeEffects(effect == KIV_EFFECT_FLIP ? KIV_DRAW_FLIP : KIV_DRAW_MIRROR, *on != 0);
}

KivResult CKivVideoRenderer::ClearEffect() {
    KivLog(2, "CKivVideoRenderer::ClearEffect()");
    return ChangeEffects(KIV_DRAW_FLIP | KIV_DRAW_MIRROR, false);
}

KivResult CKivVideoRenderer::ChangeEffects(uint32_t effects, bool on) {
    const Hold hold(m_lock);
    m_settings.effects = on ? m_settings.effects | effects : m_settings.effects & ~effects;
    if (GetDrawer()) GetDrawer()->SetEffect(m_settings.effects);
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::UpdateOnlyViaReDraw(uint8_t yes) {
    KivLogThis(2, "CKivVideoRenderer::UpdateOnlyViaReDraw(),bYes = ", yes);
    const Hold hold(m_lock);
    m_only_redraw = yes != 0;
    return ZEL_S_OK;
}

KivResult CKivVideoRenderer::SetOption(uint32_t option, const uint32_t* value) {
    if (!value) return ZEL_E_INVALIDARG;
    if (option != KIV_RENDER_IMMERSIVE_SHARE) return ZEL_S_OK;
    const Hold hold(m_lock);
    m_settings.m_bEnableImmersiveShare = *value != 0;
    KivLogThis(
        2,
        "CKivVideoRenderer::SetOption(RenderOption_IMMERSIVESHARE_SWITCH), m_bEnableImmersiveShare = ", *value);
    if (GetDrawer()) GetDrawer()->SetImmersiveShare(*value != 0);
    return ZEL_S_OK;
}

}  // namespace torva
