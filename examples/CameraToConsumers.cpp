// A camera's way to its consumers, without a camera: pictures of a moving ball are drawn into pooled samples,
// thinned to a frame rate and handed to two consumers. One shows some of them as text, the other dumps them all
// into a file, which is read back in the end.

#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "CDelivererMgr.h"
#include "CFrameRateFilter.h"
#include "CKivDataDumpManager.h"
#include "CPnUnknown.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KoTime.h"

using namespace torva;

namespace {

constexpr uint32_t kWidth = 320, kHeight = 180, kCameraRate = 30, kWantedRate = 10, kPictures = 75;

struct Position {
    uint32_t x, y;
    // Lets main compare the drawn and the recorded positions as whole vectors.
    bool operator==(const Position&) const = default;
};

// One full turn in 75 pictures, starting at (270, 90). The centre stays within x 50 to 270 and y
// 35 to 145, so a ball of radius 24 never touches the border.
Position BallAt(uint32_t picture) {
    const double turn = picture * 2 * 3.14159265 / kPictures;
    return {static_cast<uint32_t>(160 + 110 * std::cos(turn)), static_cast<uint32_t>(90 + 55 * std::sin(turn))};
}

// A dark gradient with a bright ball.
void Draw(IKivVideoSample& sample, Position ball) {
    std::array<uint8_t*, 3> planes;
    std::array<uint32_t, 3> strides;
    for (uint32_t i = 0; i < 3; ++i) {
        sample.GetPlanePointer(&planes[i], i);
        sample.GetPlaneStride(&strides[i], i);
    }
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
            const double distance = std::hypot(double(x) - ball.x, double(y) - ball.y);
            // The centre is a whole pixel and gets 255, its neighbours 252, the rim about 183. The
            // background goes from 16 to 55, so the brightest pixel is the centre and nothing
            // else.
            planes[0][y * strides[0] + x] = distance < 24 ? 255 - 3 * distance : 16 + x / 8;
        }
    }
    for (uint32_t y = 0; y < kHeight / 2; ++y) {
        // 128 in both chroma planes means no colour. They are half as wide and high as the luma.
        std::memset(planes[1] + y * strides[1], 128, kWidth / 2);
        std::memset(planes[2] + y * strides[2], 128, kWidth / 2);
    }
}

// Undoes Draw by looking for the one brightest pixel. Expects rows of exactly kWidth bytes: index
// 29070 is 90 * 320 + 270, so x = 270 and y = 90.
Position FindBall(const uint8_t* luma) {
    const uint32_t brightest = std::max_element(luma, luma + kWidth * kHeight) - luma;
    return {brightest % kWidth, brightest / kWidth};
}

class Viewer : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        uint8_t* luma = nullptr;
        sample->GetVideoFormat(&format);
        sample->GetDataPointer(&luma);
        std::printf("viewer: the picture of %u ms\n", format.timestamp);
        // Samples the middle of blocks 8 wide and 18 high, which makes 10 lines of 40 characters.
        // The luma picks one of ten signs: 16 gives index 0, 255 gives 9.
        for (uint32_t y = 8; y < kHeight; y += 18) {
            std::printf("    ");
            for (uint32_t x = 4; x < kWidth; x += 8)
                std::putchar(" .:-=+*#%@"[luma[y * kWidth + x] * 10 / 256]);
            std::putchar('\n');
        }
        std::fflush(stdout);
        return ZEL_S_OK;
    }
};

class Recorder : public CPnUnknown<IKivVideoDeliverer> {
public:
    // The dump path must be set before a Recorder is made, as the file is opened here. ReadBack
    // looks for the same name, "ball".
    Recorder() { CKivDataDumpManager::OpenDataDumpFile("ball", &m_file); }
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        uint8_t* data = nullptr;
        uint32_t length = 0;
        sample->GetVideoFormat(&format);
        sample->GetDataPointer(&data);
        sample->GetDataLength(&length);
        // The format travels with each picture as an extra blob; ReadBack expects it at the end of
        // each record.
        const KivDumpBlob blob{sizeof(format), &format};
        return CKivDataDumpManager::WriteDataDump(m_file.get(), data, length, {&blob, 1});
    }

