// A type map with one entry for each type, as compiled code names types by. The first type has index 0.
#pragma once
#include "types/core/DSTM.h"
#include "types/kinds/TestDatum.h"

struct SomeMap : DSTM {
    SomeMap(std::initializer_list<TDR> types)
    {
        for (const TDR& each : types)
            EXPECT_EQ(AddEntry(TypeMapEntry(each, 0)), kNoErr);
    }
};
