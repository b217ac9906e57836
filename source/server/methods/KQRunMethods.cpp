// Methods that run a unit, stop it, or set what its next run begins with.
#include "components/IEditor.h"
#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "core/times/Clock.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "net/Errands.h"
#include "server/AsyncRef.h"
#include "server/members/ServedKQ.h"
#include "server/methods/KQMethodTable.h"
#include "server/methods/PanelValues.h"
#include "server/NetworkServers.h"
#include "server/properties/KQPropertyTable.h"
#include "server/running/RunKQMethod.h"
#include "text/strings/StringUtils.h"
#include "units/KQDisposal.h"
#include <algorithm>
#include <memory>

template <bool kRetriesSuspended> static MgErr Run(const KQMethodCall& call)
{
    const Gexon* const starter = call.caller.StillWaits() ? call.caller.program : nullptr;
    const RunKQOptions options{.waits = call.Flag(1, true), .releases = call.Flag(2), .starter = starter, .retriesSuspended = kRetriesSuspended};
    return RunKQ(&call.ref, options, call.errorText, call.async);
}

namespace {

// Answers a client that stops a unit once the unit has ended, so that the client can run it again.
class StopOfKQ final : public MethAsyncRef {
public:
    explicit StopOfKQ(const KQRef& ref) : MethAsyncRef(ref.app, ref.classId, kAbortMethod, 0, nullptr) {}
    const char* GetClassString() const override { return "StopOfKQ"; }

    static bool GoesOn(uint32_t, DataSpace* stopped, uint32_t start) { return IsWorthWaitingFor(stopped, start); }
    static void Answer(uint32_t cookie, DataSpace*, uint32_t)
    {
        auto* const stop = FindByCookie(cookie);
        if (!stop || RemoveAsyncRef(stop->apro, stop))
            return;  // the client no longer waits
        stop->Finish(kNoErr, "", nullptr);
        delete stop;
    }
};

}  // namespace

static MgErr Stop(const KQMethodCall& call, DataSpace* dataSpace)
{
    constexpr int32_t kWithoutWaiting = 0;
    if (!dataSpace)
        return kWrongStateErr;
    const MgErr err = ContextResetKQ(dataSpace, kWithoutWaiting);
    if (err || !call.mayWait || !IsWorthWaitingFor(dataSpace, MilliSecs()))
        return err;
    std::unique_ptr<StopOfKQ> stop(new (std::nothrow) StopOfKQ(call.ref));
    const uint32_t cookie = stop ? stop->GetCookie() : 0;
    if (!cookie || PostWork<StopOfKQ::Answer, StopOfKQ::GoesOn>({}, cookie, dataSpace, stop->startTime))
        return kNoErr;  // the unit has been told to end
    *call.async = stop.get();
    AddAsyncRef(stop.release());
    return kInProgressErr;
}

static MgErr Abort(const KQMethodCall& call)
{
    const KQRef& ref = call.ref;
    if (ref.refFlags & kKQRefOwnChoiceOfDS)
        return Stop(call, ref.kqroFlags & kKqroRunning ? KQRefEffectiveDS(&ref, false) : ref.dataSpaceOverride);
    DataSpace* const own = call.unit.m_execution.dataBlock;
    const bool runs = KQIsActive(&call.unit);
    if (!runs && !ref.dataSpaceOverride)
        return kWrongStateErr;
    Component<IEditor>::Get().RemoveHiliteKQ(&call.unit);
    return Stop(call, runs ? own : ref.dataSpaceOverride);
}

static MgErr SetDefaults(const KQMethodCall& call)
{
    constexpr int32_t kEveryElement = -1;
    call.unit.m_execution.SetDefaultVal(kEveryElement, 0);
    return kNoErr;
}

static MgErr GiveTwo(const KQMethodCall& call)
{
    call.Give(0, 2u);
    call.GiveFlag(1, false);
    return kNoErr;
}

static MgErr ResetProfile(const KQMethodCall& call)
{
    DataSpace* const dataSpace = call.unit.m_execution.dataBlock;
    if (!dataSpace)
        return kArgErr;
    ResetProfileResults(dataSpace->Header());
    return kNoErr;
}

// -- The unit's panel, which only other machines can show

static MgErr SavePanelAs(const KQMethodCall& call) { return call.PathValue(1).IsValid() ? kNotSupportedErr : kNotFoundErr; }

