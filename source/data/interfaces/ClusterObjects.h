// Objects for clusters.
#pragma once
#include "data/interfaces/JQDataInterface.h"

// Creates an object that works directly on the cluster at dataToKeep. With interfaceOwnsData, the object also
// disposes of this block. makeCopy isn't possible and gives kMemErr.
[[nodiscard]] MgErr JQClusterInterfaceFactory(IJQTypeDescriptor* typeDesc, void* dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                              IJQData** object);
