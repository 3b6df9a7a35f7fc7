/*
 * Starts zmlhost.exe as a child process and plays the engine that talks to it over named channels.
 * The fixture opens the channels, then starts the child; tests write commands or frames and read
 * back events, masks, JSON texts, effect answers and log chunks. Requests carry a running number
 * that the next answer has to repeat, so each frame's answer is taken before another frame goes
 * out. The pictures are drawn, with people and signs at known places, which lets the tests check
 * single pixels and cells. Two further tests cover how the process ends: after an abort signal,
 * and with a launch number for which no channels are open.
 */
#include <gtest/gtest.h>
#include <signal.h>

#include <cstring>
#include <optional>

#include "Channels.h"
#include "ChildProgram.h"
#include "DrawnPerson.h"
#include "GestureSign.h"
#include "KivString.h"
#include "KivTesting.h"

namespace kivtest {
namespace {

// One limit for the waits on channels and for the child's end, so that a host that hangs fails a
// test and does not block it.
constexpr uint32_t kWait = 20'000;

// The engine's side of the link, with nothing that makes up for mistakes.
class ZmlHost : public testing::Test {
protected:
    // The channels open under kLaunch whatever launch is, while the child is told launch. Any
    // other value therefore gives a child whose link nobody has opened. The channels come first
    // because the child looks for them by the two numbers on its command line.
    void Start(uint32_t launch = kLaunch) {
        const std::string link = ipc::GetLinkName(GetCurrentProcessId(), kLaunch);
        const auto open = [&](auto& channel, const char* name) { return channel.open(link + name); };
        ASSERT_TRUE(open(commands, "C") && open(events, "E") && open(masks, "FR") && open(camera, "FW") &&
                    open(screens, "FS") && open(faces, "JW") && open(regions, "JRC") && open(contents, "JC") &&
                    open(effects, "LA") && open(log, "L"));
        process.emplace("zmlhost.exe", "PID=" + std::to_string(GetCurrentProcessId()) +
                                           " MID=" + std::to_string(launch) + " ");
    }

    // Drops events of other kinds until the wanted one comes, so a test has to ask for events in
    // the order in which the host sends them. When a read fails, the test is marked as failed and
    // the last event read, or a zeroed one, is returned.
    ipc::Event GetEvent(ipc::Event::Kind kind) {
        ipc::Event got{};
        do {
            const bool told = events.read([&](const ipc::Event& event) { got = event; }, kWait);
            EXPECT_TRUE(told) << kind;
            if (!told) break;
        } while (got.kind != kind);
        return got;
    }
    // The host echoes the mode in an event. Waiting for it keeps later frames from overtaking the
    // command, as they travel on another channel.
    void SetMode(uint32_t mode) {
        const auto fill = [&](ipc::Command& command) {
            command.id = ipc::Command::kModeType;
            command.first = mode;
        };
        EXPECT_TRUE(commands.write(fill, kWait));
        EXPECT_EQ(GetEvent(ipc::Event::kModeType).mode_type, mode);
    }
    // Raises m_number before it goes into the frame, so m_number is that of the latest request,
    // which Take compares with. A second Ask before the first Take would make the first answer
    // look wrong.
    void Ask(ipc::FrameChannel& channel, uint32_t task, const BgrPicture& picture, uint8_t option = 0) {
        const auto fill = [&](ipc::Frame& frame) {
            frame.width = picture.width;
            frame.height = picture.height;
            frame.taskKind = task;
            frame.length = static_cast<uint32_t>(picture.data.size());
            frame.requestOption = option;
            std::memcpy(frame.data, picture.data.data(), picture.data.size());
            ipc::WriteNumber(frame.number, ++m_number);
        };
        EXPECT_TRUE(channel.write(fill, kWait));
    }
    // Takes one answer, which has the request's number.
    template <class Channel, class Use>
    void Take(Channel& channel, Use use) {
        EXPECT_TRUE(channel.read(
            [&](typename Channel::message& answer) {
                // Compared before use sees the answer, so one left over from an earlier request is
                // reported as such.
                EXPECT_EQ(answer.number, m_number);
                use(answer);
            },
            kWait));
    }
    template <class Channel>
    std::string TakeText(Channel& channel) {
        std::string text;
        Take(channel, [&](typename Channel::message& answer) {
            EXPECT_EQ(answer.resultReady, 1);
            // The length comes from the answer, so the text needs no null at its end.
            text.assign(reinterpret_cast<const char*>(answer.data), answer.length);
        });
        return text;
    }
    // Puts one log line together from chunks until one has kLast; a short line may have both flags
    // in a single chunk. If a read fails, the word returned matches no line that a test expects.
    static std::string GetLine(ipc::LogChannel& log) {
        std::string line;
        for (bool whole = false; !whole;) {
            const auto add = [&](const ipc::LogChunk& chunk) {
                // Only the chunk that starts a line may have kFirst, so a lost beginning or two
                // mixed lines are noticed.
                EXPECT_EQ(line.empty(), (chunk.flags & ipc::LogChunk::kFirst) != 0);
                line.append(reinterpret_cast<const char*>(chunk.data), chunk.length);
                whole = (chunk.flags & ipc::LogChunk::kLast) != 0;
            };
            if (!log.read(add, kWait)) return "nothing";
        }
        // Tests compare what follows the first four characters. A line shorter than that would
        // make substr throw.
        return line.substr(4);
    }

