/*
 * Draws triangle lists in software. Draw fetches the vertices, runs the vertex program over all of
 * them at once and maps the results to target pixels. Triangles that face the viewer are then cut
 * into rows and the rows into spans of at most kProgramSpan pixels. For each span the values are
 * interpolated, the pixel program runs, and the pixels pass the depth test and blending before
 * they are stored. Registers are laid out as register, component, then vertex or pixel, on both
 * sides of a program.
 */
#include "D3D11Pipeline.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Color = std::array<float, 4>;

// Channels the plane lacks keep their defaults, so a one-byte texel of 255 reads as (1, 0, 0, 1).
Color Load(const TexelPlane& plane, int32_t x, int32_t y) {
    const uint8_t* const texel = plane.GetTexel(x, y);
    Color color{0, 0, 0, 1};
    for (uint32_t i = 0; i < plane.bytes; i++) color[i] = static_cast<float>(texel[i]) / 255;
    if (plane.blue_first) std::swap(color[0], color[2]);
    return color;
}

// The colour is taken by value because the swap changes it. Clamping keeps the conversion within a
// byte, and adding a half rounds: 0.5 becomes 127.5 + 0.5 = 128.
void Store(const TexelPlane& plane, int32_t x, int32_t y, Color color) {
    if (plane.blue_first) std::swap(color[0], color[2]);
    uint8_t* const texel = plane.GetTexel(x, y);
    for (uint32_t i = 0; i < plane.bytes; i++)
        texel[i] = static_cast<uint8_t>(std::clamp(color[i], 0.0f, 1.0f) * 255 + 0.5f);
}

int32_t AtEdge(int32_t position, int32_t size, D3D11_TEXTURE_ADDRESS_MODE mode) {
    if (mode == D3D11_TEXTURE_ADDRESS_CLAMP) return std::clamp(position, 0, size - 1);
    // Modes other than clamp repeat the texture. C++ keeps the sign in a remainder, hence the
    // added size: for size 8, position -1 gives (-1 + 8) % 8 = 7.
    return (position % size + size) % size;
}

Color SampleOne(const TexelPlane& plane, const D3D11_SAMPLER_DESC& sampler, float u, float v) {
    const bool smooth = sampler.Filter == D3D11_FILTER_MIN_MAG_MIP_LINEAR;
    // Texel centres lie at halves, so blending needs the shift. With width 4 and u = 0.5, smooth
    // sampling gets x = 1.5 and mixes texels 1 and 2 equally; otherwise x = 2 picks texel 2.
    const float x = u * static_cast<float>(plane.width) - (smooth ? 0.5f : 0);
    const float y = v * static_cast<float>(plane.height) - (smooth ? 0.5f : 0);
    const float left = std::floor(x), top = std::floor(y);
    // Shares of 0 give the three neighbours no weight, so unsmoothed sampling can use the same
    // arithmetic.
    const float right_share = smooth ? x - left : 0, lower_share = smooth ? y - top : 0;
    const auto at = [&](int32_t right, int32_t below) {
        return plane.GetTexel(AtEdge(static_cast<int32_t>(left) + right, plane.width, sampler.AddressU),
                              AtEdge(static_cast<int32_t>(top) + below, plane.height, sampler.AddressV));
    };
    // Neighbours pass through AtEdge too, so beyond the last column b is column 0 when repeating,
    // or the last column again when clamping.
    const uint8_t *const a = at(0, 0), *const b = at(1, 0), *const c = at(0, 1), *const d = at(1, 1);
    Color color{0, 0, 0, 1};
    for (uint32_t i = 0; i < plane.bytes; i++) {
        const float upper = a[i] + static_cast<float>(b[i] - a[i]) * right_share;
        const float lower = c[i] + static_cast<float>(d[i] - c[i]) * right_share;
        color[i] = (upper + (lower - upper) * lower_share) / 255;
    }
    if (plane.blue_first) std::swap(color[0], color[2]);
    return color;
}

// Gives a pixel program access to the bound textures and samplers. It holds only a reference, so
// the pipeline must outlive it.
class BoundTextures final : public IProgramTextures {
public:
    explicit BoundTextures(const D3D11Pipeline& pipeline) : m_pipeline(pipeline) {}

    void Sample(uint32_t texture, uint32_t sampler, const std::array<float, kProgramSpan>& u,
                const std::array<float, kProgramSpan>& v, uint32_t count, ProgramRegister& out) const override {
        // The remainder keeps whatever slot number a program names inside the array.
        const auto& view = m_pipeline.textures[texture % D3D11Pipeline::kSlots];
        const auto& how = m_pipeline.samplers[sampler % D3D11Pipeline::kSlots];
        for (uint32_t i = 0; i < count; i++) {
            // A slot that lacks its view or its sampler yields zeros, alpha included, unlike a
            // texel without an alpha channel, which reads as 1.
            const Color color =
                view && how ? SampleOne(view->GetValue().plane, how->GetValue(), u[i], v[i]) : Color{};
            for (size_t part = 0; part < 4; part++) out[part][i] = color[part];
        }
    }

private:
    const D3D11Pipeline& m_pipeline;
};

