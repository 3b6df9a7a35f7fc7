#include "CModelHost.h"

#include <chrono>
#include <cstring>
#include <thread>
#include <utility>
#include <vector>

#include "AnswerTexts.h"

namespace {

constexpr uint32_t kWait = 500;  // ms
constexpr char kModelVersion[] = "kivmodel 1.0";

bool HasEffects(uint32_t mode) {
    return mode >= 6 && mode <= 10;
}

// Pictures in which faces are to be found are the only ones that come with red first.
std::vector<uint8_t> PutBlueFirst(const vision::Picture& picture) {
    std::vector<uint8_t> bytes(picture.data, picture.data + size_t{3} * picture.width * picture.height);
    for (size_t i = 0; i < bytes.size(); i += 3) std::swap(bytes[i], bytes[i + 2]);
    return bytes;
}

}  // namespace

bool CModelHost::Open() {
    // The engine has made them all; nobody else would ever use new ones.
    const HANDLE commands = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (m_link + "C_shm").c_str());
    if (!commands) return false;
    CloseHandle(commands);
    const auto open = [&](auto& channel, const char* name) { return channel.open(m_link + name); };
    return open(m_commands, "C") && open(m_events, "E") && open(m_masks, "FR") && open(m_camera, "FW") &&
           open(m_screens, "FS") && open(m_faces, "JW") && open(m_regions, "JRC") && open(m_contents, "JC") &&
           open(m_effects, "LA") && m_log.Open(m_link);
}

void CModelHost::Run() {
    Tell(ipc::Event::kInitConfirm, [](ipc::Event& event) {
        event.init = {{1, 0, 0, 1}, 0, GetCurrentProcessId()};
    });
    Tell(ipc::Event::kModelVersion,
         [](ipc::Event& event) { std::memcpy(event.text, kModelVersion, sizeof(kModelVersion)); });
    TellOfLoading();
    const auto take = [this](const ipc::Command& command) { TakeCommand(command); };
    while (m_commands.read(take, 0)) {  // the mode first: pictures may be waiting that came after it
    }
    std::thread camera([this] { TakePictures(m_camera); });
    std::thread screens([this] { TakePictures(m_screens); });
    std::thread pings([this] {
        for (;; std::this_thread::sleep_for(std::chrono::seconds(10)))
            Tell(ipc::Event::kPing, [](ipc::Event&) {});
    });
    for (;;) m_commands.read(take, INFINITE);
}

template <class Fill>
void CModelHost::Tell(ipc::Event::Kind kind, Fill fill) {
    std::lock_guard lock(m_event_lock);
    m_events.write(
        [&](ipc::Event& event) {
            event.kind = kind;
            fill(event);
        },
        kWait);
}

// The engine forgets it with each mode that it sets.
void CModelHost::TellOfLoading() {
    Tell(ipc::Event::kModelLoadTime, [](ipc::Event& event) { event.model_load_time = 1; });
}

void CModelHost::TakeCommand(const ipc::Command& command) {
    switch (command.id) {
        case ipc::Command::kPath:
            m_log.Write(2, "path " + std::to_string(command.path_kind) + " is " +
                               std::string(command.text, strnlen(command.text, sizeof(command.text))));
            break;
        case ipc::Command::kModeType: {
            const uint32_t mode = command.first;
            m_mode = mode;
            m_log.Write(2, "mode type is " + std::to_string(mode));
            Tell(ipc::Event::kModeType, [&](ipc::Event& event) { event.mode_type = mode; });
            TellOfLoading();
            break;
        }
        default:
            break;  // nothing to do for the rest
    }
}

void CModelHost::TakePictures(ipc::FrameChannel& pictures) {
    for (;;) pictures.read([this](ipc::Frame& frame) { AnswerPicture(frame); }, INFINITE);
}

void CModelHost::AnswerPicture(ipc::Frame& frame) {
    const uint32_t number = ipc::ReadOnce(frame.number), task = frame.taskKind;
    const bool skips_analysis = frame.requestOption != 0;
    const int pixel_size = task == ipc::Frame::kContentBoxes ? 1 : 3;
    uint64_t width = ipc::ReadOnce(frame.width), height = ipc::ReadOnce(frame.height);
    if (task == ipc::Frame::kFaces) width = 160, height = 90;
    const uint64_t length = std::min<uint64_t>(ipc::ReadOnce(frame.length), ipc::Frame::kCapacity);
    // One that isn't there as a whole has nothing in it.
    if (width > length || height > length || width * height * pixel_size > length) width = height = 0;
    const vision::Picture picture{frame.data, static_cast<int>(width), static_cast<int>(height),
                                  static_cast<int>(width) * pixel_size, pixel_size};
    constexpr size_t kMostFaces = 4, kMostContents = 20;
    switch (task) {
        case ipc::Frame::kFaces: {
            const std::vector<uint8_t> bytes = PutBlueFirst(picture);
            vision::Picture turned = picture;
            turned.data = bytes.data();
            return AnswerText(m_faces, WriteFaces(FindFaces(turned, kMostFaces)), number);
        }
        case ipc::Frame::kPerson:
            return AnswerPerson(picture, !skips_analysis, number);
        case ipc::Frame::kContentBoxes:
            return AnswerText(m_contents, WriteContents(m_content_finder.Find(picture, kMostContents)), number);
        case ipc::Frame::kScreenRoi:
            return AnswerText(m_regions, WriteContents(m_region_finder.Find(picture, kMostContents)), number);
        default:
            m_log.Write(0, "unknown task " + std::to_string(task));
    }
}

void CModelHost::AnswerPerson(const vision::Picture& picture, bool analyse, uint32_t number) {
    if (HasEffects(m_mode)) {
        m_effects.write(
            [&](ipc::FenwaAnswer& answer) {
                m_effects_model.Answer(picture, analyse, answer);
                ipc::WriteNumber(answer.number, number);
            },
            kWait);
        return;
    }
    m_masks.write(
        [&](ipc::Frame& answer) {
            vision::FindPerson(picture, answer.data);
            answer.length = static_cast<uint32_t>(picture.width * picture.height);
            answer.resultReady = 1;
            ipc::WriteNumber(answer.number, number);
        },
        kWait);
}

template <class Channel>
void CModelHost::AnswerText(Channel& channel, const std::string& text, uint32_t number) {
    channel.write(
        [&](typename Channel::message& answer) {
            const size_t length = text.copy(reinterpret_cast<char*>(answer.data), Channel::message::kCapacity);
            answer.length = static_cast<uint32_t>(length);
            answer.resultReady = 1;
            ipc::WriteNumber(answer.number, number);
        },
        kWait);
}
