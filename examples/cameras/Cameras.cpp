// Takes a picture with every camera in each format that it offers, by both of the system's ways, and puts them
// all on a contact sheet: a row for each camera and way. Usage: Cameras [file.png]

#include <png.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "KivClient.h"
#include "KivClientSettings.h"

using namespace torva;

namespace {

using Picture = KivPtr<IKivVideoSample>;
using Row = std::vector<Picture>;

// Keeps the first picture that comes, as I420.
class Photographer final : public CPnUnknown<IKivVideoDeliverer>, public IKivVideoCapEngineSink {
public:
    Photographer() {
        TorvaKivCreateColorspaceConverter(m_converter.Out());
        CreateVideoSampleAllocator(64, m_pool.Out());
    }

    // Null: the camera didn't start, or gives no pictures.
    Picture Wait(KivVideoFormat* arrived) {
        std::unique_lock lock(m_mutex);
        // A successful start also notifies, but doesn't meet the condition, so the wait goes on
        // until a picture or a failure comes or the ten seconds are over.
        m_changed.wait_for(lock, std::chrono::seconds(10), [&] { return m_picture || m_result != ZEL_S_OK; });
        *arrived = m_arrived;
        return m_picture;
    }

    // Pictures that lie in memory of the camera's come by the first of these, others by the second.
    KivResult DeliverRawImage(const VideoRawDataPack* pack) override {
        VideoRawDataPack source = *pack;
        return Keep(pack->format,
                    [&](IKivVideoSample* to) { return m_converter->ConvertPack(to, &source, 0); });
    }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        return Keep(format, [&](IKivVideoSample* to) { return m_converter->Convert(sample, to, 0); });
    }

    void OnStartResult(IKivVideoCapDevice*, KivResult result) override {
        const std::lock_guard lock(m_mutex);
        m_result = result;
        m_changed.notify_one();
    }
    void OnPictureSizeChanged(uint32_t, uint32_t) override {}
    void OnVideoTypeChanged(uint32_t) override {}
    void OnKeepAliveTimeout(IKivVideoCapDevice*, uint32_t) override {}
    void OnCaptureAccessDenied(IKivVideoCapDevice*) override {}
    void OnCaptureEvent(const KivCaptureEvent*) override {}

private:
    // Converts the first picture into a sample from the pool, with the lock held. Later pictures
    // return early and cost no conversion. If a sample can't be had or the conversion fails,
    // nothing is stored, and the next picture gets its try.
    template <class Convert>
    KivResult Keep(const KivVideoFormat& format, Convert convert) {
        const std::lock_guard lock(m_mutex);
        if (m_picture) return ZEL_S_OK;
        KivVideoFormat i420 = format;
        i420.video_type = zel::ZelI420;
        Picture picture;
        KivResult result = m_pool->GetSample(&i420, picture.Out(), false);
        if (result == ZEL_S_OK) result = convert(picture.Get());
        if (result != ZEL_S_OK) return result;
        // This is the format before conversion, since TakePicture prints what the camera
        // delivered. It is set under the same lock as the picture, so Wait sees both or neither.
        m_arrived = format;
        m_picture = picture;
        m_changed.notify_one();
        return ZEL_S_OK;
    }

    KivPtr<IKivVideoColorspaceConverter> m_converter;
    KivPtr<IKivVideoSampleAllocator> m_pool;
    std::mutex m_mutex;  // guards what follows
    std::condition_variable m_changed;
    // ZEL_S_OK stands both for a start that went well and for one whose result isn't known yet;
    // only a failure ends the wait early.
    KivResult m_result = ZEL_S_OK;
    KivVideoFormat m_arrived;
    Picture m_picture;
};

