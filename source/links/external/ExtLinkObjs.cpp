#include "links/external/ExtLinkObjs.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "external/ExtFuncName.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "loading/FileLocator.h"

bool IgnoresMissingLibraries(OrNull<JQContext*> context)
{
    const JQTarget* const target = context ? context->GetJQTarget() : nullptr;
    return target && target->IgnoreUnresolvedDLLRef(context);
}

// -- Functions

static void* FindFunction(const std::string& name, ExtLib_t* library)
{
    void* address = nullptr;
    (void)LoadExternalFunc(name.c_str(), &library, &address);  // the address is null on failure
    return address;
}

void* ExtFuncLinkObj::Find(const std::string& function) const { return m_library ? FindFunction(function, m_library) : nullptr; }

void ExtFuncLinkObj::SetLibrary(OrNull<ExtLib_t*> library)
{
    ExtFuncName name;
    m_library = library;
    m_address = library && ParseExtFuncName(Identity().FileName(), &name) ? FindFunction(name.function, library) : nullptr;
}

int32_t ExtFuncLinkObj::SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const
{
    if (LinkObj::SetSelfErrorsCORE(ownErrorObjs, secondary))
        return 1;
    return !m_address && !IgnoresMissingLibraries(Identity().GetContext());
}

// Tells bad news to the aliases first, and good news to the refers first.
MgErr ExtFuncLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const auto tellAliases = [&] { return LooseLinkObj::TellRefersThatSubObjStateChanged(subObj, state); };
    const auto tellRefers = [&] { return TellRefersThroughRefdBy(subObj, state); };
    if (state == kLinkObjBad) {
        const MgErr err = tellAliases();
        return err ? err : tellRefers();
    }
    const MgErr err = tellRefers();
    return err ? err : tellAliases();
}

// -- References to libraries

MgErr ExtFuncToLibRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)LoadExtLibObj(&err, Identity(), load);  // loading binds this reference
    return err;
}

// Gives the new address of the function to all its callers.
MgErr ExtFuncToLibRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    if (const MgErr err = LinkRefBetween::PatchCore(newRefee))
        return err;
    if (m_refee)
        CheckLinkErrs(nullptr);
    m_refer->SetLibrary(m_refee ? m_refee->Library() : nullptr);
    for (const LinkRefWatcher& caller : WatchRefs(m_refer->GetRefdBy()))
        if (caller.Get())
            (void)caller.Get()->ChangeRefee(m_refer);  // a caller that can't be written keeps the old address
    return kNoErr;
}

// Renames the functions of a library that has a new name.
void ExtFuncToLibRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    ExtFuncName name;
    const std::string& old = m_refer->Identity().FileName();
    if (ParseExtFuncName(old, &name)) {
        const std::string oldLibrary = old.substr(0, old.find(':'));
        const bool fitsStill = PathRef::StringsEqual(ReplaceWildcard(oldLibrary), newIdentity.FileName(), kIgnoreCase);
        name.library = fitsStill ? oldLibrary : newIdentity.FileName();
        const LinkIdentity function = LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(MakeExtFuncName(name)), newIdentity.GetContext(), newIdentity.GetPath());
        if (function.CompareFull(m_refer->Identity()) != 0)
            // UpdateName reports its errors.
            (void)m_refer->UpdateName(function, action == LinkObj::kRefsDoNotFollow ? LinkObj::kRefsFollowFlagged : action);
    }
    LinkRef::UpdateNameCore(newIdentity, action);
}

// -- Loading

namespace {
// Finds a library as units are found, or else wherever the system has one of that name.
class ExtLibLocator final : public FileLocator {
public:
    using FileLocator::FileLocator;
    ~ExtLibLocator() override { UnloadExternalLib(m_library); }
    ExtLib_t* GetLib() { return std::exchange(m_library, nullptr); }  // the caller owns it from now on

private:
    MgErr CheckFile(bool) override
    {
        const ConstPath path = m_identity.GetPath();
        return path && FDepth(path) > 0 ? LoadExternalLib(path, &m_library) : FindByNameAlone();
    }
    MgErr FindByNameAlone() override
    {
        const std::string& name = m_original.FileName();
        if (const MgErr err = LoadExternalLib(name.c_str(), &m_library))
            return err;
        PathRef onlyName(PathRef::kRelative);
        onlyName.Append(name);
        return m_identity.SetPathOrEmpty(&onlyName);
    }

    ExtLib_t* m_library = nullptr;
};
}  // namespace

static MgErr MakeExtLibObj(const LinkIdentity& identity, LoadState* load, ExtLibObj** object)
{
    ExtLibLocator locator(identity, ExtLibObj::kType, load);
    const MgErr err = locator.LocateFile();
    if (err && !IgnoresMissingLibraries(identity.GetContext()))
        return err;
    ExtLib_t* const library = locator.GetLib();
    try {
        *object = new ExtLibObj(err ? identity : locator.GetIdentity(), library);
    } catch (...) {
        UnloadExternalLib(library);
        throw;
    }
    return LinkObj::CompleteCreation(*object, load);
}

ExtLibObj* LoadExtLibObj(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load)
{
    *err = kNoErr;
    if (LinkObj* const loaded = LinkObjFindByName(identity, ExtLibObj::kType))
        return static_cast<ExtLibObj*>(loaded);
    ExtLibObj* object = nullptr;
    *err = CodeOf([&] {
        ScopedLoadState scope(identity, LoadStateFlags::kNone, !load, 0, load ? load : gLoadState);
        return MakeExtLibObj(identity, scope.Get(), &object);
    });
    return object;
}

LinkIdentity LibraryOf(const LinkIdentity& function)
{
    const std::string name = ReplaceWildcard(function.FileName().substr(0, function.FileName().find(':')));
    PathRef path;
    if (function.GetPath() && FDepth(function.GetPath()) > 0) {
        path = function.GetPath()->Parent();
        path.Append(name);
    }
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), function.GetContext(), &path);
}

// Returns the function's identity in the library that was loaded. References also find it by their own name for it.
static LinkIdentity FunctionIn(const LinkIdentity& library, const LinkIdentity& function, ExtFuncName name, OrNull<LoadState*> load)
{
    const LinkIdentity moved = LinkIdentity::LinkIdentityWithPathOrEmpty(function, library.GetRawPath());
    if (ReplaceWildcard(name.library) == library.FileName())
        return moved;
    name.library = library.FileName();
    name.hasWildcards = false;
    const LinkIdentity renamed = LinkIdentity::LinkIdentityRenamed(moved, QualifiedName(MakeExtFuncName(name)));
    if (load)
        load->replaceList.AddFile(function, renamed);
    return renamed;
}

ExtFuncLinkObj* ExtFuncLinkObj_Load(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load)
{
    ExtFuncLinkObj* object = nullptr;
    *err = CodeOf([&] {
        ExtFuncName name;
        if (!ParseExtFuncName(identity.FileName(), &name))
            return kNotFoundErr;
        MgErr libraryErr = kNoErr;
        const ExtLibObj* const library = LoadExtLibObj(&libraryErr, LibraryOf(identity), load);
        if (!library)
            return libraryErr;
        const LinkIdentity libraryIdentity = library->Identity();
        object = new ExtFuncLinkObj(FunctionIn(libraryIdentity, identity, name, load));
        auto* const toLibrary = new ExtFuncToLibRef(libraryIdentity, object);
        const MgErr completeErr = LinkObj::CompleteCreation(object, load);
        return completeErr ? completeErr : LinkRef::CompleteCreation(toLibrary, load, true);
    });
    return object;
}
