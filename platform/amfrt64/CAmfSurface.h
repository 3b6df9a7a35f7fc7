/*
 * Offers a picture's memory through two planes that are members of the surface. They have no count
 * of their own but pass Acquire and Release on, so holding a plane keeps the whole surface alive.
 * Convert decides whether the planes show their memory, while GetPicture gives the encoder the
 * bytes in either case.
 */
#pragma once

#include <vector>

#include "CAmfStorage.h"
#include "CNv12Coder.h"

// An NV12 picture. Its memory is painted, so that what nobody writes shows.
class CAmfSurface final : public CAmfStorage<amf::AMFSurface> {
public:
    CAmfSurface(int32_t width, int32_t height, bool has_device);

    amf::AMF_RESULT Convert(amf::AMF_MEMORY_TYPE type) override;
    void SetPts(int64_t time) override { m_time = time; }
    int64_t GetPts() override { return m_time; }
    amf::AMFPlane* GetPlane(amf::AMF_PLANE_TYPE type) override;

    Nv12Picture GetPicture() const;
    // Without the property Number gives 0, so a surface asks for nothing by default.
    bool WantsKeyPicture() const { return Number(u"ForcePictureType") == 2; }

private:
    class Plane final : public amf::AMFPlane {
    public:
        Plane(CAmfSurface& surface, size_t offset, int32_t rows)
            : m_surface(surface), m_offset(offset), m_rows(rows) {}

        long Acquire() override { return m_surface.Acquire(); }
        // Can delete the surface, and this plane with it.
        long Release() override { return m_surface.Release(); }
        amf::AMF_RESULT QueryInterface(const amf::AMFGuid& id, void** out) override {
            return m_surface.QueryInterface(id, out);
        }
        // Nobody but the adapter reads its own memory.
        void* GetNative() override {
            return m_surface.m_type == amf::AMF_MEMORY_HOST ? m_surface.m_bytes.data() + m_offset : nullptr;
        }
        int32_t GetHPitch() override { return m_surface.m_pitch; }
        int32_t GetVPitch() override { return m_rows; }

    private:
        CAmfSurface& m_surface;
        const size_t m_offset;
        const int32_t m_rows;
    };

    const int32_t m_width;
    const int32_t m_height;
    // Members are initialized in this order: m_bytes needs m_pitch and m_rows, so both have to
    // stay above it.
    const int32_t m_pitch;
    const int32_t m_rows;
    const bool m_hasDevice;
    amf::AMF_MEMORY_TYPE m_type = amf::AMF_MEMORY_HOST;
    std::vector<uint8_t> m_bytes;
    Plane m_luma;
    Plane m_chroma;
    int64_t m_time = 0;
};