float GetFactor(D3D11_BLEND blend, float source_alpha) {
    switch (blend) {
        case D3D11_BLEND_ONE:
            return 1;
        case D3D11_BLEND_SRC_ALPHA:
            return source_alpha;
        case D3D11_BLEND_INV_SRC_ALPHA:
            return 1 - source_alpha;
        // Factors not listed count as 0, so that side of the blend drops out.
        default:
            return 0;
    }
}

Color BlendOver(const Color& below, const Color& above, const D3D11_RENDER_TARGET_BLEND_DESC& blend) {
    Color mixed;
    for (size_t i = 0; i < 3; i++)
        mixed[i] =
            above[i] * GetFactor(blend.SrcBlend, above[3]) + below[i] * GetFactor(blend.DestBlend, above[3]);
    mixed[3] = above[3] * GetFactor(blend.SrcBlendAlpha, above[3]) +
               below[3] * GetFactor(blend.DestBlendAlpha, above[3]);
    return mixed;
}

// A corner on the target, with what its program gave.
struct Corner {
    double x, y;
    float depth;
    std::array<Color, 2> values;  // outputs 0 and 1
};

// A value that changes evenly over a triangle.
struct Slope {
    double start, by_x, by_y;

    Slope(const std::array<Corner, 3>& corners, double a, double b, double c) {
        const auto& [p, q, r] = corners;
        // Twice the signed area. It must not be 0, which the facing test in D3D11Pipeline::Draw
        // ensures.
        const double area = (q.x - p.x) * (r.y - p.y) - (r.x - p.x) * (q.y - p.y);
        by_x = ((b - a) * (r.y - p.y) - (c - a) * (q.y - p.y)) / area;
        by_y = ((c - a) * (q.x - p.x) - (b - a) * (r.x - p.x)) / area;
        start = a - p.x * by_x - p.y * by_y;
    }
    float At(double x, double y) const { return static_cast<float>(start + x * by_x + y * by_y); }
};

class Triangle {
public:
    Triangle(const D3D11Pipeline& pipeline, const std::array<Corner, 3>& corners)
        : m_pipeline(pipeline), m_textures(pipeline), m_corners(corners) {
        for (size_t value = 0; value < 2; value++) {
            // Slopes are appended in the order value * 4 + part, and DrawSpan relies on it to find
            // the register and component again.
            for (size_t part = 0; part < 4; part++)
                m_slopes.emplace_back(corners, corners[0].values[value][part], corners[1].values[value][part],
                                      corners[2].values[value][part]);
        }
    }

    void Draw() {
        const TexelPlane& target = m_pipeline.target->GetValue().plane;
        const D3D11_VIEWPORT& port = m_pipeline.viewport;
        // Gives the first pixel whose centre is at or past the edge. It serves as an exclusive end
        // as well: edges 2.5 and 5.5 give 2 and 5, so pixels 2, 3 and 4 are drawn.
        const auto first = [](double edge) { return std::ceil(edge - 0.5); };
        // The area drawn is the viewport cut to the target, so no pixel outside the target's
        // memory is touched.
        const double left = std::max(first(port.TopLeftX), 0.0), top = std::max(first(port.TopLeftY), 0.0);
        const double right = std::min<double>(first(double{port.TopLeftX} + port.Width), target.width);
        const double bottom = std::min<double>(first(double{port.TopLeftY} + port.Height), target.height);
        for (double y = top; y < bottom; y++) {
            const auto [begin, end] = Cross(y + 0.5);
            const auto to = static_cast<int32_t>(std::min(first(end), right));
            // Programs work on at most kProgramSpan pixels at a time, so wide rows take several
            // runs and the last one may be shorter.
            for (auto x = static_cast<int32_t>(std::max(first(begin), left)); x < to; x += kProgramSpan)
                DrawSpan(x, static_cast<int32_t>(y), std::min<uint32_t>(to - x, kProgramSpan));
        }
    }

private:
    // Where a row enters and leaves. A pixel on the border between two triangles belongs to one of them.
    std::pair<double, double> Cross(double y) const {
        // If no edge crosses the row, these values stay and begin lies past end, so nothing is
        // drawn. Both still fit an int32_t, which the conversions in Draw need.
        double begin = 1e9, end = -1e9;
        for (size_t i = 0; i < 3; i++) {
            const Corner *upper = &m_corners[i], *lower = &m_corners[(i + 1) % 3];
            // Ordering the ends by height makes two neighbouring triangles compute the same
            // crossing for a shared edge, whichever way each runs along it.
            if (upper->y > lower->y) std::swap(upper, lower);
            // The upper end counts and the lower one doesn't, so a row through a middle corner
            // meets that side once. Level edges never pass, which also avoids a division by zero.
            if (y < upper->y || y >= lower->y) continue;
            const double x = upper->x + (y - upper->y) * (lower->x - upper->x) / (lower->y - upper->y);
            begin = std::min(begin, x);
            end = std::max(end, x);
        }
        return {begin, end};
    }

