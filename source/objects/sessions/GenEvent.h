// Events of refnum types that libraries define. Compiled code says what data an event has; the library then fires it with a
// record of such data, in which texts are C or Pascal strings.
#pragma once
#include "objects/OMClass.h"
#include "types/kinds/containers/TDCluster.h"

class DSTM;

class OMRCGenEvent final : public OMRCEvent {
public:
    explicit OMRCGenEvent(int32_t itsEventCode);

    // The parameters of the library's procedure, of which the first four are no data. kArgErr: none; kMemErr
    [[nodiscard]] MgErr SetParamType(const TDRCluster& params);  // of the library's procedure: four that are no data, then the event's
    // kArgErr: nobody waits for the event; kMemErr
    MgErr Fire(uint32_t session, const TDROMId& id, OrNull<LibraryEventData> eventData) override;

private:
    TDRCluster m_dataType;      // as those see it who wait for the event
    TDRCluster m_libraryType;   // the same fields as the library has them
};

// One parameter as compiled code describes it.
struct GMEventParam {  // of the library's procedure, whose first four are no data of the event
    enum : uint32_t { kOfTypeMap = 0x80000000, kCString = 0x40000000, kPascalString = 0x20000000 };

    uint32_t type;         // an index with kOfTypeMap, one of the other two, or the number of a built-in type
    uint32_t isByPointer;
    const char* name;      // null: none
};
static_assert(sizeof(GMEventParam) == 12);

[[nodiscard]] MgErr BuildEventParamCluster(const GMEventParam* params, OrNull<const DSTM*> map, int32_t count, TDR* out);  // kArgErr, kMemErr
