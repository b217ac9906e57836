#include "objects/RefObject.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/JQContext.h"
#include "objects/OMClassMgr.h"
#include "objects/OMRCProps.h"
#include "objects/ObjManagers.h"
#include "objects/ObjMgrImports.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include <unordered_set>

ThMutex gRefObjMutex;

// The newest object is the first in its list.
static std::vector<RefObject*> gRefList, gVRefList;
static std::unordered_set<const RefObject*> gListedRefObjs;  // the objects of both lists

static void ReadTableSize(OrNull<const char*> setting, int32_t* log2)
{
    int32_t value = *log2;
    if (CfgGetDefault(kCfgI32, setting, &value) == kNoErr && value >= 2 && value <= 14)
        *log2 = value;
}

MgErr InitRefObjects()
{
    gUseObjMgrCookieHack = ReadSetting("RTUseMutexOptimizations");
    if (!gObjTable) {  // the table's sizes can't change once it exists
        ReadTableSize("RTMutexOptTableWidthLog2", &gObjTableWidthLog2);
        ReadTableSize("RTMutexOptTableHeightLog2", &gObjTableHeightLog2);
    }
    return ThMutexCreate(&gRefObjMutex, "gRefObjMutex");
}

RefObject::~RefObject()
{
    if (visaRecord || iviRecord) {
        DBG_REPORT(kDWarnInternal, "The comment says the VISA sessions should have been closed by now");
        Component<IObjMgrImports>::Get().CloseVisaSessions(this);
    }
    FreeRefObjSessions(this);
    DSDisposeHandle(name);
}

void DisposeAllRefObjs()
{
    for (std::vector<RefObject*>* list : {&gRefList, &gVRefList})
        while (!list->empty())
            RemoveRefObj(list->back());
    ThMutexDestroy(std::exchange(gRefObjMutex, nullptr));
}

// -- Kinds of objects

static bool IsVariable(const RefObject& object)
{
    return object.kind == kRefObjUserDefined && (object.kindName == "Variable" || object.kindName == "DataExchange");
}

RefObject* IsSessionRefObj(OrNull<RefObject*> object) { return object && IsVariable(*object) ? object : nullptr; }

static int32_t CompareUniqueNumbers(const RefObject& a, const RefObject& b)
{
    const bool aClosed = a.uniqueNumber == RefObject::kExplicitlyOpenedThenClosed;
    const bool bClosed = b.uniqueNumber == RefObject::kExplicitlyOpenedThenClosed;
    return aClosed || bClosed ? aClosed - bClosed : int32_t(uint32_t(a.uniqueNumber) - uint32_t(b.uniqueNumber));
}

// Tells whether the object's sessions are of that class, or of one that descends from it.
static bool HasSessionsOfClass(const RefObject& object, const std::string& className)
{
    if (!object.HasOpenSessions())
        return false;
    const RefObjClassDef* cls = object.sessions.back().classDef;
    while (cls && !StdStringEqualNoCase(cls->name, className))
        cls = cls->parent;
    return cls;
}

static int32_t CompareClasses(const RefObject& a, const RefObject& b)
{
    const int32_t order = StdStringCompareNoCase(a.className, b.className);
    return order && (HasSessionsOfClass(a, b.className) || HasSessionsOfClass(b, a.className)) ? 0 : order;
}

static int32_t CompareUserDefined(const RefObject& a, const RefObject& b)
{
    if (const int32_t order = StdStringCompareNoCase(a.kindName, b.kindName))
        return order;
    if (a.context != b.context)
        return -1;
    const int32_t order = IsVariable(a) ? CompareUniqueNumbers(a, b) : 0;
    return order ? order : CompareClasses(a, b);
}

int32_t RefObjCompare(const RefObject& a, const RefObject& b)
{
    if (IsReallyUnnamedObj(&a))
        return -1;
    const bool mindsCase = a.isCaseSensitive || a.kind == kRefObjIVI;
    if (const int32_t order = mindsCase ? LHStrCmp(a.name, b.name) : LHStrCaseCmp(a.name, b.name))
        return order;
    return a.kind == b.kind && a.kind == kRefObjUserDefined ? CompareUserDefined(a, b) : a.kind - b.kind;
}

// The lists