// The position of a name in the table must match the number of its type: type 3 at 1280 by 720
// gives "NV12 1280x720". Numbers past the table's end, other than MJPG, are summed up as "32
// bits".
std::string Describe(uint32_t type, uint32_t width, uint32_t height) {
    if (type == zel::ZelVideoTypeNone) return "nothing";
    static constexpr const char* kNames[] = {"",     "I420",  "YV12",  "NV12",       "NV21",      "YUY2",
                                             "UYVY", "RGB24", "BGR24", "RGB24 flip", "BGR24 flip"};
    const char* name = type == zel::ZelMJPG ? "MJPG" : type < std::size(kNames) ? kNames[type] : "32 bits";
    return std::string(name) + " " + std::to_string(width) + "x" + std::to_string(height);
}

std::vector<KivCameraCapability> ReadFormats(IKivVideoCapDevice& camera) {
    std::vector<KivCameraCapability> formats;
    for (KivCameraCapability format;;) {
        // The number of formats found so far is the index of the next one, so after a pause the
        // same index is asked for again. Whatever other result comes counts as the end of the
        // list.
        const KivResult result = camera.GetCapCapabilities(static_cast<int32_t>(formats.size()), &format);
        if (result == ZEL_S_OK) {
            formats.push_back(format);
        } else if (result == ZEL_E_VIDEO_CAMERA_QUERY) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));  // it is still being asked
        } else {
            return formats;
        }
    }
}

// Runs an engine of its own for a single format and stops it before returning, so that the next
// format starts afresh on the same camera.
Picture TakePicture(IKivVideoCapDevice& camera, const KivCameraCapability& offered) {
    const KivVideoFormat wanted{
        offered.video_type, offered.width, offered.height, offered.max_frame_rate, 0, 0, 0};
    const KivPtr photographer(new Photographer);  // outlives the engine, which doesn't count its sink
    KivPtr<IKivVideoCapEngine> engine;
    if (TorvaKivCreateVideoCapEngine(&camera, &wanted, nullptr, engine.Out()) != ZEL_S_OK) return nullptr;
    engine->SetSink(photographer.Get());
    engine->AppendVideoDeliverer(photographer.Get());
    const KivResult result = engine->Start(false);
    // After these two it is under way, and the sink will hear how it ended.
    if (result != ZEL_S_OK && result != ZEL_E_PLATFORM) photographer->OnStartResult(&camera, result);
    KivVideoFormat arrived;
    const Picture picture = photographer->Wait(&arrived);
    engine->Stop();
    std::printf("    %-16s at %4.1f/s: %s\n",
                Describe(offered.video_type, offered.width, offered.height).c_str(), offered.max_frame_rate,
                Describe(arrived.video_type, arrived.width, arrived.height).c_str());
    return picture;
}

// Adds a row for each camera found, also for one that offers no formats. Pictures stand in the
// order of the formats, with null where none came, so that a column is the index of a format.
void TakePictures(const char* way, std::vector<Row>& rows) {
    KivPtr<IKivEnumVideoCapDevice> cameras;
    if (TorvaKivCreateEnumVideoCapDevice(0, cameras.Out()) != ZEL_S_OK) return;
    for (KivPtr<IKivVideoCapDevice> camera; cameras->Next(camera.Out()) == ZEL_S_OK;) {
        char name[256];
        // Goes in as the size of the buffer and is then used as the length of the name. After a
        // failure it is 0, and printf reads nothing from the unset buffer.
        uint32_t length = sizeof(name);
        if (camera->GetFriendlyName(name, &length) != ZEL_S_OK) length = 0;
        std::printf("%.*s by %s\n", static_cast<int>(length), name, way);
        Row& row = rows.emplace_back();
        for (const KivCameraCapability& format : ReadFormats(*camera))
            row.push_back(TakePicture(*camera, format));
    }
}

// A dark grey RGB image of equal cells, three bytes a pixel with no gaps between rows. Each
// picture is scaled to fit its cell, less two pixels at every edge, which leaves 320 by 240.
class Sheet {
public:
    Sheet(size_t columns, size_t rows)
        : m_width(columns * kCellWidth), m_height(rows * kCellHeight), m_pixels(m_width * m_height * 3, 40) {}

