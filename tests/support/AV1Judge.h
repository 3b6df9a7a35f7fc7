#pragma once

#include <dav1d/dav1d.h>

#include <array>
#include <optional>

#include "MovingPicture.h"

namespace kivtest {

struct RgbPicture {
    int width = 0;
    int height = 0;
    std::array<Bytes, 3> planes;  // red, green, blue, without gaps
    bool operator==(const RgbPicture&) const = default;
};

// dav1d as it is. Takes one OBU or more, with or without delimiters.
class AV1Judge {
public:
    AV1Judge() {
        Dav1dSettings settings;
        dav1d_default_settings(&settings);
        settings.n_threads = 1;
        settings.logger = {nullptr, nullptr};
        dav1d_open(&m_context, &settings);
    }
    AV1Judge(const AV1Judge&) = delete;
    ~AV1Judge() {
        dav1d_picture_unref(&m_picture);
        dav1d_close(&m_context);
    }

    // The picture that comes out at once, if it is sound and in 4:2:0; of odd sizes the last chroma isn't read.
    std::optional<Picture> Decode(const Bytes& units) {
        if (!Next(units) || m_picture.p.layout != DAV1D_PIXEL_LAYOUT_I420) return {};
        Picture picture(m_picture.p.w, m_picture.p.h);
        const uint8_t* const planes[] = {Plane(0), Plane(1), Plane(2)};
        picture.CopyFrom(planes, static_cast<int>(m_picture.stride[0]), static_cast<int>(m_picture.stride[1]));
        return picture;
    }

    // The same for RGB, which streams hold as green, blue and red.
    std::optional<RgbPicture> DecodeRgb(const Bytes& units) {
        if (!Next(units) || m_picture.p.layout != DAV1D_PIXEL_LAYOUT_I444 ||
            m_picture.seq_hdr->mtrx != DAV1D_MC_IDENTITY) {
            return {};
        }
        RgbPicture picture{m_picture.p.w, m_picture.p.h, {}};
        for (int plane = 0; plane < 3; ++plane) {
            const int coded = (plane + 2) % 3;
            const uint8_t* row = Plane(coded);
            for (int y = 0; y < picture.height; ++y, row += m_picture.stride[coded > 0]) {
                picture.planes[plane].insert(picture.planes[plane].end(), row, row + picture.width);
            }
        }
        return picture;
    }

    // Of the last picture.
    const Dav1dSequenceHeader& GetSequenceHeader() const { return *m_picture.seq_hdr; }

private:
    const uint8_t* Plane(int plane) const { return static_cast<const uint8_t*>(m_picture.data[plane]); }

    bool Next(const Bytes& units) {
        dav1d_picture_unref(&m_picture);
        Dav1dData data{};
        std::ranges::copy(units, dav1d_data_create(&data, units.size()));
        const bool shown =
            dav1d_send_data(m_context, &data) == 0 && dav1d_get_picture(m_context, &m_picture) == 0;
        dav1d_data_unref(&data);
        return shown;
    }

    Dav1dContext* m_context = nullptr;
    Dav1dPicture m_picture{};
};

}  // namespace kivtest
