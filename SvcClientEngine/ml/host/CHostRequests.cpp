#include "CHostRequests.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <span>

#include "KivFenwaModelOutput.h"
#include "KivLog.h"
#include "KivMLClient.h"
#include "KivMLHostAgent.h"

namespace torva {

struct CHostRequests::Question {
    const KivModelPicture& picture;
    ipc::Frame::TaskKind task;
    uint8_t option = 0;
    uint32_t bound = 500;  // ms
};

namespace {

// Whether an answer is to an earlier question, and so came too late. Hosts that know nothing of numbers leave
// anything there.
bool IsLate(uint32_t answered, uint32_t asked) {
    if ((answered & ~ipc::kNumberBits) != ipc::kNumberMark) return false;
    const uint32_t behind = (asked - answered) & ipc::kNumberBits;
    return behind != 0 && behind <= ipc::kNumberBits / 2;
}

template <class Answer>
void TakeText(Answer& from, uint32_t capacity, const char* complaint, std::string& text) {
    capacity = std::min<uint32_t>(capacity, Answer::kCapacity);
    const uint32_t length = ipc::ReadOnce(from.length);
    if (length <= capacity) {
        text.assign(reinterpret_cast<const char*>(from.data), length);
    } else {
        KivLog(0, complaint, capacity);
    }
}

// One number, or an array of them. What is none, or larger than anything that a model says, becomes 0: it would
// stay in each mean that it got into.
template <class Numbers>
void Copy(Numbers& to, const Numbers& from) {
    std::memcpy(&to, &from, sizeof(to));
    const std::span values(reinterpret_cast<float*>(&to), sizeof(to) / sizeof(float));
    std::ranges::replace_if(
        values, [](float value) { return !(std::abs(value) < 1e9f); }, 0.0f);
}

}  // namespace

template <class Answers, class Use>
bool CHostRequests::ask(Road& road, const Question& question, Answers CHostChannels::*answers, Use use) {
    using Clock = std::chrono::steady_clock;
    using std::chrono::milliseconds;
    const KivModelPicture& picture = question.picture;
    if (!picture.data || picture.length > ipc::Frame::kCapacity) return false;
    const CRequestTurn::Hold turn(road.turn, question.bound);
    const std::shared_ptr<CHostChannels> channels = m_agent.getChannels();
    if (!turn || !channels) return false;

    ipc::FrameChannel& pictures = (*channels).*road.pictures;
    Answers& answering = (*channels).*answers;
    pictures.reset();
    answering.reset();
    const uint32_t number = ipc::kNumberMark | (++m_last_number & ipc::kNumberBits);
    const bool sent = pictures.write(
        [&](ipc::Frame& frame) {
            frame.width = picture.width;
            frame.height = picture.height;
            frame.length = picture.length;
            frame.taskKind = question.task;
            frame.requestOption = question.option;
            std::memcpy(frame.data, picture.data, picture.length);
            ipc::WriteNumber(frame.number, number);
        },
        question.bound);
    if (!sent) return false;

    const auto end = Clock::now() + milliseconds(question.bound);
    for (;;) {
        const auto left = std::chrono::ceil<milliseconds>(end - Clock::now()).count();
        bool late = false;
        const bool read = answering.read(
            [&](typename Answers::message& answer) {
                late = IsLate(ipc::ReadOnce(answer.number), number);
                if (!late) use(answer);
            },
            static_cast<uint32_t>(std::max<int64_t>(left, 0)));
        if (read && !late) {
            road.unanswered[question.task] = 0;
            return true;
        }
        if (!read || left <= 0) break;
    }
    // One or two are late on a busy machine, and while models are loaded.
    if (++road.unanswered[question.task] % 30 == 3)
        KivLog(1, "zmlipc>> KivMLHostAgent::recvFrame, no answer within ", question.bound, " ms");
    return false;
}

bool CHostRequests::askMask(const KivModelPicture& picture, uint8_t* mask, uint32_t capacity) {
    return ask(m_camera, {picture, ipc::Frame::kPerson}, &CHostChannels::masks, [&](ipc::Frame& answer) {
        const uint32_t length = ipc::ReadOnce(answer.length);
        if (length > ipc::Frame::kCapacity) {
            KivLog(0, "zmlipc>> KivMLHostAgent::recvFrame, invalid frame, sz1=", length);
        } else if (mask && length <= capacity) {
            std::memcpy(mask, answer.data, length);
        }
    });
}

bool CHostRequests::askFenwa(const KivModelPicture& picture, KivFenwaModelOutput& result, bool skip_analysis) {
    const uint64_t room = result.mask ? uint64_t{result.maskWidth} * result.maskHeight : 0;
    const Question question{picture, ipc::Frame::kPerson, skip_analysis};
    return ask(m_camera, question, &CHostChannels::effects, [&](ipc::FenwaAnswer& answer) {
        // A mask of another size is not this picture's, nor is what comes with it. For a picture like the one
        // before there may be none.
        const uint32_t length = ipc::ReadOnce(answer.maskLength);
        if (length != 0 && (length != room || length > sizeof(answer.mask))) return;
        if (length != 0) std::memcpy(result.mask, answer.mask, length);
        result.has_mask = length != 0;
        result.auxValue = answer.auxValue;
        result.answered = true;
        // The host repeats what it found last then, maybe in another camera's picture.
        if (skip_analysis) return;
        Copy(result.gestureScores, answer.gestureScores);
        Copy(result.featureTensor, answer.gestureTensor);
        Copy(result.toneCurves, answer.relightingCurves);
        Copy(result.colorLut, answer.relightingLut);
        Copy(result.motionIoU, answer.motionIoU);
        Copy(result.relightingDetectorScore, answer.relightingDetectorScore);
        Copy(result.sceneConfidence, answer.sceneConfidence);
    });
}

bool CHostRequests::askContentBoxes(const KivModelPicture& picture, std::string& answer) {
    const Question question{picture, ipc::Frame::kContentBoxes};
    return ask(m_shared, question, &CHostChannels::content_boxes, [&](ipc::ContentAnswer& boxes) {
        if (boxes.resultReady == 0) return;
        TakeText(boxes, 5000, "zmlipc>>KivMLClient::getContentbox, content detection result exceeds ", answer);
    });
}

bool CHostRequests::askScreenRegions(const KivModelPicture& picture, std::string& answer) {
    const Question question{picture, ipc::Frame::kScreenRoi};
    return ask(m_shared, question, &CHostChannels::screen_regions, [&](ipc::ScreenRoiAnswer& regions) {
        if (regions.resultReady == 0) return;
        TakeText(regions, 5000, "zmlipc>>KivMLClient::getScreenROI, content detection result exceeds ", answer);
    });
}

bool CHostRequests::askFaces(const uint8_t* picture, std::string& answer) {
    constexpr uint32_t kWidth = 160, kHeight = 90;
    const KivModelPicture sized{kWidth, kHeight, picture, kWidth * kHeight * 3};
    const Question question{sized, ipc::Frame::kFaces, 0, 50};
    return ask(m_camera, question, &CHostChannels::faces, [&](ipc::FaceAnswer& faces) {
        TakeText(faces, 255, "zmlipc face>>KivMLClient::getROI, face detection result exceeds ", answer);
    });
}

}  // namespace torva
