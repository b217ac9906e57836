// Reference objects: what the refnums of sessions stand for. Everybody who opens a session by the same name gets the same
// object. A refnum is the address of its object, and anybody may send any number: never read it before RefObjLookupRefnum
// or a mark (core/lists/ObjTable.h) has confirmed it.
//
// gRefObjMutex guards the lists, the names and the sessions; functions that don't take it say so.
#pragma once
#include "core/lists/GenericList.h"
#include "core/lists/ObjTable.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThMutex.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "types/kinds/refnums/TDOMId.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

class DSTM;
class Gexon;
class JQContext;
class JQDataWriter;
struct IVISesnRecord;
struct VisaSesnRecord;

extern ThMutex gRefObjMutex;  // recursive, from InitRefObjects to DisposeAllRefObjs
inline ThMutex GetRefObjMutex() { return gRefObjMutex; }

// The classes of open sessions, as a tree: they may be gone from the object manager before the session is.
class RefObjClassDef {
public:
    RefObjClassDef(const std::string& nameOrNone, OrNull<const RefObjClassDef*> parent) : name(nameOrNone), parent(parent) {}

    const std::string name;
    const RefObjClassDef* const parent;  // null at the top
    std::unique_ptr<RefObjClassDef> sibling;
    std::unique_ptr<RefObjClassDef> child;
};

struct RefObjSession {
    uint32_t session = 0;  // whatever the library calls it
    TDROMId id;            // of its class
    const RefObjClassDef* classDef = nullptr;
};

// A flattened session that no library could read, with the names that came with it: it is written again as it was.
struct KeptRefnumData {
    std::string library, provider;
    int32_t callingConvention;
    AutoDSHandle<LStrHandle> data;
};

enum RefObjKind : int32_t { kRefObjIVI = 3, kRefObjVisa = 4, kRefObjUserDefined = 5 };

struct RefObject : ObjTableObject {
    explicit RefObject(RefObjKind kind) : kind(kind) {}
    ~RefObject();

    const RefObjKind kind;
    LStrHandle name = nullptr;  // null or empty: unnamed
    RefObject* owner = nullptr;  // the object that this one is a duplicate of

    // Of VISA and IVI sessions. The records belong to those who open the sessions, and end before the object.
    VisaSesnRecord* visaRecord = nullptr;
    IVISesnRecord* iviRecord = nullptr;
    std::vector<RefObject*> duplicates;  // by their numbers, from 1 on; null: free
    int32_t useCount = 0;  // how often it was looked up by name
    const JQContext* context = nullptr;
    std::unique_ptr<KeptRefnumData> keptData;  // null: none

    // Compiled code reaches the registers of an instrument by itself: it knows that these words lie at 48, 52 and 56.
    void* windowAddress = nullptr;  // null: it may not
    uint32_t windowSize = 0;
    int32_t windowSwapsBytes = 0;

    // Of types that libraries define
    std::string kindName;
    std::string className;
    bool isCaseSensitive = false;
    std::vector<RefObjSession> sessions;  // from the base class to the class itself
    GenericList<Gexon*> units;            // the top-level units that use the sessions
    std::atomic<bool> isBusy = false;     // a thread is opening the sessions: they don't count yet
    bool isProxied = false;               // they are opened and closed through another library
    uint64_t uniqueNumber = 0;            // tells variables of one name apart; 0: the name is enough
    int32_t flattenedSize = 0;

    static constexpr uint64_t kExplicitlyOpenedThenClosed = 1;  // a unique number
    bool HasOpenSessions() const
    {
        const bool isOpening = isBusy.load(std::memory_order_relaxed);
        std::atomic_thread_fence(std::memory_order_acquire);  // cheaper than an acquiring load
        return !isOpening && !sessions.empty();
    }
};

[[nodiscard]] MgErr InitRefObjects();  // needs the settings
void DisposeAllRefObjs();              // nobody may use refnums any more

// -- Finding and adding. An unnamed object is never found, but always added.

enum RefObjCase : int32_t { kRefObjIgnoresCase = 0, kRefObjMindsCase = 1, kRefObjCaseOfClass = -1 };

// The object of that name and refnum type, made when there is none: a refnum may be named long before anybody opens it.
// Unnamed objects are made on demand only, else the answer is null. isNew may be null. kArgErr: no refnum type of sessions.
// The lock is the mutex of the reference objects.
[[nodiscard]] MgErr RefObjLookup(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, bool createUnnamed, LockUse lock,
                                 OrNull<bool*> isNew, OrNull<const JQContext*> context, RefObjCase refObjCase);
