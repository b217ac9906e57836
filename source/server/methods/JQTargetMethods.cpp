#include "server/methods/JQTargetMethods.h"
#include "context/IPaths.h"
#include "context/JQTarget.h"
#include "types/catalogue/BuiltInTDs.h"

static MgErr GetAttribute(const JQTargetMethodCall& call)
{
    const LStrHandle name = call.Value<LStrHandle>(1);
    return name && call.Has(2) ? call.target.GetTargetAttributes(name, &call.Cell(2).As<LStrHandle>()) : kArgErr;
}

static MgErr CallCommand(const JQTargetMethodCall& call)
{
    if (!call.Has(1) || !call.Has(2) || !call.Has(3))
        return kArgErr;
    const LStrHandle command = call.Value<LStrHandle>(1);
    return command ? call.target.CallCommand(command, call.Value<JqVariant*>(2), call.VariantPlace(3)) : kNoSuchCommandErr;
}

static std::vector<PathRef> Resolved(const PathRef& path, OrNull<const DirChain*> chain)
{
    std::vector<PathRef> found;
    for (; chain; chain = chain->GetParentChain()) {
        PathRef copy = path;
        if (Component<IPaths>::Get().PseudoPathToPath(&copy, chain))
            found.push_back(std::move(copy));
    }
    return found;
}

static MgErr ResolveTargetPath(const JQTargetMethodCall& call)
{
    const Path path = call.Value<Path>(1);
    if (!path || !call.Has(2))
        return kNoErr;
    const bool isPseudo = Component<IPaths>::Get().PathIsPseudoPath(path, false);
    call.Cell(2).PutPaths(isPseudo ? Resolved(*path, call.target.TargetDirChain()) : std::vector<PathRef>{*path});
    return kNoErr;
}

static MgErr EncodePath(const JQTargetMethodCall& call)
{
    const Path path = call.Value<Path>(1);
    if (!path || !call.Has(2) || !call.Has(0))
        return kNoErr;
    PathRef copy = *path;
    Component<IPaths>::Get().PathToPseudoOrRelPath(&copy, nullptr, kFoldersOfLinks, call.target.TargetDirChain());
    call.Cell(2).PutPath(&copy);
    call.Cell(0).PutPath(&copy);
    return kNoErr;
}

JQTargetMethod FindJQTargetMethod(uint32_t method)
{
    static constexpr JQTargetMethod kTable[] = {
        {0x5D37BC00, "Attribute", Takes<GNullTD, GetStringTD, Out<GetStringTD>>, GetAttribute},
        {0x5D37BC01, "Unused", Takes<GNullTD>, kNoService},
        {0x5D37BC02, "Call a command", Takes<GNullTD, GetStringTD, GetJqVariantTD, Out<GetJqVariantTD>>, CallCommand},
        {0x5D37C003, "Unused", Takes<GNullTD>, kNoService},
        {0x5D37C004, "Unused", Takes<GNullTD>, kNoService},
        {0x5D37C005, "Resolve path", Takes<GNullTD, GetPathTD, Out<GetPath1DTD>>, ResolveTargetPath},
        {0x5D37C006, "Encode path", Takes<GetPathTD, GetPathTD, Out<GetPathTD>>, EncodePath},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &JQTargetMethod::number));
    const JQTargetMethod* const row = FindRow<JQTargetMethod>({kTable}, method);
    return row ? *row : JQTargetMethod(method, "", {}, kNoMethod);
}
