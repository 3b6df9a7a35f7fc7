#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <random>
#include <string>
#include <string_view>
#include <thread>

#include "Channels.h"
#include "HostScript.h"

namespace {

using kivtest::PictureOrder;

// Bytes after the mark in "<text> <mark><rest>".
std::string_view After(std::string_view text, std::string_view mark) {
    const size_t found = text.find(mark);
    return found == std::string_view::npos ? "" : text.substr(found + mark.size());
}

uint32_t ToNumber(std::string_view text) {
    uint32_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

bool IsOrderedAtStart(std::string_view what) {
    const char* const order = std::getenv(kivtest::kStartOrder);
    return order && order == what;
}

uint32_t GetReportedId() {
    return IsOrderedAtStart("wrong-id") ? 77 : GetCurrentProcessId();
}

void Wait(uint32_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

void Signal(const std::string& channel, uint32_t times) {
    const HANDLE filled = CreateEventA(nullptr, FALSE, FALSE, (channel + "_evt_fld").c_str());
    for (uint32_t i = 0; i < times; i++) {
        SetEvent(filled);
        Wait(40);
    }
    CloseHandle(filled);
}

void WriteNonsense(const std::string& channel, uint32_t milliseconds) {
    constexpr size_t kHead = 4096;
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (channel + "_shm").c_str());
    auto* const words = static_cast<uint32_t*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, kHead));
    if (!words) std::abort();
    std::minstd_rand random(milliseconds);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    while (std::chrono::steady_clock::now() < end) {
        // Small numbers are nearly right, and so the worst.
        const auto value = static_cast<uint32_t>(random());
        std::atomic_ref(words[random() % (kHead / 4)]).store(random() % 2 ? value % 20 - 2 : value);
    }
    UnmapViewOfFile(words);
    CloseHandle(mapping);
}

class Host {
public:
    explicit Host(const std::string& link) : m_link(link) {}

    void run(std::string_view arguments) {
        const bool opened = m_commands.open(m_link + "C") && m_events.open(m_link + "E") &&
                            m_masks.open(m_link + "FR") && m_camera.open(m_link + "FW") &&
                            m_shared.open(m_link + "FS") && m_faces.open(m_link + "JW") &&
                            m_regions.open(m_link + "JRC") && m_boxes.open(m_link + "JC") &&
                            m_effects.open(m_link + "LA") && m_log.open(m_link + "L");
        if (!opened) std::abort();
        while (IsOrderedAtStart("deaf")) Wait(1000);
        log("arguments " + std::string(arguments));
        confirm();
        sendVersion("7.1");
        std::thread camera([this] { readPictures(m_camera); });
        std::thread shared([this] { readPictures(m_shared); });
        for (;;) m_commands.read([this](ipc::Command& command) { onCommand(command); }, INFINITE);
    }

private:
    void confirm() {
        m_events.write(
            [](ipc::Event& event) {
                event.kind = ipc::Event::kInitConfirm;
                event.init = {{2, 5, 0, 17}, 0, GetReportedId()};
            },
            1000);
    }

    // Without a final zero where it fills the message.
    void sendVersion(std::string_view version) {
        m_events.write(
            [&](ipc::Event& event) {
                event.kind = ipc::Event::kModelVersion;
                std::memset(event.text, 0, sizeof(event.text));
                std::memcpy(event.text, version.data(), std::min(version.size(), sizeof(event.text)));
                std::memset(&event.mode_type, 'x', sizeof(event.mode_type));
            },
            1000);
    }

    void log(const std::string& text, char level = 0, bool ends = true) {
        const std::lock_guard lock(m_log_lock);
        std::string message{level, 0, 0, 0};
        message += text;
        for (size_t at = 0; at < message.size(); at += ipc::LogChunk::kCapacity) {
            const size_t length = std::min(message.size() - at, ipc::LogChunk::kCapacity);
            m_log.write(
                [&](ipc::LogChunk& chunk) {
                    chunk.flags = at == 0 ? ipc::LogChunk::kFirst : 0u;
                    if (ends && at + length == message.size()) chunk.flags |= ipc::LogChunk::kLast;
                    chunk.length = static_cast<uint32_t>(length);
                    std::memcpy(chunk.data, message.data() + at, length);
                },
                1000);
        }
    }

