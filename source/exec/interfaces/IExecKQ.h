// What execution asks program units, which lie in a higher folder: facts, and small actions. Any thread may ask about a
// unit that it keeps alive; the actions are for the main thread unless a line says otherwise.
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
    virtual void DelimitedName(const Gexon* unit, PStr name) { name[0] = 0; }    // the whole qualified name
    virtual std::string QualifiedName(const Gexon* unit) { return {}; }          // the same, however long
    virtual void GetKQDebugString(OrNull<const Gexon*> unit, PStr text) { text[0] = 0; }  // for messages; of null, too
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
    virtual bool RemoteClientPanel(const Gexon* unit) { return false; }          // it only shows a unit that runs elsewhere
    virtual bool HasClearIndMask(const Gexon* unit) { return false; }
    virtual bool IndicatorConstantsEnabled(const Gexon* unit) { return false; }
    virtual bool KQHasRemoteClients(const Gexon* unit) { return false; }
    virtual bool KQNeedsDSRecording(const Gexon* unit) { return false; }
    virtual bool MemberOfUDClass(const Gexon* unit) { return false; }

    // Health and execution.
    virtual IKQExecutionState* GetKQExecutionInterface(OrNull<Gexon*> unit) { return nullptr; }
    virtual DSHeader* GetDSHeader(OrNull<Gexon*> unit) { return nullptr; }       // of its data space, if it has one
    virtual bool IsKQBad(Gexon* unit) { return false; }
    virtual bool IsKQPaused(OrNull<Gexon*> unit) { return false; }
    virtual bool HasBadSubKQLink(const Gexon* unit) { return false; }
    virtual void ChgKQState(Gexon* unit, bool bad) {}                            // computes whether it can run again
    virtual void SetKQWasActive(Gexon* unit, bool on) {}
    virtual void SetKQRerunConstProcMask(Gexon* unit, bool on) {}
    virtual void SetKQRerunConstProcMaskForAllCallers(Gexon* unit) {}
    virtual IDebugger* GetDebugger(Gexon* unit) { return nullptr; }

    // Clones: a reentrant unit has one for each place that calls it.
    virtual bool IsCloneKQ(const Gexon* unit) { return false; }
    virtual Gexon* RealKQ(Gexon* unit) { return unit; }                     // that a clone stands for; else the unit itself
    virtual bool CloneListInstances(const Gexon* unit) { return false; }         // whether it has a pool of them
    virtual Gexon* MyClnCaller(Gexon* unit) { return nullptr; }                  // who calls a clone now, if anybody
    // Those that the places of a unit have: the first, and the next one. Null: no more.
    virtual Gexon* FirstCalledClone(Gexon* caller) { return nullptr; }
    virtual Gexon* NextCalledClone(Gexon* clone) { return nullptr; }
    virtual void SetCloneCaller(Gexon* clone, Gexon* caller) {}             // who calls a clone of a pool now
    virtual void PropagatePriority(Gexon* unit) {}                               // to its pooled clones
    virtual void PxCallerDone(DataSpace* dataSpace, bool wasReset) {}                 // the run of a proxy unit is over
    virtual void ResetPxCaller(DataSpace* dataSpace) {}

    // Types and data.
    virtual DSTM* GetDSTM(OrNull<const Gexon*> unit) { return nullptr; }
    virtual DSTM* GetDSTMSrc(const Gexon* unit) { return nullptr; }              // of a unit that is kept as source
    virtual uint32_t GetSrcAPIVersion(const Gexon* unit) { return 0; }
    virtual uint32_t GetObjAPIVersion(const Gexon* unit) { return 0; }
    virtual TMTypeList* GetConsolidatedObjTypes(const Gexon* unit) { return nullptr; }
    virtual TMTypeList* GetConsolidatedSrcTypes(Gexon* unit) { return nullptr; }
    virtual FPObserver* GetFPObservers(const Gexon* unit) { return nullptr; }
    virtual const TDR* GetCPTM(Gexon* unit) { return nullptr; }                  // the connector pane
    virtual int32_t CPTMNumParams(Gexon* unit) { return 0; }                     // terminals of the connector pane
    virtual int32_t CPTMParamDataSize(Gexon* unit, int32_t terminal) { return 0; }
    // The values that the unit keeps for its panel elements. Null: it has none for that one.
    virtual bool GetIsDSInSync(Gexon* unit) { return false; }                    // they belong to this data space
    virtual void* GetOperateDataPtr(Gexon* unit, int32_t element) { return nullptr; }
    virtual TDR GetOpDataTDR(Gexon* unit, int32_t element) { return TDR(); }

    // Life. A unit with holds is not removed; any thread may change them.
    virtual int32_t SetPurgeability(Gexon* unit, bool purgeable) { return 0; }   // false: one hold more; the new count
    virtual bool IsPurgeable(Gexon* unit) { return false; }
    virtual void Close(Gexon* unit) {}

    // Neighbours. Who gets an iterator disposes of it; null without memory.
    virtual GenericList<Gexon*>* Callers(Gexon* unit) { return nullptr; }
    virtual GenericList<Gexon*>* Callees(Gexon* unit) { return nullptr; }
    virtual ICallerCalleeListIter* GetCallerListIter(Gexon* unit, bool skipDisabled) { return nullptr; }
    virtual ICallerCalleeListIter* GetCalleeListIter(Gexon* unit, bool skipDisabled) { return nullptr; }
    virtual LinkObjWatcher* GetLinkObjWatcherForKQ(OrNull<Gexon*> unit) { return nullptr; }
    virtual void DeleteLinkObjWatcher(OrNull<LinkObjWatcher*> watcher) {}
    virtual Gexon* WatchedKQ(OrNull<const LinkObjWatcher*> watcher) { return nullptr; }  // on the main thread; null: it is gone
};
// Whether units of that kind can run by themselves.
constexpr bool IsRunnableKQType(KQTypes kind)
{
    return kind == kStandardKQ || (kind >= kSubSystemKQ && kind <= kLadderKQ);
}

inline IExecKQ& ExecUnits() { return Component<IExecKQ>::Get(); }
