#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "Channels.h"
#include "KivTesting.h"

// The shared memory as somebody else's host knows it: by places alone.

namespace kivtest {
namespace {

class Memory {
public:
    Memory(const std::string& channel, uint32_t size, uint32_t slots, uint32_t message)
        : m_slots(slots), m_packet(40 + message) {
        m_mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (channel + "_shm").c_str());
        EXPECT_EQ(MapViewOfFile(m_mapping, FILE_MAP_ALL_ACCESS, 0, 0, size + 1), nullptr)
            << "larger than it is";
        m_bytes = static_cast<uint8_t*>(MapViewOfFile(m_mapping, FILE_MAP_ALL_ACCESS, 0, 0, size));
        EXPECT_EQ(24 + slots * (12 + m_packet), size);
    }
    ~Memory() {
        UnmapViewOfFile(m_bytes);
        CloseHandle(m_mapping);
    }

    int32_t At(size_t place) const {
        int32_t value;
        std::memcpy(&value, m_bytes + place, sizeof(value));
        return value;
    }
    // Takes the oldest message.
    const uint8_t* TakeFilled() {
        const int32_t slot = At(12);
        if (slot < 0 || slot >= static_cast<int32_t>(m_slots)) return nullptr;
        if (At(16) == slot) Put(16, -1);
        Put(12, At(24 + slot * 12));
        return m_bytes + 24 + m_slots * 12 + slot * m_packet + 40;
    }

private:
    void Put(size_t place, int32_t value) { std::memcpy(m_bytes + place, &value, sizeof(value)); }

    const uint32_t m_slots;
    const uint32_t m_packet;
    HANDLE m_mapping = nullptr;
    uint8_t* m_bytes = nullptr;
};

class Layout : public testing::Test {
protected:
    KivTestScope m_scope;
    const std::string m_name = ipc::GetLinkName(GetCurrentProcessId(), 3);
};

TEST_F(Layout, OfTheRing) {
    EXPECT_EQ(m_name, "zmlhost" + std::to_string(GetCurrentProcessId()) + "_3");
    ipc::CommandChannel commands(ipc::role::writer);
    ASSERT_TRUE(commands.open(m_name + "C"));
    Memory memory(m_name + "C", 10'392, 32, 272);
    const int32_t fresh[] = {0, 31, 0, -1, -1, 0};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(memory.At(i * 4), fresh[i]) << i;
    for (int i = 0; i < 32; ++i) {
        EXPECT_EQ(memory.At(24 + i * 12), i < 31 ? i + 1 : -1);
        EXPECT_EQ(memory.At(28 + i * 12), i - 1);
        EXPECT_EQ(memory.At(32 + i * 12), i);
    }
    EXPECT_EQ(memory.TakeFilled(), nullptr);

    for (uint32_t id : {7, 8, 9}) commands.write([&](ipc::Command& command) { command.id = id; }, 0);
    const int32_t three[] = {3, 31, 0, 0, 2, 0};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(memory.At(i * 4), three[i]) << i;
    for (const uint8_t id : {7, 8, 9}) EXPECT_EQ(*memory.TakeFilled(), id);
    EXPECT_EQ(memory.TakeFilled(), nullptr);
    commands.write([&](ipc::Command& command) { command.id = 10; }, 0);
    EXPECT_EQ(*memory.TakeFilled(), 10) << "after the list was empty";
}

// Writes a message whose fields are set and compares them by their places.
template <class Channel, class Fill>
void ExpectWords(const std::string& name, uint32_t size, uint32_t slots, Fill fill,
                 std::initializer_list<std::pair<size_t, uint32_t>> words) {
    using Message = typename Channel::message;
    Channel channel(ipc::role::writer);
    ASSERT_TRUE(channel.open(name));
    Memory memory(name, size, slots, sizeof(Message));
    channel.write([&](Message& message) { std::memset(&message, 0, sizeof(message)), fill(message); }, 0);
    const uint8_t* const message = memory.TakeFilled();
    ASSERT_NE(message, nullptr);
    for (const auto& [place, expected] : words) {
        uint32_t word;
        std::memcpy(&word, message + place, sizeof(word));
        EXPECT_EQ(word, expected) << name << " " << place;
    }
}

TEST_F(Layout, OfTheMessages) {
    constexpr uint32_t kOne = 0x3F800000;  // as a float
    ExpectWords<ipc::CommandChannel>(m_name + "C", 10'392, 32,
                                     [](ipc::Command& command) {
                                         command = {ipc::Command::kStart, 1, 2, {}, ipc::Command::kFenwaModel};
                                         command.process_id = 4312;
                                     },
                                     {{0, 0}, {4, 1}, {8, 2}, {12, 4312}, {268, 1}});
    ExpectWords<ipc::EventChannel>(m_name + "E", 10'264, 32,
                                   [](ipc::Event& event) {
                                       event.kind = ipc::Event::kModelVersion;
                                       event.init = {{2, 5, 0, 17}, 0, 4313};
                                       event.mode_type = 6;
                                       event.model_load_time = 7;
                                   },
                                   {{0, 3}, {4, 5 << 16 | 2}, {8, 17 << 16}, {16, 4313}, {260, 6}, {264, 7}});
    const auto fill_frame = [](auto& frame) {
        frame.width = 640;
        frame.height = 360;
        frame.length = 4;
        frame.taskKind = 2;
        frame.data[0] = 1;
        frame.resultReady = 1;
        frame.requestOption = 2;
    };
    const auto expect_frame = [&]<class Channel>(const char* name, uint32_t size, uint32_t capacity, Channel*) {
        ExpectWords<Channel>(m_name + name, size, 16, fill_frame,
                             {{4, 640}, {8, 360}, {20, 4}, {28, 2}, {32, 1}, {32 + capacity, 0x201}});
    };
    expect_frame("FW", 14'747'032, 921'600, static_cast<ipc::FrameChannel*>(nullptr));
    expect_frame("JRC", 12'584'344, 786'432, static_cast<ipc::ScreenRoiChannel*>(nullptr));
    expect_frame("JC", 33'432, 2000, static_cast<ipc::ContentChannel*>(nullptr));
    ExpectWords<ipc::FaceChannel>(m_name + "JW", 5528, 16, fill_frame, {{20, 4}, {284, 0x01000000}, {288, 2}});
    ExpectWords<ipc::FenwaChannel>(m_name + "LA", 34'915'800, 16,
                                   [](ipc::FenwaAnswer& answer) {
                                       answer.maskLength = 3;
                                       answer.motionIoU = answer.gestureTensor[0] = answer.gestureScores[0] = 1;
                                       answer.auxValue = 8;
                                       answer.mask[0] = 9;
                                       answer.relightingLut[0] = answer.relightingCurves[0] = 1;
                                       answer.relightingDetectorScore = answer.sceneConfidence = 1;
                                   },
                                   {{20, 3},
                                    {28, kOne},
                                    {32, 8},
                                    {36, kOne},
                                    {828'900, kOne},
                                    {828'936, 9},
                                    {1'750'536, kOne},
                                    {2'181'780, kOne},
                                    {2'182'176, kOne},
                                    {2'182'180, kOne}});
    ExpectWords<ipc::LogChannel>(m_name + "L", 169'224, 300,
                                 [](ipc::LogChunk& chunk) {
                                     chunk.flags = ipc::LogChunk::kFirst | ipc::LogChunk::kLast;
                                     chunk.length = 4;
                                     chunk.data[0] = 5;
                                 },
                                 {{0, 3}, {4, 4}, {8, 5}});
}

}  // namespace
}  // namespace kivtest
