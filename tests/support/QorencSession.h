/*
 * Loads the encoder DLL, finds its entry points by name, and drives one encoder through callbacks
 * that lead back to the wrapper object. Encode passes a picture in, then runs the announced jobs
 * itself on the caller's thread. During these calls the callbacks fill m_coded, which Encode
 * returns. The encoder object keeps a reference to the library object, so the library must be
 * created first and outlive it.
 */
#pragma once

#include <cstdlib>
#include <optional>
#include <utility>

#include "MovingPicture.h"
#include "qorenc.h"
#include "windows.h"

// The AV1 encoder library as its user sees it.
namespace kivtest {

class QorencLibrary {
    // Declared first because members are initialised in order of declaration, and the pointers
    // below call Find, which needs the loaded module.
    const HMODULE m_module;

public:
    QorencLibrary() : m_module(LoadLibraryW(u"libqorenc.dll")) {}
    QorencLibrary(const QorencLibrary&) = delete;
    ~QorencLibrary() { FreeLibrary(m_module); }

    template <class Proc>
    Proc* Find(const char* name) const {
        return reinterpret_cast<Proc*>(GetProcAddress(m_module, name));
    }

    decltype(av1_init_lib)* const init_lib = Find<decltype(av1_init_lib)>("av1_init_lib");
    decltype(av1_encoder_make_default_encode_params)* const make_default_encode_params =
        Find<decltype(av1_encoder_make_default_encode_params)>("av1_encoder_make_default_encode_params");
    decltype(av1_encoder_create)* const create = Find<decltype(av1_encoder_create)>("av1_encoder_create");
    decltype(av1_encoder_encode)* const encode = Find<decltype(av1_encoder_encode)>("av1_encoder_encode");
    decltype(av1_encoder_run)* const run = Find<decltype(av1_encoder_run)>("av1_encoder_run");
    decltype(av1_encoder_destroy)* const destroy = Find<decltype(av1_encoder_destroy)>("av1_encoder_destroy");
    decltype(av1_encoder_get_stats)* const get_stats =
        Find<decltype(av1_encoder_get_stats)>("av1_encoder_get_stats");
    decltype(av1_encoder_add_private_metadata)* const add_private_metadata =
        Find<decltype(av1_encoder_add_private_metadata)>("av1_encoder_add_private_metadata");
};

// Does the jobs of each picture at once. The parameters are those of camera video at 1 Mbit/s.
class QorencEncoder {
public:
    struct Coded {
        int32_t result = -1;
        std::vector<Bytes> units;
        AV1BitstreamInfo info{};
        AV1FrameInfo frame{};

        bool IsKey() const { return info.frame_type == AV1_FRAME_KEY; }
        Bytes GetBytes() const {
            Bytes all;
            for (const Bytes& unit : units) all.insert(all.end(), unit.begin(), unit.end());
            return all;
        }
    };

    explicit QorencEncoder(const QorencLibrary& library) : m_library(library) {
        // Defaults go in first, or they would overwrite the settings that follow. The number of
        // layers must also be set before SetBitrate, which reads it.
        library.make_default_encode_params(&params);
        params.num_tl = 2;
        params.tile_cols = 2;
        SetBitrate(1000000);
        params.output_frame = [](void* context, const AV1FrameInfo* info) {
            static_cast<QorencEncoder*>(context)->m_coded.frame = *info;
        };
        params.output_bitstream = [](void* context, const AV1BitstreamInfo* info) {
            static_cast<QorencEncoder*>(context)->Keep(*info);
        };
        params.clock = [](void* context) { return static_cast<QorencEncoder*>(context)->ReadClock(); };
        // The callbacks get this address back as their context, so a copied object would leave
        // them writing to the old one.
        params.output_context = this;

        AV1CallbackBlock callbacks{};
        callbacks.malloc = [](void*, size_t size) { return malloc(size); };
        callbacks.free = [](void*, void* memory) { free(memory); };
        callbacks.alloc_picture = [](void*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t) -> AV1Picture* {
            return nullptr;
        };
        // Deletes the copy that Encode made with new. The count lets a test see how many pictures
        // the encoder has returned.
        callbacks.free_picture = [](void* context, AV1Picture* picture) {
            ++static_cast<QorencEncoder*>(context)->pictures_back;
            delete picture;
        };
        callbacks.log_mask = 7;
        callbacks.log = [](void*, char* text, const char* format, va_list values) {
            vsnprintf(text, 1024, format, values);
        };
        callbacks.jobs = [](void* context, uint32_t count) {
            static_cast<QorencEncoder*>(context)->m_jobs = count;
        };
        callbacks.memory_context = callbacks.job_context = this;
        m_encoder = library.create(&callbacks, nullptr);
    }
    QorencEncoder(const QorencEncoder&) = delete;
    ~QorencEncoder() { m_library.destroy(m_encoder); }

