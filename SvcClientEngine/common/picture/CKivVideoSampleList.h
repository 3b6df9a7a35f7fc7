#pragma once

#include <cstdint>

namespace torva {

class CKivVideoSample;

// Free samples, the last one that came back first. Guarded by their pool's lock.
class CKivVideoSampleList {
public:
    CKivVideoSampleList() = default;
    CKivVideoSampleList(const CKivVideoSampleList&) = delete;
    CKivVideoSampleList& operator=(const CKivVideoSampleList&) = delete;
    ~CKivVideoSampleList();  // deletes them

    // False: it is there already.
    bool Add(CKivVideoSample* sample, uint32_t now);
    // The smallest one that holds `need` bytes, else the smallest of all, which will grow; null: empty.
    CKivVideoSample* TakeBestFit(uint64_t need);
    // Moves those that have not been used for longer than `max_idle`, and those whose memory is lost.
    void MoveIdle(uint32_t now, uint32_t max_idle, CKivVideoSampleList& idle);

private:
    CKivVideoSample* Unlink(CKivVideoSample** link);

    CKivVideoSample* m_head = nullptr;
};

}  // namespace torva
