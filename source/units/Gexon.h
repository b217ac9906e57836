// A program unit: one compiled diagram as it lies in memory, with its types, flags, links and clones, and the record of
// its execution.
//
// Everybody holds units raw. They are made by KQFactory, NewKQCore or CreateClone, and end only in DeleteKQObject, in a
// close operation. The main thread makes, changes and ends them; the execution state and the reserved count change
// under the reservation lock. Another thread keeps a unit alive by SetPurgeability(false), or by running in its data
// space. Only the main thread may ask IsValidKQ.
#pragma once
#include "components/IGexon.h"
#include "config/KQFlags.h"
#include "context/KQTypes.h"
#include "core/JQGuid.h"
#include "core/Types.h"
#include "core/lists/GenericList.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/PublishedOnce.h"
#include "exec/units/KQExecutionInterface.h"
#include "components/Forward.h"
#include "linker/graph/LinkIdentity.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/saved/TMTypeList.h"
#include "units/KQDisposal.h"
#include "units/interfaces/FPDCODataInterface.h"
#include "units/instances/InstanceKQTable.h"
#include "units/ServerKQID.h"
#include <atomic>
#include <memory>

class CloneNumbers;
class ClonePool;
class ControlKQ;
class DSTM;
class DebugStream;
class FPObserver;
class IDebugger;
class LinkRef;
class LoadInstrumentSource;
class PxCallerKQ;
class StandardKQ;
class TagDataTable;
struct GexonData;
struct KQNameMap;

// The kinds with a diagram of their own: they are debugged, compared and inlined.
constexpr bool IsStandardFamily(KQTypes kind) { return kKQsWithDiagram.Has(kind); }

// What a unit knows of the units that are stored in its file.
struct InstanceRecord {
    InstanceKQTable table;
    int32_t numPatchedInstanceKQs = 0;  // references of instances to this unit as their owner
};

// The formats in which it was saved.
struct VersionRecord {
    uint32_t saved = 0;         // of the source
    uint32_t editor = 0;
    uint32_t object = 0;        // that wrote the compiled code
    uint32_t objectEditor = 0;
};

// See GetKQSignature.
struct SignatureRecord {
    JQGuidType plain = gNullJQGuid;
    JQGuidType kind1 = gNullJQGuid;
    JQGuidType kind2 = gNullJQGuid;
    JQGuidType kind6 = gNullJQGuid;
};

// Its place among the units of its context (TestSet.cpp).
struct TestSetRecord {
    Gexon* next = nullptr;
    Gexon* previous = nullptr;
    uint64_t place = 0;
    uint32_t insertion = 0;
};

// What a clone is. Originals have none of it.
struct CloneRecord {
    Gexon* original = nullptr;
    Gexon* caller = nullptr;  // the unit that calls it now
    int32_t number = 0;
    // Among those that the caller's places have; null: no place has it.
    Gexon *listedBy = nullptr, *next = nullptr, *previous = nullptr;
};

// What a probe looks at.
struct ProbeRecord {
    DataSpace* dataSpace = nullptr;  // null: the unit is no probe
    int32_t clump = 0;
    int32_t signal = 0;
    Gexon* next = nullptr;           // of those that the header of a probed unit lists
};

// The references by which clients know a unit.
struct ClientRefRecord {
    std::unique_ptr<GenericList<uint32_t>> list;  // to an original. Under gKQRefMutex
    int32_t uncounted = 0;  // of those, the ones that don't keep it
    uint32_t own = 0;       // 0: none yet
    uint32_t served = 0;    // through which the server works on it; 0: it doesn't
    bool keepIt = false;    // one of the holds
    std::unique_ptr<GenericList<uint32_t>> toObjects;  // to controls and others in it. Under gKQRefMutex, too
};

// Which of a unit's errors count. Below: of references that are being loaded.
enum KQErrorsAsked : int32_t { kAllKQErrors = 0, kNotOfRefsBelow = 1, kNotOfRefsNorLibrary = 2 };
class Gexon {
public:
    // Both throw JQExcept or std::bad_alloc. A clone begins with what its original has in common with it; it has no link
    // object, title and auxiliary handle until it gets its own.
    Gexon(KQTypes kind, const LinkIdentity& identity);
    Gexon(const Gexon& original, const LinkIdentity& identity);
    virtual ~Gexon();
    Gexon& operator=(const Gexon&) = delete;