static std::vector<RefObject*>* ListOf(const RefObject& object)
{
    switch (object.kind) {
    case kRefObjUserDefined: return &gRefList;
    case kRefObjVisa:
    case kRefObjIVI: return &gVRefList;
    }
    return nullptr;
}

static const std::vector<RefObject*>& ListOf(bool visa) { return visa ? gVRefList : gRefList; }

static RefObject* FindEqual(const std::vector<RefObject*>& list, const RefObject& object)
{
    const auto equal = std::ranges::find_if(list, [&](const RefObject* other) { return RefObjCompare(object, *other) == 0; });
    return equal == list.end() ? nullptr : *equal;
}

static void AddToList(std::vector<RefObject*>& list, RefObject* object)
{
    gListedRefObjs.insert(object);
    try {
        list.insert(list.begin(), object);
    } catch (...) {
        gListedRefObjs.erase(object);
        throw;
    }
}

MgErr FindOrAddRefObj(RefObject* object, RefObject** found, LockUse lock)
{
    *found = nullptr;
    std::vector<RefObject*>* const list = ListOf(*object);
    if (!list)
        return kArgErr;
    const ThMutexHolder hold(gRefObjMutex, lock);
    return CodeOf([&] {
        RefObject* const equal = FindEqual(*list, *object);
        if (!equal)
            AddToList(*list, object);
        *found = equal ? equal : object;
        (*found)->useCount++;
    });
}

void RemoveRefObj(RefObject* object, LockUse lock)
{
    const ThMutexHolder hold(gRefObjMutex, lock);
    if (!gListedRefObjs.erase(object))
        return;
    std::vector<RefObject*>& list = *ListOf(*object);
    list.erase(std::ranges::find(list, object));
    delete object;
}

static int32_t IndexIn(const std::vector<RefObject*>& list, const RefObject* object)
{
    const auto place = std::ranges::find(list, object);
    return place == list.end() ? -1 : int32_t(place - list.begin());
}

bool RefObjLookupRefnum(OrNull<const RefObject*> refnum, LockUse lock, OrNull<int32_t*> index)
{
    const ThMutexHolder hold(gRefObjMutex, lock);
    const bool isListed = gListedRefObjs.contains(refnum);
    if (index)
        *index = isListed ? IndexIn(*ListOf(*refnum), refnum) : -1;
    return isListed;
}

int32_t RefObjListCount(bool visa)
{
    const ThMutexHolder hold(gRefObjMutex);
    return int32_t(ListOf(visa).size());
}

RefObject* RefObjAt(int32_t index, bool visa)
{
    const ThMutexHolder hold(gRefObjMutex);
    const std::vector<RefObject*>& list = ListOf(visa);
    if (uint32_t(index) < list.size())
        return list[index];
    DBG_REPORT(kDWarn, "Invalid position in list");
    return nullptr;
}

int32_t RefObjIndexOf(const RefObject* object, bool visa)
{
    const ThMutexHolder hold(gRefObjMutex);
    return IndexIn(ListOf(visa), object);
}

// Looking up by name and type

// Cuts the text, because longer names don't fit into the records of libraries.
static std::string ShortText(OrNull<const char*> text)
{
    constexpr size_t kTooLong = 253;
    const std::string_view name(text ? text : "");
    return std::string(name.size() < kTooLong ? name : "");
}

static bool MindsCase(const TDROMId& id, RefObjCase refObjCase)
{
    if (refObjCase != kRefObjCaseOfClass)
        return refObjCase == kRefObjMindsCase;
    const OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
    const OMRCGenTypeProps* const props = mgr ? mgr->GetRCProps() : nullptr;
    return props && props->Values().caseSensitiveNames;
}

// Returns null if the type isn't one of sessions.
static std::unique_ptr<RefObject> NewRefObject(const TDR& type, OrNull<const JQContext*> context, RefObjCase refObjCase)
{
    if (type.IsVisaRef() || type.IsIVIRef())
        return std::make_unique<RefObject>(type.IsVisaRef() ? kRefObjVisa : kRefObjIVI);
    const TDRUserDefinedDAZu id = TDRUDRefnum(type).GetUserDefinedDAZu();
    if (!type.IsAnyUserDefinedRefKind())
        return nullptr;
    auto object = std::make_unique<RefObject>(kRefObjUserDefined);
    object->kindName = ShortText(id.GetUDKindName());
    object->className = ShortText(id.GetIOClassName());
    object->context = context;
    object->isCaseSensitive = MindsCase(id, refObjCase);
    return object;
}