    void Draw(IKivVideoSample& picture, size_t column, size_t row) {
        KivVideoFormat format;
        picture.GetVideoFormat(&format);
        uint32_t size = format.width * format.height * 4;
        std::vector<uint8_t> pixels(size);
        if (picture.ConvertToRGB32(zel::ZelRGBA32, pixels.data(), &size) != ZEL_S_OK) return;
        // Keeps the proportions: 1280 by 720 gives min(240, 320 * 720 / 1280) = 180 rows and 180 *
        // 1280 / 720 = 320 columns. An upright 720 by 1280 is limited by the height and becomes
        // 135 by 240. Rounding down keeps the width within 320.
        const uint32_t height = std::min(kCellHeight - 4, (kCellWidth - 4) * format.height / format.width);
        const uint32_t width = height * format.width / format.height;
        for (uint32_t y = 0; y < height; ++y) {
            uint8_t* to = &m_pixels[((row * kCellHeight + y + 2) * m_width + column * kCellWidth + 2) * 3];
            // Takes the nearest row above without blending: from 720 rows to 180, row 10 comes
            // from row 40.
            const uint8_t* from = &pixels[size_t{y * format.height / height} * format.width * 4];
            // The division comes before the * 4, so that the offset falls on the start of a pixel:
            // from 1280 columns to 320, x = 1 reads pixel 4 at byte 16. The fourth byte, alpha, is
            // left out.
            for (uint32_t x = 0; x < width; ++x)
                std::copy_n(from + x * format.width / width * 4, 3, to + x * 3);
        }
    }

    bool Write(const char* path) const {
        // Zeroed because libpng wants the `opaque` member null, and `version` set, before it
        // accepts the structure.
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.format = PNG_FORMAT_RGB;
        image.width = static_cast<uint32_t>(m_width);
        image.height = static_cast<uint32_t>(m_height);
        // A row stride of 0 tells libpng that the rows are packed, as they are in m_pixels.
        return png_image_write_to_file(&image, path, 0, m_pixels.data(), 0, nullptr);
    }

private:
    static constexpr uint32_t kCellWidth = 324, kCellHeight = 244;
    // Must stay declared before m_pixels, whose size the constructor computes from them.
    const size_t m_width, m_height;
    std::vector<uint8_t> m_pixels;
};

// True only if each format gave a picture and the file was written. Shorter rows and missing
// pictures leave grey cells.
bool WriteSheet(const std::vector<Row>& rows, const char* path) {
    size_t columns = 0;
    for (const Row& row : rows) columns = std::max(columns, row.size());
    if (columns == 0) return false;
    bool complete = true;
    Sheet sheet(columns, rows.size());
    for (size_t row = 0; row < rows.size(); ++row) {
        for (size_t column = 0; column < rows[row].size(); ++column) {
            const Picture& picture = rows[row][column];
            complete &= static_cast<bool>(picture);
            if (picture) sheet.Draw(*picture, column, row);
        }
    }
    // Writing comes first, so that an incomplete sheet is still saved.
    return sheet.Write(path) && complete;
}

}  // namespace

int main(int count, char** texts) {
    const char* path = count > 1 ? texts[1] : "cameras.png";
    if (TorvaKivInit(0) != ZEL_S_OK) return 1;
    bool good = false;
    {
        // The inner block releases these pictures before TorvaKivUninit.
        std::vector<Row> rows;
        // The framework is chosen before the cameras are listed. Both ways add to the same rows,
        // so a camera found by both has two.
        if (TorvaKivSetVideoFramework(KIV_CAP_FRAMEWORK_DSHOW) == ZEL_S_OK) TakePictures("DirectShow", rows);
        if (TorvaKivSetVideoFramework(KIV_CAP_FRAMEWORK_MF) == ZEL_S_OK) TakePictures("Media Foundation", rows);
        good = WriteSheet(rows, path);
    }
    TorvaKivUninit();
    std::printf(good ? "see %s\n" : "not every format gave a picture; see %s\n", path);
    return good ? 0 : 1;
}
