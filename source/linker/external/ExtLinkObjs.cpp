/*
 * Loads external libraries and looks up their functions for the link graph. ExtFuncLinkObj_Load
 * parses the function's name, finds or loads the library object, then creates the function object
 * and a reference from it to the library. Through that reference the function gets its address:
 * PatchCore passes the library to SetLibrary and then binds the callers again. A function without
 * an address counts as bad, unless the target ignores unresolved libraries.
 */
#include "linker/external/ExtLinkObjs.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "external/ExtFuncName.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"

int32_t ExternalLinkObj::CheckContainingLibrary(int32_t, JQLibrary** library, const LinkIdentity** identity)
{
    if (library)
        *library = nullptr;
    if (identity)
        *identity = nullptr;
    return kInNoLibrary;
}

// -- Functions

static void* FindFunction(const std::string& name, ExtLib_t* library)
{
    // The call gets the address of the parameter, so whatever it writes there stays in this
    // function and the caller's m_library doesn't change.
    void* address = nullptr;
    (void)LoadExternalFunc(name.c_str(), &library, &address);  // null then
    return address;
}

void* ExtFuncLinkObj::Find(const std::string& function) const { return m_library ? FindFunction(function, m_library) : nullptr; }

void ExtFuncLinkObj::SetLibrary(ExtLib_t* library)
{
    ExtFuncName name;
    m_library = library;
    // The address is null without a library, with a name that can't be parsed, or if the function
    // isn't found. SetSelfErrorsCORE tests just this.
    m_address = library && ParseExtFuncName(Identity().FileName(), &name) ? FindFunction(name.function, library) : nullptr;
}

int32_t ExtFuncLinkObj::SetSelfErrorsCORE(LinkObjSet* ownErrorObjs, bool* secondary) const
{
    if (LinkObj::SetSelfErrorsCORE(ownErrorObjs, secondary))
        return 1;
    JQContext* const context = Identity().GetContext();
    const JQTarget* const target = context ? context->GetJQTarget() : nullptr;
    return !(target && target->IgnoreUnresolvedDLLRef(context)) && !m_address;
}

// Bad news travels upwards, good news to who tells first.
MgErr ExtFuncLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    const auto tellAliases = [&] { return ExternalLinkObj::TellRefersThatSubObjStateChanged(subObj, state); };
    const auto tellRefers = [&] { return TellRefersThroughRefdBy(subObj, state); };
    if (state == kLinkObjBad) {
        const MgErr err = tellAliases();
        return err ? err : tellRefers();
    }
    const MgErr err = tellRefers();
    return err ? err : tellAliases();
}

// -- References to libraries

int32_t ExtFuncToLibRef::LinkObjMatch(LinkObj* object, LoadState* load) const
{
    return object->InheritsFrom(ExtLibObj::kType) ? LinkRef::LinkObjMatch(object, load) : kNoMatch;
}

MgErr ExtFuncToLibRef::LoadRefeeInternal(LoadState* load)
{
    MgErr err = kNoErr;
    (void)LoadExtLibObj(&err, Identity(), load);  // it binds this reference
    return err;
}

// Whoever calls the function gets its new address.
MgErr ExtFuncToLibRef::PatchCore(LinkObj* newRefee)
{
    if (const MgErr err = LinkRef::PatchCore(newRefee))
        return err;
    m_refee = static_cast<ExtLibObj*>(newRefee);
    if (m_refee)
        CheckLinkErrs(nullptr);
    // The address must be replaced before the callers are bound again, because a caller's
    // PatchOffset copies it from this object.
    m_refer->SetLibrary(m_refee ? m_refee->Library() : nullptr);
    for (const LinkRefWatcher& caller : WatchRefs(m_refer->GetRefdBy()))
        if (caller.Get())
            (void)caller.Get()->ChangeRefee(m_refer);  // who can't be written keeps what it has
    return kNoErr;
}