    AV1Encoder* Get() const { return m_encoder; }

    // The upper temporal layer gets three tenths.
    void SetBitrate(uint32_t bitrate) {
        // Dividing before multiplying keeps high rates from overflowing 32 bits. With two layers,
        // 1000000 becomes 300000 above and 700000 below, and what the division drops goes to the
        // lower one.
        params.target_bitrate[1] = params.num_tl > 1 ? bitrate / 10 * 3 : 0;
        params.target_bitrate[0] = bitrate - params.target_bitrate[1];
    }

    Coded Encode(const AV1Picture& picture, uint64_t time_stamp, bool key = false) {
        params.picture = new AV1Picture(picture);
        params.width = picture.width;
        params.height = picture.height;
        params.rgb_input = picture.format == AV1_FORMAT_RGB_PLANAR;
        params.time_stamp = time_stamp;
        params.key_frame = key;
        m_coded = {};
        m_coded.result = m_library.encode(m_encoder, &params);
        // Ownership passes to the encoder only with a result of 0, and free_picture deletes the
        // copy then. After a failure it is still this method's to delete.
        if (m_coded.result != 0) delete params.picture;
        // Each job is run until it stops asking to be run again. A result other than 0 ends the
        // loop, and the caller sees it in Coded.
        for (; m_jobs > 0 && m_coded.result == 0; --m_jobs) {
            do m_coded.result = m_library.run(m_encoder);
            while (m_coded.result == AV1_RUN_AGAIN);
        }
        return std::move(m_coded);
    }
    Coded Encode(const Picture& picture, uint64_t time_stamp, bool key = false) {
        return Encode(Wrap(picture), time_stamp, key);
    }

    static AV1Picture Wrap(const Picture& picture) {
        AV1Picture wrapped{};
        for (int plane = 0; plane < 3; ++plane) {
            // Points into the picture's own bytes, so the Picture must stay alive while the
            // wrapped form is in use.
            wrapped.planes[plane] = const_cast<uint8_t*>(picture.Plane(plane));
        }
        wrapped.width = wrapped.luma_stride = picture.width;
        wrapped.height = picture.height;
        wrapped.chroma_stride = picture.width / 2;
        wrapped.format = AV1_FORMAT_I420;
        return wrapped;
    }

    AV1ParamBlock params{};
    int pictures_back = 0;
    uint64_t microseconds = 1;  // that each picture takes

private:
    void Keep(const AV1BitstreamInfo& info) {
        m_coded.info = info;
        for (int i = 0; i < info.unit_count; ++i) {
            const AV1Unit& unit = info.GetUnits()[i];
            // Copied, so that Coded does not depend on the encoder's memory. Further calls for the
            // same picture append their units.
            m_coded.units.emplace_back(unit.data, unit.data + unit.size);
        }
    }

    // Time moves only when it is read: with microseconds at 5000 the readings are 5000, 10000 and
    // so on, whatever the speed of the machine.
    uint64_t ReadClock() { return m_now += microseconds; }

    const QorencLibrary& m_library;
    AV1Encoder* m_encoder = nullptr;
    uint32_t m_jobs = 0;
    uint64_t m_now = 0;
    Coded m_coded;
};

}  // namespace kivtest
