// A class and its ancestors may come from several libraries. Each library then has a session of its own, which serves its classes, and an
// object holds all these sessions, that of the topmost class first.
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/ClassDefinition.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/LibraryCalls.h"
#include "objects/sessions/Opener.h"
#include "objects/sessions/PendingCloses.h"
#include "objects/sessions/SessionCleanup.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDRefnum.h"

constexpr MgErr kExplicitlyClosedErr = -1950678961;

// The class of the object

namespace {

// Arguments: name, class name, context; then the results: class name, address, and whether a proxy is needed.
using LeafClassProc = MgErr (*)(LStrHandle* name, LStrHandle className, uint32_t* context, LStrHandle* leafClass, LStrHandle* address, int32_t* isProxied);

struct LeafClass {
    ~LeafClass()
    {
        DSDisposeHandle(answer.className);
        DSDisposeHandle(answer.address);
    }

    LeafClassAnswer answer = {};
    int32_t isProxied = 0;
    OMClass* cls = nullptr;
};

}  // namespace

// Returns the class to open. A named object that exists already keeps its class, if that descends from the requested one.
static TDRUserDefinedDAZu ClassOfObject(OrNull<const RefObject*> refnum, const TDRUserDefinedDAZu& id)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(refnum, kLockIsHeld) || refnum->className.empty())
        return id;
    const TDRUserDefinedDAZu own(id.GetKind(), refnum->kindName.c_str(), refnum->className.c_str());
    return ObjManagers::IsParent(id, own) ? own : id;
}

static MgErr AskForLeafClass(const TDRUserDefinedDAZu& id, const RefObject* refnum, LeafClass* leaf)
{
    OMClass* root = nullptr;
    if (const MgErr err = OMClassMgr::GetRootClass(ObjManagers::GetClass(id), &root))
        return err;
    uint32_t context = 0;
    if (const MgErr err = GetRunningContextRef(&context))
        return err;
    LeafClassProc proc = nullptr;
    const OMRCGenTypeProps* const props = GMGetClassProps(root->GetId());
    const MgErr err = props ? props->Hook(kProcLeafClassForTag).Resolve(&proc) : kArgErr;
    if (err || !proc)
        return err;
    AutoDSHandle<LStrHandle> name;
    OrThrow(CopyRsrcObjNameToStr(refnum, name.Slot(), -1));
    const AutoDSHandle<LStrHandle> className(OrThrow(NewLStrFromStdString(id.GetIOClassName() ? id.GetIOClassName() : "")));
    return CallLibrary([&] { return proc(name.Slot(), className, &context, &leaf->answer.className, &leaf->answer.address, &leaf->isProxied); });
}

// Returns the class itself or its nearest ancestor that compiled code knows, or null.
static OMClass* FindLeafmostClassDef(OrNull<const GMRCClassDefinition*> definition, OrNull<OMClass*> cls)
{
    if (!ClassDefFindDescendant(definition, cls->GetDataName()))
        DBG_REPORT(kDPrintf, "Unable to get class def from id " << cls->GetDataName().c_str());
    while (cls && !ClassDefFindDescendant(definition, cls->GetDataName()))
        cls = cls->GetFirstParent();
    return cls;
}

static MgErr FindLeafClass(OrNull<const GMRCClassDefinition*> definition, const TDRUserDefinedDAZu& id, const RefObject* refnum, LeafClass* leaf)
{
    const TDRUserDefinedDAZu chosen = ClassOfObject(refnum, id);
    if (const MgErr err = AskForLeafClass(chosen, refnum, leaf))
        return err;
    const TDRUserDefinedDAZu found(id.GetKind(), id.GetUDKindName(), StdStringFromLStr(leaf->answer.className).c_str());
    OMClass* const cls = ObjManagers::GetClass(found);
    if (!cls) {
        DBG_REPORT(kDWarnInternal, "Unable to get om class from id");
        return kNoOMClassErr;
    }
    if (cls != ObjManagers::GetClass(chosen) && !ObjManagers::IsParent(chosen, found))
        return kWrongClassErr;
    leaf->cls = FindLeafmostClassDef(definition, cls);
    if (!leaf->cls)
        return kNoOMClassErr;
    const std::string& name = leaf->cls->GetDataName();
    return LStrFromPtr(&leaf->answer.className, name.size(), name.data());
}

