#include "CPictureScaler.h"

#include <libyuv/scale.h>

void CPictureScaler::SetSource(const PictureView& source) {
    m_views[0] = source;
    m_count = 1;
}

const PictureView& CPictureScaler::Get(int32_t width, int32_t height) {
    const PictureView* from = &m_views[0];
    for (size_t i = 0; i < m_count; ++i) {
        const PictureView& view = m_views[i];
        if (view.width == width && view.height == height) return view;
        if (view.width >= width && view.height >= height) from = &view;
    }

    const size_t luma = static_cast<size_t>(width) * height;
    std::vector<uint8_t>& buffer = m_buffers[m_count - 1];
    buffer.resize(luma + luma / 2);
    uint8_t* const y = buffer.data();
    uint8_t* const u = y + luma;
    uint8_t* const v = u + luma / 4;
    libyuv::I420Scale(from->planes[0], from->strides[0], from->planes[1], from->strides[1], from->planes[2],
                      from->strides[2], from->width, from->height, y, width, u, width / 2, v, width / 2, width,
                      height, libyuv::kFilterBox);
    PictureView& view = m_views[m_count++];
    view = {{y, u, v}, {width, width / 2, width / 2}, width, height};
    return view;
}