    static constexpr uint32_t kLaunch = 1;
    // The roles are seen from the engine: it writes commands and frames, and reads everything
    // else.
    ipc::CommandChannel commands{ipc::role::writer};
    ipc::EventChannel events{ipc::role::reader};
    ipc::MaskChannel masks{ipc::role::reader};
    ipc::FrameChannel camera{ipc::role::writer}, screens{ipc::role::writer};
    ipc::FaceChannel faces{ipc::role::reader};
    ipc::ScreenRoiChannel regions{ipc::role::reader};
    ipc::ContentChannel contents{ipc::role::reader};
    ipc::FenwaChannel effects{ipc::role::reader};
    ipc::LogChannel log{ipc::role::reader};
    // Empty until Start has opened the channels. Members go in reverse order, so this one is
    // destroyed before the channels are.
    std::optional<ChildProgram> process;

private:
    KivTestScope m_scope;
    uint32_t m_number = ipc::kNumberMark;
};

const DrawnPerson kSomebody{80, 60, 36, 2.8, {224, 172, 130}, {30, 25, 20}, {40, 90, 160}};

BgrPicture DrawSomebody(const Rgb& ground) {
    BgrPicture picture(256, 144, ground);
    Draw(picture, kSomebody);
    return picture;
}

TEST_F(ZmlHost, SaysWhoItIsAndAnswersEachTask) {
    Start();
    EXPECT_EQ(GetEvent(ipc::Event::kInitConfirm).init.process_id, process->GetId());
    EXPECT_STRNE(GetEvent(ipc::Event::kModelVersion).text, "");
    EXPECT_NE(GetEvent(ipc::Event::kModelLoadTime).model_load_time, 0u);

    const BgrPicture picture = DrawSomebody({90, 120, 90});
    Ask(camera, ipc::Frame::kPerson, picture);
    Take(masks, [](const ipc::Frame& answer) {
        EXPECT_EQ(answer.length, 256u * 144);
        // The mask has one byte for each pixel, row after row. Row 60, column 80 lies on the
        // person, who is drawn with 80 and 60 as first values; column 200 shows plain ground.
        EXPECT_EQ(answer.data[60 * 256 + 80], 255);
        EXPECT_EQ(answer.data[60 * 256 + 200], 0);
    });

    BgrPicture small(160, 90, {90, 120, 90});
    // Nobody is drawn yet: a picture without faces still has to get an answer, with an empty list.
    Ask(camera, ipc::Frame::kFaces, small);
    EXPECT_EQ(TakeText(faces), R"({"faceNum":0,"facePos":[]})");
    // Red lies where blue does in other pictures.
    Draw(small, {80, 40, 30, 2.6, {130, 172, 224}, {20, 25, 30}, {160, 90, 40}});
    Ask(camera, ipc::Frame::kFaces, small);
    int x = 0, y = 0, width = 0, height = 0;
    const std::string face = TakeText(faces);
    // sscanf returns how many numbers it has read, so 4 means that the text has this form up to
    // the last number, with one face.
    EXPECT_EQ(std::sscanf(face.c_str(), R"({"faceNum":1,"facePos":[[%d,%d,%d,%d]]})", &x, &y, &width, &height),
              4)
        << face;
    // The box may vary a little, but has to reach beyond x 70 to 90 and y 35 to 50, around the
    // drawn place (80, 40).
    EXPECT_TRUE(x < 70 && x + width > 90 && y < 35 && y + height > 50) << face;

    // A strip of luma, as the engine sends it.
    BgrPicture screen(64, 16, {255, 255, 255});
    Ask(screens, ipc::Frame::kContentBoxes, screen);
    // Even a blank strip gives one entry, of 1 by 1, so ContentNum alone does not tell that there
    // is content.
    EXPECT_EQ(TakeText(contents), R"({"ContentNum":1,"ContentPos":[[0,0,1,1,0.1,1]]})");
    // Draws 32 black dots of 2 by 2, eight in a row and four pixels apart: i = 9 lies at x = 4, y
    // = 4. They fill the left 32 by 16 pixels, which is the box expected below.
    for (int i = 0; i < 32; ++i) screen.Fill(i % 8 * 4, i / 8 * 4, 2, 2, {0, 0, 0});
    Ask(screens, ipc::Frame::kScreenRoi, screen);
    EXPECT_EQ(TakeText(regions), R"({"ContentNum":1,"ContentPos":[[0,0,32,16,0.9,1]]})");
}

TEST_F(ZmlHost, AnalysesForEffects) {
    Start();
    // In this mode the answers to kPerson frames are read from the effects channel, not from the
    // masks channel as in the test above.
    SetMode(7);
    EXPECT_EQ(GetLine(log), "mode type is 7");
    float last_score = 0;
    const auto ask = [&](const BgrPicture& picture, uint8_t skip, auto judge) {
        Ask(camera, ipc::Frame::kPerson, picture, skip);
        Take(effects, [&](const ipc::FenwaAnswer& answer) {
            EXPECT_EQ(answer.maskLength, 256u * 144);
            EXPECT_EQ(answer.auxValue % 8, 0u);
            EXPECT_EQ(answer.mask[60 * 256 + 80], 255);
            last_score = answer.relightingDetectorScore;
            judge(answer);
        });
    };
    // Gives the index of the highest of nine scores, the first one if several are equal. Index 1
    // is expected where no sign counts.
    const auto get_gesture = [](const ipc::FenwaAnswer& answer) {
        return std::max_element(answer.gestureScores, answer.gestureScores + 9) - answer.gestureScores;
    };
    BgrPicture picture = DrawSomebody({150, 180, 150});
    ask(picture, 0, [&](const ipc::FenwaAnswer& answer) {
        EXPECT_EQ(get_gesture(answer), 1);
        // Cells are 16 pixels wide and high, 16 to a row, and their values lie 1439 apart. The
        // face at (80, 60) is in column 80 / 16 = 5 and row 60 / 16 = 3; column 14 covers x 224 to
        // 239, where nobody stands.
        EXPECT_GT(answer.gestureTensor[(3 * 16 + 5) * 1439], 0.9f) << "the cell of the face";
        EXPECT_EQ(answer.gestureTensor[(3 * 16 + 14) * 1439], 0);
        EXPECT_GT(answer.sceneConfidence, 0.5f);
    });
    // Kept apart, as each later ask overwrites last_score.
    const float bright = last_score;

    // A sign, which counts only where the engine wants an analysis.
    std::vector<uint8_t> sign(90 * 30);
    DrawGestureSign(4, sign.data(), 90, 30, 90);
    // Puts the sign at x 150 to 239 and y 20 to 49, to the right of the person, so the mask check
    // at (80, 60) still holds.
    for (int i = 0; i < 90 * 30; ++i) picture.Set(150 + i % 90, 20 + i / 90, {sign[i], sign[i], sign[i]});
    ask(picture, 1, [&](const ipc::FenwaAnswer& answer) { EXPECT_EQ(get_gesture(answer), 1); });
    ask(picture, 0, [&](const ipc::FenwaAnswer& answer) {
        EXPECT_EQ(get_gesture(answer), 4);
        EXPECT_GT(answer.motionIoU, 0.95f) << "nobody has moved";
    });

    // Somebody in the dark gets light.
    BgrPicture dark(256, 144, {20, 25, 30});
    DrawnPerson person = kSomebody;
    person.skin = {110, 80, 60};
    person.shirt = {20, 30, 60};
    Draw(dark, person);
    ask(dark, 0, [&](const ipc::FenwaAnswer& answer) {
        EXPECT_GT(answer.relightingDetectorScore, std::max(bright, 0.45f));
        EXPECT_GT(answer.relightingCurves[8], 0.1f) << "what is added to a dark tone";
        // The curve holds what is added to a tone, not the tone itself, so a value near 0 leaves
        // that tone as it is.
        EXPECT_NEAR(answer.relightingCurves[32], 0, 0.01f);
        EXPECT_LT(answer.relightingCurves[1], 0.15f) << "or the noise in what is black gets colours";
    });
}

using ZmlHostCrash = ZmlHost;

TEST_F(ZmlHostCrash, LeavesItsStack) {
    Start();
    // Waits until the host has reported itself, as a signal during its start could end it before
    // it is able to write anything.
    GetEvent(ipc::Event::kInitConfirm);
    kill(static_cast<pid_t>(process->GetId()), SIGABRT);
    EXPECT_TRUE(process->EndsWithin(kWait));
    char folder[MAX_PATH];
    GetTempPathA(MAX_PATH, folder);
    // The name is made of this process's number, a 1 as in kLaunch, and the child's number: 100
    // and 200 give zmlhost_crash_100_1_200.txt. GetTempPathA ends the folder with a separator, so
    // the name follows directly.
    const std::string stack = folder + ("zmlhost_crash_" + std::to_string(GetCurrentProcessId())) + "_1_" +
                              std::to_string(process->GetId()) + ".txt";
    // unique_ptr does not call fclose for null, so a file that is not there gets as far as the
    // assertion.
    const std::unique_ptr<FILE, int (*)(FILE*)> file(_wfopen(KivStringToWString(stack).c_str(), u"r"),
                                                     std::fclose);
    ASSERT_NE(file, nullptr);
    // Zeroed and read one byte short, which keeps a null at the end for strstr.
    char text[4096]{};
    EXPECT_GT(std::fread(text, 1, sizeof(text) - 1, file.get()), 0u);
    EXPECT_NE(std::strstr(text, "zmlhost.exe"), nullptr) << text;
}

TEST_F(ZmlHost, EndsWhereNoEngineWaits) {
    // The child is told launch 2 while the channels are open for 1, and has to end by itself.
    Start(kLaunch + 1);
    EXPECT_TRUE(process->EndsWithin(kWait));
}

}  // namespace
}  // namespace kivtest
