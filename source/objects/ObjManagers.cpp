#include "objects/ObjManagers.h"
#include "context/JQContext.h"
#include "objects/InstrumentClassMgrs.h"
#include "objects/IsARefnum.h"
#include "objects/JQObjClassMgr.h"
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "objects/ObjMgrImports.h"
#include "objects/SimpleClassMgrs.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/SessionCleanup.h"
#include "objects/sessions/UserData.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include <array>
#include <string_view>

// -- The set of managers. Managers can be added while others are being asked, and stay until the set is deleted, so walking through them
// needs no lock. Libraries may define many types, so each is found by its name.

struct ManagerEntry {
    explicit ManagerEntry(std::unique_ptr<OMClassMgr> mgr) : mgr(std::move(mgr)) {}

    const std::unique_ptr<OMClassMgr> mgr;
    std::atomic<ManagerEntry*> next = nullptr;  // next of all managers
    std::atomic<ManagerEntry*> nextAt = nullptr;  // next of those with the same place in the table
};

constexpr size_t kPlaces = 256, kOfWholeKinds = 0;

static size_t PlaceOf(const TDROMId& id)
{
    const char* const name = IsRCGenDAZu(id) ? TDRUserDefinedDAZu(id).GetUDKindName() : nullptr;
    return name ? 1 + std::hash<std::string_view>()(name) % (kPlaces - 1) : kOfWholeKinds;
}

static size_t PlaceOf(const OMClassMgr& mgr)
{
    const auto* const ofType = dynamic_cast<const OMRCGenClassMgr*>(&mgr);
    return ofType ? PlaceOf(ofType->GetType()) : kOfWholeKinds;
}

struct ManagerSet {
    ~ManagerSet()
    {
        while (ManagerEntry* entry = first) {
            first = entry->next.load();
            delete entry;
        }
    }

    void Append(ManagerEntry* entry)
    {
        const ThMutexHolder lock(GetOMClassesMutex());
        Append(&first, &ManagerEntry::next, entry);
        Append(&places[PlaceOf(*entry->mgr)], &ManagerEntry::nextAt, entry);
    }

    std::atomic<ManagerEntry*> first = nullptr;
    std::array<std::atomic<ManagerEntry*>, kPlaces> places{};

private:
    static void Append(std::atomic<ManagerEntry*>* end, std::atomic<ManagerEntry*> ManagerEntry::*next, ManagerEntry* entry)
    {
        while (ManagerEntry* const other = *end)
            end = &(other->*next);
        *end = entry;
    }
};

static constinit std::atomic<ManagerSet*> m_objectMgrs = nullptr;

MgErr ObjManagers::Create()
{
    if (m_objectMgrs)
        return kArgErr;
    return CodeOf([] { m_objectMgrs = new ManagerSet; });
}

MgErr ObjManagers::Destroy()
{
    delete m_objectMgrs.exchange(nullptr);
    return kNoErr;
}

MgErr ObjManagers::AddClassMgr(std::unique_ptr<OMClassMgr> mgr)
{
    ManagerSet* const set = m_objectMgrs;
    if (!mgr || !set)
        return kArgErr;
    return CodeOf([&] {
        OMClassMgr* const added = mgr.get();
        set->Append(new ManagerEntry(std::move(mgr)));
        return added->Init();
    });
}

OMClassMgr* ObjManagers::GetClassMgr(const TDROMId& idOrNone)
{
    const ManagerSet* const set = idOrNone ? m_objectMgrs.load() : nullptr;
    if (!set)
        return nullptr;
    for (const size_t place : {PlaceOf(idOrNone), kOfWholeKinds})
        for (const ManagerEntry* entry = set->places[place]; entry; entry = entry->nextAt)
            if (entry->mgr->IdBelongsTo(idOrNone))
                return entry->mgr.get();
    return nullptr;
}

// Questions

OMClass* ObjManagers::GetClass(const TDROMId& idOrNone, OrNull<const JQContext*> context, OrNull<Bool32*> created)
{
    OMClassMgr* const mgr = GetClassMgr(idOrNone);
    if (created)
        *created = 0;
    return mgr ? mgr->FindClass(idOrNone, context, created) : nullptr;
}

bool ObjManagers::IsParent(const TDROMId& ancestorOrNone, const TDROMId& clsOrNone)
{
    OMClassMgr* const mgr = GetClassMgr(ancestorOrNone);
    return mgr && mgr->IsParent(ancestorOrNone, clsOrNone);
}

bool ObjManagers::IsSameClass(const TDROMId& a, const TDROMId& b)
{
    OMClassMgr* const mgr = GetClassMgr(a);
    return mgr && mgr->FindClass(a) == mgr->FindClass(b);
}

