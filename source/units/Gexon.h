// A program unit: one compiled diagram in memory, with its types, flags, links and clones, and the record of its
// execution.
//
// Units are held by plain pointers. KQFactory, NewKQCore and CreateClone make them; only DeleteKQObject deletes them,
// in a close operation. The main thread makes, changes and deletes units; the execution state and the reserved count
// change under the reservation lock. Another thread keeps a unit alive by SetPurgeability(false), or by running in its
// data space. Only the main thread may call IsValidKQ.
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
#include <array>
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

// The kinds of units with a diagram of their own. Such units can be debugged, compared and inlined.
constexpr bool IsStandardFamily(KQTypes kind) { return kKQsWithDiagram.Has(kind); }

// What an owner knows of the units that are stored in its file.
struct InstanceRecord {
    InstanceKQTable table;
    int32_t numPatchedInstanceKQs = 0;  // references by which instances name this unit as their owner
};

// The versions of the formats in which the unit was saved.
struct VersionRecord {
    uint32_t saved = 0;         // of the source
    uint32_t editor = 0;
    uint32_t object = 0;        // of the program that wrote the compiled code
    uint32_t objectEditor = 0;
};

// The unit's signatures, as GetKQSignature returns them.
struct SignatureRecord {
    JQGuidType plain = gNullJQGuid;
    JQGuidType kind1 = gNullJQGuid;
    JQGuidType kind2 = gNullJQGuid;
    JQGuidType kind6 = gNullJQGuid;
};

// The unit's place in the test set of its context (TestSet.cpp).
struct TestSetRecord {
    Gexon* next = nullptr;
    Gexon* previous = nullptr;
    uint64_t place = 0;
    uint32_t insertion = 0;
};

// What only clones have; it stays empty in an original.
struct CloneRecord {
    Gexon* original = nullptr;
    Gexon* caller = nullptr;  // the unit that calls the clone now
    int32_t number = 0;
    // Links in the caller's list of called clones. `listedBy` is null if no call place has this clone.
    Gexon *listedBy = nullptr, *next = nullptr, *previous = nullptr;
};

// What a probe observes.
struct ProbeRecord {
    DataSpace* dataSpace = nullptr;  // null: the unit is no probe
    int32_t clump = 0;
    int32_t signal = 0;
    Gexon* next = nullptr;           // next in the list of probes that the probed unit's header keeps
};

// The references by which clients know a unit.
struct ClientRefRecord {
    std::unique_ptr<GenericList<uint32_t>> list;  // references to an original; guarded by gKQRefMutex
    int32_t uncounted = 0;  // how many references in the list don't keep the unit in memory
    uint32_t own = 0;       // the unit's own reference; 0: none yet
    uint32_t served = 0;    // the reference through which the server is working on the unit now; 0: none
    bool keepIt = false;    // a client asked to keep the unit in memory, which counts as one hold
    // References to controls and other objects in the unit; guarded by gKQRefMutex.
    std::unique_ptr<GenericList<uint32_t>> toObjects;
};

// Which errors IsBad counts. kNotOfRefsBelow ignores errors of the objects that the unit uses (kKQBadBelow).
// kNotOfRefsNorLibrary also ignores that the library doesn't know the unit.
enum KQErrorsAsked : int32_t { kAllKQErrors = 0, kNotOfRefsBelow = 1, kNotOfRefsNorLibrary = 2 };
class Gexon {
public:
    // Both constructors throw JQExcept or std::bad_alloc. A clone starts with all that it shares with its original; it
    // has no link object, title or auxiliary handle until it gets its own.
    Gexon(KQTypes kind, const LinkIdentity& identity);
    Gexon(const Gexon& original, const LinkIdentity& identity);
    virtual ~Gexon();
    Gexon& operator=(const Gexon&) = delete;

    // -- What differs by kind
    virtual int32_t GetDiagType() const { return 27; }  // the class number of its diagram
    // Returns null if units of this kind can't be cloned, or if cloning failed; the failed clone is deleted.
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
    virtual IDebugger* GetDebugger();  // made by the first call; null if nothing debugs the unit

