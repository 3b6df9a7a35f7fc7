#include "Models.h"

#include <chrono>
#include <stdexcept>
#include <thread>
#include <utility>

#include "CJsonValue.h"
#include "CKivOCRWrapper.h"
#include "KivMLClient.h"

using torva::KivMLClient;
using torva::KivModelPicture;

namespace {

KivModelPicture ForModels(const BgrPicture& picture) {
    return {static_cast<uint32_t>(picture.width), static_cast<uint32_t>(picture.height), picture.data.data(),
            static_cast<uint32_t>(picture.data.size())};
}

}  // namespace

struct Models::TextReader {
    torva::CKivOCRWrapper reader;
    KivPtr<torva::IKivVideoSampleAllocator> pool;
};

Models::Models() : m_text_reader(std::make_unique<TextReader>()) {
    CreateVideoSampleAllocator(64, m_text_reader->pool.Out());
    if (m_text_reader->reader.Init() != ZEL_S_OK)
        throw std::runtime_error("no text recognition beside this program");
    KivMLClient::Instance()->start();
    std::string version;
    for (int i = 0; version.empty(); ++i) {
        if (i == 200) throw std::runtime_error("no zmlhost.exe beside this program, or it doesn't answer");
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        KivMLClient::Instance()->getModelVersion(version);
    }
}

Models::~Models() = default;
Models::Library::~Library() {
    KoCleanUp();
}

Findings Models::Look(const BgrPicture& picture, const BgrPicture& before) {
    Findings findings{FindPerson(picture), FindFaces(picture), {}, {}, ReadText(picture)};
    FindContents(picture, before, findings);
    return findings;
}

BgrPicture Models::FindPerson(const BgrPicture& picture) const {
    const BgrPicture asked = ScaleInto(picture, 640, 360);
    BgrPicture person(asked.width, asked.height, {});
    std::vector<uint8_t> mask(size_t{1} * asked.width * asked.height);
    KivMLClient::Instance()->requestMask(ForModels(asked), mask.data(), static_cast<uint32_t>(mask.size()));
    for (size_t i = 0; i < mask.size(); ++i) std::fill_n(&person.data[i * 3], 3, mask[i]);
    return person;
}

std::vector<Place> Models::FindFaces(const BgrPicture& picture) const {
    BgrPicture asked(160, 90, {});
    const BgrPicture scaled = ScaleInto(picture, asked.width, asked.height);
    Paste(scaled, 0, 0, asked);
    // This model alone wants red first.
    for (size_t i = 0; i < asked.data.size(); i += 3) std::swap(asked.data[i], asked.data[i + 2]);
    std::string answer;
    KivMLClient::Instance()->requestFaceROI(asked.data.data(), answer);
    std::vector<Place> faces;
    CJsonValue found = CJsonValue::Parse(answer);
    for (const CJsonValue& face : found.Member("facePos").AsArray()) {
        if (face.size() < 4) continue;
        faces.push_back({face[0].AsDouble() / scaled.width, face[1].AsDouble() / scaled.height,
                         face[2].AsDouble() / scaled.width, face[3].AsDouble() / scaled.height});
    }
    return faces;
}

void Models::FindContents(const BgrPicture& picture, const BgrPicture& before, Findings& findings) const {
    constexpr int kLongestSide = 512, kFilm = 2;
    const BgrPicture earlier = ScaleInto(before, kLongestSide, kLongestSide);
    const BgrPicture asked = ScaleInto(picture, kLongestSide, kLongestSide);
    std::string answer;
    KivMLClient::Instance()->requestScreenROI(ForModels(earlier), answer);
    KivMLClient::Instance()->requestScreenROI(ForModels(asked), answer);
    CJsonValue found = CJsonValue::Parse(answer);
    for (const CJsonValue& content : found.Member("ContentPos").AsArray()) {
        // Left, top, right, bottom, how sure it is, and what.
        if (content.size() < 6 || content[4].AsDouble() < 0.5) continue;
        const double left = content[0].AsDouble() / asked.width, top = content[1].AsDouble() / asked.height;
        const double right = content[2].AsDouble() / asked.width, bottom = content[3].AsDouble() / asked.height;
        (content[5].AsInt() == kFilm ? findings.films : findings.texts)
            .push_back({left, top, right - left, bottom - top});
    }
}

std::vector<std::string> Models::ReadText(const BgrPicture& picture) {
    const torva::KivVideoFormat format{.video_type = zel::ZelBGR24,
                                       .width = static_cast<uint32_t>(picture.width),
                                       .height = static_cast<uint32_t>(picture.height)};
    KivPtr<torva::IKivVideoSample> sample;
    if (m_text_reader->pool->GetSample(&format, sample.Out(), false) != ZEL_S_OK) return {};
    uint8_t* row = nullptr;
    uint32_t pitch = 0;
    sample->GetDataPointer(&row);
    sample->GetPitch(&pitch);
    for (int y = 0; y < picture.height; ++y, row += pitch)
        std::copy_n(&picture.data[size_t{3} * y * picture.width], picture.width * 3, row);
    std::vector<std::string> lines;
    for (const tamsi::ResultItem& item : m_text_reader->reader.Process(sample.Get(), 0))
        lines.push_back(item.text);
    return lines;
}
