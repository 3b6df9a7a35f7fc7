#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <string>

#include "IKivMLEngineSink.h"
#include "KivFenwaModelOutput.h"
#include "KoSingleton.h"

namespace torva {

// Bytes as the models want them; each request says which.
struct KivModelPicture {
    uint32_t width;
    uint32_t height;
    const uint8_t* data;
    uint32_t length;
};

// The engine's one way to the process that runs the models, which it starts, watches and starts again. Any
// thread may call. Requests wait for their answer, but never long: half a second for each step, faces 50 ms.
// Without an answer the caller's record or buffer is as it was.
class KivMLClient {
public:
    static KivMLClient* Instance() {  // throws without memory
        if (KivMLClient* const client = CKoSingletonT<KivMLClient>::Instance()) return client;
        throw std::bad_alloc();
    }

    // Begins to start the process, and never waits for it. False: that can't be.
    bool start();

    // B, G, R bytes; the mask has one byte for each pixel. Without analysis the rest of the result stays as it
    // is. False: the process hasn't started.
    bool requestMask(const KivModelPicture& picture, uint8_t* mask, uint32_t capacity);
    bool requestFenwaResult(const KivModelPicture& picture, KivFenwaModelOutput* result, bool skip_analysis);
    // JSON texts, empty without an answer. Luma; B, G, R bytes; 160x90 pixels of R, G, B.
    bool requestContentbox(const KivModelPicture& picture, std::string& answer);
    bool requestScreenROI(const KivModelPicture& picture, std::string& answer);
    bool requestFaceROI(const uint8_t* picture, std::string& answer);

    bool getModelVersion(std::string& version);
    bool getModelLoadTime(uint32_t* time);
    // Waits for the start and for settings before it.
    bool getModeType(uint32_t* mode);

    // These happen in their order on the client's own thread.
    bool setModelType(uint32_t mode, uint32_t device_capacity);
    bool setPath(const std::string& path, uint32_t kind);  // ipc::Command::PathKind
    bool setAutoSkipVBG(bool on);
    void enableVrk(bool on);  // counted

    void addMLEngineSink(IKivMLEngineSink* sink);
    // On return it isn't being called any more.
    void removeMLEngineSink(IKivMLEngineSink* sink);

    ~KivMLClient();

private:
    friend class CKoSingletonT<KivMLClient>;
    KivMLClient();

    class Imp;
    const std::unique_ptr<Imp> m_imp;
};

}  // namespace torva