    // -- Identity and kind
    KQTypes Kind() const { return m_execution.kqType; }
    bool IsClone() const { return bool(m_flags3 & kKQClone); }
    Gexon* GetOriginal() { return IsClone() ? m_clone.original : this; }
    const Gexon* GetOriginal() const { return const_cast<Gexon*>(this)->GetOriginal(); }
    std::string FileName() const { return GetOriginal()->m_identity.FileName(); }  // for people: a clone's own name is a number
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
    // Compares the unit's interface with that of a class member. Returns 0 if they are equal, -1 if they couldn't be
    // compared, or else bits that say what differs. Pass errList and reply both, or neither.
    int32_t CompareInterface(LinkRef* member, OrNull<void*> errList, OrNull<void*> reply);
    // Returns 0 if the unit's interface allows dynamic dispatch. Pass errList and reply both, or neither.
    int32_t CheckDynamicDispatchInterface(OrNull<void*> errList, OrNull<void*> reply);

    void SetLoadSource(LoadInstrumentSource* source) { m_loadSource = source; }
    void ClearLoadSource() { m_loadSource = nullptr; }

    // -- Callers and callees (CallerCalleeIter.h walks them). The position kListEnd appends.
    int32_t CallerIndex(Gexon* unit) const { return m_callers.Find(unit); }
    int32_t CalleeIndex(Gexon* unit) const { return m_callees.Find(unit); }
    int32_t RemoveCaller(Gexon* unit) { return m_callers.Remove(unit); }  // returns 1 if the unit was a caller
    int32_t RemoveCallee(Gexon* unit) { return m_callees.Remove(unit); }
    MgErr InsertCaller(Gexon* unit, ListPosition positionOrEnd) { return m_callers.Insert(unit, positionOrEnd); }
    MgErr InsertCallee(Gexon* unit, ListPosition positionOrEnd) { return m_callees.Insert(unit, positionOrEnd); }

    // -- Health (KQHealth.cpp)
    bool IsBad(KQErrorsAsked mode = kAllKQErrors);
    void SetExecState(KQExecState state, bool notify);
    bool CheckTargetSupport();     // whether the unit may be debugged on its target
    void ValidateCodeGenFlags();
    // `fieldIndex` is 0 to 6.
    uint32_t GetCodeGenField(int32_t fieldIndex) const { return m_codeGenFlags >> 2 * fieldIndex & 3; }
    void SetCodeGenField(int32_t fieldIndex, uint32_t twoBits);
    bool CanInline(OrNull<std::vector<int32_t>*> refusals);
    bool NeedsDSRecording();
    bool MayPatchNow();
    MgErr RenameControlTypedef();
    bool ComputeOverrideError(Bool32 asksAPIs);
    void UpdateOverrideErrorBit(Bool32 asksAPIs);

    // -- Holds and removal (KQDisposal.cpp)
    int32_t SetPurgeability(bool purgeable);  // false adds a hold, true removes one; returns the new count; any thread
    bool IsPurgeable();
    void Close(PurgeMode mode);               // posts the closing to the main thread
    // These three return whether the unit has been deleted. Inside a close operation it may be deleted later.
    bool Purge(Bool32 direct, int32_t unused);
    bool MarkAndPurge(Bool32 direct, int32_t unused);
    bool PhasedCloseDisconnectResetAndRemove(int32_t request);
    bool HasClones() const;

    // -- Types and versions
    TMTypeList m_srcTypes;
    // Types of the compiled code. A separate list only while "sourceOnlyEnabled" is on.
    TMTypeList* m_objTypes = &m_srcTypes;
    VersionRecord m_versions;

    // -- Identity and flags
    LinkIdentity m_identity;
    KQPersistFlags1 m_persistFlags1;       // both persist flags are saved with the unit
    KQPersistFlags2 m_persistFlags2;
    KQFlags3 m_flags3;
    KQFlags4 m_flags4;
    KQFlags5 m_flags5;
    KQFlags6 m_flags6;
    uint32_t m_codeGenFlags = 0x1000;
    KQInstrState m_instrState;
    int16_t m_priority = 0;
    int32_t m_prefExecSystem = 0;          // an execution system; -1: the caller's
    SignatureRecord m_signatures;
    uint16_t m_option16 = 0;               // from the header of the unit's file
    uint32_t m_modDate = 0;                // of the unit's file
    uint32_t m_hostWords[2] = {};          // sent by the development host with the unit; the host reads them back

