#include "types/core/TypeManager.h"
#include "core/Atomic.h"
#include "core/MemoryManager.h"
#include "files/PathFunctions.h"
#include "types/core/Dictionary.h"
#include "types/core/StaticTD.h"
#include "types/core/TDTypeFactory.h"

TypeManager_Service::TypeManager_Service()
    : BasicService("TypeManager", {MemoryManagerService(), PathManager_Service::Instance(), ProtectedAtomicOperationsService()})
{
}

MgErr TypeManager_Service::Init()
{
    // Collections go through the dictionaries in this order.
    for (ITDDictionary* dictionary : std::initializer_list<ITDDictionary*>{
             &GTDDictionary(), &GNameDictionary(), &GTypedefDictionary(), &GEnumDictionary(), &GUnitsDictionary()})
        RegisterDictionary(dictionary);
    RegisterTypeFactories();
    return InitStaticTDRegistry();
}

MgErr TypeManager_Service::Uninit()
{
    UninitStaticTDRegistry();
    GarbageCollectDictionaries();
    EmptyDictionaries();
    ClearTypeFactories();
    return kNoErr;
}

TypeManager_Service* TypeManagerService()
{
    static TypeManager_Service service;
    return &service;
}
