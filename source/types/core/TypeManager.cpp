/*
 * Runs the start and stop of the type system as a service that depends on the memory manager, the
 * path manager and atomic operations. Init registers the dictionaries and the factories before it
 * builds the static descriptors; Uninit drops the static descriptors first and the factories after
 * the dictionaries are empty.
 */
#include "types/core/TypeManager.h"
#include "core/threads/Atomic.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/refnums/TDOMId.h"
#include "types/fixedpoint/FXP.h"

TypeManager_Service::TypeManager_Service()
    : BasicService("TypeManager", {MemoryManagerService(), PathManager_Service::Instance(), ProtectedAtomicOperationsService()})
{
}

static void FXPAssertFailed(const char* file, uint32_t line, const char* expression, const char* message)
{
    DBG_REPORT(kDWarnInternal, "FXP assertion failed in: " << file << ":" << line << ".  Failed assertion was " << expression
                                                           << " with message \"" << message << "\"");
}

MgErr TypeManager_Service::Init()
{
    FXP::registerAssertFunction(FXPAssertFailed);
    // Garbage collection visits the dictionaries in this order.
    for (ITDDictionary* dictionary : std::initializer_list<ITDDictionary*>{
             &GTDDictionary(), &GNameDictionary(), &GTypedefDictionary(), &GEnumDictionary(), &GUnitsDictionary(), &GDAZuDictionary()})
        RegisterDictionary(dictionary);
    RegisterTypeFactories();
    RegisterRefnumFactories();
    // This comes last, when dictionaries and factories are in place. Its error is the only one
    // that Init can return.
    return InitStaticTDRegistry();
}

MgErr TypeManager_Service::Uninit()
{
    // The static descriptors must go before the collection, which takes only descriptors that are
    // no longer in use.
    UninitStaticTDRegistry();
    GarbageCollectDictionaries();
    EmptyDictionaries();
    ClearTypeFactories();
    ClearRefnumFactories();
    FXP::registerAssertFunction(nullptr);
    return kNoErr;
}

TypeManager_Service* TypeManagerService()
{
    static TypeManager_Service service;
    return &service;
}