    void onCommand(const ipc::Command& command) {
        std::string line = "command " + std::to_string(command.id);
        if (command.id == ipc::Command::kStart) line += " " + std::to_string(command.process_id);
        if (command.id == ipc::Command::kModeType) {
            m_mode = command.first;
            line += " " + std::to_string(command.first) + " " + std::to_string(command.second);
        }
        if (command.id == ipc::Command::kAutoSkip) line += " " + std::to_string(command.flag);
        if (command.id == ipc::Command::kPath) {
            if (command.path_kind == kivtest::kOrderPath) return obey(command.text);
            line += " " + std::to_string(command.path_kind) + " " + command.text;
        }
        log(line);
    }

    void obey(std::string_view order) {
        const std::string_view value = After(order, " ");
        if (order == "ping") m_events.write([](ipc::Event& event) { event.kind = ipc::Event::kPing; }, 1000);
        if (order == "crash") crash();
        if (order == "go on") m_goes_on = true;
        if (order.starts_with("log")) log(std::string(ToNumber(value), 'l') + "|");
        if (order == "detail") log("detail", 3);
        if (order == "half a line") log("half a line", 0, false);
        if (order == "endless version") sendVersion(std::string(ipc::Event::kTextSize, 'v'));
        if (order.starts_with("version")) sendVersion(value);
        if (order.starts_with("mode")) {
            m_events.write(
                [&](ipc::Event& event) {
                    event.kind = ipc::Event::kModeType;
                    event.mode_type = ToNumber(value);
                },
                1000);
        }
        if (order.starts_with("loaded")) {
            m_events.write(
                [&](ipc::Event& event) {
                    event.kind = ipc::Event::kModelLoadTime;
                    event.model_load_time = ToNumber(value);
                },
                1000);
        }
    }

    [[noreturn]] void crash() {
        char folder[2048];
        std::string path(folder, GetTempPathA(sizeof(folder), folder));
        path += "zmlhost_crash_" + m_link.substr(7) + "_" + std::to_string(GetReportedId()) + ".txt";
        const std::u16string wide(path.begin(), path.end());
        FILE* const stack = _wfopen(wide.c_str(), u"w");
        std::fputs((std::string(4094, 's') + "tail").c_str(), stack);
        std::fclose(stack);
        for (uint32_t i = 0; i < kivtest::kLastWords; i++) log("last words");
        std::_Exit(1);
    }

    void readPictures(ipc::FrameChannel& pictures) {
        for (;;) pictures.read([this](ipc::Frame& frame) { onPicture(frame); }, INFINITE);
    }

    void onPicture(ipc::Frame& shared) {
        const uint32_t number = ipc::ReadOnce(shared.number);
        PictureOrder order;
        std::memcpy(&order, shared.data, sizeof(order));
        // While the host takes its time another picture may come to lie there.
        static thread_local ipc::Frame kept;
        const bool keeps = order.milliseconds != 0 && order.what != PictureOrder::kReadLate;
        if (keeps) std::memcpy(&kept, &shared, sizeof(kept));
        const ipc::Frame& frame = keeps ? kept : shared;
        switch (frame.taskKind) {
            case ipc::Frame::kFaces:
                return answerText(frame, order, number, m_faces, "JW");
            case ipc::Frame::kContentBoxes:
                return answerText(frame, order, number, m_boxes, "JC");
            case ipc::Frame::kScreenRoi:
                return answerText(frame, order, number, m_regions, "JRC");
            default:
                return m_mode >= 6 && m_mode <= 10 ? answerEffects(frame, order, number)
                                                   : answerMask(frame, order, number);
        }
    }

    // False: there is nothing to answer.
    bool prepare(const PictureOrder& order, const std::string& answers) {
        switch (order.what) {
            case PictureOrder::kHold:
                while (!m_goes_on) Wait(2);
                return true;
            case PictureOrder::kReport:
                log("picture");
                return true;
            case PictureOrder::kKeepSilent:
                return false;
            case PictureOrder::kSignalOnly:
                Signal(m_link + answers, order.milliseconds / 40);
                return false;
            case PictureOrder::kWriteNonsense:
                WriteNonsense(m_link + answers, order.milliseconds);
                return true;
            case PictureOrder::kExit:
                std::_Exit(0);
            default:
                Wait(order.milliseconds);
                return true;
        }
    }

