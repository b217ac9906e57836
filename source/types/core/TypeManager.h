// Brings the type descriptors up and down. Before its start no flattened descriptor can be read.
#pragma once
#include "core/ServiceRegistry.h"

class TypeManager_Service : public BasicService {
public:
    TypeManager_Service();
    MgErr Init() override;
    MgErr Uninit() override;
};

TypeManager_Service* TypeManagerService();
