// The types of properties and of the parameters of methods, by their ids, which no two classes share.
#pragma once
#include "types/core/descriptors/StaticTD.h"

const TDR& PropertyTD(uint32_t property);                       // these give the null type for what isn't listed
const TDR& MethodParameterTD(uint32_t method, int32_t parameter);
int32_t MethodParameterCount(uint32_t method);                    // with what it gives; 0: it isn't listed