    // -- What differs by kind
    virtual int32_t GetDiagType() const { return 27; }  // the class number of its diagram
    // Null: there is none, or it failed and has been disposed of.
    virtual Gexon* CreateClone(const LinkIdentity& identity, int32_t cloneNumber);
    virtual MgErr CloneKQInit(Gexon* original, int32_t cloneNumber);
    virtual void CloneKQUninit();
    virtual bool IsStandardKQ() const { return false; }
    virtual bool IsControlKQ() const { return false; }
    virtual bool IsMethodKQ() const { return false; }
    virtual bool IsFacadeKQ() const { return false; }
    virtual bool IsStatechartKQ() const { return false; }
    virtual bool IsLadderKQ() const { return false; }
    virtual MgErr LoadClassSpecificResources(LoadInstrumentSource* source, int32_t id) { return kNoErr; }
    virtual IDebugger* GetDebugger();  // made by the first call; null: nothing debugs it

    // -- Identity and kind
    KQTypes Kind() const { return m_execution.kqType; }
    bool IsClone() const { return bool(m_flags3 & kKQClone); }
    Gexon* GetOriginal() { return IsClone() ? m_clone.original : this; }
    const Gexon* GetOriginal() const { return const_cast<Gexon*>(this)->GetOriginal(); }
    JQContext* GetContext() const { return m_identity.GetContext(); }
    bool IsReentrant() const { return bool(m_persistFlags1 & kKQAnyReentrant); }
    bool HasPersist2Bit27() const { return bool(m_persistFlags2 & kKQClassPrivateData); }

    // -- Library
    bool IsInLibrary() const;
    bool IsClassMember() const;

    // -- Units stored in the file of an owner
    LinkObj* GetOwnerLink() const { return m_ownerLink; }
    bool HasInstanceOwner() const { return m_ownerLink != nullptr; }
    bool IsEmbedded() const { return bool(m_persistFlags2 & kKQEmbedded); }
    bool IsEmbeddedInstance() const;

    // -- Types
    TDR& GetCPTM() { return m_cpTM; }  // the connector pane
    void SetCPTM(const TDR& typeOrNone) { m_cpTM = typeOrNone; }
    TDR& GetSecondaryTD() { return m_secondaryTD; }
    // Bits of CompareInterface: 0 equal, -1 no comparison was possible.
    int32_t CompareInterface(LinkRef* member, OrNull<void*> errList, OrNull<void*> reply);  // errList, reply: both or neither
    int32_t CheckDynamicDispatchInterface(OrNull<void*> errList, OrNull<void*> reply);  // 0: it may. errList, reply: both or neither

    void SetLoadSource(LoadInstrumentSource* source) { m_loadSource = source; }
    void ClearLoadSource() { m_loadSource = nullptr; }

    // -- Callers and callees (CallerCalleeIter.h walks them). Positions: kListEnd appends.
    int32_t CallerIndex(Gexon* unit) const { return m_callers.Find(unit); }
    int32_t CalleeIndex(Gexon* unit) const { return m_callees.Find(unit); }
    int32_t RemoveCaller(Gexon* unit) { return m_callers.Remove(unit); }  // 1: it was one
    int32_t RemoveCallee(Gexon* unit) { return m_callees.Remove(unit); }
    MgErr InsertCaller(Gexon* unit, ListPosition positionOrEnd) { return m_callers.Insert(unit, positionOrEnd); }
    MgErr InsertCallee(Gexon* unit, ListPosition positionOrEnd) { return m_callees.Insert(unit, positionOrEnd); }

    // -- Health (KQHealth.cpp)
    bool IsBad(KQErrorsAsked mode = kAllKQErrors);
    void SetExecState(KQExecState state, bool notify);
    bool CheckTargetSupport();     // whether it may be debugged on its target
    void ValidateCodeGenFlags();
    // fieldIndex: from 0 to 6.
    uint32_t GetCodeGenField(int32_t fieldIndex) const { return m_codeGenFlags >> 2 * fieldIndex & 3; }
    void SetCodeGenField(int32_t fieldIndex, uint32_t twoBits);
    bool CanInline(OrNull<std::vector<int32_t>*> refusals);
    bool NeedsDSRecording();
    bool MayPatchNow();
    MgErr RenameControlTypedef();
    bool ComputeOverrideError(Bool32 asksAPIs);
    void UpdateOverrideErrorBit(Bool32 asksAPIs);

    // -- Holds and removal (KQDisposal.cpp)
    int32_t SetPurgeability(bool purgeable);  // false: one hold more. Any thread. Gives the new count
    bool IsPurgeable();
    void Close(PurgeMode mode);               // soon, on the main thread
    // These three answer whether the unit is gone. Inside a close operation it may go later.
    bool Purge(Bool32 direct, int32_t unused);
    bool MarkAndPurge(Bool32 direct, int32_t unused);
    bool PhasedCloseDisconnectResetAndRemove(int32_t request);
    bool HasClones() const;

