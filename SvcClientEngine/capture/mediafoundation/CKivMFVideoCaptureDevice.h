#pragma once

#include "CKivBaseVideoCapDevice.h"
#include "CKivMFSourceReaderSink.h"
#include "KivMFPlatform.h"

namespace torva {

// A camera of Media Foundation.
class CKivMFVideoCaptureDevice final : public CKivBaseVideoCapDevice {
public:
    explicit CKivMFVideoCaptureDevice(KivPtr<IMFActivate> activate);

    HRESULT Init(int32_t index);  // first; its place in the list
    int32_t GetIndex() const { return m_index; }
    CKivMFSourceReaderSink& GetReaderSink() const { return *m_reader_sink; }

    KivResult GetUniqueName(const char16_t** name) override;
    KivResult GetUniqueNameUTF8(char* name, uint32_t* length) override;
    KivResult GetFriendlyName(char* name, uint32_t* length) override;
    KivResult IsSameDeviceEx(const char* name, uint32_t length, uint8_t any_category) override;
    KivResult IsSameDevice(const char* name, uint32_t length) override;
    KivResult IsSameDeviceW(const char16_t* name) override;
    KivResult HasPropertyPage() override { return ZEL_E_PLATFORM; }
    KivResult ShowPropertyPage(const char*, uint32_t, void*) override { return ZEL_E_NOTIMPL; }
    KivResult GetDriverVersion(char*, uint32_t*, char*, uint32_t*) override { return ZEL_E_NOTIMPL; }

private:
    ~CKivMFVideoCaptureDevice() override;
    KivResult ReadName(const char* name, uint32_t length, KivWString* wide) const;
    KivResult Compare(const KivWString& name, const char* caller, const char* replaced) const;

    KivWString GetUniqueNameString() override { return m_names.symbolic_link; }
    KivResult ReadFormats(Formats* formats) override;
    int32_t ReadShutter() override;

    const KivMFPlatform m_platform = KivGetMF();  // a camera may close after the engine's shut-down
    const std::shared_ptr<CKivMFSourceReaderSink> m_reader_sink;
    CKivMFSourceReaderSink::Names m_names;  // as Init found them: a stopped camera keeps its name
    int32_t m_index = -1;
};

}  // namespace torva