private:
    std::unique_ptr<CKivDataDumpFile> m_file;
};

// The pictures that the camera let through, in order.
std::vector<Position> RunCamera(CDelivererMgr& consumers) {
    KivPtr<IKivVideoSampleAllocator> pool;
    CreateVideoSampleAllocator(64, pool.Out());
    CFrameRateFilter filter;
    filter.Reset(kWantedRate);
    std::vector<Position> delivered;
    const uint64_t start = KivNowMs();
    for (uint32_t picture = 0; picture < kPictures; ++picture) {
        // Counted from the picture's number and not from the last time, so rounding doesn't add
        // up: 1, 34, 67, 101.
        const uint32_t time = 1 + picture * 1000 / kCameraRate;
        // Sleeps until the picture is due. The min keeps the unsigned difference from wrapping
        // when the loop is late: it then becomes 0 and there is no sleep.
        std::this_thread::sleep_for(
            std::chrono::milliseconds(start + time - std::min(KivNowMs(), start + time)));
        // Thinned out before a sample is taken, so a dropped picture costs neither pool space nor
        // drawing.
        if (!filter.CheckFrame(time)) continue;
        const KivVideoFormat format{.video_type = zel::ZelI420,
                                    .width = kWidth,
                                    .height = kHeight,
                                    .frame_rate = kWantedRate,
                                    .timestamp = time};
        KivPtr<IKivVideoSample> sample;
        if (pool->GetSample(&format, sample.Out(), true) != ZEL_S_OK) continue;
        // Noted only once a sample is there; a picture that got none must not be expected in the
        // file.
        delivered.push_back(BallAt(picture));
        Draw(*sample, delivered.back());
        consumers.DoDeliverImage(sample.Get());
    }
    return delivered;
}

// Walks both files in step: each info record tells how many bytes of the data file belong to its
// picture. A record or picture that is cut short ends the reading.
std::vector<Position> ReadBack(const std::filesystem::path& folder) {
    std::ifstream info(folder / "ball_dump.info", std::ios::binary),
        data(folder / "ball_dump.data", std::ios::binary);
    // Filled as raw bytes, so its layout has to be that of the file: three 32-bit numbers, then
    // the blob from Recorder.
    struct {
        uint32_t index, time, size;
        KivVideoFormat format;
    } record;
    std::vector<Position> found;
    while (info.read(reinterpret_cast<char*>(&record), sizeof(record))) {
        std::vector<uint8_t> picture(record.size);
        if (!data.read(reinterpret_cast<char*>(picture.data()), record.size)) break;
        found.push_back(FindBall(picture.data()));
    }
    return found;
}

}  // namespace

int main() {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "CameraToConsumers";
    std::filesystem::create_directories(folder);
    CKivDataDumpManager::SetDataDumpPath(folder.string());

    std::printf("camera: %u pictures of %ux%u, %u a second; %u a second go on\n", kPictures, kWidth, kHeight,
                kCameraRate, kWantedRate);
    std::vector<Position> delivered;
    {
        // Lives in a block of its own, so that it lets go of the recorder, of which main keeps no
        // reference, and the dump file can close before ReadBack opens it.
        CDelivererMgr consumers;
        const KivPtr viewer(new Viewer);
        consumers.AppendVideoDeliverer(viewer.Get());
        // Only the viewer is given an interval. The recorder has to get every delivered picture,
        // or the comparison below fails.
        consumers.ConfigVideoDeliverInterval(viewer.Get(), 600);
        consumers.AppendVideoDeliverer(KivPtr(new Recorder).Get());
        delivered = RunCamera(consumers);
    }
    const std::vector<Position> recorded = ReadBack(folder);
    std::printf("recorder: %zu pictures in %s\n", recorded.size(), (folder / "ball_dump.data").c_str());
    // Two empty lists would be equal, so a run that recorded nothing is ruled out first.
    const bool same = !recorded.empty() && recorded == delivered;
    std::printf("read back: the ball is %s in all %zu delivered pictures\n",
                same ? "where the camera saw it" : "NOT where the camera saw it", delivered.size());
    return same ? 0 : 1;
}
