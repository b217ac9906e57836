// What execution, units and the linker tell or ask an editor. The engine has no editor: most methods keep the
// bodies given here, and the embedded editor overrides the few that make sense on a controller.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "components/IDebugger.h"
#include <string>

class ContextACL;
class TagDataTable;

// Changes the message about an error that stopped a unit.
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
    // Edits in progress, and how they look.
    virtual int32_t FinishTransaction(Gexon* unit) { return 0; }
    // heap selects windows of the unit: 2 is its panel, 3 means panel and diagram.
    virtual int32_t EmptyText(Gexon* unit, int32_t heap) { return 0; }
    virtual int32_t EmptySelection(Gexon* unit, int32_t heap) { return 0; }
    virtual int32_t ClearKQEdit(Gexon* unit, bool refresh, ClearedWhen when) { return 0; }
    virtual void HInvalPanel(Gexon* unit) {}
    virtual void FlushPendingAutoSaves(Gexon* unit) {}
    // kqDocMods says what has changed in the unit: a sum of masks from config/KQDocMods.h.
    virtual void KQDocMod(Gexon* unit, uint64_t kqDocMods, int32_t unused) {}
    virtual void SetTitles(Gexon* unit) {}
    virtual void RemoveHiliteKQ(Gexon* unit) {}
    virtual void UpdateVisibleKQFlag() {}  // Main thread. Brings kKQVisible up to date for code that reads it.
    virtual void PostBuildKQHierEvt() {}
    virtual int32_t CheckEmptyTestSet() { return 0; }

    // Whether a unit can run.
    virtual int32_t GetKQCompileNeeded(Gexon* unit) { return 0; }
    virtual void SetKQCompileNeeded(Gexon* unit, int32_t unused) {}
    virtual int32_t TypePropNeeded(Gexon* unit) { return 0; }
    virtual void ForceCompile(Gexon* unit) {}
    virtual int32_t PrepareForRun(Gexon* unit) { return 0; }
    virtual int32_t OnRunningKQ(Gexon* unit) { return 1; }
    // Whether a thread with the given filter may run elements of a data space that has the filter ofDataSpace.
    virtual bool IsAcceptableFilterVal(uint32_t ofDataSpace, uint32_t filter) { return ofDataSpace == filter; }
    virtual int32_t HasCtrlErr(Gexon* unit) { return 0; }
    virtual int32_t HasIndErr(Gexon* unit) { return 0; }
    virtual void ShowErrsForBadKQ(Gexon* unit) {}
    virtual void KQExecStateIsChanging(Gexon* unit, KQExecState state) {}
    // Reports an error that stopped a unit. The modifier may change the text.
    virtual void KQErrorNotify(Gexon* unit, DataSpace* dataSpace, OrNull<Gexon*> called, int32_t unused, MgErr err,
                               OrNull<IKQErrorNotifyModifyString*> modifier) {}

    // Panels.
    virtual DataSpace* CurrentDS(Gexon* unit) { return nullptr; }
    void FPHeapOpValueUpdate(Gexon* unit, bool force) { FPHeapOpValueUpdatePrivateCore(unit, -1, force); }
    // elementOrAll: -1 for all elements. Without `force` only elements with a new value are updated.
    virtual void FPHeapOpValueUpdatePrivateCore(Gexon* unit, int32_t elementOrAll, Bool32 force) {}
    virtual void OpValueChange(DataSpace* dataSpace, int32_t elementOrAll) {}
    virtual void ClearIndicators(Gexon* unit) {}
    virtual void UpdateReservingCloneFP(Gexon* unit) {}
    virtual bool ResetKQForOpenFPCompleteIfNecessary(DSHeader* header) { return false; }  // returns true if the unit's run ends
    virtual void* DSFPHeap(DSHeader* header) { return nullptr; }                  // the panel's heap, for HeapUIDToObjID and ResetXScale
    virtual bool IsBoolTracking(DSHeader* header, int32_t uid) { return false; }  // true while a person holds the switch
    virtual int32_t HeapUIDToObjID(OrNull<void*> heap, int32_t uid) { return 0; }
    virtual MgErr ResetXScale(OrNull<void*> heap, int32_t objectOrNone) { return 0; }  // for charts
    virtual void GetFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element, uint32_t* setInOut, uint32_t* clearInOut) {}
    virtual void SetDataSpaceWindowStatus(DataSpace* dataSpace, Bool32 isOpen) {}
    virtual void ExecuteUpdateDCOFromExecData(void* remoteKQMethod, void* remoteKQObj) {}
    virtual void SubKQFinishFPLoggingService(DSHeader* header, QElement* clump) {}
    virtual int32_t GetStateButton(int32_t unused, int32_t unused2) { return 0; }

    // Waiting.
    virtual void WaitReset(Gexon* unit) {}  // returns when no data space is being reset
    virtual void LoadWaitResetDlg() {}
    virtual void UnloadWaitResetDlg() {}
    virtual int32_t StillBusy(Bool32 busy, int32_t unused) { return 0; }

    // The error list.
    virtual void DeferErrWinUpdates() {}
    virtual void ResumeErrWinUpdates() {}
    virtual int32_t UpdateErrWin(OrNull<Gexon*> unit) { return 0; }
    virtual int32_t ErrWinIsShowing() { return 0; }
    // Show a message to a person. `kind` is 53, for a Pascal string. x and y are the message's distances in
    // pixels from the left and from the top; 32767 means anywhere.
    virtual int32_t OneButtonAlert(int32_t kind, ConstPStr text, OrNull<ConstPStr> button, int32_t x, int32_t y, OrNull<ConstPStr> help)
    {
        return 0;
    }
    // Returns the number of the chosen button, or 0 if no person could be asked.
    virtual int32_t TwoButtonAlert(int32_t kind, ConstPStr text, OrNull<ConstPStr> first, OrNull<ConstPStr> second,
                                   int32_t defaultButtonNumber, int32_t x, int32_t y)
    {
        return 0;
    }

    virtual void ClearDBGFlagsForDiagSkipNodes(Gexon* unit, int32_t unused) {}
    // Makes a debugger, which the caller owns. Returns null if nothing can debug the unit, or if memory runs out.
    // In the latter case it throws std::bad_alloc if throwOnNoMemory is set.
    virtual IDebugger* CreateDebugger(Gexon* unit, JQContext* context, bool local, bool throwOnNoMemory) { return nullptr; }

    // Contexts
    virtual ContextACL* CreateContextConfigDefaultACL() { return nullptr; }
    virtual void AddACLHostForContextConfig(ConstPStr host, ContextACL* list) {}
    virtual void DisposeACL(ContextACL* list) {}
};
