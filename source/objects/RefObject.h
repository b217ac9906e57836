// Reference objects: a session's refnum is the address of such an object. Everyone who opens a session by the same
// name gets the same object. A client may send any number as a refnum: never read the object before
// RefObjLookupRefnum or a mark (core/lists/ObjTable.h) has confirmed it.
//
// gRefObjMutex protects the lists, names and sessions. Functions that don't take it say so.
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

extern ThMutex gRefObjMutex;  // recursive; exists from InitRefObjects to DisposeAllRefObjs
inline ThMutex GetRefObjMutex() { return gRefObjMutex; }

// Tree of the classes of open sessions. It is kept here because the object manager may delete a class before the
// session is closed.
class RefObjClassDef {
public:
    RefObjClassDef(const std::string& nameOrNone, OrNull<const RefObjClassDef*> parent) : name(nameOrNone), parent(parent) {}

    const std::string name;
    const RefObjClassDef* const parent;  // null at the top
    std::unique_ptr<RefObjClassDef> sibling;
    std::unique_ptr<RefObjClassDef> child;
};

struct RefObjSession {
    uint32_t session = 0;  // number chosen by the library
    TDROMId id;            // id of the session's class
    const RefObjClassDef* classDef = nullptr;
};

// Flattened session data that no library could read, and the names that came with them. They are written again
// unchanged.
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
    LStrHandle name = nullptr;  // null or empty if unnamed
    RefObject* owner = nullptr;  // original object, if this one is a duplicate

    // Only for VISA and IVI sessions. The records belong to the code that opens the sessions, and are deleted
    // before this object.
    VisaSesnRecord* visaRecord = nullptr;
    IVISesnRecord* iviRecord = nullptr;
    std::vector<RefObject*> duplicates;  // by number, from 1 on; null marks a free number
    int32_t useCount = 0;  // number of times it was looked up by name
    const JQContext* context = nullptr;
    std::unique_ptr<KeptRefnumData> keptData;  // null if there are none

    // Compiled code accesses an instrument's registers directly, and expects these fields at offsets 48, 52 and
    // 56.
    void* windowAddress = nullptr;  // null if it may not access them
    uint32_t windowSize = 0;
    int32_t windowSwapsBytes = 0;

    // Only for types that libraries define
    std::string kindName;
    std::string className;
    bool isCaseSensitive = false;
    std::vector<RefObjSession> sessions;  // from the base class to the object's own class
    GenericList<Gexon*> units;            // top-level units that use the sessions
    std::atomic<bool> isBusy = false;     // true while a thread is opening the sessions; they don't count until then
    bool isProxied = false;               // sessions are opened and closed through another library
    uint64_t uniqueNumber = 0;            // distinguishes variables with the same name; 0 if the name is enough
    int32_t flattenedSize = 0;
    const void* copyPlace = nullptr;      // where the refnum lies for which the session was copied; null if it is no copy

    static constexpr uint64_t kExplicitlyOpenedThenClosed = 1;  // a value of uniqueNumber
    bool HasOpenSessions() const
    {
        const bool isOpening = isBusy.load(std::memory_order_relaxed);
        std::atomic_thread_fence(std::memory_order_acquire);  // cheaper than an acquiring load
        return !isOpening && !sessions.empty();
    }
};

[[nodiscard]] MgErr InitRefObjects();  // call when the settings are available
void DisposeAllRefObjs();              // call when no code uses refnums any more

// -- Finding and adding. Unnamed objects are never found, so each call adds a new one.

enum RefObjCase : int32_t { kRefObjIgnoresCase = 0, kRefObjMindsCase = 1, kRefObjCaseOfClass = -1 };

// Finds the object with that name and refnum type, or makes it: a refnum can have a name long before its session
// is opened. An unnamed object is made only if createUnnamed is set; otherwise *found is null. Returns kArgErr if
// refnumType isn't a type of session refnums. `lock` refers to gRefObjMutex.
[[nodiscard]] MgErr RefObjLookup(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, bool createUnnamed, LockUse lock,
                                 OrNull<bool*> isNew, OrNull<const JQContext*> context, RefObjCase refObjCase);
[[nodiscard]] MgErr RefObjFindOrCreate(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, LockUse lock, OrNull<bool*> isNew,
                                       OrNull<const JQContext*> context, RefObjCase refObjCase = kRefObjCaseOfClass);
[[nodiscard]] MgErr RefObjFindNoCreate(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, OrNull<const JQContext*> context);
[[nodiscard]] MgErr FindRefObj(OrNull<const LStr*> name, RefObject** found, const DSTM& typeMap, uint32_t tmi);

