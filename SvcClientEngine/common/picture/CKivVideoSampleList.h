#pragma once

#include <cstdint>
#include <functional>

namespace torva {

class CKivVideoSample;

// Free samples, the last one that came back first. Guarded by its owner's lock.
class CKivVideoSampleList {
public:
    // How much room a sample has beyond what is wanted; below 0: it is too small.
    using Measure = std::function<int64_t(const CKivVideoSample&)>;

    CKivVideoSampleList() = default;
    CKivVideoSampleList(const CKivVideoSampleList&) = delete;
    CKivVideoSampleList& operator=(const CKivVideoSampleList&) = delete;
    ~CKivVideoSampleList();  // deletes them

    // False: it is there already.
    bool Add(CKivVideoSample* sample, uint32_t now);
    // The smallest one that is large enough. If there is none and they grow, the smallest of all; else null.
    CKivVideoSample* TakeBestFit(const Measure& measure, bool they_grow);
    // Moves those that have not been used for longer than `max_idle`, and those whose memory is lost.
    void MoveIdle(uint32_t now, uint32_t max_idle, CKivVideoSampleList& idle);
    void MoveAll(CKivVideoSampleList& others);  // which is empty

private:
    CKivVideoSample* Unlink(CKivVideoSample** link);

    CKivVideoSample* m_head = nullptr;
};

}  // namespace torva
