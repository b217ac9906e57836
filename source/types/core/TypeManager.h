// Starts and stops the type system. Flattened descriptors can't be read before the start.
#pragma once
#include "core/ServiceRegistry.h"

class TypeManager_Service : public BasicService {
public:
    TypeManager_Service();
    MgErr Init() override;
    MgErr Uninit() override;
};

TypeManager_Service* TypeManagerService();
