#include "MjpgDecode.h"

#include <algorithm>
#include <memory>
#include <mutex>

#include "CKivModule.h"
#include "KivLog.h"
#include "KivPictureLayout.h"
#include "KoTime.h"
#include "qmjdecoder.h"

namespace torva {

namespace {

// Every decoding holds the library, so that it can be unloaded at any time.
class CQmjDecoderModule {
public:
    static std::shared_ptr<const CQmjDecoderModule> Load() {
        std::lock_guard lock(g_lock);
        if (!g_module) {
            auto module = std::make_shared<CQmjDecoderModule>();
            if (module->Resolve()) g_module = std::move(module);
        }
        return g_module;
    }
    static void Unload() {
        std::shared_ptr<const CQmjDecoderModule> module;
        std::lock_guard lock(g_lock);
        g_module.swap(module);
    }

    decltype(&::get_frame_properties) get_frame_properties = nullptr;
    decltype(&::decode_frame) decode_frame = nullptr;

private:
    bool Resolve() {
        if (!m_library.IsLoaded()) {
            KivLog(0, "zel_load_library_s QmjDecoder.dll failed!");
            return false;
        }
        return Find(get_frame_properties, "get_frame_properties") && Find(decode_frame, "decode_frame");
    }
    template <class Function>
    bool Find(Function& function, const char* name) {
        function = reinterpret_cast<Function>(m_library.GetProcAddress(name));
        if (!function) KivLog(0, "GetProcAddress ", name, " failed!");
        return function != nullptr;
    }

    static inline std::mutex g_lock;
    static inline std::shared_ptr<const CQmjDecoderModule> g_module;  // guarded by g_lock

    CKivModule m_library{"QmjDecoder.dll"};
};

// How long a camera's frames take, told now and then. Each camera has a thread of its own.
class CDecodeTimes {
public:
    void Add(uint32_t ms, const char* grabber) {
        m_min = m_min == 0 ? ms : std::min(m_min, ms);
        m_max = std::max(m_max, ms);
        m_sum += ms;
        if (++m_count % kFrames != 0) return;
        KivLog(2, grabber, "::MjpgDecode() min=", m_min, " max=", m_max, " avg=", m_sum / kFrames,
               ", m_decodeCnt=", m_count);
        m_min = m_max = m_sum = 0;
    }

private:
    static constexpr uint32_t kFrames = 300;

    uint32_t m_min = 0, m_max = 0, m_sum = 0, m_count = 0;
};
thread_local CDecodeTimes t_times;

struct Frame {
    uint32_t parameter = 0;
    KivVideoFormat format{.video_type = zel::ZelI420};
    KivVideoFormat padded;

    bool Read(const CQmjDecoderModule& decoder, const uint8_t* data, uint32_t size, const char* grabber) {
        uint32_t components = 0, subsampling = 0, eight_rows = 0;
        const uint32_t status = decoder.get_frame_properties(
            size, data, &parameter, &format.height, &format.width, &components, &subsampling, &eight_rows);
        if (status != 0) {
            KivLog(0, grabber,
                   "::MjpgDecode(), CQmjDecoderModule::get_frame_properties failed! status = ", status);
            return false;
        }
        const uint32_t rows = eight_rows ? 8 : 16;
        padded = format;
        padded.width = (format.width + 15) / 16 * 16;
        padded.height = (format.height + rows - 1) / rows * rows;
        return true;
    }
    // What the decoder will write.
    uint64_t GetSize() const { return uint64_t{padded.width} * padded.height * 3 / 2; }
};

}  // namespace

KivPtr<IKivVideoSample> MjpgDecode(IKivVideoSampleAllocator& allocator, const uint8_t* data, uint32_t size,
                                   const char* grabber) {
    const uint64_t begin = KivNowMs();
    const auto decoder = CQmjDecoderModule::Load();
    Frame frame;
    if (!decoder || !frame.Read(*decoder, data, size, grabber)) return nullptr;
    KivPtr<IKivVideoSample> sample;
    KivResult result = allocator.GetSample(&frame.padded, sample.Out(), true);
    if (result != ZEL_S_OK) {
        KivLog(0, grabber, "::MjpgDecode(), m_pVideoSampleAllocator->GetSample failed! wrt = ", result);
        return nullptr;
    }
    uint8_t* room = nullptr;
    uint32_t length = 0;
    result = sample->GetDataPointer(&room);
    if (result == ZEL_S_OK) result = sample->GetDataLength(&length);
    // The size comes from the camera: the decoder is told of no end.
    if (result != ZEL_S_OK || frame.GetSize() == 0 || frame.GetSize() > length) {
        KivLog(0, grabber, "::MjpgDecode(), pI420Sample->GetDataLength failed! wrt = ", result);
        return nullptr;
    }
    const uint32_t status = decoder->decode_frame(size, data, frame.parameter, room);
    if (status != 0) {
        KivLog(0, grabber, "::MjpgDecode(), CQmjDecoderModule::decode_frame failed! status = ", status);
        return nullptr;
    }
    sample->SetVideoFormat(&frame.format);
    t_times.Add(static_cast<uint32_t>(KivNowMs() - begin), grabber);
    return sample;
}

void KivUnloadMjpgDecoder() {
    CQmjDecoderModule::Unload();
}

}  // namespace torva
