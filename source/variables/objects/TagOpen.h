// How the object manager opens shared variables. It asks which class an address names, and then
// calls the opener of that class, which returns a refnum. Refnums of engines are separate from
// those of other objects.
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

// leafClass and address are the results of fq_variable_dynamic_TagLeafClassForTag. Returns
// -1950678944 if the address names an object of another class, and kUnspecifiedErr if there is no
// object, or no pack for such addresses.
#define DECLARE_OPENER(name) \
    MgErr fq_variable_dynamic_##name##_TagOpen(const LStrHandle* unused, OrNull<LStrHandle> leafClass, OrNull<LStrHandle> address, uint32_t* refnum, const uint32_t* unused2);
OPENED_CLASSES(DECLARE_OPENER)  // address must not be null
#undef DECLARE_OPENER
#define DECLARE_OPENER(name)                                                                                                      \
    MgErr fq_variable_dynamic_##name##_TagOpenProxied(const LStrHandle* unused, OrNull<LStrHandle> leafClass, OrNull<LStrHandle> address, const CProxyArgs* args, \
                                                      uint32_t* refnum, const uint32_t* unused2);
PROXIED_CLASSES(DECLARE_OPENER)  // address must not be null
#undef DECLARE_OPENER

// Returns the class of the object at an address, which is className or derived from it, and the
// address as seen from this machine. The caller owns both texts.
OUTSIDE_API MgErr fq_variable_dynamic_TagLeafClassForTag(const LStrHandle* address, LStrHandle className, const uint32_t* unused,
                                                         LStrHandle* leafClass, LStrHandle* resolved, Bool32* isProxied);

OUTSIDE_API void fq_variable_dynamic_FindSchemeForClass(const char* className, LStrHandle* scheme);  // includes ":"; empty if there is none

}  // extern "C"

// For compiled code. *object becomes the open reference object of the engine on this machine that
// serves the class of the refnum type, or 0.
MgErr GetVariableObjRef(RefObject** object, const DSTM* typeMap, uint32_t typeIndex);
