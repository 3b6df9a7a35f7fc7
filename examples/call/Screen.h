#pragma once

#include <algorithm>
#include <string_view>

#include "Letters.h"
#include "PictureSource.h"

// A shared screen with a page of text. Every ten seconds somebody types a line below it, letter by letter, and
// scrolls on. In between the page is at rest.
class Screen final : public PictureSource {
public:
    explicit Screen(uint8_t owner = 0) : PictureSource(torva::KIV_SOURCE_SHARE, owner) {}
    uint32_t GetLongestPause() const override { return 1000; }
    void Refresh() override { m_shown = kNothing; }

private:
    struct View {
        uint64_t first_line;
        uint64_t letters;  // of the last line
        bool operator==(const View&) const = default;
    };
    static constexpr uint64_t kPeriod = 10 * kFrameRate, kScrollBegins = 8 * kFrameRate;
    static constexpr uint64_t kLinesPerScroll = 5;
    static constexpr uint32_t kLines = 22, kLineHeight = 29, kTop = 12, kLeft = 18;
    static constexpr uint32_t kPoint = 3;  // of a letter, in pixels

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
        DrawLetters(line, [&](uint32_t column, uint32_t row) {
            for (uint32_t y = 0; y < kPoint; ++y)
                std::memset(Row(0, top + row * kPoint + y) + kLeft + column * kPoint, 16, kPoint);
        });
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

    static constexpr View kNothing{~0ull, 0};
    View m_shown = kNothing;
    uint64_t m_number = 0;
};