static void SetName(RefObject& object, OrNull<const LStr*> name)
{
    if (name && name->cnt > 0)
        OrThrow(LStrFromPtr(&object.name, name->cnt, name->str));
}

MgErr RefObjLookup(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, bool createUnnamed, LockUse lock, OrNull<bool*> isNew,
                   OrNull<const JQContext*> context, RefObjCase refObjCase)
{
    *found = nullptr;
    if (isNew)
        *isNew = false;
    if (!createUnnamed && (!name || name->cnt <= 0))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        std::unique_ptr<RefObject> object = NewRefObject(refnumType, context, refObjCase);
        if (!object)
            return kArgErr;
        SetName(*object, name);
        const ThMutexHolder hold(gRefObjMutex, lock);
        const MgErr err = FindOrAddRefObj(object.get(), found, kLockIsHeld);
        const bool added = !err && *found == object.get();
        if (added)
            (void)object.release();
        if (isNew)
            *isNew = added;
        return err;
    });
}

MgErr RefObjFindOrCreate(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, LockUse lock, OrNull<bool*> isNew,
                         OrNull<const JQContext*> context, RefObjCase refObjCase)
{
    return RefObjLookup(name, found, refnumType, true, lock, isNew, context, refObjCase);
}

MgErr RefObjFindNoCreate(OrNull<const LStr*> name, RefObject** found, const TDR& refnumType, OrNull<const JQContext*> context)
{
    return RefObjLookup(name, found, refnumType, false, kTakesLock, nullptr, context, kRefObjCaseOfClass);
}

MgErr FindRefObj(OrNull<const LStr*> name, RefObject** found, const DSTM& typeMap, uint32_t tmi)
{
    return RefObjFindNoCreate(name, found, typeMap.GetTME(tmi).GetTD(), gMyComputerJQContext);
}

// Variables with numbers

static std::unique_ptr<RefObject> CopyAsClosed(const RefObject& original)
{
    auto copy = std::make_unique<RefObject>(kRefObjUserDefined);
    copy->kindName = original.kindName;
    copy->className = original.className;
    copy->context = original.context;
    copy->uniqueNumber = RefObject::kExplicitlyOpenedThenClosed;
    SetName(*copy, original.name ? *original.name : nullptr);
    return copy;
}

MgErr NewUniquifiedRefObj(RefObject** objectInOut)
{
    static constinit uint64_t lastNumber = RefObject::kExplicitlyOpenedThenClosed;  // guarded by gRefObjMutex
    if (!objectInOut) {
        DBG_REPORT(kDWarnInternal, "Null should never be passed here");
        return kFailureErr;
    }
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(*objectInOut, kLockIsHeld))
        return kBadObjRefErr;
    return CodeOf([&]() -> MgErr {
        std::unique_ptr<RefObject> copy = CopyAsClosed(**objectInOut);
        RefObject* listed = nullptr;
        if (const MgErr err = FindOrAddRefObj(copy.get(), &listed, kLockIsHeld))
            return err;
        if (listed == copy.get())
            (void)copy.release();
        listed->uniqueNumber = ++lastNumber;
        *objectInOut = listed;
        return kNoErr;
    });
}

// Moves the object back in its list, behind all objects that compare greater.
static void MoveBack(std::vector<RefObject*>& list, const RefObject* object)
{
    for (size_t i = size_t(IndexIn(list, object)); i + 1 < list.size() && RefObjCompare(*list[i + 1], *object) > 0; i++)
        std::swap(list[i], list[i + 1]);
}

void ReleaseUniquifiedRefObj(RefObject* object, LockUse lock, bool remove)
{
    const ThMutexHolder hold(gRefObjMutex, lock);
    if (!RefObjLookupRefnum(object, kLockIsHeld)) {
        DBG_REPORT(kDWarnInternal, "attempting to free ref obj that is not in the list");
        return;
    }
    if (!object->uniqueNumber)
        return;
    if (remove)
        return RemoveRefObj(object, kLockIsHeld);
    if (IsReallyUnnamedObj(object) || object->uniqueNumber == RefObject::kExplicitlyOpenedThenClosed)
        return;
    object->uniqueNumber = RefObject::kExplicitlyOpenedThenClosed;
    MoveBack(gRefList, object);
}
