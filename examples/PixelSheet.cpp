// Draws what the pixel framework does to one picture: converted, turned, cropped, scaled, blurred and blended,
// as a contact sheet. Usage: PixelSheet [file.png]

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <vector>

#include "ContactSheet.h"
#include "IKivVP.h"
#include "ScalePicture.h"
#include "VpBuffer.h"

namespace {

using kivvp::VpBuffer;

constexpr int kWidth = 192;
constexpr int kHeight = 128;

class Framework {
public:
    Framework() { CreateVpInterface(&m_handle, kVpObjectFlags); }
    ~Framework() { DestroyVpInterface(m_handle, kVpObjectFlags); }

    kivvp::IKivVP& operator*() const { return *static_cast<kivvp::IKivVP*>(m_handle); }

    // SetParam sees only an address, so the compiler can't check the type behind it. Callers have
    // to pass exactly what the method reads: uint32_t for angles, float for a blur's sigma.
    template <typename Param>
    void Set(uint8_t method, Param param) const {
        Check((**this).SetParam(method, &param));
    }
    // Works with what Set last gave for the same method, so Set comes first.
    void Process(uint8_t method, const VpPicture& source, VpPicture& destination) const {
        Check((**this).Process(method, &source, &destination));
    }

    // Any answer but 0 ends the program: the exception goes up to main, which prints it and
    // returns 1.
    static void Check(int32_t result) {
        if (result != 0) throw std::runtime_error("the pixel framework answered " + std::to_string(result));
    }

private:
    void* m_handle = nullptr;
};

const Framework g_vp;

// Returns the picture in a new buffer. A turn by 90 or 270 swaps the sides, so 192x128 becomes
// 128x192; the buffer must have that size before Process fills it.
VpBuffer Converted(const VpPicture& source, uint32_t format, uint32_t angle = 0) {
    const bool quarter = angle == 90 || angle == 270;
    VpBuffer out(format, quarter ? source.height : source.width, quarter ? source.width : source.height);
    VpPicture to = out.Picture();
    // Set even for an angle of 0, because g_vp is shared and an earlier conversion may have left
    // another angle in it.
    g_vp.Set(kVpConvertColor, angle);
    g_vp.Process(kVpConvertColor, source, to);
    return out;
}

// A person before a sunset: nothing in it looks the same mirrored, turned or with colours exchanged.
VpBuffer DrawScene() {
    VpBuffer scene(kVpRGB24, kWidth, kHeight);
    // Whether a point lies in an ellipse: the offsets are divided by the radii, so the rim is at
    // distance 1.
    auto inside = [](double x, double y, double cx, double cy, double rx, double ry) {
        return std::hypot((x - cx) / rx, (y - cy) / ry) < 1;
    };
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            // The shapes are painted from back to front, each test overwriting what came before.
            // The hill therefore hides the sun's lower edge, and the face lies over the body.
            std::array<int, 3> rgb{60 + y * 3 / 2, 90 + y / 2, 200 - y};
            if (inside(x, y, 150, 70, 18, 18)) rgb = {255, 200, 40};
            if (y > 88 + 6 * std::sin(x / 14.0)) rgb = {30, 110 - (y - 88), 50};
            // Red, green and blue from left to right, so exchanged channels as well as mirroring
            // show at a glance.
            if (x > 8 && x < 44 && y > 10 && y < 22)
                rgb = x < 20 ? std::array{255, 0, 0} : x < 32 ? std::array{0, 255, 0} : std::array{0, 0, 255};
            if (inside(x, y, 84, 128, 34, 40)) rgb = {180, 40, 60};
            if (inside(x, y, 84, 62, 20, 26)) rgb = {235, 190, 160};
            if (inside(x, y, 84, 46, 21, 14)) rgb = {70, 40, 20};
            if (inside(x, y, 77, 62, 3, 3) || inside(x, y, 92, 62, 3, 3)) rgb = {20, 40, 90};
            if (inside(x, y, 88, 76, 8, 3)) rgb = {200, 60, 60};
            // Writes rows of 192 * 3 = 576 bytes without asking for the stride, so the buffer has
            // to be packed.
            for (int i = 0; i < 3; ++i) scene.Picture().plane[0][(y * kWidth + x) * 3 + i] = uint8_t(rgb[i]);
        }
    }
    return scene;
}

