// A class as compiled code describes it, together with related classes. All lie in one block of memory; links and
// texts are offsets from this record, and 0 means that there is none.
#pragma once
#include "core/Types.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <cstdint>
#include <string>

struct GMRCClassDefinition {
    uint32_t marks;  // offset of two bytes: whether this class, and whether its children, are registered
    uint32_t kindName, className;
    uint32_t parent, nextSibling, firstChild;
    int16_t unused;
    RefnumKind kind;
    int32_t cleanupMode;  // see RegisterSessionCleanup
    uint32_t library;
    int32_t callingConvention;
    uint32_t open, close, closeProxy, registerEvent, unregisterEvent, openWithContext, openProxy, leafClass;

    const char* Text(uint32_t offsetOrNone) const { return offsetOrNone ? reinterpret_cast<const char*>(this) + offsetOrNone : ""; }
    GMRCClassDefinition* At(uint32_t offsetOrNone) const
    {
        return offsetOrNone ? reinterpret_cast<GMRCClassDefinition*>(uintptr_t(this) + offsetOrNone) : nullptr;
    }
    uint8_t* Marks() const { return reinterpret_cast<uint8_t*>(uintptr_t(this) + marks); }
};
static_assert(sizeof(GMRCClassDefinition) == 72);

// Finds the definition of the class with that name: this one, or one below it. Names are case-sensitive. Returns
// null if there is none.
const GMRCClassDefinition* ClassDefFindDescendant(OrNull<const GMRCClassDefinition*> definition, const std::string& name);
