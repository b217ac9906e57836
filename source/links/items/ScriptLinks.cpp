/*
 * Loads functions that are written as scripts, together with the units that implement them. A
 * record leads through MakeScriptRef to a KQToQNLinkRef, whose load calls CreateQuantiqLinkObj;
 * that makes the script object and a QNToQNImplKQLinkRef, which loads the implementation.
 * Meanwhile the record's paths extend the search paths of the load. If the script was found,
 * RepairCalledScripts looks under these paths for missing scripts that it calls. Loading may
 * delete references and objects, so watchers and copies are held across it.
 */
#include "links/items/ScriptLinks.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include <algorithm>

// -- Paths that name no real folder

static MgErr MakeConcrete(PathRef* path, OrNull<JQContext*> context)
{
    IPaths& paths = Component<IPaths>::Get();
    if (!paths.PathIsPseudoPath(path, false))
        return kNoErr;
    // The resolver works on a Path, so the PathRef is copied out and written back after success.
    // On failure *path keeps its old value.
    Path real = nullptr;
    MgErr err = path->CopyToPath(&real);
    if (!err)
        err = paths.ResolvePseudoPath(context, &real);
    if (!err)
        *path = *real;
    // Failures come through here too, so the copy is freed on either way out.
    FDestroyPath(&real);
    return err;
}

// -- Script functions

LinkObj* QuantiqLinkObj::GetImplKQLinkObj()
{
    // The first reference of this kind counts; CreateQuantiqLinkObj makes one for each script that
    // it creates.
    LinkRefIterator refs(GetRefs(), QNToQNImplKQLinkRef::kType);
    return refs.More() ? refs.Current()->GetRefee() : nullptr;
}

MgErr QuantiqLinkObj::TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state)
{
    // Callers know the script and not its implementation, so after the base class has handled the
    // new state, it is passed on to those that refer to the script.
    const MgErr err = RealLinkObj::TellRefersThatSubObjStateChanged(subObj, state);
    return err ? err : TellRefersThroughRefdBy(subObj, state);
}

QuantiqLinkObj* CreateQuantiqLinkObj(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load, const LinkIdentity& implementation)
{
    *err = kNoErr;
    // A script that is loaded already is returned as it is, without an error, and the given
    // implementation isn't looked at.
    if (LinkObj* const found = LinkObjFindByName(identity, QuantiqLinkObj::kType)) {
        DBG_REPORT(kDWarnInternal, "QuantiqLinkObj already in Memory");
        return static_cast<QuantiqLinkObj*>(found);
    }
    auto* const script = new QuantiqLinkObj(identity);
    const LinkObjWatcher watcher(script);  // loading may close the script
    *err = CodeOf([&] {
        // The script has to be complete before a reference can start from it. If that fails, the
        // implementation isn't loaded.
        const MgErr completionErr = LinkObj::CompleteCreation(script, load);
        return completionErr ? completionErr : LinkRef::CompleteCreation(new QNToQNImplKQLinkRef(implementation, script), load, true);
    });
    // The presence of the implementation decides here, not *err. Past this point *err is set to
    // kNotFoundErr if it holds no error, so a null result comes with a reason.
    if (watcher.Get() && script->GetImplKQLinkObj())
        return script;
    *err = *err ? *err : kNotFoundErr;
    // A script without its implementation must not stay, or the next call would find it by name
    // and return it.
    if (watcher.Get())
        (void)script->RemoveRecurse();
    return nullptr;
}

// -- References

MgErr QNToQNImplKQLinkRef::LoadRefeeInternal(LoadState* load)
{
    PathRef path = *Identity().GetRawPath();
    const MgErr err = MakeConcrete(&path, Identity().GetContext());  // only tests whether the path can be made concrete
    return err ? err : LoadKQRefee(kKQLinkObjType, load);
}

MgErr KQToQNLinkRef::LoadRefeeInternal(LoadState* load)
{
    const LinkRefWatcher self(this);  // loading the function may show that another reference names it, which deletes this one
    // These are copies, because CreateQuantiqLinkObj takes references to them and may still use
    // them when this object is gone.
    const LinkIdentity script = Identity(), implementation = m_implementation;
    MgErr err = kNoErr;
    (void)CreateQuantiqLinkObj(&err, script, load, implementation);  // this binds the reference
    if (self.Get() && !m_refee)
        SetFlags(kRefLoadTried);  // the flag was cleared if the function was loaded and deleted again
    return err;
}