// The sessions

// Returns the last class of each library, from the topmost library to that of the class itself.
static std::vector<OMClass*> ClassesWithSessions(OMClass* leaf)
{
    const auto isFileVariable = [](const OMClass* cls) { return cls->GetDataName().starts_with("FileVariable"); };
    const auto library = [](const OMClass* cls) { return cls->GetRCProps() ? cls->GetRCProps()->GetLibraryName() : std::string(); };
    std::vector<OMClass*> classes = {leaf};
    for (OMClass* cls = leaf->GetFirstParent(); cls; cls = cls->GetFirstParent())
        if (library(cls) != library(classes.back()) || (!isFileVariable(cls) && isFileVariable(classes.back())))
            classes.push_back(cls);
    std::ranges::reverse(classes);
    return classes;
}

static MgErr OpenSession(const OMClass& cls, RefObject* object, const LeafClass& leaf, int32_t index, int32_t lastIndex, bool byName)
{
    Opener opener(&leaf.answer, leaf.isProxied);
    MgErr err;
    {
        const WithoutRefObjMutex unlocked;  // this may load the library
        err = opener.Find(cls.GetId(), index, lastIndex);
    }
    return err || !opener.HasProc() ? err : opener.Open(object, TDRRefnum(cls.GetId()), index, byName);
}

static MgErr OpenSessions(RefObject* object, const LeafClass& leaf, bool byName, PendingCloses* closes)
{
    const BusyRefObj busy(object);
    const std::vector<OMClass*> classes = ClassesWithSessions(leaf.cls);
    const int32_t count = int32_t(classes.size());
    closes->Reserve(count);  // first, because open sessions must be closed even if memory runs out
    object->isProxied = leaf.isProxied;
    MgErr err = AllocRefObjSessions(object, count);
    for (int32_t i = 0; i < count && !err; i++)
        err = CodeOf([&] { return OpenSession(*classes[i], object, leaf, i, count - 1, byName); });
    if (!RefObjLookupRefnum(object, kLockIsHeld))
        return err ? err : kArgErr;
    const bool hasAny = std::ranges::any_of(object->sessions, [](const RefObjSession& session) { return session.id.IsValid(); });
    if (err && hasAny)
        closes->Gather(*object);
    if (err || !hasAny)
        ForgetSessions(object);
    return err;
}

// Opens all sessions of an object unless they are open. The caller holds the mutex.
static MgErr OpenUnlessOpen(RefObject** refnum, const TDR& type, const LeafClass& leaf, bool byName, PendingCloses* closes)
{
    if (!RefObjLookupRefnum(*refnum, kLockIsHeld))
        if (const MgErr err = RefObjFindOrCreate(nullptr, refnum, type, kLockIsHeld, nullptr, gMyComputerJQContext))
            return err;
    if (IsSessionRefObj(*refnum) && (*refnum)->uniqueNumber == RefObject::kExplicitlyOpenedThenClosed)
        return kExplicitlyClosedErr;
    RefObject* const object = *refnum;
    return WaitToOpen(object) ? OpenSessions(object, leaf, byName, closes) : kNoErr;
}

MgErr OpenSessionsOfAllLibraries(OrNull<const GMRCClassDefinition*> definition, const TDRUserDefinedDAZu& id, RefObject** refnumInOut,
                                 const TDR& refnumType, bool byName)
{
    LeafClass leaf;
    if (const MgErr err = FindLeafClass(definition, id, *refnumInOut, &leaf))
        return err;
    PendingCloses closes;
    MgErr err;
    {
        const ThMutexHolder hold(gRefObjMutex);
        err = OpenUnlessOpen(refnumInOut, refnumType, leaf, byName, &closes);
    }
    // Closes the sessions that were opened before one failed. That failure is returned, not errors of closing.
    (void)closes.Call();
    return err;
}
