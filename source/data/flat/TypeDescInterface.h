#pragma once
#include "data/flat/ITypeDesc.h"
#include "platform/OutsideApi.h"

// The one there is; it lasts until the process ends.
OUTSIDE_API ITypeDesc* GetTypeDescInterface();
