#pragma once

#include <atomic>

#include "CKivPictureFitter.h"
#include "KivSourceSettings.h"
#include "KivVideoProcess.h"

namespace torva {

class CHostNotifier;

// Fits delivered pictures to what the encoder takes. They are shared with others and only read: whatever
// changes goes into a picture of the channel's own pool. Its user holds the encoder lock, but for the times.
class CPicturePreparation {
public:
    CPicturePreparation(const KivSourceSettings& source, CHostNotifier& notifier);

    // Without the library pictures go on as they are.
    void Open(void* owner);
    void Close();
    IVideoProcess* GetLibrary() const { return m_library.get(); }

    // A smaller picture when the stream is smaller, else null.
    KivPtr<IKivVideoSample> DownsampleFrame(IKivVideoSample* picture, KivPictureSize stream);
    // In place of the picture, unless it is of that type and even size already.
    KivResult ConvertToI420(KivPtr<IKivVideoSample>& picture);
    KivResult ConvertToRGBP(KivPtr<IKivVideoSample>& picture);
    KivResult Copy(KivPtr<IKivVideoSample>& picture);
    // In place: the picture is the channel's own. `noise` gets the level that the denoiser measured.
    KivResult DenoiseFrame(IKivVideoSample* picture, uint32_t* noise);
    void ResetDenoiser();
    void ForgetSmallSource() { m_small_since = 0; }

    // Any thread: what the last picture took (ms), once; all ones: nothing new.
    struct Times {
        uint32_t denoise;
        uint32_t downsample;
    };
    Times TakeTimes();

private:
    KivResult Convert(KivPtr<IKivVideoSample>& picture, uint32_t video_type);
    void OnSmallSource();
    uint32_t ReadTime(VPMethod method);

    const KivSourceSettings& m_source;
    CHostNotifier& m_notifier;
    CKivPictureFitter m_fitter;
    KivVideoProcessPtr m_library;
    bool m_lanczos = false;      // as the library was told
    uint64_t m_small_since = 0;  // ms; 0: shared pictures are large enough
    bool m_small_told = false;
    std::atomic<uint32_t> m_denoise_ms{~0u};
    std::atomic<uint32_t> m_downsample_ms{~0u};
};

}  // namespace torva
