/*
 * Finds a built-in descriptor by its number, through a table of accessors that is filled at
 * compile time; a descriptor is requested only when its number is looked up.
 */
#include "types/catalogue/BuiltInTDs.h"
#include "core/DebugStream.h"
#include <array>

using Accessor = const TDR& (*)();

constexpr auto kAccessors = [] {
    std::array<Accessor, 472> accessors{};
#define PLACE_TD(number, accessor) accessors[number] = accessor;
    NUMBERED_TDS(PLACE_TD)
#undef PLACE_TD
    return accessors;
}();

const TDR& GetOldTDTableEntryHack(int32_t number)
{
    // The cast turns -1 into 4294967295, so one comparison rejects both ends. Numbers without an
    // accessor hold null.
    if (uint32_t(number) < kAccessors.size() && kAccessors[number])
        return kAccessors[number]();
    DBG_REPORT(kDWarn, "Accessing invalid index: " << number);
    return GNullTD();
}

int32_t GetNumTDTableEntriesHack() { return 469; }
