#pragma once
#include "data/flat/ITypeDesc.h"
#include "platform/OutsideApi.h"

// Returns the only instance, which exists until the process ends.
CPP_API ITypeDesc* GetTypeDescInterface();
