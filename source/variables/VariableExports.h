// What other modules ask about shared variables, by these names. Any thread may call.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

class JqVariant;
namespace fq::variable {
class UtilityInterface;
}

extern "C" {

// How a value of the variant's type travels on the network; VariableDataType.h says what the answers mean.
OUTSIDE_API void fq_variable_GetDataTypeInfo(JqVariant** slot, uint16_t* typeCode, uint32_t* isArray, uint32_t* elementSize, uint32_t* waveformPointSize);
OUTSIDE_API fq::variable::UtilityInterface* fq_variable_GetUtilityInterface();  // there is one

// Between \\plant\line\flow, the form of the network transport, and fq.var.net://plant/line/flow. kArgErr: something lacks or is
// empty. After a failure *address is as it was.
OUTSIDE_API int32_t fq_variable_VarURLFromKavloURL(LStrHandle kavloAddress, LStrHandle scheme, LStrHandle* address);  // scheme: without a colon, and not empty
OUTSIDE_API int32_t fq_variable_KavloURLFromVarURL(LStrHandle address, LStrHandle* kavloAddress);  // this machine is called "localhost"

}  // extern "C"
