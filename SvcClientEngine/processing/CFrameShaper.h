#pragma once

#include "CPictureMaker.h"
#include "FramePlan.h"
#include "lumvex.h"

namespace torva {

// Gives pictures the shape and the type in which they go out. Calls must not overlap.
class CFrameShaper {
public:
    // The scaler outlives this object; null: pictures that would have to be smaller keep their size.
    CFrameShaper(KivPtr<IKivVideoSampleAllocator> pool, IVideoProcess* scaler);

    bool ChooseConverter(bool library) { return m_maker.ChooseConverter(library); }

    // Puts a new picture in the place of one that has to change, with all that travelled with it. Of the
    // output, the type counts (none: the picture's own) and what borders are to say beside it.
    KivResult Shape(KivPtr<IKivVideoSample>& picture, const FrameWishes& wishes, const KivVideoFormat& output,
                    KivOutputGeometry* geometry);

    // A copy of a shared picture, for changes.
    KivResult Copy(KivPtr<IKivVideoSample>& picture);

private:
    KivResult Cut(KivPtr<IKivVideoSample>& picture, const FramePlan& plan, uint32_t video_type);
    KivResult Draw(KivPtr<IKivVideoSample>& picture, const FramePlan& plan, KivVideoFormat format);
    bool Scale(const KivPictureView& from, const KivPictureView& to);

    CPictureMaker m_maker;
    IVideoProcess* const m_scaler;
};

}  // namespace torva
