#include "KivAV1Callbacks.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KivPictureView.h"

namespace torva {
namespace {

constexpr size_t kLogSize = 1024;

constexpr uint32_t Align(uint32_t value) {
    return (value + kAV1BlockWidth - 1) / kAV1BlockWidth * kAV1BlockWidth;
}
constexpr uint32_t Even(uint32_t value) {
    return (value + 1) & ~1u;
}

AV1Picture* Describe(IKivVideoSample* sample, const KivPictureView& view) {
    auto* const picture = new (std::nothrow) AV1Picture{};
    if (!picture) return nullptr;
    std::ranges::copy(view.planes, picture->planes);
    picture->width = view.width;
    picture->height = view.height;
    picture->luma_stride = view.strides[0];
    picture->chroma_stride = view.strides[1];
    picture->format = view.video_type == zel::ZelI420 ? AV1_FORMAT_I420 : AV1_FORMAT_RGB_PLANAR;
    sample->AddRef();
    picture->owner = sample;
    return picture;
}

// A picture of the library's own, with borders around the visible part.
AV1Picture* AllocPicture(void* context, uint32_t width, uint32_t height, uint32_t border_a, uint32_t border_b,
                         uint32_t format) {
    if (format != AV1_FORMAT_I420 && format != AV1_FORMAT_RGB_PLANAR) return nullptr;
    const uint32_t halved = format == AV1_FORMAT_I420 ? 1 : 0;
    const uint32_t rows_above = std::max(border_a, 2 * border_b);
    const uint32_t luma_stride = Align(width + 2 * (border_a + Align(border_a)));
    const uint32_t chroma_stride = Align(((width + halved) >> halved) + Align(border_b) + border_b);

    KivVideoFormatEx room{};
    room.format.video_type = halved ? zel::ZelI420 : zel::ZelRGBPlanar;
    room.format.width = width;
    room.format.height = Even(height) + 2 * Even(rows_above);
    room.pitch = luma_stride;
    room.strides[0] = luma_stride;
    room.strides[1] = room.strides[2] = chroma_stride;
    KivPtr<IKivVideoSample> sample;
    static_cast<IKivVideoSampleAllocator*>(context)->GetSampleEx(&room, sample.Out(), false);
    if (!sample) return nullptr;

    KivPictureView view = KivViewSample(sample.Get());
    view.height = height;
    view.planes[0] += size_t{luma_stride} * rows_above + Align(border_a);
    for (uint32_t i = 1; i < 3; ++i) {
        view.planes[i] += size_t{chroma_stride} * ((rows_above + halved) >> halved) + Align(border_b);
    }
    for (uint32_t i = 0; i < 3; ++i) sample->SetPlanePointer(view.planes[i], i);
    AV1Picture* const picture = Describe(sample.Get(), view);
    if (!picture) return nullptr;
    picture->border_a = border_a;
    picture->border_b = border_b;
    return picture;
}

// The text goes on behind what the library put into its buffer.
void Log(void*, char* text, const char* format, va_list arguments) {
    const size_t length = strnlen(text, kLogSize - 1);
    std::vsnprintf(text + length, kLogSize - length, format, arguments);
    KivLog(2, "CKivAV1EncoderCallback::", text);
}

uint32_t GetLogMask() {
    const uint32_t level = KivGetTraceLevelFromConfig(0);
    return level == 0 ? 0 : 2 * std::min(level, 17u) - 1;
}

}  // namespace

bool KivIsAlignedForAV1(const KivPictureView& view) {
    const auto on_block = [](uintptr_t value) { return value % kAV1BlockWidth == 0; };
    return (view.video_type == zel::ZelI420 || view.video_type == zel::ZelRGBPlanar) && KivHasPlanes(view) &&
           view.strides[1] == view.strides[2] && std::ranges::all_of(view.strides, on_block) &&
           std::ranges::all_of(
               view.planes, [&](const uint8_t* plane) { return on_block(reinterpret_cast<uintptr_t>(plane)); });
}

AV1CallbackBlock KivMakeAV1Callbacks(IKivVideoSampleAllocator& pool, CKivAV1Jobs& jobs) {
    AV1CallbackBlock callbacks{};
    callbacks.malloc = [](void*, size_t size) { return std::malloc(size); };
    callbacks.free = [](void*, void* memory) { std::free(memory); };
    callbacks.alloc_picture = AllocPicture;
    callbacks.free_picture = [](void*, AV1Picture* picture) { KivFreeAV1Picture(picture); };
    callbacks.memory_context = &pool;
    callbacks.log_mask = GetLogMask();
    callbacks.log = Log;
    callbacks.jobs = [](void* context, uint32_t count) { static_cast<CKivAV1Jobs*>(context)->Announce(count); };
    callbacks.job_context = &jobs;
    return callbacks;
}

AV1Picture* KivWrapSampleAsAV1Picture(IKivVideoSample* sample) {
    const KivPictureView view = KivCutToEven(KivViewSample(sample));
    return KivIsAlignedForAV1(view) && view.width > 0 && view.height > 0 ? Describe(sample, view) : nullptr;
}

void KivFreeAV1Picture(AV1Picture* picture) {
    if (!picture) return;
    static_cast<IKivVideoSample*>(picture->owner)->Release();
    delete picture;
}

}  // namespace torva