    static void finish(const PictureOrder& order, uint32_t number, uint32_t& length, uint32_t& place) {
        if (order.what == PictureOrder::kSayLength) length = order.length;
        ipc::WriteNumber(place, order.what == PictureOrder::kForgetNumber ? 0 : number);
    }

    static uint32_t fillMask(const ipc::Frame& frame, uint8_t* mask) {
        const uint32_t pixels = std::min<uint32_t>(frame.length, ipc::Frame::kCapacity) / 3;
        for (uint32_t i = 0; i < pixels; i++) mask[i] = frame.data[i * 3];
        return pixels;
    }

    void answerMask(const ipc::Frame& frame, const PictureOrder& order, uint32_t number) {
        if (!prepare(order, "FR")) return;
        m_masks.write(
            [&](ipc::Frame& answer) {
                answer.length = fillMask(frame, answer.data);
                finish(order, number, answer.length, answer.number);
            },
            500);
    }

    void answerEffects(const ipc::Frame& frame, const PictureOrder& order, uint32_t number) {
        if (!prepare(order, "LA")) return;
        m_effects.write(
            [&](ipc::FenwaAnswer& answer) {
                answer.maskLength = fillMask(frame, answer.mask);
                answer.gestureScores[8] = 9;
                answer.gestureTensor[9 * 16 * 1439 - 1] = 2;
                const bool has_numbers = order.what != PictureOrder::kSayNoNumber;
                answer.relightingLut[3 * 33 * 33 * 33 - 1] = has_numbers ? 3 : 3e38f;
                answer.relightingCurves[98] = has_numbers ? 4 : NAN;
                answer.motionIoU = has_numbers ? 5 : INFINITY;
                answer.auxValue = 6 + frame.requestOption;
                answer.relightingDetectorScore = 7;
                answer.sceneConfidence = 8;
                finish(order, number, answer.maskLength, answer.number);
            },
            500);
    }

    template <class Answers>
    void answerText(const ipc::Frame& frame, const PictureOrder& order, uint32_t number, Answers& answers,
                    const char* channel) {
        if (!prepare(order, channel)) return;
        const size_t length = std::min<size_t>(frame.length, ipc::Frame::kCapacity);
        const std::string text = std::to_string(kivtest::HashPicture(frame.data, length));
        answers.write(
            [&](typename Answers::message& answer) {
                std::memcpy(answer.data, text.data(), text.size());
                answer.length = static_cast<uint32_t>(text.size());
                answer.resultReady = order.what != PictureOrder::kNotReady;
                finish(order, number, answer.length, answer.number);
            },
            500);
    }

    const std::string m_link;
    std::atomic<uint32_t> m_mode{0};
    std::atomic<bool> m_goes_on{false};
    ipc::CommandChannel m_commands{ipc::role::reader};
    ipc::EventChannel m_events{ipc::role::writer};
    ipc::MaskChannel m_masks{ipc::role::writer};
    ipc::FrameChannel m_camera{ipc::role::reader};
    ipc::FrameChannel m_shared{ipc::role::reader};
    ipc::FaceChannel m_faces{ipc::role::writer};
    ipc::ScreenRoiChannel m_regions{ipc::role::writer};
    ipc::ContentChannel m_boxes{ipc::role::writer};
    ipc::FenwaChannel m_effects{ipc::role::writer};
    std::mutex m_log_lock;  // guards m_log
    ipc::LogChannel m_log{ipc::role::writer};
};

}  // namespace

int main(int count, char** arguments) {
    if (IsOrderedAtStart("exit")) return 0;
    std::string all;
    for (int i = 1; i < count; i++) all.append(arguments[i]).append(" ");
    Host host(ipc::GetLinkName(ToNumber(After(all, "PID=")), ToNumber(After(all, "MID="))));
    host.run(all);
}