    // -- What belongs to it
    FPDCODataInterface m_fpData;           // the values of its terminals and panel objects
    AutoDSHandle<UHandle> m_auxiliary;
    uint64_t m_docMods = 0;                // one bit for each kind of change made in an editor
    AutoDSHandle<LStrHandle> m_title;
    TagDataTable* m_tagData = nullptr;     // clones share it with their original, as they do the type maps
    DSTM* m_dstm = nullptr;                // type map of the data space
    DSTM* m_dstmSrc = nullptr;             // type map of m_srcDataBlock, and null like it
    DataSpace* m_srcDataBlock = nullptr;   // a second data space, which only editors make: always null here
    TDR m_cpTM;
    TDR m_secondaryTD;
    PublishedOnce<IDebugger> m_debugger;
    InstanceRecord m_instances;
    ServerKQID m_serverKQID;
    GexonData* m_profile = nullptr;

    // -- Neighbours
    LoadInstrumentSource* m_loadSource = nullptr;  // null unless the source is open
    GenericList<Gexon*> m_callers;
    GenericList<Gexon*> m_callees;
    TestSetRecord m_testSet;
    LinkObj* m_linkObj = nullptr;          // a KQLinkObj
    LinkObj* m_library = nullptr;          // null: the unit is in no library
    LinkObj* m_ownerLink = nullptr;
    uint8_t m_deferLibraryCheck = 0;

    // -- Clones
    std::unique_ptr<GenericList<Gexon*>> m_clones;
    std::unique_ptr<GenericList<KQNameMap*>> m_nameMap;
    std::unique_ptr<CloneNumbers> m_cloneNumbers;  // null until the numbers have been counted
    Gexon* m_calledClones = nullptr;               // the first clone in the list of those that this unit's call places have
    // The unit is free, but stays reserved until the next ordinary release (see KQReservation).
    bool m_reservationLapsed = false;
    ClonePool* m_clonePool = nullptr;      // deleted with the data space
    CloneRecord m_clone;

    // -- Clients
    std::atomic<int32_t> m_holdCount = 0;
    ProbeRecord m_probe;
    ClientRefRecord m_clientRefs;
    FPObserver* m_fpObservers = nullptr;
    // Panel clients and debuggers that have opened the unit or a clone of it, whether its panel is visible or not.
    std::atomic<int32_t> m_remoteViewers = 0;

    KQExecutionInterface m_execution;
    // The unit that has started the last run by a method, and the program that was calling it then; null if that was somebody else.
    std::array<LinkIdentity, 2> m_startedBy;

private:
    void MoveTypesToContext();
};

// These return null if there is no such unit.
Gexon* FindKQByName(const QualifiedName& name, OrNull<const JQContext*> context);
Gexon* FindKQByIdentity(const LinkIdentity& identity);
// Searches more widely than FindKQByIdentity, and returns the original if the identity is a clone's.
Gexon* FindOriginalKQByIdentity(const LinkIdentity& identity);
Gexon* FindKQFromServerKQID(int32_t serverKQIDOrNone, OrNull<JQContext*> context);
CPP_API bool IsKQLinkObjPersist2Bit27(OrNull<LinkObj*> object);

// Returns one of the unit's signatures. Kind 0: its own; 1: its second; 2: its run-time signature; 6: the signature of
// its code, for callers that inline it. Kinds 3 to 5 are treated as 0.
JQGuidType GetKQSignature(const Gexon* unit, int32_t kind);
void UnsafeSetKQSignature(Gexon* unit, const JQGuidType& value, int32_t kind);

// Prints [KQ "name" (0x...)]; a null unit has an empty name.
DebugStream& DbgStreamPrintKQ(DebugStream& stream, OrNull<const Gexon*> unit);
inline DebugStream& operator<<(DebugStream& stream, OrNull<const Gexon*> unit) { return DbgStreamPrintKQ(stream, unit); }
std::string GetKQDebugString(OrNull<const Gexon*> unit);
