// What clients read from a target, and have it do.
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "server/CallFrame.h"
#include "server/JQTargetRef.h"
#include "server/properties/Answers.h"
#include "server/ThisApp.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/texts/TDPath.h"

// -- Properties

static MgErr StoreText(const std::string& text, void* out) { return LStrFromPtr(static_cast<LStrHandle*>(out), int32_t(text.size()), text.data()); }

// A path that is there keeps its place.
static MgErr StorePath(ConstPath path, void* out)
{
    Path& place = *static_cast<Path*>(out);
    if (!place)
        place = FNotAPath(nullptr);
    return !place ? MgErr(kMemErr) : path ? FPathCpy(place, path) : (FNotAPath(place), kNoErr);
}

static MgErr StoreScratchApp(const JQTarget& target, void* out)
{
    const JQContext* const scratch = target.ScratchCntxt();
    if (!scratch || !scratch->GetThisApp())
        return kNotSupportedErr;
    uint32_t& ref = *static_cast<uint32_t*>(out);
    ref = scratch->GetThisApp()->CreateJQAppReference();
    return ref ? kNoErr : kMemErr;
}

static MgErr DoJQTargetProperty(const JQTarget& target, uint32_t property, void* out)
{
    const LStrHandle className = target.ClassName();
    switch (property) {
    case 0x5D37C000: return LStrFromPtr(static_cast<LStrHandle*>(out), LHStrLen(className), LHStrBuf(className));
    case 0x5D37C001: return PToLHStr(target.URL(), static_cast<LStrHandle*>(out));
    case 0x5D37C002: return target.Description(static_cast<LStrHandle*>(out));
    case 0x5D37C005: return StoreText(target.OSName(), out);
    case 0x5D37C006: return StoreText(target.OSVersion(), out);
    case 0x5D37C007: return StorePath(target.GetTargetDir(), out);
    case 0x5D37C008: return StoreText(target.CPUName(), out);
    case 0x5D37C009: return kNotSupportedErr;
    case 0x5D37C00A: return StoreScratchApp(target, out);
    case 0x5D37C003: case 0x5D37C004:
        DBG_REPORT(kDWarn, "DoJQTargetProperty : Deprecated property " << DbgFmtHex(property));
        return kNotSupportedErr;
    default:
        DBG_REPORT(kDWarn, "DoJQTargetProperty : Unhandled property " << DbgFmtHex(property));
        return kUnknownPropertyErr;
    }
}

static MgErr ReadEntry(JQTargetRef* ref, const JQObjParamRec& entry)
{
    JQTargetRef* found = nullptr;
    if (ref->ClassId() != kJQTargetClass)
        return kNoErr;
    const MgErr err = ResolveJQTargetRef(ref->SelfRef(), &found, true);
    return err ? err : CodeOf([&] { return DoJQTargetProperty(*ref->GetJQTarget(), entry.id, entry.data); });
}

MgErr ThisApp::JQTargetAttrVector(JQTargetRef* ref, const PropMethOptions& options, KQRefAttrPB* block, PStr, PropAsyncRefBase**)
{
    MgErr last = kNoErr;
    for (uint32_t i = 0; i < block->count; i++) {
        const MgErr err = block->properties[i].data ? ReadEntry(ref, block->properties[i]) : kNoErr;
        if (!err)
            continue;
        last = err;
        if (!block->failingIndex) {
            block->failingIndex = i + 1;
            block->entryError = err;
        }
        const bool goesOn = options.Has(PropMethOptions::kGoOnAfterErrors);
        ResetVectToDefault(block->properties, int32_t(i), int32_t(goesOn ? i + 1 : block->count));
        if (!goesOn)
            break;
    }
    return last;
}

// -- Methods. Parameter 0 is the result.

namespace {

template <class T> T* Parameter(const KQRefMethPB& block, int32_t i) { return i < block.count ? static_cast<T*>(block.parameters[i].data) : nullptr; }

MgErr GetAttribute(const JQTarget& target, const KQRefMethPB& block)
{
    const auto* name = Parameter<LStrHandle>(block, 1);
    auto* value = Parameter<LStrHandle>(block, 2);
    return name && *name && value ? target.GetTargetAttributes(*name, value) : kArgErr;
}

MgErr CallCommand(JQTarget& target, const KQRefMethPB& block)
{
    const auto* command = Parameter<LStrHandle>(block, 1);
    auto* in = Parameter<JqVariant*>(block, 2);
    auto* out = Parameter<JqVariant*>(block, 3);
    if (!command || !in || !out)
        return kArgErr;
    return *command ? target.CallCommand(*command, *in, out) : kNoSuchCommandErr;
}

std::vector<PathRef> Resolved(const PathRef& path, const DirChain* chain)
{
    std::vector<PathRef> found;
    for (; chain; chain = chain->GetParentChain()) {
        PathRef copy = path;
        if (Component<IPaths>::Get().PseudoPathToPath(&copy, chain))
            found.push_back(std::move(copy));
    }
    return found;
}

MgErr ResolvePath(const JQTarget& target, const KQRefMethPB& block)
{
    const auto* path = Parameter<Path>(block, 1);
    auto* out = Parameter<PathArrayHandle>(block, 2);
    if (!path || !*path || !out)
        return kNoErr;
    const bool isPseudo = Component<IPaths>::Get().PathIsPseudoPath(*path, false);
    const std::vector<PathRef> paths = isPseudo ? Resolved(**path, target.TargetDirChain()) : std::vector<PathRef>{**path};
    const MgErr err = Set1DArraySizeFromTDR(GetPathTD(), reinterpret_cast<UHandle*>(out), uint32_t(paths.size()));
    for (size_t i = 0; i < paths.size() && !err; i++)
        if (const MgErr copied = StorePath(&paths[i], &(**out)->paths[i]))
            return copied;
    return err;
}

MgErr EncodePath(const JQTarget& target, const KQRefMethPB& block)
{
    const auto* path = Parameter<Path>(block, 1);
    auto* encoded = Parameter<Path>(block, 2);
    auto* result = Parameter<Path>(block, 0);
    if (!path || !*path || !encoded || !result)
        return kNoErr;
    PathRef copy = **path;
    Component<IPaths>::Get().PathToPseudoOrRelPath(&copy, nullptr, 1, target.TargetDirChain());
    const MgErr err = StorePath(&copy, encoded);
    return err ? err : StorePath(&copy, result);
}

MgErr JQTargetRefDoMethodSub(JQTarget& target, const KQRefMethPB& block)
{
    switch (uint32_t(block.method)) {
    case 0x5D37BC00: return GetAttribute(target, block);
    case 0x5D37BC02: return CallCommand(target, block);
    case 0x5D37C005: return ResolvePath(target, block);
    case 0x5D37C006: return EncodePath(target, block);
    case 0x5D37BC01: case 0x5D37C003: case 0x5D37C004: return kNotSupportedErr;
    default:
        DBG_REPORT(kDWarn, "JQTargetRefDoMethodSub : Unknown JQTarget method");
        return kUnknownMethodErr;
    }
}

}  // namespace

MgErr ThisApp::JQTargetDoMethod(JQTargetRef* ref, const PropMethOptions&, KQRefMethPB* block, PStr, MethAsyncRef**)
{
    JQTargetRef* found = nullptr;
    MgErr err = ResolveJQTargetRef(ref->SelfRef(), &found, true);
    if (!err)
        err = CodeOf([&] { return JQTargetRefDoMethodSub(*found->GetJQTarget(), *block); });
    return DefaultsAfterError(err, block->parameters, 0, uint32_t(block->count));
}
