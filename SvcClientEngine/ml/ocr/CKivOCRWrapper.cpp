#include "CKivOCRWrapper.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "KivFile.h"
#include "KivLog.h"

namespace torva {

CKivOCRWrapper::CKivOCRWrapper(const KivWString& program_folder) {
    KivWString folder = program_folder;
    std::ranges::replace(folder, KIV_W('\\'), KIV_W('/'));
    const KivWString controller = folder + KIV_W("tamsi/Tamsi-controller.dll");
    const KivWString runtime = folder + KIV_W("tamsi/vrk.dll");
    const KivWString layout = folder + KIV_W("tamsi/layout_analyzer.dll");
    const KivWString recognition = folder + KIV_W("tamsi/ocr_rec.dll");
    const auto exists = [](const KivWString& path) {
        return KivOpenFile(KivWStringToString(path), "rb") != nullptr;
    };
    // Without the folder any that is current would do.
    if (folder.empty() || !exists(controller) || !exists(runtime) || !exists(layout) || !exists(recognition)) {
        KivLogThis(0, "CKivOCRWrapper::CKivOCRWrapper() tamsi_dylib_path not exist: ",
                   KivWStringToString(controller), ", vrk_dylib_path not exist: ", KivWStringToString(runtime),
                   ", layout_analyzer_model_path not exist: ", KivWStringToString(layout),
                   ", ocr_model_path not exist: ", KivWStringToString(recognition));
        return;
    }
    m_pTamsiEngine = tamsi::TamsiTask::Load(controller, runtime);
    KivLogThis(2, "CKivOCRWrapper::CKivOCRWrapper");
    if (m_pTamsiEngine) m_pTamsiEngine->SetPlugIns(layout, recognition);
}

CKivOCRWrapper::~CKivOCRWrapper() {
    KivLogThis(2, "CKivOCRWrapper::~CKivOCRWrapper");
    ReleaseResults();
}

KivResult CKivOCRWrapper::Init() {
    KivLogThis(2, "CKivOCRWrapper::Init");
    if (!m_pTamsiEngine) {
        KivLogThis(0, "CKivOCRWrapper::Init() m_pTamsiEngine is nullptr");
        return ZEL_E_FAIL;
    }
    KivPtr<IKivVideoSampleAllocator> pool;
    if (const KivResult result = CreateVideoSampleAllocator(64, pool.Out()); result != ZEL_S_OK) return result;
    m_pTamsiEngine->Init();
    m_fitter = std::make_unique<CKivPictureFitter>(std::move(pool));
    return ZEL_S_OK;
}

std::span<const tamsi::ResultItem> CKivOCRWrapper::Process(IKivVideoSample* sample, uint32_t request) {
    ReleaseResults();
    if (!sample) return {};
    const KivVideoFormat format = KivGetFormat(sample);
    KivLogThis(2, "CKivOCRWrapper::_Process() begin ", request, ", width=", format.width,
               ", height=", format.height, ", video_type=", format.video_type);
    const uint32_t start = GetTickCount();
    if (!m_fitter) return {};
    const KivPtr<IKivVideoSample> planes = MakePlanes(sample);
    if (!planes) return {};
    const KivVideoFormat fitted = KivGetFormat(planes.Get());
    uint8_t* data = nullptr;
    planes->GetDataPointer(&data);
    const tamsi::Frame frame{.width = static_cast<uint16_t>(fitted.width),
                             .height = static_cast<uint16_t>(fitted.height),
                             .channels = 3,
                             .data = data,
                             .reserved = 0};
    if (!m_pTamsiEngine->Run(frame, m_results)) {
        ReleaseResults();
        return {};
    }
    CountRun(GetTickCount() - start);
    return {m_results.items, m_results.count};
}

// Tight planes of red, green and blue, with even sides.
KivPtr<IKivVideoSample> CKivOCRWrapper::MakePlanes(IKivVideoSample* sample) {
    KivPtr<IKivVideoSample> source(sample), planes;
    KivResult result = ZEL_S_OK;
    if (KivGetFormat(sample).video_type != zel::ZelI420) {
        KivPtr<IKivVideoSample> i420;
        result = m_fitter->Convert(sample, zel::ZelI420, i420.Out());
        source = std::move(i420);
    }
    if (result == ZEL_S_OK) result = m_fitter->Convert(source.Get(), zel::ZelRGBPlanar, planes.Out());
    KivEndSampleAccess(sample);
    if (result != ZEL_S_OK) {
        KivLogThis(0, "CKivOCRWrapper::_Process() convert color space failed: return ", result);
    }
    return planes;
}

void CKivOCRWrapper::ReleaseResults() {
    const tamsi::Results results = std::exchange(m_results, {});
    for (uint32_t i = 0; i < results.count && results.items; ++i) std::free(results.items[i].text);
    std::free(results.items);
}

void CKivOCRWrapper::CountRun(uint32_t elapsed_ms) {
    constexpr uint32_t kInterval = 100;
    static std::atomic<uint32_t> runs{0}, total_ms{0};                       // of all channels
    const uint32_t total = total_ms += elapsed_ms > 5000 ? 50 : elapsed_ms;  // the machine slept, maybe
    const uint32_t count = ++runs;
    if (count % kInterval != kInterval - 1) return;
    KivLog(2, "CKivOCRWrapper::_Process() total time: ", count, " ms, total elasped: ", total,
           " ms, every time elasped: ", total / count, " ms.");
}

}  // namespace torva
