#include <atomic>
#include <cstring>
#include <random>

#include "KivFenwaModelOutput.h"
#include "MLHostFixture.h"

namespace kivtest {
namespace {

using torva::KivFenwaModelOutput;
using torva::KivModelPicture;

constexpr uint8_t kGuard = 0xEE;

// A picture that nobody else asks about, with the order that it carries.
class Question {
public:
    Question(uint32_t width, uint32_t height, uint32_t pixel_bytes, uint32_t seed,
             const PictureOrder& order = {})
        : m_width(width), m_height(height), m_bytes(size_t{width} * height * pixel_bytes) {
        // Another part of the same noise each time.
        constexpr uint32_t kPlaces = 4093;
        static const std::vector<uint8_t> noise = [] {
            std::vector<uint8_t> bytes(kMostBytes + kPlaces);
            std::minstd_rand random(1);
            for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random() >> 8);
            return bytes;
        }();
        std::memcpy(m_bytes.data(), noise.data() + seed % kPlaces, m_bytes.size());
        std::memcpy(m_bytes.data() + m_bytes.size() - sizeof(seed), &seed, sizeof(seed));
        std::memcpy(m_bytes.data(), &order, sizeof(order));
    }

    KivModelPicture picture() const {
        return {m_width, m_height, m_bytes.data(), static_cast<uint32_t>(m_bytes.size())};
    }
    std::string text() const { return std::to_string(HashPicture(m_bytes.data(), m_bytes.size())); }
    std::vector<uint8_t> mask() const {
        std::vector<uint8_t> mask(m_bytes.size() / 3);
        for (size_t i = 0; i < mask.size(); i++) mask[i] = m_bytes[i * 3];
        return mask;
    }

private:
    static constexpr size_t kMostBytes = size_t{640} * 360 * 3;

    uint32_t m_width, m_height;
    std::vector<uint8_t> m_bytes;
};

// Memory for a mask, with a guard behind it.
struct MaskBuffer {
    explicit MaskBuffer(size_t room) : size(room), bytes(room + 4096, kGuard) {}
    bool isUntouched(size_t from = 0) const {
        // Each byte is like the one before.
        const auto first = bytes.begin() + static_cast<ptrdiff_t>(from);
        return *first == kGuard && std::equal(first + 1, bytes.end(), first);
    }
    bool holds(const std::vector<uint8_t>& mask) const {
        return std::equal(mask.begin(), mask.end(), bytes.begin()) && isUntouched(mask.size());
    }

