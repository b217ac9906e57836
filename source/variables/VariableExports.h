// Functions about shared variables that other modules find by name. Any thread may call.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

class JqVariant;
namespace fq::variable {
class UtilityInterface;
}

extern "C" {

// Returns how the network protocol represents values of the variant's type. VariableDataType.h
// explains the outputs.
OUTSIDE_API void fq_variable_GetDataTypeInfo(JqVariant** slot, uint16_t* typeCode, uint32_t* isArray, uint32_t* elementSize, uint32_t* waveformPointSize);
OUTSIDE_API fq::variable::UtilityInterface* fq_variable_GetUtilityInterface();  // never null

// These convert between \\plant\line\flow, the form of the network transport, and
// fq.var.net://plant/line/flow. scheme has no colon, and isn't empty. They return kArgErr if an
// argument is missing or empty. After a failure the output doesn't change.
OUTSIDE_API int32_t fq_variable_VarURLFromKavloURL(LStrHandle kavloAddress, LStrHandle scheme, LStrHandle* address);
OUTSIDE_API int32_t fq_variable_KavloURLFromVarURL(LStrHandle address, LStrHandle* kavloAddress);  // this machine is called "localhost"

}  // extern "C"
