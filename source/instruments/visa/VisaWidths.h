// Selects the VISA library's function for a register's width, and for offsets of 32 or 64 bits.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "types/core/descriptors/TDTypeCode.h"

template <class Value> struct VisaAccessOf;

#define VISA_ACCESS(bits)                                                           \
    template <> struct VisaAccessOf<uint##bits##_t> {                               \
        static auto In(uint32_t) { return &VisaCalls::viIn##bits; }                 \
        static auto In(uint64_t) { return &VisaCalls::viIn##bits##Ex; }             \
        static auto Out(uint32_t) { return &VisaCalls::viOut##bits; }               \
        static auto Out(uint64_t) { return &VisaCalls::viOut##bits##Ex; }           \
        static auto MoveIn(uint32_t) { return &VisaCalls::viMoveIn##bits; }         \
        static auto MoveIn(uint64_t) { return &VisaCalls::viMoveIn##bits##Ex; }     \
        static auto MoveOut(uint32_t) { return &VisaCalls::viMoveOut##bits; }       \
        static auto MoveOut(uint64_t) { return &VisaCalls::viMoveOut##bits##Ex; }   \
        static constexpr auto kPeek = &VisaCalls::viPeek##bits;                     \
        static constexpr auto kPoke = &VisaCalls::viPoke##bits;                     \
    };
VISA_ACCESS(8)
VISA_ACCESS(16)
VISA_ACCESS(32)
VISA_ACCESS(64)
#undef VISA_ACCESS

// Calls `work` with a 0 of the unsigned type that typeCode stands for. Returns answerToOthers if it stands for none.
template <class Work> int32_t WithWidth(int32_t typeCode, int32_t answerToOthers, Work work)
{
    switch (typeCode) {
    case kTCUInt8: return work(uint8_t());
    case kTCUInt16: return work(uint16_t());
    case kTCUInt32: return work(uint32_t());
    case kTCUInt64: return work(uint64_t());
    default: return answerToOthers;
    }
}