    size_t size;
    std::vector<uint8_t> bytes;
};

class MLRequest : public MLHost {
protected:
    // Whether there was an answer; a wrong one fails.
    static bool askMask(const Question& question) {
        const KivModelPicture picture = question.picture();
        MaskBuffer mask(size_t{picture.width} * picture.height);
        client().requestMask(picture, mask.bytes.data(), static_cast<uint32_t>(mask.size));
        const bool answered = !mask.isUntouched();
        EXPECT_TRUE(!answered || mask.holds(question.mask())) << "another picture's mask";
        return answered;
    }
    static bool askFaces(const Question& question) {
        std::string answer = "old";
        const bool answered = client().requestFaceROI(question.picture().data, answer);
        EXPECT_EQ(answer, answered ? question.text() : "");
        return answered;
    }
    static bool askBoxes(const Question& question) {
        std::string answer = "old";
        EXPECT_TRUE(client().requestContentbox(question.picture(), answer));
        EXPECT_TRUE(answer.empty() || answer == question.text()) << answer;
        return !answer.empty();
    }
    static bool askRegions(const Question& question) {
        std::string answer = "old";
        EXPECT_TRUE(client().requestScreenROI(question.picture(), answer));
        EXPECT_TRUE(answer.empty() || answer == question.text()) << answer;
        return !answer.empty();
    }
};

TEST_F(MLRequest, AnswersBelongToTheirPicturesWhileHostsDie) {
    EXPECT_FALSE(askMask(Question(32, 18, 3, 0))) << "before the start";
    EXPECT_FALSE(askBoxes(Question(32, 18, 1, 0)));
    ASSERT_TRUE(startAndWait());
    std::atomic<bool> stop{false};
    std::atomic<int> answers[3]{};
    // Three bounds at most.
    const auto ask_on = [&](int who, int64_t longest, auto ask) {
        for (uint32_t seed = 0; !stop; seed++) {
            const auto begin = Clock::now();
            answers[who] += ask(seed);
            EXPECT_LT(MillisecondsSince(begin), longest + kBusy) << who;
        }
        EXPECT_TRUE(WaitUntil([&] { return ask(0); })) << "the last host answers";
    };
    std::thread masks(
        [&] { ask_on(0, 1500, [](uint32_t seed) { return askMask(Question(320, 180, 3, seed)); }); });
    std::thread faces(
        [&] { ask_on(1, 150, [](uint32_t seed) { return askFaces(Question(160, 90, 3, ~seed)); }); });
    std::thread boxes([&] {
        ask_on(2, 1500, [](uint32_t seed) {
            const Question question(512, 288, seed % 2 ? 3 : 1, seed);
            return seed % 2 ? askRegions(question) : askBoxes(question);
        });
    });

    std::minstd_rand random(1);
    for (int kills = 0; kills < 10; kills++) {
        SleepMs(static_cast<uint32_t>(random() % 400));
        // On a busy machine no host may have lived long enough to answer.
        const auto all_answered = [&] {
            return std::ranges::all_of(answers, [](const auto& count) { return count > 0; });
        };
        if (kills == 5) {
            EXPECT_TRUE(WaitUntil(all_answered));
        }
        client().setModelType(kills % 6, kills);
        client().setPath("C:\\models", ipc::Command::kFenwaModel);
        killHost();
    }
    SleepMs(300);
    stop = true;
    masks.join();
    faces.join();
    boxes.join();
}

TEST_F(MLRequest, OthersWaitForTheirTurnButNotForLong) {
    ASSERT_TRUE(startAndWait());
    EXPECT_TRUE(WaitUntil([] {
        std::atomic<bool> stop{false};
        std::thread faces([&] {
            for (uint32_t seed = 0; !stop; seed++) askFaces(Question(160, 90, 3, seed));
        });
        const bool answered = askMask(Question(160, 90, 3, 1, {PictureOrder::kReadLate, 250, 0}));
        stop = true;
        faces.join();
        return answered;
    })) << "with its own picture, which nobody has replaced meanwhile";

    // With nobody before them they wait for the answer alone.
    const Question unanswered(160, 90, 3, 1, {PictureOrder::kKeepSilent, 0, 0});
    const int64_t faces = FindShortestTime([&] { askFaces(unanswered); });
    EXPECT_TRUE(faces >= 49 && faces < 250) << faces;
    // The log tells each time that a model stops answering, also while others go on.
    const size_t told = countInLog("no answer within 50 ms");
    for (const size_t more : {1, 2}) {
        EXPECT_TRUE(WaitUntil([] { return askFaces(Question(160, 90, 3, 2)); }));
        for (int i = 0; i < 3; i++) {
            askFaces(unanswered);
            askMask(Question(160, 90, 3, 2));
        }
        EXPECT_EQ(countInLog("no answer within 50 ms"), told + more);
    }
    const int64_t mask = FindShortestTime([&] { askMask(unanswered); });
    EXPECT_TRUE(mask >= 499 && mask < 900) << mask;
}

TEST_F(MLRequest, LateAnswersAreNobodysElse) {
    ASSERT_TRUE(startAndWait());
    for (const uint32_t late : {480u, 520u, 700u}) {
        askMask(Question(64, 36, 3, late, {PictureOrder::kAnswer, late, 0}));
        for (uint32_t seed = 0; seed < 5; seed++) askMask(Question(64, 36, 3, seed));
        EXPECT_TRUE(WaitUntil([] { return askMask(Question(64, 36, 3, 5)); }));
    }
    for (uint32_t i = 0; i < 40; i++) {
        askFaces(Question(160, 90, 3, i, {PictureOrder::kAnswer, i % 5 ? 0 : 40 + i % 20, 0}));
        askBoxes(Question(64, 36, 1, i));
    }

    // After a pause the host finds the newest picture only.
    EXPECT_FALSE(askMask(Question(64, 36, 3, 1, {PictureOrder::kHold, 0, 0})));
    for (uint32_t i = 0; i < 5; i++)
        EXPECT_FALSE(askFaces(Question(160, 90, 3, i, {PictureOrder::kReport, 0, 0})));
    order("go on");
    EXPECT_TRUE(WaitUntil([] { return askFaces(Question(160, 90, 3, 9)); }));
    EXPECT_LE(countInLog("zmlhost picture"), 1u);

    const Question unnumbered(64, 36, 1, 1, {PictureOrder::kForgetNumber, 0, 0});
    EXPECT_TRUE(WaitUntil([&] { return askBoxes(unnumbered); })) << "hosts needn't know of numbers";
}

TEST_F(MLRequest, AnswersThatDontFitAreNotTaken) {
    ASSERT_TRUE(startAndWait());
    const auto say = [](uint32_t length) { return PictureOrder{PictureOrder::kSayLength, 0, length}; };
    MaskBuffer mask(320 * 180);
    for (const uint32_t length : {320u * 180 + 1, 921'600u, 921'601u, ~0u}) {
        const Question question(320, 180, 3, length, say(length));
        EXPECT_TRUE(client().requestMask(question.picture(), mask.bytes.data(), 320 * 180));
        EXPECT_TRUE(mask.isUntouched()) << length;
    }
    // On a busy machine an answer may come too late to be complained of.
    const auto complains = [this](const char* line, auto ask) {
        const size_t before = countInLog(line);
        return WaitUntil([&] {
            EXPECT_FALSE(ask()) << line;
            return countInLog(line) > before;
        });
    };
    EXPECT_TRUE(complains("recvFrame, invalid frame, sz1=921601\n",
                          [&] { return askMask(Question(320, 180, 3, 0, say(921'601))); }));
    for (const uint32_t length : {5001u, ~0u}) {
        EXPECT_TRUE(complains("getScreenROI, content detection result exceeds 5000\n",
                              [&] { return askRegions(Question(64, 36, 3, 0, say(length))); }));
        EXPECT_TRUE(complains("getContentbox, content detection result exceeds 2000\n",
                              [&] { return askBoxes(Question(64, 36, 1, 0, say(length))); }));
        EXPECT_TRUE(complains("getROI, face detection result exceeds 255\n", [&] {
            std::string answer;
            client().requestFaceROI(Question(160, 90, 3, 0, say(length)).picture().data, answer);
            return !answer.empty();
        }));
    }

    const PictureOrder not_ready{PictureOrder::kNotReady, 0, 0};
    EXPECT_FALSE(askBoxes(Question(64, 36, 1, 1, not_ready)));
    EXPECT_FALSE(askRegions(Question(64, 36, 3, 1, not_ready)));
    EXPECT_TRUE(WaitUntil([&] { return askFaces(Question(160, 90, 3, 1, not_ready)); })) << "they don't say so";

    const std::vector<uint8_t> too_large(921'601);
    const auto ask = [&] {
        client().requestMask({640, 480, too_large.data(), 921'601}, mask.bytes.data(), 320 * 180);
    };
    EXPECT_LT(FindShortestTime(ask), 400) << "isn't sent";
    EXPECT_TRUE(WaitUntil([] { return askMask(Question(640, 360, 3, 7)); }));
}

TEST_F(MLRequest, HostsThatTalkNonsenseDoNoHarm) {
    ASSERT_TRUE(startAndWait());
    const PictureOrder orders[] = {
        {PictureOrder::kKeepSilent, 0, 0},
        {PictureOrder::kSignalOnly, 1000, 0},
        {PictureOrder::kWriteNonsense, 450, 0},
        {PictureOrder::kWriteNonsense, 800, 0},
        {PictureOrder::kExit, 0, 0},
    };
    for (const PictureOrder& order : orders) {
        const auto begin = Clock::now();
        std::thread boxes([&] {
            std::string answer;
            client().requestContentbox(Question(64, 36, 1, 1, order).picture(), answer);
            EXPECT_LE(answer.size(), 2000u);
        });
        MaskBuffer mask(320 * 180);
        client().requestMask(Question(320, 180, 3, 1, order).picture(), mask.bytes.data(), 320 * 180);
        EXPECT_TRUE(mask.isUntouched(mask.size)) << order.what;
        boxes.join();
        EXPECT_LT(MillisecondsSince(begin), 500 + kBusy) << order.what;
        // Where no nonsense goes, so that the host is through with it: it may look like an answer.
        EXPECT_TRUE(WaitUntil([] { return askFaces(Question(160, 90, 3, 2)); })) << order.what;
        EXPECT_TRUE(WaitUntil([] { return askRegions(Question(64, 36, 3, 2)); })) << order.what;
        EXPECT_TRUE(WaitUntil([] { return askMask(Question(64, 36, 3, 2)); })) << order.what;
        EXPECT_TRUE(WaitUntil([] { return askBoxes(Question(64, 36, 1, 2)); })) << order.what;
    }
}

TEST_F(MLRequest, EffectsFillTheRecord) {
    ASSERT_TRUE(startAndWait());
    client().setModelType(7, 0);
    ASSERT_TRUE(waitForLog("command 3 7 0"));
    const auto result = std::make_unique<KivFenwaModelOutput>();
    MaskBuffer mask(256 * 144);
    result->maskWidth = result->maskStride = 256;
    result->maskHeight = 144;
    result->mask = mask.bytes.data();
    const auto ask = [&](const Question& question, bool skip_analysis = false) {
        EXPECT_TRUE(client().requestFenwaResult(question.picture(), result.get(), skip_analysis));
        return result->answered;
    };

    for (const uint32_t length : {256u * 144 + 1, 256u * 144 - 1, 1u}) {
        EXPECT_FALSE(ask(Question(256, 144, 3, length, {PictureOrder::kSayLength, 0, length})));
        EXPECT_TRUE(mask.isUntouched()) << length;
        EXPECT_EQ(result->auxValue, 0u) << "what comes with such a mask isn't taken either";
    }
    EXPECT_TRUE(WaitUntil([&] { return ask(Question(256, 144, 3, 1, {PictureOrder::kSayLength, 0, 0})); }));
    EXPECT_TRUE(mask.isUntouched()) << "there was none";
    EXPECT_FALSE(result->has_mask);

    const Question question(256, 144, 3, 2);
    ASSERT_TRUE(WaitUntil([&] { return ask(question); }));
    EXPECT_TRUE(mask.holds(question.mask()));
    EXPECT_TRUE(result->has_mask);
    EXPECT_EQ(result->gestureScores[8], 9);
    EXPECT_EQ(result->featureTensor[KivFenwaModelOutput::kTensorSize - 1], 2);
    EXPECT_EQ(result->colorLut[KivFenwaModelOutput::kLutSize - 1], 3);
    EXPECT_EQ(result->toneCurves[98], 4);
    EXPECT_EQ(result->motionIoU, 5);
    EXPECT_EQ(result->relightingDetectorScore, 7);
    EXPECT_EQ(result->sceneConfidence, 8);
    EXPECT_EQ(result->auxValue, 6u);

    // What the host says then is of the last picture that it analysed, whosever that was.
    result->gestureScores[8] = result->sceneConfidence = 0;
    const Question unanalysed(256, 144, 3, 5);
    ASSERT_TRUE(WaitUntil([&] { return ask(unanalysed, true); }));
    EXPECT_TRUE(mask.holds(unanalysed.mask()));
    EXPECT_EQ(result->auxValue, 7u) << "the host was told";
    EXPECT_EQ(result->gestureScores[8] + result->sceneConfidence, 0);
    ASSERT_TRUE(WaitUntil([&] { return ask(question); }));

    ASSERT_TRUE(WaitUntil([&] { return ask(Question(256, 144, 3, 6, {PictureOrder::kSayNoNumber, 0, 0})); }));
    EXPECT_EQ(result->toneCurves[98], 0);
    EXPECT_EQ(result->colorLut[3 * 33 * 33 * 33 - 1], 0);
    EXPECT_EQ(result->motionIoU, 0);
    ASSERT_TRUE(WaitUntil([&] { return ask(question); }));

    const Question unanswered(256, 144, 3, 3, {PictureOrder::kKeepSilent, 0, 0});
    EXPECT_FALSE(ask(unanswered));
    EXPECT_TRUE(mask.holds(question.mask()));
    const Question slow(256, 144, 3, 3, {PictureOrder::kAnswer, 300, 0});
    EXPECT_TRUE(WaitUntil([&] { return ask(question) && !ask(unanswered) && ask(slow); }))
        << "a busy machine gets its time also behind a missing answer";
    ASSERT_TRUE(WaitUntil([&] { return ask(question); }));

    result->timestamp = 33;
    for (const uint32_t wait : {300, 600})
        ask(Question(256, 144, 3, 4, {PictureOrder::kWriteNonsense, wait, 0}));
    EXPECT_TRUE(mask.isUntouched(mask.size));
    EXPECT_EQ(result->mask, mask.bytes.data());
    EXPECT_EQ(result->timestamp, 33u) << "the caller's part";
    EXPECT_TRUE(WaitUntil([&] { return ask(question); }));
}

}  // namespace
}  // namespace kivtest
