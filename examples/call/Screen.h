#pragma once

#include <algorithm>
#include <string_view>

#include "PictureSource.h"

// A shared screen with a page of text. Every ten seconds somebody types a line below it, letter by letter, and
// scrolls on. In between the page is at rest.
class Screen final : public PictureSource {
public:
    Screen() : PictureSource(torva::KIV_SOURCE_SHARE) {}
    uint32_t GetLongestPause() const override { return 1000; }

private:
    struct View {
        uint64_t first_line;
        uint64_t letters;  // of the last line
        bool operator==(const View&) const = default;
    };
    static constexpr uint64_t kPeriod = 10 * kFrameRate, kScrollBegins = 8 * kFrameRate;
    static constexpr uint64_t kLinesPerScroll = 5;
    static constexpr uint32_t kLines = 22, kLineHeight = 30, kTop = 46, kLeft = 18;
    static constexpr uint32_t kPoint = 3, kLetterWidth = 6 * kPoint;

    static std::string_view GetLine(uint64_t line) { return kText[line % std::size(kText)]; }
    static View GetView(uint64_t number) {
        const uint64_t first_line = number / kPeriod * kLinesPerScroll, time = number % kPeriod;
        if (time < kScrollBegins) {
            return {first_line, std::min<uint64_t>(time / 3, GetLine(first_line + kLines - 1).size())};
        }
        return {first_line + std::min((time - kScrollBegins) / 3 + 1, kLinesPerScroll), 0};
    }
    // A picture a second also at rest, for those who join and for key frames.
    bool HasNews(uint64_t number) override {
        const View view = GetView(number);
        if (view == m_shown && number < m_number + kFrameRate) return false;
        m_shown = view;
        m_number = number;
        return true;
    }
    void Draw(uint64_t) override {
        Fill(0, 0, kWidth, kHeight, {235, 128, 128});
        for (uint32_t i = 0; i < kLines; ++i) {
            const std::string_view line = GetLine(m_shown.first_line + i);
            DrawLine(kTop + i * kLineHeight, i + 1 < kLines ? line : line.substr(0, m_shown.letters));
        }
    }
    void DrawLine(uint32_t top, std::string_view line) {
        for (uint32_t i = 0; i < line.size(); ++i) {
            const size_t letter = kAlphabet.find(line[i]);
            if (letter == kAlphabet.npos) continue;
            for (uint32_t point = 0; point < 40; ++point) {
                if (!(kLetters[letter] >> point & 1)) continue;
                const uint32_t left = kLeft + i * kLetterWidth + point % 5 * kPoint,
                               y = top + point / 5 * kPoint;
                for (uint32_t row = y; row < y + kPoint; ++row) std::memset(Row(0, row) + left, 16, kPoint);
            }
        }
    }

    static constexpr std::string_view kText[]{
        "ann writes and ben reads along. a letter that she types is a small",
        "change of the picture, so it costs next to nothing to send. when",
        "she scrolls, nearly every point of the picture is a new one.",
        "while the page is at rest, a picture a second is enough. whoever",
        "joins late is served from those.",
        "a line that loses packets spoils pictures. the viewer never sees",
        "them, he keeps the last good one until a key frame has arrived.",
    };
    // Eight rows of five points each, the upper left one in the lowest bit.
    static constexpr std::string_view kAlphabet = "abcdefghijklmnopqrstuvwxyz.,";
    static constexpr uint64_t kLetters[]{
        0x07a3e83800, 0x03e318bc21, 0x078210f800, 0x07a318fa10, 0x0783f8b800, 0x0084213c4c, 0x743d18f800,
        0x046318bc21, 0x0388421804, 0x3250843008, 0x024a32a421, 0x0388421086, 0x056b5aac00, 0x046318bc00,
        0x03a318b800, 0x085f18bc00, 0x843d18f800, 0x004219b400, 0x03e0e0f800, 0x0324213c42, 0x07a318c400,
        0x011518c400, 0x02ab5ad400, 0x0454454400, 0x743d18c400, 0x07c4447c00, 0x018c000000, 0x110c000000,
    };

    View m_shown{~0ull, 0};
    uint64_t m_number = 0;
};
