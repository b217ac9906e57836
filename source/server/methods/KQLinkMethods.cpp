// Methods that find units related to a unit: instances in its file, units that it needs, its neighbours in a library.
#include "classes/api/MemberItems.h"
#include "core/JQExcept.h"
#include "exec/calls/CallChain.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/cleanup/RefCleanup.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/systems/PlatformCodes.h"
#include "panels/units/UnitReload.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryDocItems.h"
#include "server/methods/KQMethodTable.h"
#include "units/Gexon.h"
#include "units/instances/InstanceNames.h"
#include "units/KQDependencies.h"
#include "units/testset/TestSetCleanup.h"
#include <algorithm>

static MgErr GiveRef(const KQMethodCall& call, Gexon* unit)
{
    return call.Has(0) ? KQRefGetByPtr(unit, &call.Cell(0).As<uint32_t>(), kKQRefPlain, call.errorText, nullptr) : kNoErr;
}

// The name of an instance begins with that of its owner.
static MgErr FindInstance(const KQMethodCall& call)
{
    call.Give(0, 0u);
    const LinkIdentity wanted = ComputeInstanceIdentity(call.unit.m_identity, call.Text(1));
    for (OwnedInstanceKQsIterator instances(&call.unit); instances.More(); instances.Next())
        if (Gexon* const instance = instances.Current(); instance && instance->m_identity == wanted)
            return GiveRef(call, instance);
    return kNotFoundErr;
}

static MgErr PurgeSoon(const KQMethodCall& call)
{
    call.unit.m_flags3 |= kKQMayGo;
    PostPurgeTSEvt();
    return kNoErr;
}

// -- What the unit needs

// Clients may send a Boolean instead, whose TRUE may be any byte but 0.
template <class Choice> static Choice ChoiceOfThree(const KQMethodCall& call, int32_t parameter, Choice otherwise)
{
    const uint8_t choice = call.Value(parameter, uint8_t(otherwise));
    return Choice(choice > 2 ? 1 : choice);
}

static KQDependencyOptions DependencyOptions(const KQMethodCall& call)
{
    using Options = KQDependencyOptions;
    Options options;
    options.recursive = call.Flag(3);
    options.staticCalls = call.Flag(4, true);
    options.classMethods = ChoiceOfThree(call, 5, Options::kNoMethods);
    options.missing = call.Flag(6);
    options.standardUnits = call.Flag(7, true);  // on by default: clients that set no options expect to get the callees
    options.clones = ChoiceOfThree(call, 8, Options::kItsOriginal);
    options.polymorphicUnits = call.Flag(9, true);
    options.globals = call.Flag(10, true);
    options.controls = call.Flag(11, true);  // parameter 12 has no effect
    options.hiddenUnits = call.Flag(13, true);
    return options;
}

static MgErr GetDependencies(const KQMethodCall& call)
{
    if (!call.Has(1) && !call.Has(2))
        return kNoErr;
    KQIdentities identities;
    if (const MgErr err = GetKQDependencies(&call.unit, &identities, nullptr, DependencyOptions(call)))
        return err;
    std::vector<std::string> names;
    std::vector<PathRef> paths;
    for (const LinkIdentity& identity : identities) {
        names.push_back(identity.GetDelimitedName());
        paths.emplace_back(identity.GetPath());
    }
    if (call.Has(1))
        call.Cell(1).PutTexts(names);
    if (call.Has(2))
        call.Cell(2).PutPaths(paths);
    return kNoErr;
}

// -- The unit as bytes that another engine can load. Only a development system compiles units for other targets.

static MgErr GiveImage(const KQMethodCall& call)
{
    const auto system = JQAppOSTarget(call.Value<int32_t>(3, kOSVxWorks));
    const auto processor = JQAppCPUTarget(call.Value<int32_t>(4, kCPUPowerPC));
    if (!call.Has(1))
        return kNoErr;
    if (GetPlatformCodeForTarget(system, processor) != kThisPlatform)
        return kMemErr;
    return FlattenKQForReload(&call.unit, kThisPlatform, &call.Cell(1).As<LStrHandle>());
}

// -- A reference that is released when this unit's run ends

static MgErr HandOverRelease(const KQMethodCall& call)
{
    const uint32_t ref = call.Value<uint32_t>(1);
    DataSpace* const dataSpace = KQRefEffectiveDS(&call.ref, false);
    DataSpace* const top = dataSpace && IsLocalKQRef(ref) ? FindTopLevelDataSpace(dataSpace, false, nullptr) : nullptr;
    Gexon* const unit = top ? top->Header()->unit : nullptr;
    if (!unit || !IsInUse(unit->m_execution.GetKQExecState()))
        return kArgErr;
    void* const argument = reinterpret_cast<void*>(uintptr_t(ref));
    return HandOverCleanupProc(unit, CleanupOf(kReleaseKQRef), argument) ? kNoErr : kFailureErr;
}

// -- Neighbours in the library. The control of a class's private data isn't one: it is a part of the class.

static void CollectMembers(const LibraryFolder& folder, std::vector<LibraryAbstractKQItem*>* members)
{
    for (const auto& item : folder.Children())
        if (item->InheritsFrom(LibraryFolder::kType))
            CollectMembers(static_cast<const LibraryFolder&>(*item), members);
        else if (item->InheritsFrom(LibraryAbstractKQItem::kType) && !item->Is(PrivateDataCtlItem::kType))
            members->push_back(static_cast<LibraryAbstractKQItem*>(item.get()));
}

template <bool kForward> static MgErr GetNeighbour(const KQMethodCall& call)
{
    std::vector<LibraryAbstractKQItem*> members;
    if (auto* const library = static_cast<JQLibrary*>(call.unit.m_library))
        CollectMembers(library->Contents(), &members);
    const auto own = std::ranges::find_if(members, [&](const LibraryAbstractKQItem* item) { return item->GetIdentity() == call.unit.m_identity; });
    if (own == members.end()) {
        call.Give(0, call.ref.selfRef);
        return kNoErr;
    }
    const size_t count = members.size(), next = size_t(own - members.begin()) + (kForward ? 1 : count - 1);
    if (!call.caller.isLocal && !call.caller.MayOpen(members[next % count]->GetIdentity()))
        return kForbiddenErr;
    Gexon* const neighbour = members[next % count]->GetKQ(true);
    return neighbour ? GiveRef(call, neighbour) : kNoErr;
}

std::span<const KQMethod> KQLinkMethods()
{
    static constexpr KQMethod kTable[] = {
        {1050, "Image for a target", Takes<GNullTD, Out<GetStringTD>, GetuL, GetuL, GetuL, GetJQObjAppRefTD>, GiveImage},
        {1076, "Purge soon", Takes<GNullTD>, PurgeSoon},
        {1132, "Find an instance", Takes<GetKQObjRefTD, GetStringTD>, FindInstance, kUsual | kHandsOutRefs},
        {1146, "Dependencies",
         Takes<GNullTD, Out<GetStr1DTD>, Out<GetPath1DTD>, GetBoolTD, GetBoolTD, GetDependDynDispTD, GetBoolTD, GetBoolTD, GetDependRentrantClonesTD,
               GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD>,
         GetDependencies},
        {1148, "Hand over a reference", Takes<GNullTD, GetKQObjRefTD>, HandOverRelease},
        {1150, "Neighbour before", Takes<GetKQObjRefTD>, GetNeighbour<false>, kUsual | kHandsOutRefs},
        {1151, "Neighbour behind", Takes<GetKQObjRefTD>, GetNeighbour<true>, kUsual | kHandsOutRefs},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQMethod::number));
    return kTable;
}
