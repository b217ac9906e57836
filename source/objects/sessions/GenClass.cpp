#include "objects/sessions/GenClass.h"
#include "core/JQExcept.h"
#include "external/ExtFuncName.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "objects/ObjManagers.h"
#include "objects/RefObject.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/UserData.h"
#include "types/kinds/refnums/RefnumServices.h"

void GenProps::Replace(std::unique_ptr<const OMRCGenTypeProps> props)
{
    m_records.push_back(std::move(props));
    m_current = m_records.back().get();
}

static std::string KindName(const TDROMId& id)
{
    const char* const name = TDRUserDefinedDAZu(id).GetUDKindName();
    return name ? name : "";
}

MgErr OMRCGenClassMgr::Init()
{
    SetUserDataCallbacks();
    return kNoErr;
}

bool OMRCGenClassMgr::EqualsKind(const TDROMId& id) const
{
    return id.GetKind() == m_id.GetKind() && id.IsUserDefinedDAZu() && KindName(id) == KindName(m_id);
}

static OMRCGenClassMgr* FindGenClassMgr(const TDROMId& id) { return dynamic_cast<OMRCGenClassMgr*>(ObjManagers::GetClassMgr(id)); }

const OMRCGenTypeProps* GMGetClassProps(OrNull<const OMClassMgr*> mgr, OrNull<const OMClass*> cls)
{
    const OMRCGenTypeProps* const props = cls ? cls->GetRCProps() : nullptr;
    return props || !mgr ? props : mgr->GetRCProps();
}

const OMRCGenTypeProps* GMGetClassProps(const TDROMId& id)
{
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
    return GMGetClassProps(mgr, mgr ? mgr->FindClass(id) : nullptr);
}

// Registration

static bool IsSystemFolder(const PathRef& folder)
{
    Path system = nullptr;
    const bool isSame = FSystemDir(&system) == kNoErr && folder.IsEqual(*system, kExactCase);
    FDestroyPath(&system);
    return isSame;
}

// Tells whether the library is loaded already, and gives its folder. The folder is invalid if the name is enough to find the library.
static bool IsLoaded(const std::string& name, PathRef* folder)
{
    MODULE_INFO info;
    const MODULE_ID module = moduleFindByName(ReplaceWildcard(name).c_str());
    if (!module || module == gJQHandle || moduleInfoGet(module, &info) || !info.path[0])
        return false;
    *folder = PathRef(info.path, PathRef::kStringUnix);
    if (IsSystemFolder(*folder))
        *folder = PathRef();
    return true;
}

namespace {
struct LibraryPlace {
    explicit LibraryPlace(const std::string& library)
    {
        const size_t separator = library.find_last_of("/\\");
        name = library.substr(separator + 1);
        // A loaded library counts first, because programs name the folder from the computer on which they were made.
        if (!IsLoaded(name, &folder) && separator != library.npos)
            folder = PathRef(library.substr(0, separator), PathRef::kStringUnix);
    }
    std::string name;
    PathRef folder;  // if invalid, the library is searched by its name
};
}  // namespace

static int32_t InheritanceMode(const GMClassInfo& info)
{
    return info.isStrict ? kMatchParents : KindName(info.id) == "OCULImage" ? kMatchAny : kMatchUnknown;
}

static std::unique_ptr<const OMRCGenTypeProps> NewProps(const GMClassInfo& info, const LibraryPlace& place, const OMRCProcNames& names,
                                                        const OMRCPropValues& values)
{
    auto props = std::make_unique<OMRCGenTypeProps>();
    props->Init(place.name, place.folder, names, info.callingConvention, values);
    return props;
}

static void SetPropsOfType(OMRCGenClassMgr* mgr, const GMClassInfo& info, const LibraryPlace& place)
{
    OMRCPropValues values;
    values.inheritanceMode = InheritanceMode(info);
    values.cleanupMode = info.cleanupMode;
    values.texts[1] = info.libraryInData;
    // A type without classes needs the procedures itself. For a type with classes, those of the first class would be wrong for the others.
    mgr->props.Replace(NewProps(info, place, mgr->MayHaveClasses() ? OMRCProcNames() : info.procs, values));
}