// A library with another name gives its functions other names.
void ExtFuncToLibRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    ExtFuncName name;
    const std::string& old = m_refer->Identity().FileName();
    if (ParseExtFuncName(old, &name)) {
        const std::string oldLibrary = old.substr(0, old.find(':'));
        // A spelling with a wildcard is kept as long as it fits the new name. Example: for a
        // function of a.dll whose library is renamed to b.dll, oldLibrary is "a.dll", which
        // doesn't match, so name.library becomes "b.dll".
        const bool fitsStill = PathRef::StringsEqual(ReplaceWildcard(oldLibrary), newIdentity.FileName(), 0);
        name.library = fitsStill ? oldLibrary : newIdentity.FileName();
        const LinkIdentity function = LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(MakeExtFuncName(name)), newIdentity.GetContext(), newIdentity.GetPath());
        if (function.CompareFull(m_refer->Identity()) != 0)
            (void)m_refer->UpdateName(function, action == LinkObj::kRefsDoNotFollow ? LinkObj::kRefsFollowFlagged : action);  // reported
    }
    LinkRef::UpdateNameCore(newIdentity, action);
}

// -- Loading

// Where the identity says, then wherever the system finds a library of that name.
static MgErr OpenLibrary(LinkIdentity* identity, ExtLib_t** library)
{
    const ConstPath path = identity->GetPath();
    // A missing or relative path isn't tried at all; kNotFoundErr then leads straight to the
    // search by name.
    const MgErr err = path && FIsAbsPath(path) ? LoadExternalLib(path, library) : kNotFoundErr;
    if (!err)
        return kNoErr;
    if (const MgErr byNameErr = LoadExternalLib(identity->FileName().c_str(), library))
        return byNameErr;
    // Found by name, the library may lie elsewhere than the identity says, so the path is cut down
    // to the bare file name.
    PathRef onlyName(PathRef::kRelative);
    onlyName.Append(identity->FileName());
    return identity->SetPathOrEmpty(&onlyName);
}

ExtLibObj* LoadExtLibObj(MgErr* err, const LinkIdentity& identity, LoadState* load)
{
    *err = kNoErr;
    if (LinkObj* const loaded = LinkObjFindByName(identity, ExtLibObj::kType))
        return static_cast<ExtLibObj*>(loaded);
    ExtLib_t* library = nullptr;
    ExtLibObj* object = nullptr;
    *err = CodeOf([&] {
        LinkIdentity found = identity;
        if (const MgErr openErr = OpenLibrary(&found, &library))
            return openErr;
        object = new ExtLibObj(found, library);
        return LinkObj::CompleteCreation(object, load);
    });
    // Until the object exists, the opened library belongs to this function and must be closed
    // here. Afterwards the object has it, even if CompleteCreation fails.
    if (!object)
        UnloadExternalLib(library);
    return object;
}

// The library lies in the folder of the function's path.
static LinkIdentity LibraryOf(const LinkIdentity& function, const std::string& name)
{
    PathRef path;
    if (function.GetPath() && FDepth(function.GetPath()) > 0) {
        // Example: the function path /opt/x/F and the library a.so give /opt/x/a.so. Without a
        // path, or with one of depth 0, the path stays empty and the library is known by its name
        // alone.
        path = function.GetPath()->Parent();
        path.Append(name);
    }
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), function.GetContext(), &path);
}

ExtFuncLinkObj* ExtFuncLinkObj_Load(MgErr* err, const LinkIdentity& identity, LoadState* load)
{
    ExtFuncLinkObj* object = nullptr;
    *err = CodeOf([&] {
        ExtFuncName name;
        if (!ParseExtFuncName(identity.FileName(), &name))
            return MgErr(kNotFoundErr);
        const LinkIdentity library = LibraryOf(identity, ReplaceWildcard(name.library));
        MgErr libraryErr = kNoErr;
        // The library comes first: if there is no object for it, its error is returned and no
        // function object is created.
        if (!LoadExtLibObj(&libraryErr, library, load))
            return libraryErr;
        object = new ExtFuncLinkObj(identity);
        auto* const toLibrary = new ExtFuncToLibRef(library, object);
        const MgErr completeErr = LinkObj::CompleteCreation(object, load);
        return completeErr ? completeErr : LinkRef::CompleteCreation(toLibrary, load, 1);
    });
    return object;
}
