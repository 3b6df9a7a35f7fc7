#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "CHostChannels.h"
#include "CRequestTurn.h"

namespace torva {

struct KivFenwaModelOutput;
struct KivModelPicture;
class KivMLHostAgent;

// Pictures to the host and its answers back. Each call lasts three bounds at most: for its turn, for a free
// slot and for the answer. The last two are by the real clock, as the host knows no other.
class CHostRequests {
public:
    explicit CHostRequests(const KivMLHostAgent& agent) : m_agent(agent) {}

    // True: an answer was read. What doesn't fit isn't taken, and leaves the caller's memory as it was. The
    // effects model's record tells by `answered` that it was filled, which the caller has cleared.
    bool askMask(const KivModelPicture& picture, uint8_t* mask, uint32_t capacity);
    bool askFenwa(const KivModelPicture& picture, KivFenwaModelOutput& result, bool skip_analysis);
    bool askContentBoxes(const KivModelPicture& picture, std::string& answer);
    bool askScreenRegions(const KivModelPicture& picture, std::string& answer);
    bool askFaces(const uint8_t* picture, std::string& answer);

private:
    // A channel for pictures, with all channels that answer it.
    struct Road {
        ipc::FrameChannel CHostChannels::*const pictures;
        CRequestTurn turn;
        uint32_t unanswered[ipc::Frame::kScreenRoi + 1]{};  // in a row, by task; for who has the turn
    };
    struct Question;

    template <class Answers, class Use>
    bool ask(Road& road, const Question& question, Answers CHostChannels::*answers, Use use);

    const KivMLHostAgent& m_agent;
    Road m_camera{&CHostChannels::camera_pictures, {}};
    Road m_shared{&CHostChannels::shared_pictures, {}};
    std::atomic<uint32_t> m_last_number{0};
};

}  // namespace torva
