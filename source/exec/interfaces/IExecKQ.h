// What the execution code needs to know from program units, and small actions on them. It can't
// call units directly, since their folder lies in a higher layer. Any thread may ask about a unit
// that it keeps alive. Actions are for the main thread unless a comment says otherwise.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "config/KQFlags.h"
#include "context/KQTypes.h"
#include "core/lists/GenericList.h"
#include "files/paths/PathRef.h"
#include "types/core/descriptors/TDR.h"
#include <string>

class DSTM;
class FPObserver;
class ICallerCalleeListIter;
class IDebugger;
class IKQExecutionState;
class LinkObjWatcher;
class TMTypeList;

class IExecKQ {
public:
    // Names and place.
    virtual void FileName(const Gexon* unit, PStr name) { name[0] = 0; }
    virtual void DelimitedName(const Gexon* unit, PStr name) { name[0] = 0; }             // the whole qualified name, cut to fit
    virtual std::string QualifiedName(const Gexon* unit) { return {}; }                   // the whole qualified name, of any length
    virtual void GetKQDebugString(OrNull<const Gexon*> unit, PStr text) { text[0] = 0; }  // for messages; unit may be null
    virtual ConstPath GetKQPath(const Gexon* unit) { return nullptr; }
    virtual JQContext* GetKQContext(const Gexon* unit) { return nullptr; }
    virtual bool IsValidKQ(OrNull<const Gexon*> unit) { return false; }
    virtual bool IsKQAtPathLoading(OrNull<ConstPath> path, JQContext* context) { return false; }
    virtual Gexon* FindFromServerKQID(int32_t serverKQIDOrNone, OrNull<JQContext*> context) { return nullptr; }
    virtual uint32_t GetServerKQID(const Gexon* unit) { return 0; }

    // Kind and flags.
    virtual KQTypes KQType(const Gexon* unit) { return KQTypes(0); }
    virtual int16_t KQPriority(const Gexon* unit) { return 0; }
    virtual int32_t KQPrefEClass(const Gexon* unit) { return -1; }
    virtual KQPersistFlags1 GetFlags1(const Gexon* unit) { return KQPersistFlags1(); }
    virtual KQPersistFlags2 GetFlags2(const Gexon* unit) { return KQPersistFlags2(); }
    virtual KQFlags6 GetFlags6(const Gexon* unit) { return KQFlags6(); }
    virtual KQInstrState GetInstrState(OrNull<const Gexon*> unit) { return KQInstrState(); }
    virtual bool IsSystemKQ(const Gexon* unit) { return false; }
    virtual bool IsADialogResourceKQ(const Gexon* unit) { return false; }
    virtual bool RemoteClientPanel(const Gexon* unit) { return false; }  // a panel that only shows a unit running on another machine
    virtual bool HasClearIndMask(const Gexon* unit) { return false; }
    virtual bool IndicatorConstantsEnabled(const Gexon* unit) { return false; }
    virtual bool KQHasRemoteClients(const Gexon* unit) { return false; }
    virtual bool KQNeedsDSRecording(const Gexon* unit) { return false; }
    virtual bool MemberOfUDClass(const Gexon* unit) { return false; }

    // Health and execution.
    virtual IKQExecutionState* GetKQExecutionInterface(OrNull<Gexon*> unit) { return nullptr; }
    virtual DSHeader* GetDSHeader(OrNull<Gexon*> unit) { return nullptr; }  // header of the unit's data space; null if it has none
    virtual bool IsKQBad(Gexon* unit) { return false; }
    virtual bool IsKQPaused(OrNull<Gexon*> unit) { return false; }
    virtual bool HasBadSubKQLink(const Gexon* unit) { return false; }
    virtual void ChgKQState(Gexon* unit, bool bad) {}  // decides anew whether the unit can run
    virtual void SetKQWasActive(Gexon* unit, bool on) {}
    virtual void SetKQRerunConstProcMask(Gexon* unit, bool on) {}
    virtual void SetKQRerunConstProcMaskForAllCallers(Gexon* unit) {}
    virtual IDebugger* GetDebugger(Gexon* unit) { return nullptr; }

