// Names and paths of the class that a value has.
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"

extern "C" {

MgErr JQClassMyMutationHistoryToG(const UDClassInstPtr* value, UHandle* history)
{
    return value && value->GetClass() && history ? UDClassMutationHistoryToG(value->GetClass(), history) : kArgErr;
}

MgErr JQClassMyMutationHistoryFromG() { return kNotSupportedErr; }

MgErr JQClassPathFromInstance(const UDClassInstPtr* value, Path* notAPathInOut)
{
    const OMUDClass* const cls = value ? value->GetClass() : nullptr;
    // All arguments are checked before the result is touched. An output that already holds a path
    // of another type is refused with kArgErr and keeps its contents.
    if (!cls || !notAPathInOut || !FIsAPathOfType(*notAPathInOut, kNotAPathCode))
        return kArgErr;
    if (cls->IsPlaceholder())
        return kPlaceholderClassErr;
    return CodeOf([&]() -> MgErr {
        // This start value is the result for the ultimate base class. Any other class replaces it,
        // with its own path if it has one and otherwise with its file name alone.
        PathRef found(PathRef::kAbsolute);
        const LinkIdentity& identity = cls->GetIdentity();
        if (cls != UltimateBaseClass())
            found = identity.HasEmptyPath() || !identity.GetPath() ? PathRef(identity.FileName(), PathRef::kStringUnix) : PathRef(identity.GetPath());
        return found.CopyToPath(notAPathInOut);
    });
}

}  // extern "C"
