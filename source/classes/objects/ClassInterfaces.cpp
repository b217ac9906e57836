/*
 * Connects the class system to the code below it, or disconnects it. With true, the interfaces,
 * the library factory and the two type hooks are set; with false, the same slots become null. Code
 * that uses a slot must therefore expect null while classes aren't provided.
 */
#include "classes/objects/ClassInterfaces.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/ClassesForTypes.h"
#include "classes/objects/ClassesForUnits.h"
#include "classes/objects/ClassTypeChecks.h"
#include "libraries/LibraryLoader.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/ArrayData.h"

void ProvideClasses(bool provide)
{
    Component<IUDClassManagerForTDCore>::Provide(provide ? GetClassesForTypes() : nullptr);
    Component<IUDClassData>::Provide(provide ? GetClassData() : nullptr);
    Component<IUDClass>::Provide(provide ? GetClassesForUnits() : nullptr);
    Component<IClassLinker>::Provide(provide ? GetClassLinker() : nullptr);
    gNewClassLibrary = provide ? NewUDClassLibrary : nullptr;
    SetNeedsInflateForArrayEltsProc(provide ? UDClassNeedsInflateForArrayElts : nullptr);
    SetTDRContainsUnresolvedForDiagUDClassProc(provide ? TDRContainsUnresolvedForDiagUDClass : nullptr);
}