// -- Records

namespace {

struct KQToQNSaveInfo final : BasicLinkSaveInfo {
    using BasicLinkSaveInfo::BasicLinkSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override;
    // Records with mode 0 or 2 are read and then dropped without making a reference.
    bool NeedsReference() const { return linkMode != 0 && linkMode != 2; }

    uint32_t linkMode = 0;
    QualifiedName implKQName;
    PathRef implKQPath;
    std::vector<PathRef> searchPaths;  // paths of scripts that the implementation may call
};

MgErr KQToQNSaveInfo::UnFlatten(JQDataReader* reader, const LinkIdentity& refer)
{
    constexpr uint32_t kLastWithoutPaths = 0x08506018, kFirstExtraWord = 0x09002163, kSmallestPath = 12;
    if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
        return err;
    linkMode = reader->ReadU32();
    reader->SetError(implKQName.UnFlatten(reader));
    implKQPath = ReadSavedPath(reader);
    // Versions up to and including kLastWithoutPaths have no count, and reading one there would
    // swallow the data that follows.
    const uint32_t count = reader->GetVersion() > kLastWithoutPaths ? reader->ReadU32() : 0;
    // A path takes at least 12 bytes, so with 120 bytes left a count of 10 passes and a count of
    // 11 is corrupt. The error also keeps the loop below from starting, so a wild count can't fill
    // the memory.
    if (count > BytesLeft(reader) / kSmallestPath)
        reader->SetError(kCorruptErr);
    for (uint32_t i = 0; i < count && !reader->GetError(); i++)
        searchPaths.push_back(ReadSavedPath(reader));
    if (!VersionShouldMutate(reader->GetVersion(), kFirstExtraWord)) {
        reader->Align(4);
        reader->ReadU32();
    }
    return reader->GetError();
}

// While in scope, loads also search these paths for scripts.
class SearchPathsScope {
public:
    SearchPathsScope(SearchPathList* list, const std::vector<PathRef>& added) : m_list(list), m_saved(Paths())
    {
        for (const PathRef& path : added)
            m_list->AddPathAndMarkDirty(&path);
    }
    ~SearchPathsScope()
    {
        // The list is rebuilt from the copy, so paths that anything else added to it within the
        // scope go as well.
        m_list->ClearAndMarkDirty();
        for (const PathRef& path : m_saved)
            m_list->AddPathAndMarkDirty(&path);
    }
    SearchPathsScope(const SearchPathsScope&) = delete;
    SearchPathsScope& operator=(const SearchPathsScope&) = delete;

    std::vector<PathRef> Paths() const
    {
        std::vector<PathRef> paths;
        const PathArrayHandle array = m_list->GetPathArray();
        for (int32_t i = 0; array && i < (*array)->count; i++)
            paths.push_back(*(*array)->paths[i]);
        return paths;
    }

private:
    // Must stay declared before m_saved, because Paths() reads it while m_saved is being
    // initialised.
    SearchPathList* const m_list;
    const std::vector<PathRef> m_saved;
};

}  // namespace

// -- Scripts that call other scripts, whose files have moved

// Looks for a missing script under these paths. If it isn't there, its callers become bad, but the load succeeds. Returns kMemErr if memory
// is short.
static MgErr CreateFromSearchPaths(const KQToQNLinkRef* ref, const std::vector<PathRef>& paths, OrNull<LoadState*> load)
{
    MgErr err = kNoErr;
    // Copied, because the reference may be deleted meanwhile.
    const LinkIdentity wanted = ref->Identity(), implementation = ref->Implementation();
    // The file name alone is compared with the first part of the script's name, so a wanted
    // "fit.m" matches a path that ends in "Fit.m". If a match can't be loaded, the next path gets
    // its turn, unless memory ran out.
    for (const PathRef& path : paths)
        if (PathRef::StringsEqual(path.Name(), wanted.GetName().GetPart(0), kIgnoreCase))
            if (!CreateQuantiqLinkObj(&err, LinkIdentity::LinkIdentityFromPath(&path, wanted.GetContext()), load, implementation) && err == kMemErr)
                return err;
    return kNoErr;
}