    // -- Types and versions
    TMTypeList m_srcTypes;
    TMTypeList* m_objTypes = &m_srcTypes;  // of the compiled code; its own only while "sourceOnlyEnabled" is on
    VersionRecord m_versions;

    // -- Identity and flags
    LinkIdentity m_identity;
    KQPersistFlags1 m_persistFlags1;       // these two are saved
    KQPersistFlags2 m_persistFlags2;
    KQFlags3 m_flags3;
    KQFlags4 m_flags4;
    KQFlags5 m_flags5;
    KQFlags6 m_flags6;
    uint32_t m_codeGenFlags = 0x1000;
    KQInstrState m_instrState;
    int16_t m_priority = 0;
    int32_t m_prefExecSystem = 0;          // a class; -1: the caller's
    SignatureRecord m_signatures;
    uint16_t m_option16 = 0;               // of its file's header
    uint32_t m_modDate = 0;                // of its file
    uint32_t m_hostWords[2] = {};          // what the development host gave with it, and asks for again

    // -- What belongs to it
    FPDCODataInterface m_fpData;           // the values of its terminals and panel objects
    AutoDSHandle<UHandle> m_auxiliary;
    uint64_t m_docMods = 0;                // a bit for each kind of change that an editor made
    AutoDSHandle<LStrHandle> m_title;
    TagDataTable* m_tagData = nullptr;     // a clone's is its original's, as are the type maps
    DSTM* m_dstm = nullptr;                // of the data space
    DSTM* m_dstmSrc = nullptr;
    DataSpace* m_srcDataBlock = nullptr;   // the second one of source-only mode
    TDR m_cpTM;
    TDR m_secondaryTD;
    PublishedOnce<IDebugger> m_debugger;
    InstanceRecord m_instances;
    ServerKQID m_serverKQID;
    GexonData* m_profile = nullptr;

    // -- Neighbours
    LoadInstrumentSource* m_loadSource = nullptr;  // while it is open
    GenericList<Gexon*> m_callers;
    GenericList<Gexon*> m_callees;
    TestSetRecord m_testSet;
    LinkObj* m_linkObj = nullptr;          // a KQLinkObj
    LinkObj* m_library = nullptr;          // null: it is in none
    LinkObj* m_ownerLink = nullptr;
    uint8_t m_deferLibraryCheck = 0;

    // -- Clones
    std::unique_ptr<GenericList<Gexon*>> m_clones;
    std::unique_ptr<GenericList<KQNameMap*>> m_nameMap;
    std::unique_ptr<CloneNumbers> m_cloneNumbers;  // null: they have still to be counted
    Gexon* m_calledClones = nullptr;               // the first of those that its places have
    bool m_reservationLapsed = false;      // it is free, but stays reserved: see KQReservation
    ClonePool* m_clonePool = nullptr;      // goes with the data space
    CloneRecord m_clone;

    // -- Clients
    std::atomic<int32_t> m_holdCount = 0;
    ProbeRecord m_probe;
    ClientRefRecord m_clientRefs;
    FPObserver* m_fpObservers = nullptr;
    std::atomic<int32_t> m_remoteViewers = 0;  // panel clients and debuggers that have it, or a clone of it, whether they see its panel or not

    KQExecutionInterface m_execution;

private:
    void MoveTypesToContext();
};

// Null: no such unit.
Gexon* FindKQByName(const QualifiedName& name, OrNull<const JQContext*> context);
Gexon* FindKQByIdentity(const LinkIdentity& identity);
Gexon* FindOriginalKQByIdentity(const LinkIdentity& identity);  // looks further, and gives the original of a clone
Gexon* FindKQFromServerKQID(int32_t serverKQIDOrNone, OrNull<JQContext*> context);
OUTSIDE_API bool IsKQLinkObjPersist2Bit27(OrNull<LinkObj*> object);

// Kinds 0, 1, 2 and 6; 3 to 5 mean 0.
// kind: which of a unit's signatures. 0: its own. 1: its second one. 2: its run-time signature. 6: that of its code, for who inlines it.
JQGuidType GetKQSignature(const Gexon* unit, int32_t kind);
void UnsafeSetKQSignature(Gexon* unit, const JQGuidType& value, int32_t kind);

// [KQ "name" (0x...)]; null has an empty name.
DebugStream& DbgStreamPrintKQ(DebugStream& stream, OrNull<const Gexon*> unit);
inline DebugStream& operator<<(DebugStream& stream, OrNull<const Gexon*> unit) { return DbgStreamPrintKQ(stream, unit); }
std::string GetKQDebugString(OrNull<const Gexon*> unit);
