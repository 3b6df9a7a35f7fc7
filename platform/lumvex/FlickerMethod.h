#pragma once

#include <array>
#include <optional>

#include "VideoMethod.h"

// Tells whether lamps make a camera's pictures flicker: all columns of a row change alike, to and fro, and rows
// nearly as their neighbours. What moves changes only some columns, or, on a wall of bricks that moves up and
// down, one row up and the next one down.
class FlickerMethod final : public VideoMethod {
public:
    enum Version {
        OfEachPicture,  // a verdict for every picture
        Settled,        // yes after ten in a row, no after a time without; the previous picture comes along
    };
    explicit FlickerMethod(Version version) : m_version(version) {}

    int32_t Init(const void* configuration) override;
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;
    int32_t GetOption(uint32_t option, void* value) override;

private:
    static constexpr int kRows = 64, kColumns = 8, kPictures = 8;
    struct Brightness {
        int32_t width;
        int32_t height;
        std::array<std::array<float, kColumns>, kRows> cells{};  // logarithms
    };
    struct Change {
        std::array<float, kRows> rows{};  // since the picture before
        float movement = 0;               // differences between columns
        float unevenness = 0;             // between a row and those around it
    };

    static Brightness Measure(const VPPictureInfo& picture);
    static Change Compare(const Brightness& before, const Brightness& now);
    bool Flickers() const;
    void Settle(bool flickers, uint32_t elapsed);
    void Forget();

    const Version m_version;
    uint32_t m_hold_ms = 4000;
    std::optional<Brightness> m_last;
    std::array<Change, kPictures> m_changes{};
    int m_count = 0;  // of changes
    int m_in_a_row = 0;
    uint32_t m_quiet_ms = 0;
    bool m_flickering = false;
};