static MgErr RepairCalledScripts(QuantiqLinkObj* script, const std::vector<PathRef>& paths, OrNull<LoadState*> load)
{
    // Walks breadth first from the script along its calls. The queue holds watchers, because
    // loading can delete its entries, and the visited set keeps scripts that call each other from
    // being queued again.
    std::vector<LinkObjWatcher> queue{LinkObjWatcher(script)};
    std::set<const LinkObj*> visited{script};
    // Goes by index, because the queue grows inside the loop, which can invalidate iterators.
    for (size_t i = 0; i < queue.size(); i++) {
        auto* const next = static_cast<QuantiqLinkObj*>(queue[i].Get());
        const LinkObjWatcher implementation(next ? next->GetImplKQLinkObj() : nullptr);
        if (!implementation.Get() || !implementation.Get()->IsBad())
            continue;
        // An implementation that is bad just because of something it calls has nothing to look for
        // itself; the walk reaches the cause further down. The references are watched, since each
        // load in this loop can delete some of them.
        if (implementation.Get()->IsSelfBad())
            for (const LinkRefWatcher& ref : WatchRefs(implementation.Get()->GetRefs(), KQToQNLinkRef::kType))
                if (ref.Get() && !ref.Get()->GetRefee())
                    if (const MgErr err = CreateFromSearchPaths(static_cast<KQToQNLinkRef*>(ref.Get()), paths, load))
                        return err;
        // The loads above may have closed the implementation.
        if (!implementation.Get())
            continue;
        // Scripts that were found just now are included. If A lacked B, and B's implementation is
        // bad because it lacks C, then C is looked for when B's turn comes.
        for (LinkRefIterator refs(implementation.Get()->GetRefs(), KQToQNLinkRef::kType); refs.More(); refs.Next())
            if (LinkObj* const called = refs.Current()->GetRefee(); called && visited.insert(called).second)
                queue.emplace_back(called);
    }
    return kNoErr;
}

static MgErr MakeScriptRef(const KQToQNSaveInfo& saved, const LinkIdentity& script, LinkObj* refer, LoadState* load)
{
    const LinkIdentity implementation = LinkIdentity::LinkIdentityOrEmptyPath(saved.implKQName, script.GetContext(), &saved.implKQPath);
    // Must be in place before the reference is completed, because that loads the script. It also
    // has to last through the repair, which uses the extended list.
    const SearchPathsScope searchPaths(&load->searchPaths, saved.searchPaths);
    const LinkRefWatcher ref(new KQToQNLinkRef(script, refer, implementation));
    if (const MgErr err = LinkRef::CompleteCreation(ref.Get(), load, true))
        return err;
    LinkObj* const found = ref.Get() ? ref.Get()->GetRefee() : nullptr;
    if (found)
        return saved.searchPaths.empty() ? kNoErr : RepairCalledScripts(static_cast<QuantiqLinkObj*>(found), searchPaths.Paths(), load);
    // A missing script doesn't fail the load of its caller. The name of the implementation is
    // noted as missing instead.
    load->missingFiles.AddName(saved.implKQName);
    return kNoErr;
}

static MgErr KQToQNLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    JQContext* const context = refer->Identity().GetContext();
    KQToQNSaveInfo saved(KQToQNLinkRef::kType);
    MgErr err = saved.UnFlatten(reader, refer->Identity());
    if (err || !saved.NeedsReference())
        return err;
    err = MakeConcrete(&saved.path, context);
    if (!err)
        err = ResolveRelativeLinkPath(&saved.path, refer->GetPath(), false);
    if (!err)
        err = ResolveRelativeLinkPath(&saved.implKQPath, refer->GetPath(), true);
    if (err)
        return err;
    const LinkIdentity script = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, context, &saved.path);
    // A unit keeps one reference to each script; a further record for the same script is reported
    // and dropped.
    const LinkRef* const found = FindLinkRefInList(refer->GetRefs(), script, KQToQNLinkRef::kType, false);
    if (!found)
        return MakeScriptRef(saved, script, refer, load);
    ReportRedundantLinkRef(refer, found);
    return kNoErr;
}

std::span<const LinkRefKind> ScriptLinkRefKinds()
{
    static constexpr LinkRefKind kKinds[] = {{KQToQNLinkRef::kType, OnlyFor<kAnyKQLinkObjType, KQToQNLinkRefUnFlatten>}};
    return kKinds;
}