MgErr ObjManagers::AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone)
{
    OMClassMgr* const mgr = GetClassMgr(id);
    return mgr ? mgr->AddClass(id, name, localNameOrNone, dataNameOrNone) : kNoOMClassMgrErr;
}

MgErr ObjManagers::AddParentForClassId(const TDROMId& cls, const TDROMId& parent, OMParentMark mark)
{
    OMClassMgr* const mgr = GetClassMgr(cls);
    return mgr ? mgr->AddParentForClassId(cls, parent, mark) : kNoOMClassMgrErr;
}

MgErr ObjManagers::GetClassDataName(const TDROMId& id, std::string* name)
{
    OMClassMgr* const mgr = GetClassMgr(id);
    return mgr ? mgr->GetClassDataName(id, name) : kNoOMClassErr;
}

MgErr OMGetClassDataName(const TDROMId& id, OrNull<PStr> name)
{
    std::string text;
    const MgErr err = ObjManagers::GetClassDataName(id, &text);
    return err || !name ? err : ConvertStdStringToPStr(text, name);
}

MgErr OMGetFirstParent(const TDROMId& id, TDROMId* parent)
{
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
    return mgr ? mgr->GetFirstParentId(id, parent) : kNoOMClassMgrErr;
}

bool OMHasImplementsRelation(const TDR& a, const TDR& b)
{
    OMClassMgr* const mgr = ObjManagers::GetClassMgr(DAZuFromTDR(a));
    return mgr && mgr->IsMarkedParent(a, b);
}

bool DAZuGenIsParentChild(const TDROMId& a, const TDROMId& b)
{
    const OMClass* const first = ObjManagers::GetClass(a);
    const OMClass* const second = ObjManagers::GetClass(b);
    return first && second && (OMIsAncestor(second, first) || OMIsAncestor(first, second));
}

int32_t OMMatchExactTD(const TDROMId& id)
{
    OMClassMgr* const mgr = IsRCGenDAZu(id) ? ObjManagers::GetClassMgr(id) : nullptr;
    if (!mgr)
        return kMatchUnknown;
    const OMClass* const cls = mgr->FindClass(id);
    const OMRCGenTypeProps* props = cls ? cls->GetRCProps() : nullptr;
    if (!props)
        props = mgr->GetRCProps();
    return props ? props->GetInheritanceMode() : int32_t(kMatchUnknown);
}

bool OMIsGenClassRefnumTermHidden(const TDROMId& id)
{
    const OMClass* const cls = IsRCGenDAZu(id) ? ObjManagers::GetClass(id) : nullptr;
    return cls && cls->HidesRefnumTerminals();
}

OMEvent* OMFindClassEvent(const TDROMId& id, int32_t eventCode, const char*)
{
    const OMClass* const cls = ObjManagers::GetClass(id);
    return cls && !DAZuHandlesEventsItself(id, eventCode) ? cls->FindEvent(eventCode) : nullptr;
}

// Events of libraries

// Makes the id of a session's class. Returns kArgErr if the arguments can't name a class.
static MgErr IdOfSession(uint32_t session, RefnumKind kind, LStrHandle kindName, LStrHandle className, TDROMId* id)
{
    if (!session || !kindName || !*kindName || !className || !*className || !IsRCGenDAZuKind(kind))
        return kArgErr;
    *id = TDRUserDefinedDAZu(kind, StdStringFromLStr(kindName).c_str(), StdStringFromLStr(className).c_str());
    return kNoErr;
}

MgErr OMEventFired2(uint32_t session, LibraryRefnumKind kind, LStrHandle kindName, LStrHandle className, int32_t eventCode,
                    OrNull<void*> eventData)
{
    return CodeOf([&]() -> MgErr {
        TDROMId id;
        if (const MgErr err = IdOfSession(session, kind, kindName, className, &id))
            return err;
        const OMClass* const cls = ObjManagers::GetClass(id);
        if (!cls)
            return kNoOMClassErr;
        OMEvent* const event = cls->FindEvent(eventCode);
        return event ? event->Fire(session, id, eventData) : kFailureErr;
    });
}

MgErr OMEventFired(uint32_t session, LStrHandle kindName, LStrHandle className, int32_t eventCode, OrNull<void*> eventData)
{
    return OMEventFired2(session, kRefUserDefinedTag, kindName, className, eventCode, eventData);
}

MgErr OMFlushPendingEvents(uint32_t session, LibraryRefnumKind kind, LStrHandle kindName, LStrHandle className)
{
    return CodeOf([&]() -> MgErr {
        TDROMId id;
        if (const MgErr err = IdOfSession(session, kind, kindName, className, &id))
            return err;
        RefObject* const refnum = GMFindObjectOfSession(session, StdStringFromLStr(kindName));
        return refnum ? Component<IObjMgrImports>::Get().FlushPendingUDRefnumEvents(refnum) : kNoErr;
    });
}

