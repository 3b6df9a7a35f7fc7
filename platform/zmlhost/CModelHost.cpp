#include "CModelHost.h"

#include <chrono>
#include <cstdlib>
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

void Sleep(int64_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// Pictures in which faces are to be found are the only ones that come with red first.
std::vector<uint8_t> PutBlueFirst(const vision::Picture& picture) {
    std::vector<uint8_t> bytes(picture.data, picture.data + size_t{3} * picture.width * picture.height);
    for (size_t i = 0; i < bytes.size(); i += 3) std::swap(bytes[i], bytes[i + 2]);
    return bytes;
}

}  // namespace

CModelHost::CModelHost(const std::string& link, const HostFaults& faults) : m_link(link), m_faults(faults) {}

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
    Tell(ipc::Event::kInitConfirm, [&](ipc::Event& event) {
        const int64_t process = m_faults.GetNumber("pid", 1);
        event.init = {{1, 0, 0, 1}, 0, process < 0 ? GetCurrentProcessId() : static_cast<uint32_t>(process)};
    });
    Tell(ipc::Event::kModelVersion,
         [](ipc::Event& event) { std::memcpy(event.text, kModelVersion, sizeof(kModelVersion)); });
    TellOfLoading();
    std::thread camera([this] { TakePictures(m_camera); });
    std::thread screens([this] { TakePictures(m_screens); });
    std::thread pings([this] {
        for (;; Sleep(10'000)) Tell(ipc::Event::kPing, [](ipc::Event&) {});
    });
    for (;;) m_commands.read([this](const ipc::Command& command) { TakeCommand(command); }, INFINITE);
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
    MisbehaveBefore();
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
            return AnswerText(m_faces, "JW", WriteFaces(FindFaces(turned, kMostFaces)), number);
        }
        case ipc::Frame::kPerson:
            return AnswerPerson(picture, !skips_analysis, number);
        case ipc::Frame::kContentBoxes:
            return AnswerText(m_contents, "JC", WriteContents(m_content_finder.Find(picture, kMostContents)),
                              number);
        case ipc::Frame::kScreenRoi:
            return AnswerText(m_regions, "JRC", WriteContents(m_region_finder.Find(picture, kMostContents)),
                              number);
        default:
            m_log.Write(0, "unknown task " + std::to_string(task));
    }
}

void CModelHost::AnswerPerson(const vision::Picture& picture, bool analyse, uint32_t number) {
    if (HasEffects(m_mode)) {
        return Answer(m_effects, "LA", [&](ipc::FenwaAnswer& answer) {
            m_effects_model.Answer(picture, analyse, answer);
            answer.maskLength = SayLength(answer.maskLength);
            ipc::WriteNumber(answer.number, number);
        });
    }
    Answer(m_masks, "FR", [&](ipc::Frame& answer) {
        vision::FindPerson(picture, answer.data);
        answer.length = SayLength(static_cast<size_t>(picture.width) * picture.height);
        answer.resultReady = 1;
        ipc::WriteNumber(answer.number, number);
    });
}

template <class Channel>
void CModelHost::AnswerText(Channel& channel, const char* name, std::string text, uint32_t number) {
    if (m_faults.Has("text")) text.resize(text.size() / 2);
    Answer(channel, name, [&](typename Channel::message& answer) {
        std::memcpy(answer.data, text.data(), std::min(text.size(), Channel::message::kCapacity));
        answer.length = SayLength(text.size());
        answer.resultReady = 1;
        ipc::WriteNumber(answer.number, number);
    });
}

template <class Channel, class Fill>
void CModelHost::Answer(Channel& channel, const char* name, Fill fill) {
    if (m_faults.Has("late")) Sleep(m_faults.GetNumber("late", 700));
    if (m_faults.Has("lists")) WriteNonsense(name);
    channel.write(fill, kWait);
}

uint32_t CModelHost::SayLength(size_t truth) const {
    const int64_t wanted = m_faults.GetNumber("length", UINT32_MAX);
    return static_cast<uint32_t>(wanted < 0 ? truth : wanted);
}

void CModelHost::MisbehaveBefore() {
    const int64_t picture = ++m_pictures;
    if (picture == m_faults.GetNumber("crash", 1)) std::abort();
    if (const int64_t last = m_faults.GetNumber("hang", 1); last >= 0 && picture >= last) Sleep(3600'000);
    for (int64_t lines = m_faults.GetNumber("log", 1000); lines > 0; --lines) {
        m_log.Write(2, std::string(2000, 'x') + std::to_string(lines));
    }
}

void CModelHost::WriteNonsense(const std::string& channel) {
    constexpr size_t kLists = 24;
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (m_link + channel + "_shm").c_str());
    if (void* const view = MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, kLists)) {
        std::random_device random;
        for (size_t i = 0; i < kLists / 4; ++i) {
            std::atomic_ref(static_cast<uint32_t*>(view)[i]).store(random() >> random() % 32);
        }
        UnmapViewOfFile(view);
    }
    if (mapping) CloseHandle(mapping);
}
