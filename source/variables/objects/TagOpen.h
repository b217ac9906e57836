// How the object manager opens shared variables: it asks which class an address names, and then calls the opener of that
// class, which answers a refnum. Openers of engines have refnums of their own.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

struct CProxyArgs;
class DSTM;
struct RefObject;

// X(class)
#define OPENED_CLASSES(X) \
    X(NetworkVariable) X(NetworkVariableEngine) X(SingleProcessVariable) X(SingleProcessVariableEngine) X(IOVariable) X(IOVariableContainer) \
    X(IOVariableEngine) X(WSQVariable) X(WSQVariableContainer) X(WSQVariableEngine) X(FileVariable) X(FileVariableEngine) X(Variable) \
    X(VariableContainer) X(VariableObject) X(VariableEngine)
#define PROXIED_CLASSES(X) X(IOVariable) X(IOVariableContainer) X(IOVariableEngine)

extern "C" {

// The leaf class and the address are what the procedure below has answered. -1950678944: the address names something of
// another class. kUnspecifiedErr: nobody serves such addresses, or nothing is there.
#define DECLARE_OPENER(name) \
    MgErr fq_variable_dynamic_##name##_TagOpen(const LStrHandle* unused, OrNull<LStrHandle> leafClass, OrNull<LStrHandle> address, uint32_t* refnum, const uint32_t* unused2);
OPENED_CLASSES(DECLARE_OPENER)  // an address is needed
#undef DECLARE_OPENER
#define DECLARE_OPENER(name)                                                                                                      \
    MgErr fq_variable_dynamic_##name##_TagOpenProxied(const LStrHandle* unused, OrNull<LStrHandle> leafClass, OrNull<LStrHandle> address, const CProxyArgs* args, \
                                                      uint32_t* refnum, const uint32_t* unused2);
PROXIED_CLASSES(DECLARE_OPENER)  // an address is needed
#undef DECLARE_OPENER

// The class of what an address names, below the one asked for, and the address as it is from here. Both texts are the caller's.
OUTSIDE_API MgErr fq_variable_dynamic_TagLeafClassForTag(const LStrHandle* address, LStrHandle className, const uint32_t* unused,
                                                         LStrHandle* leafClass, LStrHandle* resolved, Bool32* isProxied);

OUTSIDE_API void fq_variable_dynamic_FindSchemeForClass(const char* className, LStrHandle* scheme);  // with ":"; an empty text

}  // extern "C"

// For compiled code: the open reference object of this machine's engine that serves the refnum type's class, or 0.
MgErr GetVariableObjRef(RefObject** object, const DSTM* typeMap, uint32_t typeIndex);
