#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>

#include "KivClient.h"
#include "PictureMark.h"

// Where a participant's pictures come from: a camera or a screen. Each has a mark with its number, by which the
// other side knows it.
class PictureSource {
public:
    static constexpr uint32_t kWidth = 1280, kHeight = 720, kFrameRate = 30;

    explicit PictureSource(torva::KivVideoSourceType type, uint8_t owner = 0) : m_type(type), m_owner(owner) {
        torva::CreateVideoSampleAllocator(64, m_pool.Out());
    }
    virtual ~PictureSource() = default;

    torva::KivVideoSourceType GetType() const { return m_type; }
    uint32_t GetTaken() const { return m_taken; }           // pictures
    virtual uint32_t GetLongestPause() const { return 0; }  // between two of them, beside a frame's time
    virtual void Refresh() {}                               // a picture comes at once, also at rest

    // Asked for every number, kFrameRate times a second. Null: there is nothing new to show.
    KivPtr<torva::IKivVideoSample> Take(uint64_t number, uint32_t time_ms) {
        KivPtr<torva::IKivVideoSample> sample;
        const torva::KivVideoFormat format{zel::ZelI420, kWidth, kHeight, kFrameRate, time_ms, 0, 0};
        if (!HasNews(number) || m_pool->GetSample(&format, sample.Out(), false) != ZEL_S_OK) return nullptr;
        for (uint32_t i = 0; i < 3; ++i) {
            sample->GetPlanePointer(&m_planes[i], i);
            sample->GetPlaneStride(&m_strides[i], i);
        }
        Draw(number);
        DrawMark(number);
        ++m_taken;
        return sample;
    }

protected:
    struct Color {
        uint8_t y, u, v;
    };

    virtual bool HasNews(uint64_t /*number*/) { return true; }
    virtual void Draw(uint64_t number) = 0;

    uint8_t* Row(int plane, uint32_t y) { return m_planes[plane] + y * m_strides[plane]; }
    // Even numbers only: two by two pixels share their colour.
    void Fill(uint32_t left, uint32_t top, uint32_t width, uint32_t height, const Color& color) {
        for (uint32_t y = top; y < top + height; ++y) std::memset(Row(0, y) + left, color.y, width);
        for (uint32_t y = top / 2; y < (top + height) / 2; ++y) {
            std::memset(Row(1, y) + left / 2, color.u, width / 2);
            std::memset(Row(2, y) + left / 2, color.v, width / 2);
        }
    }
    void DrawEllipse(int x, int y, int half_width, int half_height, const Color& color) {
        for (int row = (y - half_height) & ~1; row < std::min<int>(y + half_height, kHeight); row += 2) {
            const double up = std::min(std::abs(row + 1.0 - y) / half_height, 1.0);
            const int half = static_cast<int>(half_width * std::sqrt(1 - up * up)) & ~1;
            Fill((x & ~1) - half, row, 2 * half, 2, color);
        }
    }

private:
    void DrawMark(uint64_t number) {
        constexpr Color kBlack{16, 128, 128}, kWhite{235, 128, 128};
        const uint32_t size = PictureMark::GetFieldSize(kWidth);
        const PictureMark mark{m_owner, static_cast<uint16_t>(number)};
        mark.ForEachField(kWidth, kHeight, [&](uint32_t left, uint32_t top, bool white) {
            Fill(left, top, size, size, white ? kWhite : kBlack);
        });
    }

    const torva::KivVideoSourceType m_type;
    const uint8_t m_owner;
    uint32_t m_taken = 0;
    KivPtr<torva::IKivVideoSampleAllocator> m_pool;
    uint8_t* m_planes[3]{};  // of the picture being drawn
    uint32_t m_strides[3]{};
};
