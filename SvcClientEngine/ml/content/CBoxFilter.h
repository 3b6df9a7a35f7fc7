#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "CModelPictures.h"
#include "ContentBox.h"
#include "KivResult.h"

class AKoThread;
class IKoEvent;

namespace torva {

// Has pictures looked at, and reads the boxes in the answers, on a thread that all filters of its kind share.
// No more than three pictures wait there, however long the answers take. One thread feeds it.
class CBoxFilter {
public:
    // With what the filters of a kind have in common over the process.
    struct Kind {
        const char* name;  // in the log
        const char* thread;
        uint32_t divisor;  // of the mean time that is told
        bool dumps;
        std::atomic<uint32_t> pictures{0};
        std::atomic<uint32_t> total_ms{0};
    };
    // Both run on the shared thread, and may do so a last time after the filter's end: they own what they use.
    using Ask = std::function<bool(const ModelPicture& picture, std::string* answer)>;
    using Found = std::function<void(const ModelPicture& picture, std::vector<ContentBox>& boxes)>;

    CBoxFilter(Kind& kind, Ask ask, Found found);
    CBoxFilter(const CBoxFilter&) = delete;
    CBoxFilter& operator=(const CBoxFilter&) = delete;
    ~CBoxFilter();  // waits for nothing

    KivResult Init();  // ZEL_E_FAIL: no thread
    // Where to make the next picture. Null: there is none now. When three in a row weren't answered, nine are
    // refused before the next one is tried.
    ModelPicture* GetRoom();
    bool Feed(ModelPicture* room);  // false: nobody looks at it

    // Pictures are looked at, but for seconds none was answered: there may be no models.
    bool IsSilent() const;

    uint32_t GetMeanMs() const;

private:
    struct State;

    const std::shared_ptr<State> m_state;
    AKoThread* m_thread = nullptr;
    std::unique_ptr<IKoEvent> m_ending;  // gives the thread back; the end has no memory to ask for
};

}  // namespace torva
