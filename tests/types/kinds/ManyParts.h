// Repeated parts of a type are described only once. So a few hundred bytes can make a type with hundreds of thousands of parts. Code
// that looks at each part for each datum takes hours.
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