[[nodiscard]] MgErr RefObjFindOrCreate(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, LockUse lock, OrNull<bool*> isNew,
                                       OrNull<const JQContext*> context, RefObjCase refObjCase = kRefObjCaseOfClass);
[[nodiscard]] MgErr RefObjFindNoCreate(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, OrNull<const JQContext*> context);
[[nodiscard]] MgErr FindRefObj(OrNull<const LStr*> name, RefObject** found, const DSTM& typeMap, uint32_t tmi);

// *found is the listed equal of the object, or the object itself, which the list then owns. kArgErr: of no such kind
[[nodiscard]] MgErr FindOrAddRefObj(RefObject* object, RefObject** found, LockUse lock);  // *found is the object itself: the list owns it now
int32_t RefObjCompare(const RefObject& a, const RefObject& b);  // 0: one and the same. Takes no lock

// Variables whose name is open several times: each gets an object with a number of its own. kFailureErr; kBadObjRefErr: null
[[nodiscard]] MgErr NewUniquifiedRefObj(RefObject** objectInOut);
// Closed: its number becomes the one of closed objects, or the object goes.
void ReleaseUniquifiedRefObj(RefObject* object, LockUse lock, bool remove);
RefObject* IsSessionRefObj(OrNull<RefObject*> object);  // the object if it may have such a number, else null. Takes no lock

void RemoveRefObj(RefObject* object, LockUse lock = kTakesLock);  // ends it, if it is listed

// -- The lists: of VISA and IVI sessions, and of all others

bool RefObjLookupRefnum(OrNull<const RefObject*> refnum, LockUse lock, OrNull<int32_t*> index = nullptr);  // *index -1: not listed
int32_t RefObjListCount(bool visa);
RefObject* RefObjAt(int32_t index, bool visa);  // null, reported, outside the list
OUTSIDE_API int32_t RefObjIndexOf(const RefObject* object, bool visa);

// -- Names. A refnum that is no object has none.

bool IsReallyUnnamedObj(OrNull<const RefObject*> object);  // these two take no lock, and the object exists
bool IsUnnamedObj(OrNull<const RefObject*> object);  // also with a name that the engine made up
// As LHStrCmp and LHStrCaseCmp. reverse: the second is compared with the first.
int32_t ResourceObjNameCmp(OrNull<const RefObject*> a, OrNull<const RefObject*> b, bool caseSensitive, bool reverse = false);
int32_t ResourceObjNameStrCmp(OrNull<const RefObject*> object, OrNull<LStrHandle> text, bool caseSensitive, bool reverse = false);
int32_t ResourceObjNameSubStrCmp(OrNull<const RefObject*> object, OrNull<ConstPStr> text, bool caseSensitive, bool reverse = false);
// Into the variable's handle, made if need be; null for a refnum that is no object. -1: the whole name, else as CopyBndFixString.
[[nodiscard]] MgErr CopyRsrcObjNameToStr(OrNull<const RefObject*> object, LStrHandle* text, int32_t maxLengthOrAll);
int32_t ResourceObjNameLength(OrNull<const RefObject*> object);  // 0 for IsUnnamedObj
int32_t ResourceObjNameLengthEx(OrNull<const RefObject*> object, bool reallyUnnamedOnly);
void FlattenRsrcObjName(OrNull<const RefObject*> object, JQDataWriter* writer);

// -- Sessions of user-defined types. The caller holds the mutex.

[[nodiscard]] MgErr AllocRefObjSessions(RefObject* object, int32_t count);  // empty ones, unless there are as many. kMemErr
void FreeRefObjSessions(RefObject* object);
void SetRefObjSession(RefObject* object, uint32_t sessionOrNone, int32_t index);  // reported: there is no such place
void SetRefObjSessionId(RefObject* object, const TDROMId& id, int32_t index);
int32_t RefObjFindSession(const RefObject* object, uint32_t session);  // -1: none
RefObject* RefObjOwnerSession(OrNull<RefObject*> object);  // the first owner that is no duplicate, or of a user-defined type
bool RefObjHasUnit(const RefObject* object, Gexon* unit);
int32_t RefObjAddUnit(RefObject* object, Gexon* unit);     // 1: it was added
int32_t RefObjRemoveUnit(RefObject* object, Gexon* unit);  // 1: it was there

// -- Takes the mutex
int32_t GMRefObjHasOpenSesn(OrNull<const RefObject*> refnum);  // also for what is no object

class IReferenceManagerForTDCore;
IReferenceManagerForTDCore* GetReferenceManagerForTDCore();  // the names, for the types

inline const RefObject* ObjectAt(OrNull<const void*> refnumDatum)
{
    return refnumDatum ? *static_cast<const RefObject* const*>(refnumDatum) : nullptr;
}