namespace {

// Ends the panel on a client's machine after that machine's name has been looked up.
class PanelEnding final : public MethAsyncRef {
public:
    PanelEnding(const KQRef& ref, uint16_t port) : MethAsyncRef(ref.app, ref.classId, 1073, 0, nullptr), m_ref(ref.selfRef), m_port(port) {}
    const char* GetClassString() const override { return "PanelEnding"; }

    static void Found(uint32_t cookie, MgErr err, uint32_t ip)
    {
        const std::unique_ptr<PanelEnding> ending(static_cast<PanelEnding*>(FindByCookie(cookie)));
        if (ending && !RemoveAsyncRef(ending->apro, ending.get()))  // otherwise the client no longer waits
            ending->Finish(err ? err : ending->EndPanel(ip), "", nullptr);
    }

private:
    MgErr EndPanel(uint32_t ip) const
    {
        const KQRef* const ref = ResolveKQRef(m_ref);
        Gexon* const unit = ref ? KQOfRef(ref) : nullptr;
        return unit ? Component<IPanelServer>::Get().EndPanelOf(unit, ip, m_port) : kBadKQRefErr;
    }

    const uint32_t m_ref;
    const uint16_t m_port;
};

}  // namespace

static MgErr EndPanelOf(const KQMethodCall& call)
{
    constexpr uint16_t kWebPort = 80;
    constexpr int32_t kAsLongAsItTakes = -1;
    if (!call.Has(1))
        return kArgErr;
    const uint16_t port = call.Value(2, kWebPort);
    auto ending = std::make_unique<PanelEnding>(call.ref, port);
    const uint32_t cookie = ending->GetCookie();
    uint8_t client[256];
    uint32_t ip = 0;
    StdStringToPStr(call.Text(1), client);
    const MgErr err = !cookie ? kMemErr : AskForAddress(client, &ip, kAsLongAsItTakes, [=](MgErr failure, uint32_t found) { PanelEnding::Found(cookie, failure, found); });
    if (err != kInProgressErr)
        return err ? err : Component<IPanelServer>::Get().EndPanelOf(&call.unit, ip, port);
    *call.async = ending.get();
    AddAsyncRef(ending.release());
    return kInProgressErr;
}

static MgErr ListPanels(const KQMethodCall& call)
{
    int32_t active = 0;
    MgErr err = kNoErr;
    if (call.Has(1)) {
        auto* const records = static_cast<UHandle*>(call.Place(1));
        err = GetFPConnStatusTD().ResetToDefaultData(records);
        if (!err)
            err = Component<IPanelServer>::Get().ConnectionsOf(&call.unit, records, &active);
    }
    call.Give(2, active);
    return err;
}

// Returns the unit's icons. The one with the most colours comes first.
static MgErr GiveIcons(const KQMethodCall& call)
{
    MgErr err = kNoErr;
    for (int32_t i = 1; i <= 3 && !err; i++)
        if (call.Has(i))
            err = GetKQIconImage(&call.unit, static_cast<ImageRec*>(call.Place(i)), 4 - i);
    return err;
}

std::span<const KQMethod> KQRunMethods()
{
    static constexpr KQMethod kTable[] = {
        {1003, "Run", Takes<GNullTD, GetBoolTD, GetBoolTD>, Run<false>, kOfRunning | kRunsUnit},
        {1004, "Abort", Takes<GNullTD>, Abort, kOfRunning},
        {1012, "Set defaults", Takes<GNullTD>, SetDefaults},
        {1021, "Two", Takes<GetuL, Out<GetBoolTD>>, GiveTwo},
        {1045, "Save the panel", Takes<GNullTD, GetPathTD, GetBoolTD, GetBoolTD>, SavePanelAs},
        {1057, "Icons", Takes<GNullTD, Out<GetImageDataTD>, Out<GetImageDataTD>, Out<GetImageDataTD>>, GiveIcons},
        {1072, "List the panels elsewhere", Takes<GNullTD, Out<GetFPConnStatusTD>, Out<GetuL>>, ListPanels},
        {1073, "End a panel elsewhere", Takes<GNullTD, GetStringTD, GetuW>, EndPanelOf},
        {1127, "Run, or try again", Takes<GNullTD, GetBoolTD, GetBoolTD>, Run<true>, kOfRunning | kRunsUnit},
        {1170, "Reset the profile", Takes<GNullTD>, ResetProfile},
        {1172, "One", Takes<GetuL>, GiveOne<KQMethodCall>},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQMethod::number));
    return kTable;
}
