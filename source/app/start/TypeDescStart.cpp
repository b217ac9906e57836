#include "app/start/TypeDescStart.h"
#include "config/CfgTokens.h"
#include "config/Settings.h"
#include "context/JQContext.h"
#include "data/DataImports.h"
#include "data/flat/DiagramTypes.h"
#include "data/interfaces/ArrayObjects.h"
#include "data/space/CompareData.h"
#include "data/space/DataStats.h"
#include "data/waveforms/MeasureClasses.h"
#include "exec/interfaces/IDataObjects.h"
#include "objects/JQObjClasses.h"
#include "objects/ObjManagers.h"
#include "objects/RefObject.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/ImageLibrary.h"
#include "services/queues/ProbeText.h"
#include "types/core/TDHooks.h"
#include "types/core/TypeManager.h"
#include "types/core/UnusedTypes.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/flat/OldTypeForm.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/RefnumServices.h"

static constinit struct : IDataObjects {
    MgErr GetUHandleFromJQArrayHack(IJQArray* array, UHandle** handle) override { return ::GetUHandleFromJQArrayHack(array, handle); }
    MgErr GMCopyRufnumByVal(const TDR& refnumType, const void* source, void* destination) override
    {
        return GMCopyRefnumByValCore(refnumType, static_cast<RefObject* const*>(source), static_cast<RefObject**>(destination));
    }
    void GMKeepReadRefnum(void* refnum) override { GMKeepReadRefnumCore(static_cast<RefObject**>(refnum)); }
    void GMCloseRefnumCopies(void* memory, size_t size) override { GMCloseRefnumCopiesCore(memory, size); }
    void GMCloseUnnamedRefnum(void* refnum) override { GMCloseUnnamedRefnumCore(static_cast<RefObject**>(refnum)); }
} gDataObjects;

static constinit struct : ITypeStrings {
    MgErr GetTypeDescForDiagram(const TDR& type, UHandle* words, Bool32 removeTypedefs) override
    {
        return ::GetTypeDescForDiagram(type, reinterpret_cast<Int16Array***>(words), removeTypedefs);
    }
    MgErr GetTypeDescFromDiagram(UHandle words, TDR* type, OrNull<const JQContext*> context) override
    {
        return ::GetTypeDescFromDiagram(reinterpret_cast<Int16Array**>(words), type, context);
    }
} gTypeStrings;

static MgErr FindRefObjTDR(OrNull<const LStr*> name, void* refnum, const TDR& type)
{
    return RefObjFindNoCreate(name, static_cast<RefObject**>(refnum), type, gMyComputerJQContext);
}

static const JQContext* ContextFromCookie(uint32_t cookie) { return JQContext::FromCookie(cookie); }
static uint32_t CookieFromContext(const JQContext* context) { return const_cast<JQContext*>(context)->Cookie(); }

// Sets the hooks of all components that this engine has. Callers can do without a hook that is not set.
static void SetHooks()
{
    SetFindRefObjTDRProc(FindRefObjTDR);
    SetContextFromCookieProc(ContextFromCookie);
    SetCookieFromContextProc(CookieFromContext);
    SetReferenceManagerForTDCore(GetReferenceManagerForTDCore());
    SetObjectManagerForTDCore(GetObjectManagerForTDCore());
    SetJQObjectManagerForTDCore(GetJQObjectManagerForTDCore());
    SetReadOldTDProc(DoReadOldTD);
    SetWriteOldTDProc(DoWriteOldTD);
    SetCompleteDataSizeProc(CompleteDataSize);
    SetCompareDataTDRProc(CompareDataTDR);
    SetCopyDSMechToStringForProbeFunc(CopyDSMechToStringForProbe);
    SetMDTManagerForTDCore(GetMDTManager());
    SetNewArrayObjectProc(NewArrayObject);
    Component<IDataObjects>::Provide(&gDataObjects);
    Component<ITypeStrings>::Provide(&gTypeStrings);
    SetDSAlignment(8);  // clusters keep the layout with which they are checked in
    SetGarbageCollectingListener(SetGarbageCollectingTDs);
}

// Reads the encoding for fixed-point types that don't name one, and whether variants count as convertible in
// all comparisons. Types are made before the other settings are read.
static void ReadTypeSettings()
{
    FixedPointConfigSettings fixed{ReadSetting(kFixedPointBits), ReadSetting(kFixedPointIntegerBits), ReadSetting(kFixedPointIsSigned)};
    fixed.wordLength = std::clamp(fixed.wordLength, 1, 64);
    fixed.integerWordLength = std::clamp(fixed.integerWordLength, kMinIntegerWordLength, kMaxIntegerWordLength);
    SetFixedPointConfigSettings(fixed);
    SetCoerceFromJqVariant(ReadSetting("CoerceFromJqVariant"));
}

MgErr InitTypeDesc()
{
    SetHooks();
    ReadTypeSettings();
    gGarbageCollectOnKQDispose = ReadSetting("GarbageCollectOnKQDispose");
    LoadImageLibrary();
    MgErr err = TypeManagerService()->Init();
    if (err)
        return err;
    err = FlattenedTypeCache::Init();
    if (err)
        (void)TypeManagerService()->Uninit();
    return err;
}

MgErr UninitTypeDesc()
{
    FlattenedTypeCache::Uninit();
    UnloadImageLibrary();
    return TypeManagerService()->Uninit();
}
