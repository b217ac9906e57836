#include "objects/sessions/GenClass.h"
#include "core/JQExcept.h"
#include "objects/ObjManagers.h"
#include "objects/sessions/GMSession.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <cstring>

static std::string KindName(const TDROMId& id)
{
    const char* const name = TDRUserDefinedDAZu(id).GetUDKindName();
    return name ? name : "";
}

bool OMRCGenClassMgr::EqualsKind(const TDROMId& id) const { return EqualsKind(id.GetKind()) && id.IsUserDefinedDAZu() && KindName(id) == KindName(m_id); }

static OMRCGenClassMgr* FindGenClassMgr(const TDROMId& id)
{
    return id.IsUserDefinedDAZu() ? dynamic_cast<OMRCGenClassMgr*>(ObjManagers::GetClassMgr(id)) : nullptr;
}

const OMRCGenTypeProps* GMGetClassProps(const TDROMId& id)
{
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
    const OMClass* const cls = mgr ? mgr->FindClass(id) : nullptr;
    const OMRCGenTypeProps* const props = cls ? cls->GetRCProps() : nullptr;
    return props || !mgr ? props : mgr->GetRCProps();
}

// Registration

namespace {
struct LibraryPlace {
    explicit LibraryPlace(const std::string& library)
    {
        const size_t separator = library.find_last_of("/\\");
        name = library.substr(separator + 1);
        if (separator != library.npos)
            folder = PathRef(library.substr(0, separator), PathRef::kStringUnix);
    }
    std::string name;
    PathRef folder;  // not a path: the library is looked for by its name
};
}  // namespace

static int32_t InheritanceMode(const GMClassInfo& info)
{
    return info.isStrict ? kMatchParents : KindName(info.id) == "OCULImage" ? kMatchAny : kMatchUnknown;
}

static OMRCGenClassMgr* FindOrAddMgr(const GMClassInfo& info, const LibraryPlace& place)
{
    if (OMRCGenClassMgr* const mgr = FindGenClassMgr(info.id))
        return mgr;
    auto made = std::make_unique<OMRCGenClassMgr>(info.id);
    OMRCPropValues values;
    values.inheritanceMode = InheritanceMode(info);
    values.cleanupMode = info.cleanupMode;
    made->Props().Init(place.name, place.folder, {}, info.callingConvention, values);
    OrThrow(ObjManagers::AddClassMgr(std::move(made)));
    return OrThrow(FindGenClassMgr(info.id));
}

static void SetProps(OMRCGenTypeProps* props, const OMRCGenTypeProps& ofType, const GMClassInfo& info, const LibraryPlace& place)
{
    OMRCProcNames names = info.procs;
    MergeProcNames(names, GetProcNames(*props));
    MergeProcNames(names, GetProcNames(ofType));
    OMRCPropValues values = ofType.Values();
    values.cleanupMode = info.cleanupMode;
    props->Init(place.name, place.folder, names, info.callingConvention, values);
}

MgErr GMRegisterClassCore(const GMClassInfo& info)
{
    return CodeOf([&] {
        const LibraryPlace place(info.library);
        OMRCGenClassMgr* const mgr = FindOrAddMgr(info, place);
        const std::string name = info.id.GetIOClassName() ? info.id.GetIOClassName() : "";
        const bool isNew = !mgr->DAZuExists(info.id, nullptr);
        OrThrow(mgr->AddClass(info.id, name, name, name));
        SetProps(&static_cast<OMRCGenClass*>(OrThrow(mgr->DAZuExists(info.id, nullptr)))->Props(), mgr->Props(), info, place);
        if (isNew && info.parent)
            OrThrow(mgr->AddParentForClassId(info.id, info.parent, kOMDerives));
    });
}

// What is registered already stays as it is.
static MgErr RegisterNewClass(const GMClassInfo& info)
{
    const ThMutexHolder hold(gRefObjMutex);
    return ObjManagers::GetClass(info.id) ? kNoErr : GMRegisterClassCore(info);
}

MgErr GMRegisterRCGenSessionInfo(const char* kindName, const char* className, const char* library, const char* open, const char* close,
                                 int32_t cleanupMode, int16_t kind, int32_t callingConvention, const char*, const char* unregisterEvent,
                                 const char* openWithContext)
{
    return CodeOf([&] {
        const auto textOf = [](const char* text) { return text ? text : ""; };
        GMClassInfo info{TDRUserDefinedDAZu(kind, kindName, className), textOf(library), {}, cleanupMode, callingConvention, false, {}};
        info.procs[kProcOpen] = textOf(open);
        info.procs[kProcClose] = textOf(close);
        info.procs[kProcEventFree] = textOf(unregisterEvent);
        info.procs[kProcOpenWithContext] = textOf(openWithContext);
        return RegisterNewClass(info);
    });
}

// Class definitions

static GMClassInfo InfoOf(const GMRCClassDefinition& definition)
{
    GMClassInfo info{TDRUserDefinedDAZu(definition.kind, definition.Text(definition.kindName), definition.Text(definition.className)),
                     definition.Text(definition.library), {}, definition.cleanupMode, definition.callingConvention, false, {}};
    info.procs[kProcOpen] = definition.Text(definition.open);
    info.procs[kProcClose] = definition.Text(definition.close);
    info.procs[kProcCloseProxy] = definition.Text(definition.closeProxy);
    info.procs[kProcEventFree] = definition.Text(definition.unregisterEvent);
    info.procs[kProcOpenWithContext] = definition.Text(definition.openWithContext);
    return info;
}

MgErr GMRegisterRCGenSessionInfoViaClassDef(const GMRCClassDefinition* definition)
{
    return definition ? CodeOf([&] { return RegisterNewClass(InfoOf(*definition)); }) : MgErr(kArgErr);
}

static void RegisterMember(const GMRCClassDefinition& definition, const GMRCClassDefinition* parent)
{
    uint8_t& isRegistered = definition.Marks()[0];
    if (isRegistered)
        return;
    GMClassInfo info = InfoOf(definition);
    info.procs[kProcOpenWithContextProxy] = definition.Text(definition.openProxy);
    info.procs[kProcLeafClassForTag] = definition.Text(definition.leafClass);
    info.isStrict = true;
    if (parent)
        info.parent = TDRUserDefinedDAZu(definition.kind, definition.Text(definition.kindName), parent->Text(parent->className));
    OrThrow(RegisterNewClass(info));
    isRegistered = true;
}

static void RegisterWithAncestors(const GMRCClassDefinition& definition)
{
    const GMRCClassDefinition* const parent = definition.At(definition.parent);
    if (parent)
        RegisterWithAncestors(*parent);
    RegisterMember(definition, parent);
}

static void RegisterDescendants(const GMRCClassDefinition& definition)
{
    uint8_t& areRegistered = definition.Marks()[1];
    if (areRegistered)
        return;
    for (const GMRCClassDefinition* child = definition.At(definition.firstChild); child; child = child->At(child->nextSibling)) {
        RegisterMember(*child, &definition);
        RegisterDescendants(*child);
    }
    areRegistered = true;
}

MgErr GMRegisterRCGenSessionInfoWithParent(GMRCClassDefinition* definition)
{
    return definition ? CodeOf([&] {
        RegisterWithAncestors(*definition);
        RegisterDescendants(*definition);
    }) : MgErr(kArgErr);
}
