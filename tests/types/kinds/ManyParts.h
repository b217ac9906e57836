// Parts that are shared are described once: a few hundred bytes make a type with hundreds of thousands of them. What looks at
// each of them for each datum takes hours.
#pragma once
#include "types/kinds/containers/TDCluster.h"

inline TDR ManyOf(TDR part)
{
    for (int32_t level = 0; level < 3; level++) {
        TDWCluster cluster(nullptr);
        for (int32_t i = 0; i < 64; i++)
            cluster << part;
        part = cluster.CheckIn();
    }
    return part;
}
