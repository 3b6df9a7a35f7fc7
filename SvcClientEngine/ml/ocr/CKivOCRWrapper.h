#pragma once

#include <memory>
#include <span>

#include "CKivPictureFitter.h"
#include "KivModuleHandle.h"
#include "TamsiTask.h"

namespace torva {

// Reads the text in pictures. Without the SDK's files, which lie in the folder `tamsi` beside the program, no
// picture has any. For one thread at a time.
class CKivOCRWrapper {
public:
    explicit CKivOCRWrapper(const KivWString& program_folder = KivGetModuleFolder(nullptr));
    CKivOCRWrapper(const CKivOCRWrapper&) = delete;
    CKivOCRWrapper& operator=(const CKivOCRWrapper&) = delete;
    ~CKivOCRWrapper();

    KivResult Init();  // ZEL_E_FAIL: there is no SDK
    // The regions of text, valid until the next call; none after a failure. A page takes 2 to 17 s.
    std::span<const tamsi::ResultItem> Process(IKivVideoSample* sample, uint32_t request);

private:
    KivPtr<IKivVideoSample> MakePlanes(IKivVideoSample* sample);
    void ReleaseResults();
    static void CountRun(uint32_t elapsed_ms);

    std::unique_ptr<tamsi::TamsiTask> m_pTamsiEngine;
    std::unique_ptr<CKivPictureFitter> m_fitter;  // null before Init
    tamsi::Results m_results;
};

}  // namespace torva
