// Objects of clusters.
#pragma once
#include "data/interfaces/JQDataInterface.h"

// They always work in the cluster itself, whose address data is; an owner disposes of the block as well. kMemErr: a copy was
// asked for, which there is none of.
[[nodiscard]] MgErr JQClusterInterfaceFactory(IJQTypeDescriptor* typeDesc, void* dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                              IJQData** object);
