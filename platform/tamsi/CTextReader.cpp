#include "CTextReader.h"

#include <leptonica/allheaders.h>
#include <tesseract/resultiterator.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

namespace {

struct PixDeleter {
    void operator()(Pix* picture) const { pixDestroy(&picture); }
};
using PixPtr = std::unique_ptr<Pix, PixDeleter>;

PixPtr MakeGray(const tamsi::Frame& frame) {
    PixPtr picture(pixCreate(frame.width, frame.height, 8));
    if (!picture) return nullptr;
    const size_t plane = size_t{frame.width} * frame.height;
    const uint8_t* red = frame.data;
    for (int y = 0; y < frame.height; ++y) {
        l_uint32* const row = pixGetData(picture.get()) + size_t(y) * pixGetWpl(picture.get());
        for (int x = 0; x < frame.width; ++x, ++red) {
            SET_DATA_BYTE(row, x, (77 * red[0] + 150 * red[plane] + 29 * red[2 * plane]) >> 8);
        }
    }
    return picture;
}

std::vector<tamsi::ResultItem> CollectLines(tesseract::TessBaseAPI& engine, float scale) {
    std::vector<tamsi::ResultItem> items;
    const std::unique_ptr<tesseract::ResultIterator> line(engine.GetIterator());
    constexpr auto kLine = tesseract::RIL_TEXTLINE;
    for (bool more = line && !line->Empty(kLine); more; more = line->Next(kLine)) {
        const std::unique_ptr<char[]> found(line->GetUTF8Text(kLine));
        std::string_view text(found ? found.get() : "");
        text = text.substr(0, text.find_last_not_of(" \n") + 1);
        int left, top, right, bottom;
        if (text.empty() || !line->BoundingBox(kLine, &left, &top, &right, &bottom)) continue;
        items.push_back({.box = {left / scale, top / scale, (right - left) / scale, (bottom - top) / scale},
                         .reserved16 = {},
                         .text = strndup(text.data(), text.size()),
                         .length = static_cast<int32_t>(text.size() + 1),
                         .confidence = line->Confidence(kLine) / 100,
                         .reserved40 = 0,
                         .reserved44 = 0,
                         .kind = 1});
    }
    return items;
}

}  // namespace

CTextReader::CTextReader() {
    // All engines share this text, and read it while they work.
    static const bool quiet = m_engine.SetVariable("debug_file", "/dev/null");
    m_ready = quiet && m_engine.Init(nullptr, "eng", tesseract::OEM_LSTM_ONLY) == 0;
}

bool CTextReader::Read(const tamsi::Frame& frame, tamsi::Results& results) {
    // Letters on screens are small: many more are read at twice their size.
    constexpr int kScale = 2, kResolution = 192, kLongestSide = INT16_MAX;
    PixPtr picture = MakeGray(frame);
    if (!picture) return false;
    int scale = 1;
    if (std::max(frame.width, frame.height) * kScale <= kLongestSide) {
        picture.reset(pixScaleGray2xLI(picture.get()));
        scale = kScale;
    }
    if (!picture) return false;
    m_engine.SetPageSegMode(tesseract::PSM_AUTO);
    m_engine.SetImage(picture.get());
    m_engine.SetSourceResolution(kResolution);
    if (m_engine.Recognize(nullptr) != 0) {
        m_engine.Clear();
        return false;
    }

    const std::vector<tamsi::ResultItem> items = CollectLines(m_engine, static_cast<float>(scale));
    m_engine.Clear();

    results.items = static_cast<tamsi::ResultItem*>(std::malloc(items.size() * sizeof(items[0]) + 1));
    std::copy(items.begin(), items.end(), results.items);
    results.count = static_cast<uint32_t>(items.size());
    return true;
}
