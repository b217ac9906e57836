#include "host/messages/OpCodes.h"
#include <iterator>

#define CONSTANTS_NAME(number, constant) #constant,
#define OTHER_NAME(number, constant, name) name,
#define NAME_ALONE(number, name) name,
static const char* const gMJQOpCodeName[] = {HOST_OP_CODES(CONSTANTS_NAME, OTHER_NAME, NAME_ALONE)};
static_assert(std::size(gMJQOpCodeName) == kLastHostOpCode + 1);
static const char* const gEJQOpCodeName[] = {TARGET_OP_CODES(CONSTANTS_NAME, OTHER_NAME, NAME_ALONE)};
static_assert(std::size(gEJQOpCodeName) == kLastTargetOpCode - kFirstTargetOpCode + 1);

const char* GetOpCodeName(RTOpCode opCode)
{
    if (opCode >= kNoOp && opCode <= kLastHostOpCode)
        return gMJQOpCodeName[opCode];
    if (opCode > kFirstTargetOpCode && opCode <= kLastTargetOpCode)  // the first code has a text, but no name
        return gEJQOpCodeName[opCode - kFirstTargetOpCode];
    return nullptr;
}