static OMRCGenClassMgr* FindOrAddMgr(const GMClassInfo& info, const LibraryPlace& place)
{
    if (OMRCGenClassMgr* const mgr = FindGenClassMgr(info.id)) {
        if (info.libraryInData.empty() && !mgr->GetRCProps()->Values().texts[1].empty())
            // The former properties came from flattened data, which don't tell how a type behaves.
            SetPropsOfType(mgr, info, place);
        return mgr;
    }
    auto made = std::make_unique<OMRCGenClassMgr>(info.id);
    SetPropsOfType(made.get(), info, place);
    OrThrow(ObjManagers::AddClassMgr(std::move(made)));
    return OrThrow(FindGenClassMgr(info.id));
}

// Sets the properties of a class. Those that this registration leaves out keep their values.
static void SetProps(GenProps* props, const OMRCGenTypeProps& ofType, const GMClassInfo& info, LibraryPlace place)
{
    if (place.name.empty())
        place.name = ofType.GetLibraryName();
    if (!place.folder.IsValid() && place.name == ofType.GetLibraryName())
        place.folder = ofType.GetLibraryPath();
    OMRCProcNames names = info.procs;
    const OMRCProcNames former = GetProcNames(*props->Get());
    MergeProcNames(names, former);
    MergeProcNames(names, GetProcNames(ofType));
    if (names == former && place.name == props->Get()->GetLibraryName())
        return;
    OMRCPropValues values = ofType.Values();
    values.cleanupMode = info.cleanupMode;
    values.texts = {info.registerEvent, info.libraryInData};
    props->Replace(NewProps(info, place, names, values));
}

static void LinkToParent(OMRCGenClassMgr* mgr, OMClass* cls, const GMClassInfo& info)
{
    if (!info.parent)
        return;
    OMClass* const parent = mgr->FindClass(info.parent);
    OrThrow(parent ? mgr->AddParentForClass(cls, parent, kOMDerives) : kArgErr);
}

// Adds a class. Other threads find it only when it is complete.
static void AddClass(OMRCGenClassMgr* mgr, const GMClassInfo& info, const LibraryPlace& place)
{
    const AutoRelease<OMRCGenClass> made(new OMRCGenClass);
    const std::string name = info.id.GetIOClassName() ? info.id.GetIOClassName() : "";
    OrThrow(made->Init(info.id, name, name, name));
    SetProps(&made->props, *mgr->GetRCProps(), info, place);
    LinkToParent(mgr, made, info);
    OrThrow(mgr->AddClass(made));
}

static void RegisterClass(const GMClassInfo& info, const LibraryPlace& place)
{
    OMRCGenClassMgr* const mgr = FindOrAddMgr(info, place);
    if (!mgr->MayHaveClasses())
        return;
    OMClass* const known = mgr->DAZuExists(info.id, nullptr);
    if (!known)
        return AddClass(mgr, info, place);
    LinkToParent(mgr, known, info);
    SetProps(&static_cast<OMRCGenClass*>(known)->props, *mgr->GetRCProps(), info, place);
}

MgErr GMRegisterClass(const GMClassInfo& info)
{
    if (!IsRCGenDAZu(info.id))
        return kArgErr;
    return CodeOf([&] {
        if (ObjManagers::GetClass(info.id))
            return;  // libraries register the class again with each session
        // Made before the lock is taken, because a library may register its classes while it is loaded.
        const LibraryPlace place(info.library);
        const ThMutexHolder hold(gRefObjMutex);
        if (!ObjManagers::GetClass(info.id))
            RegisterClass(info, place);
    });
}

MgErr GMRegisterRCGenSessionInfo(OrNull<const char*> kindName, OrNull<const char*> className, OrNull<const char*> library, OrNull<const char*> open,
                                 OrNull<const char*> close, int32_t cleanupMode, LibraryRefnumKind kind, int32_t callingConvention,
                                 OrNull<const char*> registerEvent, OrNull<const char*> unregisterEvent, OrNull<const char*> openWithContext)
{
    return CodeOf([&] {
        const auto textOf = [](const char* text) { return text ? text : ""; };
        GMClassInfo info{TDRUserDefinedDAZu(kind, kindName, className), textOf(library), {}, cleanupMode, callingConvention, false, {},
                         textOf(registerEvent)};
        info.procs[kProcOpen] = textOf(open);
        info.procs[kProcClose] = textOf(close);
        info.procs[kProcEventFree] = textOf(unregisterEvent);
        info.procs[kProcOpenWithContext] = textOf(openWithContext);
        return GMRegisterClass(info);
    });
}
