#pragma once

#include <dav1d/dav1d.h>

#include <array>
#include <cerrno>
#include <optional>
#include <span>

#include "MovingPicture.h"

namespace kivtest {

// Planes without gaps; chroma has the odd last column and row, too.
struct DecodedPlanes {
    int width = 0;
    int height = 0;
    std::array<Bytes, 3> planes;
};

struct RgbPicture {
    int width = 0;
    int height = 0;
    std::array<Bytes, 3> planes;  // red, green, blue
    bool operator==(const RgbPicture&) const = default;
};

// dav1d as it is, with its own memory. Takes one OBU or more at once, with or without delimiters.
class AV1Judge {
public:
    AV1Judge() {
        Dav1dSettings settings;
        dav1d_default_settings(&settings);
        settings.n_threads = 1;
        settings.apply_grain = 0;
        settings.logger = {nullptr, nullptr};
        dav1d_open(&m_context, &settings);
    }
    AV1Judge(const AV1Judge&) = delete;
    AV1Judge& operator=(const AV1Judge&) = delete;
    ~AV1Judge() {
        dav1d_picture_unref(&m_last);
        dav1d_close(&m_context);
    }

    // Gives the pictures that come out to take(Dav1dPicture&), which may keep them; false: an error.
    template <class Take>
    bool Decode(std::span<const uint8_t> units, Take take) {
        Dav1dData data{};
        std::ranges::copy(units, dav1d_data_create(&data, units.size()));
        while (data.sz > 0) {
            const int sent = dav1d_send_data(m_context, &data);
            if (sent != 0 && sent != DAV1D_ERR(EAGAIN)) {
                dav1d_data_unref(&data);
                return false;
            }
            Dav1dPicture picture{};
            int got = 0;
            while ((got = dav1d_get_picture(m_context, &picture)) == 0) {
                take(picture);
                dav1d_picture_unref(&picture);
            }
            if (got != DAV1D_ERR(EAGAIN)) {
                dav1d_data_unref(&data);
                return false;
            }
        }
        return true;
    }

    // The last picture of these units; an empty one when something is damaged.
    DecodedPlanes Decode(const std::vector<Bytes>& units) {
        DecodedPlanes last;
        for (const Bytes& unit : units) {
            if (!Decode(unit, [&](const Dav1dPicture& picture) { last = Copy(picture); })) return {};
        }
        return last;
    }

    // The picture that comes out at once, if intact and in 4:2:0; of odd sizes the last chroma isn't read.
    std::optional<Picture> Decode(const Bytes& units) {
        if (!Next(units) || m_last.p.layout != DAV1D_PIXEL_LAYOUT_I420) return {};
        Picture picture(m_last.p.w, m_last.p.h);
        const auto plane = [&](int i) { return static_cast<const uint8_t*>(m_last.data[i]); };
        const uint8_t* const planes[] = {plane(0), plane(1), plane(2)};
        picture.CopyFrom(planes, static_cast<int>(m_last.stride[0]), static_cast<int>(m_last.stride[1]));
        return picture;
    }

    // The same for RGB.
    std::optional<RgbPicture> DecodeRgb(const Bytes& units) {
        if (!Next(units) || m_last.p.layout != DAV1D_PIXEL_LAYOUT_I444 ||
            m_last.seq_hdr->mtrx != DAV1D_MC_IDENTITY) {
            return {};
        }
        auto [width, height, planes] = Copy(m_last);
        return RgbPicture{width, height, std::move(planes)};
    }

    // Of the picture that one of the last two gave.
    const Dav1dSequenceHeader& GetSequenceHeader() const { return *m_last.seq_hdr; }

private:
    static DecodedPlanes Copy(const Dav1dPicture& from) {
        DecodedPlanes picture{from.p.w, from.p.h, {}};
        for (int plane = 0; plane < 3; ++plane) {
            const bool halved = plane != 0 && from.p.layout == DAV1D_PIXEL_LAYOUT_I420;
            const int width = halved ? (from.p.w + 1) / 2 : from.p.w;
            const int height = halved ? (from.p.h + 1) / 2 : from.p.h;
            if (plane != 0 && from.p.layout == DAV1D_PIXEL_LAYOUT_I400) continue;
            for (int y = 0; y < height; ++y) {
                const uint8_t* row = static_cast<uint8_t*>(from.data[plane]) + y * from.stride[plane != 0];
                picture.planes[plane].insert(picture.planes[plane].end(), row, row + width);
            }
        }
        return picture;
    }

    bool Next(const Bytes& units) {
        dav1d_picture_unref(&m_last);
        const bool intact = Decode(units, [&](Dav1dPicture& picture) { std::swap(m_last, picture); });
        return intact && m_last.data[0];
    }

    Dav1dContext* m_context = nullptr;
    Dav1dPicture m_last{};
};

}  // namespace kivtest