// For the types

static RefObject** RefnumAt(void* refnum) { return static_cast<RefObject**>(refnum); }

static constinit struct : IObjectManagerForTDCore {
    MgErr GMRegisterSesnTDR(uint32_t session, void* refnumDatum, const TDR& type) override
    {
        if (::OMMatchExactTD(TDRRefnum(type).GetDAZu()) == kMatchParents)
            DBG_REPORT(kDWarnInternal, "IObjectManagerForTDCore::GMRegisterSesnTDR does not support classes with strict inheritances (i.e. multiple sessions)");
        const ThMutexHolder hold(gRefObjMutex);
        return CodeOf([&] { return ::GMRegisterSesnTDR(nullptr, session, 0, RefnumAt(refnumDatum), type, kModeOfClass, gMyComputerJQContext); });
    }
    MgErr GMCookieToSesn(OrNull<const void*> refnumDatum, uint32_t* session, int32_t) override
    {
        return ::GMCookieToSesn(ObjectAt(refnumDatum), session, nullptr);
    }
    int32_t GMFlatRefnumDataSizeFlatten(const TDR& type, const void* refnumDatum, Bool32 write, OrNull<DSHeader*> dataSpace,
                                        OrNull<JQDataWriter*> writer, int32_t writerMode) override
    {
        return ::GMFlatRefnumDataSizeFlatten(type, ObjectAt(refnumDatum), write, dataSpace, writer && writer->IsRTDataWriter() ? refnumDatum : nullptr, writer, writerMode);
    }
    MgErr GMFlatRefnumDataUnflatten(const TDR& type, void* refnumDatum, JQDataReader* reader) override
    {
        return ::GMFlatRefnumDataUnflatten(type, RefnumAt(refnumDatum), reader);
    }
    bool OMProviderExists(const TDROMId& id) override
    {
        OMClassMgr* const mgr = ObjManagers::GetClassMgr(id);
        return mgr && mgr->ProviderExists(id, nullptr);
    }
    int32_t OMMatchExactTD(const TDROMId& id) override { return ::OMMatchExactTD(id); }
    bool OMIsParent(const TDROMId& parent, const TDROMId& child) override { return ObjManagers::IsParent(parent, child); }
    bool DAZuGenIsParentChild(const TDROMId& a, const TDROMId& b) override { return ::DAZuGenIsParentChild(a, b); }
    TDROMId OMGetFirstParent(const TDROMId& id) override
    {
        TDROMId parent;
        (void)::OMGetFirstParent(id, &parent);
        return parent;
    }
    bool OMHasImplementsRelation(const TDR& a, const TDR& b) override { return ::OMHasImplementsRelation(a, b); }
    bool OMIsGenClassRefnumTermHidden(const TDROMId& id) override { return ::OMIsGenClassRefnumTermHidden(id); }
} gClassesForTypes;

IObjectManagerForTDCore* GetObjectManagerForTDCore() { return &gClassesForTypes; }

// The service

template <class Mgr> static MgErr AddNewClassMgr() { return ObjManagers::AddClassMgr(std::make_unique<Mgr>()); }

static MgErr AddClassMgrs()
{
    // kArgErr: some classes of the application's objects are missing, which is no error here.
    if (const MgErr err = AddNewClassMgr<OMJQObjClassMgr>(); err && err != kArgErr)
        return err;
    for (const auto add : {AddNewClassMgr<OMVisaClassMgr>, AddNewClassMgr<OMOculClassMgr>, AddNewClassMgr<OMEventRegClassMgr>,
                           AddNewClassMgr<OMIVIClassMgr>, AddNewClassMgr<OMFeedlinkClassMgr>, AddNewClassMgr<OMUserEventClassMgr>})
        if (const MgErr err = add())
            return err;
    return RegisterGenClassIsARefnumFunctions();
}

class ObjMgrServiceObject final : public BasicService {
public:
    ObjMgrServiceObject() : BasicService("ObjMgr", {}) {}

    MgErr Init() override
    {
        SetEmbeddedDataTypeCallbacks();
        const MgErr err = ObjManagers::Create();
        return err ? err : Started(CodeOf(AddClassMgrs));
    }
    MgErr Uninit() override
    {
        Component<IObjMgrImports>::Get().UnInitUDObjMgr();
        return ObjManagers::Destroy();
    }

private:
    static MgErr Started(MgErr err)
    {
        if (err) {
            DBG_REPORT(kDWarn, "Error occurred initializing object managers. err = " << err);
            (void)ObjManagers::Destroy();
        }
        return err;
    }
};

BasicService* ObjMgrService()
{
    static ObjMgrServiceObject service;
    return &service;
}
