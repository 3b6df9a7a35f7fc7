#pragma once

// What hosts set for the whole process, and ask about the machine. Any thread may call, also before
// TorvaKivInit. Texts are UTF-8 with a length and need no zero at their end.

#include <cstddef>

#include "IHWMediaCodec.h"
#include "KivDataDumpFlag.h"
#include "KivResult.h"

namespace torva {

struct KivVideoCapFrameworkInfo {
    uint32_t init_framework;      // for new cameras, as TorvaKivSetVideoFramework takes it
    uint32_t selected_framework;  // of the newest camera
    uint32_t dshow_enum_ms;       // what listing the cameras took; 0: not done yet
    uint32_t mf_enum_ms;
    uint8_t intel_runtime;  // hardware codecs were found
    uint8_t amd_runtime;
    float intel_version;
    char amd_version[15];  // not ended by a zero; "unknown" in the first seven characters
};
static_assert(sizeof(KivVideoCapFrameworkInfo) == 40 &&
              offsetof(KivVideoCapFrameworkInfo, intel_version) == 20);

}  // namespace torva

extern "C" {

// How cameras are found and read: 0 as the engine likes, 1 DirectShow, 2 Media Foundation, 3 both.
// ZEL_E_PLATFORM: this machine can't. After a crash in DirectShow it is 2 whatever is set.
KivResult TorvaKivSetVideoFramework(uint32_t framework);
void TorvaKivVideoCapFramework(torva::KivVideoCapFrameworkInfo* info);
KivResult TorvaKivSetEnableVirtualCamera(bool enable);  // kept; without effect here

// Streams written to files for diagnosis, and where to.
KivResult TorvaKivSetDataDumpFlag(uint32_t mask);  // of KivDataDumpFlag
KivResult TorvaKivSetDataDumpPath(const char* folder, uint32_t length);
KivResult TorvaKivSetClientLogPath(const char* folder, uint32_t length);  // kept; without effect here

// Folders of the effects SDK and of the neural-network runtime.
KivResult TorvaKivSetFenwaLibPath(const char* folder, uint32_t length);
KivResult TorvaKivSetVRKDirPath(const char* folder, uint32_t length);
// With a zero at the end. A buffer that is too small stays as it is.
KivResult TorvaKivGetVRKDirPath(char* folder, uint32_t size);
KivResult TorvaKivGetFenwaVersion(char* version, uint32_t size);              // five characters and no zero
KivResult TorvaKivSetFenwaSDKUnrecoverableErrorCallback(void (*callback)());  // of the type that the SDK wants

// Hardware decoders of the host's, for receive channels with ListenChannelOption_ExternalDecoder. After the
// second call the factory isn't running any more. ZEL_E_FAIL: null, or not the one that is registered.
KivResult RegisterHWMediaCodec(HWMediaCodecFactory factory);
KivResult UnRegisterHWMediaCodec(HWMediaCodecFactory factory);

// What this machine can do
bool TorvaKivCheckHardwareAcceleratorSupportH264();
bool TorvaKivCheckHardwareAcceleratorSupportAV1();
// Those of the asked bits that hold: 0 and 1 H.264, 3 AV1.
uint32_t TorvaKivCheckHardwareAcceleratorDecoderSupport(uint32_t mask);
bool TorvaKivSupportMP4VBG();  // films as virtual backgrounds
bool TorvaKivSupportGestureFilter();
bool TorvaIsSupportRetouchFilter();
bool TorvaKivDeviceSupportCVORecv();  // rotation told by the RTP stack
bool TorvaKivDeviceSupportCVOSend();

// For hosts that drive other systems' engines too: without effect here.
uint8_t TorvaKivGetSystemBufferPool();
KivResult TorvaKivSetSystemBufferPool();
KivResult TorvaKivSetIOSScreenCapture();
KivResult TorvaKivSetExternalCamera();
KivResult TorvaKivSetPlexoSession();
KivResult TorvaKivSetWorkPath();

}  // extern "C"

namespace torva {
KivResult TorvaKivUpdateCameraDeviceInfo();  // likewise
}