// Shows pictures of any format.
class Sheet {
public:
    // Brings any picture to RGB24, which is what the contact sheet takes. Planar YUV needs one
    // conversion, other readable formats go through I420 first.
    void Add(const std::string& caption, const VpPicture& picture) {
        if (picture.format == kVpRGB24) return Place(caption, picture);
        // What no conversion reads is shown by its own bytes.
        if (picture.format == kVpRGB565 || picture.format == kVpRGBPlanar)
            return Place(caption, Unpacked(picture).Picture());
        const bool planar = picture.format == kVpI420 || picture.format == kVpYV12;
        // Kept in a variable because the next conversion reads its pixels. It stays empty when the
        // picture is planar already.
        const VpBuffer i420 = planar ? VpBuffer() : Converted(picture, kVpI420);
        // The converted buffer lives until the end of this statement; by then Place has copied its
        // pixels into the sheet.
        Place(caption, Converted(planar ? picture : i420.Picture(), kVpRGB24).Picture());
    }
    void StartRow() { m_sheet.StartRow(); }
    void Write(const char* path) const { m_sheet.Write(path); }

private:
    static VpBuffer Unpacked(const VpPicture& picture) {
        VpBuffer out(kVpRGB24, picture.width, picture.height);
        uint8_t* rgb = out.Picture().plane[0];
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x, rgb += 3) {
                const uint8_t* row = picture.plane[0] + y * picture.stride[0];
                if (picture.format == kVpRGB565) {
                    // The low byte comes first. Red is in the top 5 bits, green in the middle 6,
                    // blue in the lowest 5; each is stretched to 0 to 255, so 0xF800 becomes 255,
                    // 0, 0.
                    const int word = row[2 * x] | row[2 * x + 1] << 8;
                    rgb[0] = uint8_t((word >> 11) * 255 / 31);
                    rgb[1] = uint8_t((word >> 5 & 63) * 255 / 63);
                    rgb[2] = uint8_t((word & 31) * 255 / 31);
                } else {
                    // One plane for each colour, each with a stride of its own.
                    for (int i = 0; i < 3; ++i) rgb[i] = picture.plane[i][y * picture.stride[i] + x];
                }
            }
        }
        return out;
    }

    void Place(const std::string& caption, const VpPicture& rgb) {
        m_sheet.Add(caption, rgb.plane[0], rgb.stride[0], rgb.width, rgb.height);
    }

    // A turned picture is 192 high and starts at row 12, so it ends at 204 of 208. Upright ones
    // are 192 wide, which leaves the 16 columns that ContactSheet asks for.
    ContactSheet m_sheet{8, 208, 208};  // room for turned pictures and a line of text
};

void AddConversions(Sheet& sheet, const VpPicture& scene) {
    struct Type {
        const char* name;
        uint32_t format;
    };
    for (const Type& type :
         {Type{"I420", kVpI420}, Type{"YV12", kVpYV12}, Type{"NV12", kVpNV12}, Type{"NV21", kVpNV21},
          Type{"YUY2", kVpYUY2}, Type{"YVYU", kVpYVYU}, Type{"UYVY", kVpUYVY}, Type{"RGB565", kVpRGB565},
          Type{"RGB24", kVpRGB24}, Type{"BGR24", kVpBGR24}, Type{"RGBA32", kVpRGBA32},
          Type{"BGRA32", kVpBGRA32}, Type{"ABGR32", kVpABGR32}, Type{"ARGB32", kVpARGB32},
          Type{"PLANAR RGB", kVpRGBPlanar}, Type{"BGRA32 BOTTOM UP", kVpBGRA32 | kVpBottomUp}}) {
        const VpBuffer converted = Converted(scene, type.format);
        // Through I420 once more, or RGB24 would be shown without having been read.
        const bool readable = type.format != kVpRGB565 && type.format != kVpRGBPlanar && type.format != kVpI420;
        sheet.Add(type.name,
                  readable ? Converted(converted.Picture(), kVpI420).Picture() : converted.Picture());
    }
    // NV12 whose U and V are found through pointers of their own.
    const VpBuffer pairs = Converted(scene, kVpNV12);
    // Only the description is copied. Its pointers still lead into pairs, which has to outlive the
    // conversion.
    VpPicture separate = pairs.Picture();
    separate.format = kVpSemiPlanar;
    // U and V alternate in NV12, so V starts one byte after U.
    separate.plane[2] = separate.plane[1] + 1;
    sheet.Add("SEPARATE CHROMA", Converted(separate, kVpI420).Picture());
}

