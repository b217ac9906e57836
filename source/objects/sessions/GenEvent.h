// Events of refnum types that libraries define. Compiled code describes an event's data. The library then fires
// the event with a record of such data, in which texts are C or Pascal strings.
#pragma once
#include "objects/OMClass.h"
#include "types/kinds/containers/TDCluster.h"

class DSTM;

class OMRCGenEvent final : public OMRCEvent {
public:
    explicit OMRCGenEvent(int32_t itsEventCode);

    // Sets the event's data from the parameters of the library's procedure. The first four parameters aren't data
    // of the event. Returns kArgErr if there are no others, and kMemErr if memory runs out.
    [[nodiscard]] MgErr SetParamType(const TDRCluster& params);
    // Returns kArgErr if no program waits for the event, and kMemErr if memory runs out.
    MgErr Fire(uint32_t session, const TDROMId& id, OrNull<void*> eventData) override;

private:
    TDRCluster m_dataType;      // the event's data, as programs receive them
    TDRCluster m_libraryType;   // the same fields, as the library provides them
};

// A parameter of the library's procedure, as compiled code describes it. The first four parameters aren't data of
// the event.
struct GMEventParam {
    enum : uint32_t { kOfTypeMap = 0x80000000, kCString = 0x40000000, kPascalString = 0x20000000 };

    uint32_t type;         // an index into the type map with kOfTypeMap; kCString or kPascalString; or the number of a built-in type
    uint32_t isByPointer;
    const char* name;      // may be null
};
static_assert(sizeof(GMEventParam) == 12);

// Returns kArgErr or kMemErr on failure.
[[nodiscard]] MgErr BuildEventParamCluster(const GMEventParam* params, OrNull<const DSTM*> map, int32_t count, TDR* out);
