#pragma once

#include <vector>

#include "CObject.h"
#include "KivCameras.h"
#include "mfreadwrite.h"

// One picture's bytes, as the system's buffers show them.
class CPictureBuffer : public CObject<IMFMediaBuffer> {
public:
    explicit CPictureBuffer(std::vector<uint8_t> bytes) : m_bytes(std::move(bytes)) {}

    HRESULT Lock(BYTE** data, DWORD* max_length, DWORD* current_length) override;
    HRESULT Unlock() override { return S_OK; }

protected:
    void* Find(REFIID id) override;

private:
    std::vector<uint8_t> m_bytes;
};

// The same with an interface that tells of rows.
class CPictureRows final : public CObject<IMFMediaBuffer, IMF2DBuffer2> {
public:
    struct Shape {
        uint32_t pitch, rows;  // of the first plane
        bool halved;           // the planes behind it have rows of half the length
        bool padded, bottom_up;
    };
    CPictureRows(std::vector<uint8_t> bytes, const Shape& shape);

    HRESULT Lock(BYTE** data, DWORD* max_length, DWORD* current_length) override;
    HRESULT Unlock() override { return S_OK; }
    HRESULT Lock2D(BYTE** first_row, LONG* pitch) override;
    HRESULT Unlock2D() override;
    HRESULT IsContiguousFormat(BOOL* is_contiguous) override;
    HRESULT GetContiguousLength(DWORD* length) override;
    HRESULT Lock2DSize(MF2DBuffer_LockFlags flags, BYTE** first_row, LONG* pitch, BYTE** start,
                       DWORD* length) override;

protected:
    void* Find(REFIID id) override;

private:
    const Shape m_shape;
    std::vector<uint8_t> m_bytes;   // without gaps
    std::vector<uint8_t> m_padded;  // empty: the same
    uint32_t m_pitch;
    bool m_shows_rows = false;  // then it doesn't show its bytes
};