// Turns by two routes: as part of a conversion, here from I420 to I420, and through the rotation
// method for four formats. Both should look alike on the sheet.
void AddTurns(Sheet& sheet, const VpPicture& scene) {
    for (const uint32_t angle : {90u, 180u, 270u}) {
        sheet.Add("CONVERTER " + std::to_string(angle), Converted(scene, kVpI420, angle).Picture());
    }
    for (const uint32_t format : {kVpI420, kVpNV12, kVpBGRA32, kVpRGB24}) {
        const char* name = format == kVpI420    ? "I420 "
                           : format == kVpNV12  ? "NV12 "
                           : format == kVpRGB24 ? "RGB24 "
                                                : "BGRA32 ";
        // Converted once per format, since the three turns only read it.
        const VpBuffer source = Converted(scene, format);
        for (const uint32_t angle : {90u, 180u, 270u}) {
            const bool quarter = angle != 180;
            VpBuffer turned(format, quarter ? kHeight : kWidth, quarter ? kWidth : kHeight);
            g_vp.Set(kVpRotate, angle);
            g_vp.Process(kVpRotate, source.Picture(), turned.Picture());
            sheet.Add(name + std::to_string(angle), turned.Picture());
        }
    }
}

void AddCrops(Sheet& sheet, const VpPicture& scene) {
    auto add = [&](const char* name, uint32_t format, CropParam param) {
        const VpBuffer source = Converted(scene, format);
        // A crop gets no buffer of its own: this description starts out pointing into source, and
        // Process adjusts it. source therefore has to live until the sheet has copied the pixels.
        VpPicture cropped = source.Picture();
        g_vp.Set(kVpCrop, param);
        g_vp.Process(kVpCrop, source.Picture(), cropped);
        sheet.Add(name, cropped);
    };
    // The first two values are a ratio, the last two a size in pixels; zeros stand in for the one
    // that isn't used. For 9 to 16 the width given is 128 * 9 / 16 = 72.
    add("CROP 1 TO 1 I420", kVpI420, {1, 1, kWidth, kHeight, 0, 0});
    add("CROP 16 TO 9 NV12", kVpNV12, {16, 9, kWidth, kHeight, 0, 0});
    add("CROP 9 TO 16 BGRA32", kVpBGRA32, {9, 16, 72, kHeight, 0, 0});
    add("CROP 100 BY 60 YUY2", kVpYUY2, {0, 0, 0, 0, 100, 60});
}

void AddScales(Sheet& sheet, const VpPicture& scene) {
    // Keeps the format and changes only the size. ScalePicture is called past Framework::Process,
    // so its answer needs a Check of its own.
    auto scaled = [](const VpPicture& source, int width, int height) {
        VpBuffer out(source.format, width, height);
        Framework::Check(kivvp::ScalePicture(*g_vp, source, out.Picture()));
        return out;
    };
    sheet.Add("HALF I420", scaled(scene, kWidth / 2, kHeight / 2).Picture());
    // Two thirds of 128 would be 85.3; 84 is even, so the chroma planes of half size come out
    // whole.
    sheet.Add("TWO THIRDS I420", scaled(scene, 128, 84).Picture());
    sheet.Add("TWO THIRDS NV12", scaled(Converted(scene, kVpNV12).Picture(), 128, 84).Picture());
    // Enlarged from 48x32, so the detail lost on the way down is missing in a picture of full
    // size.
    sheet.Add("QUARTER AND BACK", scaled(scaled(scene, 48, 32).Picture(), kWidth, kHeight).Picture());
}