    void DrawSpan(int32_t x, int32_t y, uint32_t count) {
        for (uint32_t i = 0; i < count; i++) {
            for (size_t slope = 0; slope < m_slopes.size(); slope++)
                m_inputs[slope / 4][slope % 4][i] = m_slopes[slope].At(x + i + 0.5, y + 0.5);
        }
        // The whole span is shaded before the depth test, so hidden pixels cost a program run too.
        m_pipeline.pixel_program->GetValue().Run(m_inputs, m_outputs, count, &m_textures);
        const TexelPlane& target = m_pipeline.target->GetValue().plane;
        for (uint32_t i = 0; i < count; i++) {
            const auto column = x + static_cast<int32_t>(i);
            // The test also records the new depth, so it must run just once for a pixel.
            if (m_pipeline.depth && !TakesDepth(column, y)) continue;
            Color color;
            for (size_t part = 0; part < 4; part++) color[part] = m_outputs[0][part][i];
            // The old colour is read only when blending is on; otherwise the new one simply
            // replaces it.
            if (m_pipeline.blend && m_pipeline.blend->GetValue().BlendEnable)
                color = BlendOver(Load(target, column, y), color, m_pipeline.blend->GetValue());
            Store(target, column, y, color);
        }
    }

    // Only what is nearer than what lies there is drawn.
    bool TakesDepth(int32_t x, int32_t y) const {
        D3D11Texture& texture = *m_pipeline.depth->GetValue().texture;
        float& there = texture.GetDepths()[y * ptrdiff_t{texture.GetDescription().Width} + x];
        // The first corner's depth stands for the whole triangle. Equal depth loses, so of two
        // triangles at 0.5 the one drawn first stays.
        const float depth = m_corners[0].depth;
        if (depth >= there) return false;
        there = depth;
        return true;
    }

    const D3D11Pipeline& m_pipeline;
    const BoundTextures m_textures;
    const std::array<Corner, 3> m_corners;
    std::vector<Slope> m_slopes;
    // DrawSpan fills registers 0 and 1 alone; the others keep the zeros set here.
    ProgramRegisters m_inputs{};
    ProgramRegisters m_outputs{};
};

}  // namespace

void D3D11Pipeline::Draw(uint32_t count, uint32_t first) const {
    // Textures, samplers, blending and depth may be missing, but these may not. The vertices run
    // as a single batch, so a draw of more than kProgramSpan is skipped whole.
    if (!layout || !corners || !triangles || !vertex_program || !pixel_program || !target ||
        count > kProgramSpan)
        return;
    ProgramRegisters inputs{}, outputs{};
    for (uint32_t i = 0; i < count; i++) {
        for (const D3D11LayoutPart& part : layout->GetValue()) {
            // Components that the layout doesn't supply become 0, or 1 for the fourth, so a
            // two-float position reads as (x, y, 0, 1).
            Color values{0, 0, 0, 1};
            // With offset 0, stride 20, first 2, i = 1 and a part at byte 12, this is 3 * 20 + 12
            // = 72.
            const size_t at = offset + size_t{first + i} * stride + part.offset;
            // A part that would run past the end of the buffer isn't read, and its defaults stay.
            if (at + part.count * sizeof(float) <= corners->GetValue().size())
                std::memcpy(values.data(), corners->GetValue().data() + at, part.count * sizeof(float));
            for (size_t number = 0; number < 4; number++) inputs[part.place][number][i] = values[number];
        }
    }
    vertex_program->GetValue().Run(inputs, outputs, count, nullptr);
    const auto corner = [&](uint32_t i) {
        const ProgramRegister& position = outputs[0];
        // Positions from -1 to 1 are spread over the viewport, with y turned over because rows
        // count downwards: in a 640 by 480 viewport at the origin, (0, 1) lands at (320, 0). The
        // fourth component isn't divided by, so programs must give final positions.
        Corner made{viewport.TopLeftX + (position[0][i] + 1.0) / 2 * viewport.Width,
                    viewport.TopLeftY + (1.0 - position[1][i]) / 2 * viewport.Height,
                    viewport.MinDepth + position[2][i] * (viewport.MaxDepth - viewport.MinDepth),
                    {}};
        for (size_t value = 0; value < 2; value++)
            for (size_t part = 0; part < 4; part++) made.values[value][part] = outputs[value][part][i];
        return made;
    };
    // Leftover vertices are ignored: a count of 7 makes two triangles.
    for (uint32_t i = 0; i + 2 < count; i += 3) {
        const std::array<Corner, 3> three{corner(i), corner(i + 1), corner(i + 2)};
        const auto& [a, b, c] = three;
        // With y pointing down, a positive area means clockwise on the screen. The strict
        // comparison also drops triangles without area, which Slope couldn't divide by.
        const bool clockwise = (b.x - a.x) * (c.y - a.y) > (c.x - a.x) * (b.y - a.y);
        if (clockwise) Triangle(*this, three).Draw();  // others show their back
    }
}
