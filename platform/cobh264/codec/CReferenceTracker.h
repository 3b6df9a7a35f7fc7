#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "ParameterSets.h"
#include "SliceHeader.h"

// Follows a stream by its headers and tells which pictures refer to something that was lost or damaged.
// Interlaced pictures are taken for intact.
class CReferenceTracker {
public:
    struct Picture {
        bool coded = false;  // the access unit holds slices
        bool key = false;
        bool base = false;  // as far as its importance tells, later pictures of every layer build on it
        bool damaged = false;
        bool long_term = false;
        uint32_t frame_num = 0;
        uint32_t idr_pic_id = 0;  // of the last key picture
        int32_t quantiser = 0;
    };

    CReferenceTracker();

    // Reads an access unit. CodecDecodeState bits when it cannot be decoded: no parameter sets, not supported,
    // slices that reach too far.
    int32_t Read(std::span<const uint8_t> access_unit);
    // Decoding found damage inside the last picture.
    void MarkDamaged();

    const Picture& GetPicture() const { return m_picture; }
    // Of the last picture, or else the last one read; null: none.
    const SequenceParameterSet* GetSps() const { return m_sps ? &*m_sps : nullptr; }
    CodecLossState GetLossState() const;

private:
    struct Reference {
        uint32_t frame_num;
        std::optional<uint32_t> long_term;
        bool damaged;
    };

    struct PictureSets {
        std::array<std::optional<SequenceParameterSet>, kMaxSpsId + 1> sps;
        std::array<std::optional<PictureParameterSet>, kMaxPpsId + 1> pps;
    };

    int32_t ReadSlice(std::span<const uint8_t> unit);
    void BeginPicture();
    void FillGap();
    uint32_t Wrap(uint32_t frame_num) const;
    bool RefersToDamage();
    void EndPicture();
    void ApplyMarks(Reference& self);
    void AddReference(const Reference& reference);
    Reference* FindShort(uint32_t frame_num);
    Reference* FindLong(uint32_t index);
    void Forget(const Reference* reference);

    std::unique_ptr<PictureSets> m_sets;
    std::optional<SequenceParameterSet> m_sps;
    SliceHeader m_slice;  // the latest of the picture
    Picture m_picture;
    bool m_begun = false;                 // a slice of the picture could be read
    uint64_t m_reach = 0;                 // macroblocks ahead of its slices, added up
    bool m_isReference = false;           // the last picture
    std::vector<Reference> m_references;  // oldest first
    std::vector<const Reference*> m_list;
    uint32_t m_lastFrameNum = 0;  // of the last reference picture
    bool m_baseDamaged = true;    // the last picture of the base layer
    uint32_t m_damagedInRow = 0;
};
