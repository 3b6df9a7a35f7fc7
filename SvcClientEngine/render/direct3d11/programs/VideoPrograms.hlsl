// What the graphics processor runs for each corner and each pixel of a frame or picture. `make-programs` turns
// this into ../VideoPrograms.h.

struct Corner {
    float4 position : SV_POSITION;
    float2 place : TEXCOORD0;
};

Corner PlaceCorner(float4 position : POSITION, float2 place : TEXCOORD0) {
    Corner corner;
    corner.position = position;
    corner.place = place;
    return corner;
}

SamplerState smooth : register(s0);
Texture2D first : register(t0);
Texture2D second : register(t1);
Texture2D third : register(t2);

// BT.601, limited range. The compiler takes no functions of one's own.
#define TO_RGB(Y, U, V)                                                                                    \
    float y = 1.164383 * ((Y) - 0.062745);                                                                 \
    float u = (U) - 0.50196;                                                                               \
    float v = (V) - 0.50196;                                                                               \
    return float4(saturate(y + 1.596027 * v), saturate(y - 0.391762 * u - 0.812968 * v),                   \
                  saturate(y + 2.017232 * u), 1.0)

float4 ShowI420(Corner pixel) : SV_TARGET {
    float luma = first.Sample(smooth, pixel.place).x;
    float cb = second.Sample(smooth, pixel.place).x;
    float cr = third.Sample(smooth, pixel.place).x;
    TO_RGB(luma, cb, cr);
}

float4 ShowNV12(Corner pixel) : SV_TARGET {
    float luma = first.Sample(smooth, pixel.place).x;
    float4 chroma = second.Sample(smooth, pixel.place);
    TO_RGB(luma, chroma.x, chroma.y);
}

// A texel holds two neighbours: Y, U, Y, V.
float4 ShowYUY2(Corner pixel) : SV_TARGET {
    float4 pair = first.Sample(smooth, pixel.place);
    TO_RGB((pair.x + pair.z) * 0.5, pair.y, pair.w);
}

float4 ShowRGB(Corner pixel) : SV_TARGET {
    return first.Sample(smooth, pixel.place);
}
