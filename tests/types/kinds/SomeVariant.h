// A variant for tests, with the value true.
#pragma once
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/FlatKinds.h"

struct SomeVariant {
    static constexpr char kDigits[] = "10008000" "00000001" "00040021" "0001" "0000" "01" "00000000";
    JqVariant* v = nullptr;

    SomeVariant() { EXPECT_EQ(ReadFlatData(GetJqVariantTD(), kDigits, &v, 1), kNoErr); }
    ~SomeVariant() { JqVariantDestroy(v); }
    SomeVariant(const SomeVariant&) = delete;
    SomeVariant& operator=(const SomeVariant&) = delete;
};
