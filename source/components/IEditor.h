// What execution, units and the linker tell an editor, or ask it. The engine has none: the answers here stay
// for most calls, and the embedded editor overrides the few that mean something on a controller.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "components/IDebugger.h"
#include <string>

// Where an alert is shown, in pixels from the left or from above. 32767: anywhere.
using AlertPlace = int32_t;

class ContextACL;
class TagDataTable;

// Changes the text about an error that stopped a unit.
class IKQErrorNotifyModifyString {
public:
    virtual void ModifyString(std::string* textInOut) = 0;
    virtual void ModifyString(PStr textInOut) = 0;
    virtual void Delete() = 0;

protected:
    ~IKQErrorNotifyModifyString() = default;
};

enum ClearedWhen : int32_t { kClearedForCalls, kClearedAtClose };

class IEditor {
public:
    // Edits in progress and what they look like.
    virtual int32_t FinishTransaction(Gexon* unit) { return 0; }
    // heap: which of the unit's windows: 2 its panel, 3 the diagram, too.
    virtual int32_t EmptyText(Gexon* unit, int32_t heap) { return 0; }
    virtual int32_t EmptySelection(Gexon* unit, int32_t heap) { return 0; }
    virtual int32_t ClearKQEdit(Gexon* unit, bool refresh, ClearedWhen when) { return 0; }
    virtual void HInvalPanel(Gexon* unit) {}
    virtual void FlushPendingAutoSaves(Gexon* unit) {}
    // kqDocMods: what has changed in the unit: masks of config/KQDocMods.h, added up.
    virtual void KQDocMod(Gexon* unit, uint64_t kqDocMods, int32_t unused) {}
    virtual void SetTitles(Gexon* unit) {}
    virtual void RemoveHiliteKQ(Gexon* unit) {}
    virtual void UpdateVisibleKQFlag() {}  // main thread. Who looks at kKQVisible finds it as it is now
    virtual void PostBuildKQHierEvt() {}
    virtual int32_t CheckEmptyTestSet() { return 0; }

    // Whether a unit can run.
    virtual int32_t GetKQCompileNeeded(Gexon* unit) { return 0; }
    virtual void SetKQCompileNeeded(Gexon* unit, int32_t unused) {}
    virtual int32_t TypePropNeeded(Gexon* unit) { return 0; }
    virtual void ForceCompile(Gexon* unit) {}
    virtual int32_t PrepareForRun(Gexon* unit) { return 0; }
    virtual int32_t OnRunningKQ(Gexon* unit) { return 1; }
    // Whether a thread with that filter may run elements of a data space with that value.
    virtual bool IsAcceptableFilterVal(ClumpFilter ofDataSpace, ClumpFilter filter) { return ofDataSpace == filter; }
    virtual int32_t HasCtrlErr(Gexon* unit) { return 0; }
    virtual int32_t HasIndErr(Gexon* unit) { return 0; }
    virtual void ShowErrsForBadKQ(Gexon* unit) {}
    virtual void KQExecStateIsChanging(Gexon* unit, KQExecState state) {}
    // Tells of an error that stopped a unit. The modifier may be null; it may change the text.
    virtual void KQErrorNotify(Gexon* unit, DataSpace* dataSpace, OrNull<Gexon*> called, int32_t unused, MgErr err,
                               OrNull<IKQErrorNotifyModifyString*> modifier) {}

    // Panels.
    virtual DataSpace* CurrentDS(Gexon* unit) { return nullptr; }
    void FPHeapOpValueUpdate(Gexon* unit, bool force) { FPHeapOpValueUpdatePrivateCore(unit, -1, force); }
    virtual void FPHeapOpValueUpdatePrivateCore(Gexon* unit, int32_t elementOrAll, Bool32 force) {}  // -1: of all; without force those that have a new value
    virtual void OpValueChange(DataSpace* dataSpace, int32_t elementOrAll) {}
    virtual void ClearIndicators(Gexon* unit) {}
    virtual void UpdateReservingCloneFP(Gexon* unit) {}
    virtual bool ResetKQForOpenFPCompleteIfNecessary(DSHeader* header) { return false; }  // true: its run ends
    virtual void* DSFPHeap(DSHeader* header) { return nullptr; }                  // of the panel, for the next two
    virtual bool IsBoolTracking(DSHeader* header, int32_t uid) { return false; }  // a person holds the switch
    virtual int32_t HeapUIDToObjID(OrNull<void*> heap, int32_t uid) { return 0; }
    virtual MgErr ResetXScale(OrNull<void*> heap, int32_t objectOrNone) { return 0; }  // of a chart
    virtual void GetFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element, uint32_t* setInOut, uint32_t* clearInOut) {}
    virtual void SetDataSpaceWindowStatus(DataSpace* dataSpace, Bool32 isOpen) {}
    virtual void ExecuteUpdateDCOFromExecData(void* remoteKQMethod, void* remoteKQObj) {}
    virtual void SubKQFinishFPLoggingService(DSHeader* header, QElement* clump) {}
    virtual int32_t GetStateButton(int32_t unused, int32_t unused2) { return 0; }

    // Waiting.
    virtual void WaitReset(Gexon* unit) {}  // until no data space is being reset
    virtual void LoadWaitResetDlg() {}
    virtual void UnloadWaitResetDlg() {}
    virtual int32_t StillBusy(Bool32 busy, int32_t unused) { return 0; }

    // The error list.
    virtual void DeferErrWinUpdates() {}
    virtual void ResumeErrWinUpdates() {}
    virtual int32_t UpdateErrWin(OrNull<Gexon*> unit) { return 0; }
    virtual int32_t ErrWinIsShowing() { return 0; }
    virtual int32_t OneButtonAlert(TextPointerKind kind, ConstPStr text, OrNull<ConstPStr> button, AlertPlace x, AlertPlace y, OrNull<ConstPStr> help)
    {
        return 0;
    }
    // The number of the button chosen; 0: nobody was asked.
    virtual int32_t TwoButtonAlert(TextPointerKind kind, ConstPStr text, OrNull<ConstPStr> first, OrNull<ConstPStr> second,
                                   int32_t defaultButtonNumber, AlertPlace x, AlertPlace y)
    {
        return 0;
    }

    virtual void ClearDBGFlagsForDiagSkipNodes(Gexon* unit, int32_t unused) {}
    // The caller's. Null where nothing debugs, or there is no memory; throwOnNoMemory throws std::bad_alloc then.
    virtual IDebugger* CreateDebugger(Gexon* unit, JQContext* context, bool local, bool throwOnNoMemory) { return nullptr; }

    // Contexts
    virtual ContextACL* CreateContextConfigDefaultACL() { return nullptr; }
    virtual void AddACLHostForContextConfig(ConstPStr host, ContextACL* list) {}
    virtual void DisposeACL(ContextACL* list) {}
};
