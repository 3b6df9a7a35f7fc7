#include "FaceList.h"

#include <algorithm>

#include "CJsonValue.h"
#include "IFaceModel.h"

namespace torva {
namespace {

// What of a side lies between 0 and the limit.
void Cut(int64_t from, int64_t length, uint32_t limit, int32_t* cut_from, int32_t* cut_length) {
    const int64_t begin = std::clamp<int64_t>(from, 0, limit);
    const int64_t end = std::clamp<int64_t>(from + length, begin, limit);
    *cut_from = static_cast<int32_t>(begin);
    *cut_length = static_cast<int32_t>(end - begin);
}

}  // namespace

FaceList ReadFaces(std::string_view answer, KivPictureSize picture) {
    CJsonValue text = CJsonValue::Parse(answer);
    const int32_t told = text.Member("faceNum").AsInt();
    const CJsonValue::Array& places = text.Member("facePos").AsArray();
    const size_t count = std::min<size_t>(places.size(), std::clamp<int32_t>(told, 0, kKivMaxSampleRects));
    FaceList faces;
    for (size_t i = 0; i < count; ++i) {
        const CJsonValue::Array& place = places[i].AsArray();
        const auto scale = [&](size_t index, uint32_t to, uint32_t from) {
            return index < place.size() ? int64_t{place[index].AsInt()} * to / from : 0;
        };
        KivRect face;
        Cut(scale(0, picture.width, kFacePictureWidth), scale(2, picture.width, kFacePictureWidth),
            picture.width, &face.x, &face.width);
        Cut(scale(1, picture.height, kFacePictureHeight), scale(3, picture.height, kFacePictureHeight),
            picture.height, &face.y, &face.height);
        if (face.width > 0 && face.height > 0) faces.rects[faces.count++] = face;
    }
    return faces;
}

int32_t FindAgain(const KivRect& face, const FaceList& faces) {
    // Twice the centres, which may lie between pixels.
    const auto x = [](const KivRect& rect) { return int64_t{rect.x} * 2 + rect.width; };
    const auto y = [](const KivRect& rect) { return int64_t{rect.y} * 2 + rect.height; };
    const int64_t reach = int64_t{std::max(face.width, face.height)} * 2;
    int64_t least = reach * reach;
    int32_t nearest = -1;
    for (uint32_t i = 0; i < faces.count; ++i) {
        const int64_t across = x(faces.rects[i]) - x(face), down = y(faces.rects[i]) - y(face);
        const int64_t distance = across * across + down * down;
        if (distance > least || (distance == least && nearest >= 0)) continue;
        least = distance;
        nearest = static_cast<int32_t>(i);
    }
    return nearest;
}

KivRect ScaleRect(const KivRect& rect, KivPictureSize from, KivPictureSize to) {
    const auto scale = [](int32_t value, uint32_t old_side, uint32_t side) {
        return static_cast<int32_t>(int64_t{value} * side / old_side);
    };
    return {scale(rect.x, from.width, to.width), scale(rect.y, from.height, to.height),
            scale(rect.width, from.width, to.width), scale(rect.height, from.height, to.height)};
}

FaceList ScaleFaces(FaceList faces, KivPictureSize from, KivPictureSize to) {
    if (from == to) return faces;
    for (uint32_t i = 0; i < faces.count; ++i) faces.rects[i] = ScaleRect(faces.rects[i], from, to);
    return faces;
}

}  // namespace torva
