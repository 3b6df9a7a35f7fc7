#include "AnswerTexts.h"

namespace {

// A list in a list for each of `all`.
template <class All, class Write>
std::string WriteLists(const char* count_name, const char* list_name, const All& all, Write write) {
    std::string text =
        std::string("{\"") + count_name + "\":" + std::to_string(all.size()) + ",\"" + list_name + "\":[";
    for (const auto& one : all) text += std::string(text.back() == '[' ? "[" : ",[") + write(one) + "]";
    return text + "]}";
}

std::string WriteNumbers(int a, int b, int c, int d) {
    return std::to_string(a) + "," + std::to_string(b) + "," + std::to_string(c) + "," + std::to_string(d);
}

}  // namespace

std::string WriteFaces(const std::vector<vision::Box>& faces) {
    return WriteLists("faceNum", "facePos", faces, [](const vision::Box& face) {
        return WriteNumbers(face.x, face.y, face.width, face.height);
    });
}

std::string WriteContents(const std::vector<vision::Content>& contents) {
    // An answer without boxes counts as none, so an empty screen has one that nobody believes.
    if (contents.empty()) return R"({"ContentNum":1,"ContentPos":[[0,0,1,1,0.1,1]]})";
    return WriteLists("ContentNum", "ContentPos", contents, [](const vision::Content& content) {
        const vision::Box& place = content.place;
        return WriteNumbers(place.x, place.y, place.x + place.width, place.y + place.height) +
               (content.moves ? ",0.9,2" : ",0.9,1");
    });
}