    // Clones: a reentrant unit has one for each place that calls it.
    virtual bool IsCloneKQ(const Gexon* unit) { return false; }
    virtual Gexon* RealKQ(Gexon* unit) { return unit; }  // the unit that a clone was made from; for other units, the unit itself
    virtual bool CloneListInstances(const Gexon* unit) { return false; }  // whether the unit has a pool of clones
    virtual Gexon* MyClnCaller(Gexon* unit) { return nullptr; }           // the unit that calls this clone at present, or null
    // Iterate over the clones that belong to the places where the caller calls units. Return null
    // at the end.
    virtual Gexon* FirstCalledClone(Gexon* caller) { return nullptr; }
    virtual Gexon* NextCalledClone(Gexon* clone) { return nullptr; }
    virtual void SetCloneCaller(Gexon* clone, Gexon* caller) {}        // sets the unit that calls a pooled clone at present
    virtual void PropagatePriority(Gexon* unit) {}                     // copies the priority to the unit's pooled clones
    virtual void PxCallerDone(DataSpace* dataSpace, bool wasReset) {}  // call when the run of a proxy unit has ended
    virtual void ResetPxCaller(DataSpace* dataSpace) {}

    // Types and data.
    virtual DSTM* GetDSTM(OrNull<const Gexon*> unit) { return nullptr; }
    virtual DSTM* GetDSTMSrc(const Gexon* unit) { return nullptr; }  // type map of a unit that is kept as source
    virtual uint32_t GetSrcAPIVersion(const Gexon* unit) { return 0; }
    virtual uint32_t GetObjAPIVersion(const Gexon* unit) { return 0; }
    virtual TMTypeList* GetConsolidatedObjTypes(const Gexon* unit) { return nullptr; }
    virtual TMTypeList* GetConsolidatedSrcTypes(Gexon* unit) { return nullptr; }
    virtual FPObserver* GetFPObservers(const Gexon* unit) { return nullptr; }
    virtual const TDR* GetCPTM(Gexon* unit) { return nullptr; }  // type of the connector pane
    virtual int32_t CPTMNumParams(Gexon* unit) { return 0; }     // number of terminals of the connector pane
    virtual int32_t CPTMParamDataSize(Gexon* unit, int32_t terminal) { return 0; }
    // The values that the unit keeps for its panel elements. The functions return null or an empty
    // type if there is no value for that element.
    virtual bool GetIsDSInSync(Gexon* unit) { return false; }  // whether these values match the present data space
    virtual void* GetOperateDataPtr(Gexon* unit, int32_t element) { return nullptr; }
    virtual TDR GetOpDataTDR(Gexon* unit, int32_t element) { return TDR(); }

    // Lifetime. A unit isn't removed while there are holds on it. Any thread may change the number
    // of holds.
    virtual int32_t SetPurgeability(Gexon* unit, bool purgeable) { return 0; }  // false adds a hold; returns the number of holds
    virtual bool IsPurgeable(Gexon* unit) { return false; }
    virtual void Close(Gexon* unit) {}

    // Callers and callees. The caller must dispose of an iterator that it receives; null when
    // memory is exhausted.
    virtual GenericList<Gexon*>* Callers(Gexon* unit) { return nullptr; }
    virtual GenericList<Gexon*>* Callees(Gexon* unit) { return nullptr; }
    virtual ICallerCalleeListIter* GetCallerListIter(Gexon* unit, bool skipDisabled) { return nullptr; }
    virtual ICallerCalleeListIter* GetCalleeListIter(Gexon* unit, bool skipDisabled) { return nullptr; }
    virtual LinkObjWatcher* GetLinkObjWatcherForKQ(OrNull<Gexon*> unit) { return nullptr; }
    virtual void DeleteLinkObjWatcher(OrNull<LinkObjWatcher*> watcher) {}
    // Call on the main thread; null if the unit no longer exists.
    virtual Gexon* WatchedKQ(OrNull<const LinkObjWatcher*> watcher) { return nullptr; }
};
// Whether units of this kind can run by themselves.
constexpr bool IsRunnableKQType(KQTypes kind)
{
    return kind == kStandardKQ || (kind >= kSubSystemKQ && kind <= kLadderKQ);
}

inline IExecKQ& ExecUnits() { return Component<IExecKQ>::Get(); }
