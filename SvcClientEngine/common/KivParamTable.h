#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "KivLog.h"
#include "KivResult.h"

namespace torva {

// The record that must come with a parameter.
enum class KivParamRecord : uint8_t {
    kNone,              // the value alone
    kExact,             // of that length
    kAtLeast,           // or longer
    kAtLeastOrUnknown,  // the same, but 0 stands for an unknown length: older hosts pass it
    kWithValue,         // only when the value isn't 0
    kOptional,          // another length counts as none
};

// What comes with a parameter, and how the lack of it is answered.
struct KivParamShape {
    KivParamRecord kind = KivParamRecord::kNone;
    uint32_t length = 0;
    KivResult no_record = ZEL_E_INVALIDARG;
    KivResult wrong_length = ZEL_E_INVALIDARG;
    int32_t log_level = 0;  // of the line that tells of a refusal; -1: none
    bool reads_value = false;
};

constexpr KivParamShape kKivValue{.reads_value = true};

template <class Record>
constexpr KivParamShape KivTakes(KivParamRecord kind = KivParamRecord::kExact) {
    return {.kind = kind, .length = sizeof(Record)};
}

// One parameter that hosts set or ask for by its number. The method gets a record that is there and long
// enough, or null where none is needed.
template <class Owner>
struct KivParam {
    using Method = KivResult (Owner::*)(uint32_t value, void* record);

    uint32_t id;
    const char* name;
    KivParamShape shape;
    Method method;
};

// Whether value and record suit the parameter. A record that isn't needed, or an unfit optional one, is
// cleared. `channel` is for the log.
KivResult KivCheckParam(const char* call, const char* name, const void* channel, const KivParamShape& shape,
                        const uint32_t* value, void** record, uint32_t length);

// For the log: the record's first word says what most are about.
inline uint32_t KivFirstWord(const void* record, uint32_t length) {
    uint32_t word = 0;
    if (record) std::memcpy(&word, record, std::min<size_t>(length, sizeof(word)));
    return word;
}

// Carries a call out by its row. False: the table has none. The owner's `channel` is what the log tells of.
template <class Owner, size_t kRows>
bool KivRunParam(const KivParam<Owner> (&table)[kRows], const char* call, Owner& owner, uint32_t id,
                 const uint32_t* value, void* record, uint32_t length, KivResult* result) {
    const auto* row = std::find_if(table, table + kRows, [=](const auto& entry) { return entry.id == id; });
    if (row == table + kRows) return false;
    *result = KivCheckParam(call, row->name, &owner.channel, row->shape, value, &record, length);
    if (*result != ZEL_S_OK) return true;
    const uint32_t given = value ? *value : 0;
    *result = (owner.*row->method)(given, record);
    KivLog(2, call, "(", row->name, ") dwValue = ", given,
           ", pParam[0] = ", KivFirstWord(record, row->shape.length), ", result = ", *result,
           " [this=", static_cast<const void*>(&owner.channel), "]");
    return true;
}

}  // namespace torva
