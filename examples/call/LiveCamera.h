#pragma once

#include <mutex>

#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "PictureSource.h"

// The first camera of this machine, with numbers drawn into its pictures.
class LiveCamera final : public PictureSource {
public:
    LiveCamera() : PictureSource(torva::KIV_SOURCE_VIDEO) {
        KivPtr<torva::IKivEnumVideoCapDevice> cameras;
        KivPtr<torva::IKivVideoCapDevice> camera;
        const torva::KivVideoFormat wanted{0, kWidth, kHeight, kFrameRate, 0, 0, 0};
        if (TorvaKivCreateEnumVideoCapDevice(0, cameras.Out()) != ZEL_S_OK ||
            cameras->Next(camera.Out()) != ZEL_S_OK ||
            TorvaKivCreateVideoCapEngine(camera.Get(), &wanted, nullptr, m_engine.Out()) != ZEL_S_OK) {
            return;
        }
        m_engine->AppendVideoDeliverer(m_newest.Get());
        m_engine->Start(false);
    }
    ~LiveCamera() override {
        if (m_engine) m_engine->Stop();
    }

    bool Exists() const { return static_cast<bool>(m_engine); }

private:
    // Keeps the camera's newest picture as I420 of the call's size.
    class Newest final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
    public:
        Newest() {
            TorvaKivCreateColorspaceConverter(m_converter.Out());
            torva::CreateVideoSampleAllocator(64, m_pool.Out());
        }
        KivPtr<torva::IKivVideoSample> Get() {
            const std::lock_guard lock(m_mutex);
            return m_picture;
        }

        // On the camera's thread. Pictures in memory of the camera's come by the first, others by the second.
        KivResult DeliverRawImage(const torva::VideoRawDataPack* pack) override {
            torva::VideoRawDataPack source = *pack;
            return Keep([&](auto* to) { return m_converter->ConvertPack(to, &source, 0); });
        }
        KivResult DeliverImage(torva::IKivVideoSample* sample) override {
            return Keep([&](auto* to) { return m_converter->Convert(sample, to, 0); });
        }

    private:
        template <class Convert>
        KivResult Keep(Convert convert) {
            const torva::KivVideoFormat format{zel::ZelI420, kWidth, kHeight, kFrameRate, 0, 0, 0};
            KivPtr<torva::IKivVideoSample> picture;
            KivResult result = m_pool->GetSample(&format, picture.Out(), false);
            if (result == ZEL_S_OK) result = convert(picture.Get());
            if (result != ZEL_S_OK) return result;
            const std::lock_guard lock(m_mutex);
            m_picture = picture;
            return ZEL_S_OK;
        }

        KivPtr<torva::IKivVideoColorspaceConverter> m_converter;
        KivPtr<torva::IKivVideoSampleAllocator> m_pool;
        std::mutex m_mutex;
        KivPtr<torva::IKivVideoSample> m_picture;
    };

    bool HasNews(uint64_t) override {
        m_picture = m_newest->Get();
        return static_cast<bool>(m_picture);
    }
    void Draw(uint64_t) override {
        for (uint32_t plane = 0; plane < 3; ++plane) {
            uint8_t* from = nullptr;
            uint32_t stride = 0;
            m_picture->GetPlanePointer(&from, plane);
            m_picture->GetPlaneStride(&stride, plane);
            const uint32_t halved = plane != 0;
            for (uint32_t y = 0; y < kHeight >> halved; ++y) {
                std::memcpy(Row(plane, y), from + y * stride, kWidth >> halved);
            }
        }
    }

    const KivPtr<Newest> m_newest{new Newest};
    KivPtr<torva::IKivVideoCapEngine> m_engine;
    KivPtr<torva::IKivVideoSample> m_picture;  // being drawn
};