void AddBlurs(Sheet& sheet, const VpPicture& scene) {
    for (const float sigma : {1.0f, 3.0f, 8.0f}) {
        for (const uint32_t format : {kVpI420, kVpBGRA32}) {
            // A new copy for each blur, because the picture is both source and destination and
            // would otherwise be blurred again on top.
            VpBuffer picture = Converted(scene, format);
            g_vp.Set(kVpGaussBlur, sigma);
            g_vp.Process(kVpGaussBlur, picture.Picture(), picture.Picture());
            sheet.Add((format == kVpI420 ? "BLUR I420 " : "BLUR BGRA32 ") + std::to_string(int(sigma)),
                      picture.Picture());
        }
    }
}

void AddBlends(Sheet& sheet, const VpPicture& scene) {
    // The person alone stays sharp: a soft oval over a blurred copy.
    std::vector<uint8_t> map(kWidth * kHeight);
    // Full weight up to distance 0.9 from the centre (84, 90), none from 1.1 on, and a straight
    // fall between: at 1.0 the value is (1.1 - 1.0) * 5 * 255, about 127.
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const double distance = std::hypot((i % kWidth - 84) / 40.0, (i / kWidth - 90) / 66.0);
        map[i] = uint8_t(std::clamp((1.1 - distance) * 5, 0.0, 1.0) * 255);
    }
    for (const uint32_t format : {kVpI420, kVpBGRA32}) {
        const std::string name = format == kVpI420 ? "I420" : "BGRA32";
        // Two copies of the same scene: one stays sharp, the other is blurred in place to become
        // the background.
        VpBuffer person = Converted(scene, format), background = Converted(scene, format);
        g_vp.Set(kVpGaussBlur, 6.0f);
        g_vp.Process(kVpGaussBlur, background.Picture(), background.Picture());
        g_vp.Set(kVpAlphaBlend, AlphaBlendParam{map.data(), kWidth, kHeight, 0, 0});
        g_vp.Process(kVpAlphaBlend, person.Picture(), background.Picture());
        // Shown from person, the first picture given to Process, whereas the region blend below is
        // shown from canvas, the second.
        sheet.Add("BLEND FRAME " + name, person.Picture());

        VpBuffer canvas = Converted(scene, format);
        const VpBuffer overlay = Converted(scene, format);
        // The same map, announced with 127 rows where the picture has 128, and with 100 and 40
        // where the frame blend has zeros.
        g_vp.Set(kVpAlphaBlend, AlphaBlendParam{map.data(), kWidth, kHeight - 1, 100, 40});
        g_vp.Process(kVpAlphaBlend, overlay.Picture(), canvas.Picture());
        sheet.Add("BLEND REGION " + name, canvas.Picture());
    }
}

}  // namespace

// The try covers the whole of main, so a failed framework call and a failed write both end in the
// message and exit code 1 below.
int main(int argc, char** argv) try {
    const char* path = argc > 1 ? argv[1] : "pixel-sheet.png";
    // Drawn in RGB24 but handed on as I420, the format that the scaling steps use as it is.
    const VpBuffer scene = Converted(DrawScene().Picture(), kVpI420);
    Sheet sheet;
    // The six functions share one signature, which lets them stand in one list. Each group begins
    // a new row of the sheet.
    for (const auto add : {AddConversions, AddTurns, AddCrops, AddScales, AddBlurs, AddBlends}) {
        sheet.StartRow();
        add(sheet, scene.Picture());
    }
    sheet.Write(path);
    std::printf("wrote %s\n", path);
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
