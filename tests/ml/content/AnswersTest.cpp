/*
 * Checks how the JSON text of a model's answer becomes a list of content boxes. Fixed answers show
 * what is dropped, limited or refused, with Read turning the result into text to compare. Randomly
 * damaged answers then check that whatever is read keeps its sides within bounds.
 */
#include <gtest/gtest.h>

#include <random>

#include "ScriptedModels.h"

namespace kivtest {
namespace {

// As text: so many boxes, and each one's sides, score and category.
std::string Read(std::string_view answer) {
    std::vector<ContentBox> boxes;
    // Text that cannot be parsed is told apart from an answer that parses but yields no boxes,
    // which gives an empty string.
    if (!KivReadContentBoxes(answer, &boxes)) return "no answer";
    std::ostringstream text;
    for (const ContentBox& it : boxes) {
        text << '[' << it.x1 << ' ' << it.y1 << ' ' << it.x2 << ' ' << it.y2 << ' ' << it.score << ' '
             << it.category << ']';
    }
    return text.str();
}

TEST(ModelAnswers, AreReadAsFarAsTheyAreIntact) {
    // ContentNum limits how many boxes are read, and none are when it is missing, negative or
    // 1e30. Rows that are too short or hold text are skipped, a seventh number is ignored, and
    // sides are limited to 65536 either way.
    const struct {
        const char* answer;
        const char* boxes;
    } cases[] = {
        {R"({"ContentNum":2,"ContentPos":[[0,0,100,50,0.5,1],[10,10,200,200,0.25,2]]})",
         "[0 0 100 50 0.5 1][10 10 200 200 0.25 2]"},
        {R"({"ContentNum":1,"ContentPos":[[0,0,100,50,0.5,1],[10,10,200,200,0.25,2]]})", "[0 0 100 50 0.5 1]"},
        {R"({"ContentNum":0,"ContentPos":[[0,0,100,50,0.5,1]]})", ""},
        {R"({"ContentPos":[[0,0,100,50,0.5,1]]})", ""},
        {R"({"ContentNum":-3,"ContentPos":[[0,0,100,50,0.5,1]]})", ""},
        {R"({"ContentNum":5,"ContentPos":[[0,0,100,50,0.5,1]]})", "[0 0 100 50 0.5 1]"},
        {R"({"ContentNum":1e30,"ContentPos":[[0,0,100,50,0.5,1]]})", ""},
        {R"({"ContentNum":4,"ContentPos":[[0,0,1],[],["a",0,1,1,1,1],[1,2,3,4,0.5,2,7]]})", "[1 2 3 4 0.5 2]"},
        {R"({"ContentNum":2,"ContentPos":"none"})", ""},
        {R"({"ContentNum":1,"ContentPos":[[-1e30,0,1e30,50,0.5,0]]})", "[-65536 0 65536 50 0.5 0]"},
        {"", "no answer"},
        {"ContentNum", "no answer"},
        {R"({"ContentNum":1,"ContentPos":[[0,0,)", "no answer"},
    };
    for (const auto& it : cases) EXPECT_EQ(Read(it.answer), it.boxes) << it.answer;

    const std::vector<ContentBox> many(25, ContentBox{1, 2, 3, 4, 0.5f, 2});
    std::vector<ContentBox> boxes;
    EXPECT_TRUE(KivReadContentBoxes(AnswerWith(many), &boxes));
    // Twenty is the most that is taken from one answer, even when ContentNum and the rows agree on
    // 25.
    EXPECT_EQ(boxes.size(), 20u);
}

TEST(ModelAnswers, MayBeAnything) {
    const std::string intact = AnswerWith({{1, 2, 3, 4, 0.5f, 2}, {5, 6, 7, 8, 1, 0}});
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        std::string answer = intact;
        for (uint32_t k = random() % 6; k > 0; --k) {
            // The literal holds 19 characters before its own terminator, among them a null and a
            // byte outside ASCII.
            answer[random() % answer.size()] = "[]{}\",:0159-+.eE\0 \x80"[random() % 19];
        }
        // Two answers in three keep their length; the others are cut at a random point, possibly
        // to nothing.
        answer.resize(random() % 3 ? answer.size() : random() % answer.size());
        std::vector<ContentBox> boxes;
        // The return value does not matter here, only the boxes. A NaN side would fail the check
        // below as well, since it compares false with everything.
        KivReadContentBoxes(answer, &boxes);
        for (const ContentBox& box : boxes) {
            for (const float side : {box.x1, box.y1, box.x2, box.y2})
                ASSERT_LE(std::abs(side), 65536) << answer;
        }
    }
}

}  // namespace
}  // namespace kivtest
