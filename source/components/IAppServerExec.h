// The server of references to applications and units, as execution, units and the linker see it.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class JqVariant;
class KQRefCloseBatchManager;
class KQRefObj;
class ThisApp;

// Numbers may come from outside: functions return the values given here if a number is no valid reference to an
// application or a unit.

class IAppServerExec {
public:
    virtual int32_t AppServerActive() { return 0; }
    virtual void AppServerShutDown(OrNull<JQContext*> context) {}
    virtual void UninitCIntToKQServer() {}

    // The application object of a context, and the number of references to it.
    virtual ThisApp* CreateThisApp(JQContext& context) { return nullptr; }
    virtual void DeleteThisApp(ThisApp* app) {}
    virtual uint32_t GetSelfRef(ThisApp* app) { return 0; }
    virtual int32_t NAppRefs(OrNull<ThisApp*> app) { return 0; }
    virtual JQContext* GetContextFromAppRef(uint32_t appRef) { return nullptr; }
    // Runs an internal command by name; the commands are in server/InternalCommands.cpp. Returns kNoSuchCommandErr
    // for an unknown name.
    virtual MgErr IntCmds_CallCommand(const char* command, OrNull<JqVariant*> in, OrNull<JqVariant**> out) { return kNoSuchCommandErr; }

    // References to units. If a number isn't a valid reference, functions return null or kBadKQRefErr.
    virtual bool IsLocalKQRef(uint32_t ref) { return false; }
    virtual Gexon* TargetKQ(uint32_t ref) { return nullptr; }
    virtual DataSpace* TargetDS(uint32_t ref) { return nullptr; }
    // kqRefOptions says how the reference is opened: a sum of KQRefOptions (server/AppRefCore.h).
    virtual MgErr KQRefGetByPtr(Gexon* unit, uint32_t* ref, uint32_t kqRefOptions, OrNull<void*> errorPStr, OrNull<void*> callerUnit)
    {
        *ref = 0;
        return kBadKQRefErr;
    }
    virtual MgErr KQRefGetKQParamTable(uint32_t ref, OrNull<KQParamTable**> table, OrNull<DSHeader**> header, Bool32 asIs)
    {
        return kBadKQRefErr;
    }
    // propMethOptions: a sum of PropMethOptions::Option (server/ServerCalls.h).
    virtual MgErr KQRefGetAttribute(uint32_t ref, int32_t property, void* value, const uint32_t* propMethOptions, OrNull<void*> unused,
                                    OrNull<void*> unused2)
    {
        return kBadKQRefErr;
    }
    virtual MgErr KQRefRelease(uint32_t ref) { return kBadKQRefErr; }
    virtual MgErr ProjRefRelease(uint32_t ref) { return kBadKQRefErr; }
    virtual MgErr JQAppRefRelease(uint32_t appRef) { return kBadAppRefErr; }
    virtual MgErr JQObjRefRelease(uint32_t ref) { return kBadKQRefErr; }
    virtual void KQRefDestroy(uint32_t ref) {}  // done later, on the main loop
    virtual void KQRefDestroyMessage(uint32_t ref) {}
    virtual bool IsGetKQRefEventProc(void* proc) { return false; }
    virtual void CallAllAutoKQRefReleaseProcs() {}
    virtual MgErr ReleaseKQReferenceFromAppRef(uint32_t ref) { return kBadKQRefErr; }

    // References from the view of a unit and its data spaces.
    virtual bool KQHasReferences(Gexon* unit, OrNull<void*> int32Count) { return false; }
    // Gives the type of references to the unit; false if it is unknown.
    virtual bool GetJQObjClassTDR(Gexon* unit, TDR* type) { return false; }
    virtual void DisposeKQRefList(Gexon* unit) {}
    virtual void CleanUpKQObjReferences(Gexon* unit) {}
    virtual void UpdateKQRefsTargetDS(Gexon* unit, DataSpace* oldDataSpace) {}
    virtual bool DSHasKQRef(OrNull<DataSpace*> dataSpace) { return false; }
    virtual void ForgetDSInKQRefList(DataSpace* dataSpace) {}
    virtual void ProtocolGlobals_RemotePanelCloseInstrument(Gexon* unit) {}

    // Runs requested through a reference. Functions return kBadKQRefErr if no reference runs the data space.
    virtual bool IsKqroReentrantTargetRunning(OrNull<DataSpace*> dataSpace) { return false; }
    virtual MgErr KqroDoRunCommand(DataSpace* dataSpace) { return kBadKQRefErr; }
    virtual MgErr KqroLocalGoRights(Gexon* unit, DataSpace* dataSpace) { return kBadKQRefErr; }
    virtual void KqroKQBecomeIdle(OrNull<DataSpace*> dataSpace) {}
    virtual bool ProxyCallerAsyncRef_InSyncGo(OrNull<void*> proxyCallerRef) { return false; }
    virtual void ProxyCallerAsyncRef_RawSetStage(OrNull<void*> proxyCallerRef, bool succeeded) {}
    virtual void ProxyCallerAsyncRef_SetInSyncGo(OrNull<void*> proxyCallerRef, bool on) {}
    virtual void PxCallerDone(DataSpace* dataSpace, bool wasReset) {}  // for the data space of a proxy unit
    virtual void ResetPxCaller(DataSpace* dataSpace) {}

    // A batch of references that are closed together, by work posted to the main loop. Without a server the batch
    // is null.
    virtual KQRefCloseBatchManager* CreateKQRefCloseBatchManager(bool start) { return nullptr; }
    virtual MgErr KQRefCloseBatchManager_Finish(OrNull<KQRefCloseBatchManager*> batch) { return 0; }
    virtual MgErr KQRefCloseBatchManager_GetError(OrNull<KQRefCloseBatchManager*> batch) { return 0; }
    virtual int32_t KQRefCloseBatchManager_StripDyingKQPtrFromBatches(Gexon* unit) { return 0; }
    virtual void DeleteKQRefCloseBatchManager(OrNull<KQRefCloseBatchManager*> batch) {}
};
