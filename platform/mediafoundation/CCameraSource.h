#pragma once

#include <memory>

#include "CAttributes.h"
#include "CCamera.h"
#include "dshow.h"

using MediaTypes = std::vector<KivPtr<IMFMediaType>>;

bool IsBottomUp(const KivTesting::Camera& camera);  // its RGB pictures
// New ones each time: users change them.
MediaTypes GetNativeMediaTypes(const CCamera& camera);

// A camera that is open, until it is shut down or unplugged.
class CCameraSource final : public CObject<IMFMediaSource, IAMCameraControl> {
public:
    static constexpr IID kIid{0x5B6F0E9A, 0x61C5, 0x4C5E, {0x9E, 0x0B, 0x7D, 0x0E, 0x4E, 0x1D, 0x2C, 0x90}};

    explicit CCameraSource(std::shared_ptr<CCamera> camera) : m_camera(std::move(camera)) {}

    const std::shared_ptr<CCamera>& GetCamera() const { return m_camera; }
    bool IsShutDown() const { return m_shut_down; }

    HRESULT CreatePresentationDescriptor(IMFPresentationDescriptor** descriptor) override;
    HRESULT Shutdown() override;
    HRESULT Get(LONG property, LONG* value, LONG* flags) override;

protected:
    void* Find(REFIID id) override;

private:
    const std::shared_ptr<CCamera> m_camera;
    std::atomic<bool> m_shut_down{false};
};