// Stores in *found the listed object that equals this one. If there is none, adds this object to the list, which
// then owns it, and stores it in *found. Returns kArgErr if lists don't hold this kind of object.
[[nodiscard]] MgErr FindOrAddRefObj(RefObject* object, RefObject** found, LockUse lock);
int32_t RefObjCompare(const RefObject& a, const RefObject& b);  // returns 0 if both stand for the same object; takes no lock

// Replaces *objectInOut by a new object with a unique number, for variables whose name is opened several times.
// Returns kFailureErr if objectInOut is null, and kBadObjRefErr if *objectInOut isn't in the list.
[[nodiscard]] MgErr NewUniquifiedRefObj(RefObject** objectInOut);
// Call when the object's session is closed. Deletes the object if `remove` is set, else gives it the number
// kExplicitlyOpenedThenClosed.
void ReleaseUniquifiedRefObj(RefObject* object, LockUse lock, bool remove);
RefObject* IsSessionRefObj(OrNull<RefObject*> object);  // returns the object if it can have a unique number, else null; takes no lock

void RemoveRefObj(RefObject* object, LockUse lock = kTakesLock);  // deletes the object if it is in a list

// -- The two lists: VISA and IVI sessions, and all others

// *index is -1 if it isn't in a list.
bool RefObjLookupRefnum(OrNull<const RefObject*> refnum, LockUse lock, OrNull<int32_t*> index = nullptr);
int32_t RefObjListCount(bool visa);
RefObject* RefObjAt(int32_t index, bool visa);  // returns null, and reports it, if the index is outside the list
CPP_API int32_t RefObjIndexOf(const RefObject* object, bool visa);

// -- Names. A refnum without an object has no name.

// Call these two functions only for existing objects; they take no lock. IsUnnamedObj is also true for names that
// the engine has generated.
bool IsReallyUnnamedObj(OrNull<const RefObject*> object);
bool IsUnnamedObj(OrNull<const RefObject*> object);
// Compare like LHStrCmp and LHStrCaseCmp. `reverse` swaps the two sides.
int32_t ResourceObjNameCmp(OrNull<const RefObject*> a, OrNull<const RefObject*> b, bool caseSensitive, bool reverse = false);
int32_t ResourceObjNameStrCmp(OrNull<const RefObject*> object, OrNull<LStrHandle> text, bool caseSensitive, bool reverse = false);
int32_t ResourceObjNameSubStrCmp(OrNull<const RefObject*> object, OrNull<ConstPStr> text, bool caseSensitive, bool reverse = false);
// Copies the name to *text, and makes the handle if necessary. *text is null for a refnum without an object.
// maxLengthOrAll: -1 copies the whole name, other values limit it as in CopyBndFixString.
[[nodiscard]] MgErr CopyRsrcObjNameToStr(OrNull<const RefObject*> object, LStrHandle* text, int32_t maxLengthOrAll);
int32_t ResourceObjNameLength(OrNull<const RefObject*> object);  // 0 if IsUnnamedObj
int32_t ResourceObjNameLengthEx(OrNull<const RefObject*> object, bool reallyUnnamedOnly);
void FlattenRsrcObjName(OrNull<const RefObject*> object, JQDataWriter* writer);

// -- Sessions of user-defined types. Call with gRefObjMutex held.

// Adds empty sessions, unless the object has that many already. Returns kMemErr if memory runs out.
[[nodiscard]] MgErr AllocRefObjSessions(RefObject* object, int32_t count);
void FreeRefObjSessions(RefObject* object);
void SetRefObjSession(RefObject* object, uint32_t sessionOrNone, int32_t index);  // reports an index without a session
void SetRefObjSessionId(RefObject* object, const TDROMId& id, int32_t index);
int32_t RefObjFindSession(const RefObject* object, uint32_t session);  // returns -1 if there is none
// Follows the owners to the first that isn't a duplicate, or is of a user-defined type.
RefObject* RefObjOwnerSession(OrNull<RefObject*> object);
bool RefObjHasUnit(const RefObject* object, Gexon* unit);
int32_t RefObjAddUnit(RefObject* object, Gexon* unit);     // returns 1 if it was added
int32_t RefObjRemoveUnit(RefObject* object, Gexon* unit);  // returns 1 if it was removed

// -- Takes gRefObjMutex
int32_t GMRefObjHasOpenSesn(OrNull<const RefObject*> refnum);  // also accepts numbers that aren't refnums

class IReferenceManagerForTDCore;
IReferenceManagerForTDCore* GetReferenceManagerForTDCore();  // gives the type system access to the names

inline const RefObject* ObjectAt(OrNull<const void*> refnumDatum)
{
    return refnumDatum ? *static_cast<const RefObject* const*>(refnumDatum) : nullptr;
}
