#include "server/cinterface/References.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/times/SplitTimer.h"
#include "files/paths/PathFunctions.h"
#include "net/Errands.h"
#include "server/calls/CallRecord.h"
#include "server/cinterface/MainCall.h"
#include "server/cinterface/OpenRefs.h"
#include "server/cinterface/RemoteUnits.h"
#include "server/posted/PostedRefs.h"
#include "server/refs/KQRef.h"
#include "types/core/descriptors/QualifiedName.h"
#include "units/Gexon.h"

// -- Applications

namespace {

class AppOpening final : public MainCall {
public:
    AppOpening(const char* machine, uint16_t port, int32_t timeoutMs) : m_port(port), m_timer(uint32_t(timeoutMs)) { CToPStr(machine, m_machine); }
    MgErr Do() override
    {
        if (!gJQAppRefGetByTCP)
            return kNotSupportedErr;
        const auto found = [opening = CountedPtr(this)](MgErr err, uint32_t address) { opening->GoOn(err, address); };
        uint32_t address = 0;
        const MgErr err = AskForAddress(m_machine, &address, m_timer.TimeLeft(), found);
        return err ? err : Open(address);
    }

    uint32_t ref = 0;

private:
    MgErr Open(uint32_t address)
    {
        GetAppAsyncRef* async = nullptr;
        const MgErr err = gJQAppRefGetByTCP(gMyComputerJQContext, m_machine, m_port, m_timer.TimeLeft(), &ref, m_errorText, &async, address);
        return AnswerOf(err, async, [](MainCall& call, const GetAppAsyncRef& answer) {
            static_cast<AppOpening&>(call).ref = answer.err ? 0 : answer.aRef;  // the refnum is of no use if opening failed
            return answer.err;
        });
    }
    // Opens the application after a name server has answered. The caller may have stopped waiting by then.
    void GoOn(MgErr err, uint32_t address)
    {
        if (IsOver())
            return;
        const MgErr result = err ? err : CodeOf([=, this] { return Open(address); });
        if (result != kInProgressErr)
            Answer(result);
    }

    uint8_t m_machine[256];
    const uint16_t m_port;
    const SplitTimer m_timer;
};

}  // namespace

MgErr OpenAppRef(OrNull<const char*> machineOrOwn, uint32_t port, int32_t timeoutMs, uint32_t* appRef, OrNull<ErrorTextBuffer> errorText)
{
    if (!appRef)
        return Explain(kArgErr, errorText);
    *appRef = kLocalAppRef;
    if (!machineOrOwn)
        return kNoErr;
    *appRef = 0;
    return CodeOf([&] {
        const CountedPtr<AppOpening> opening(new AppOpening(machineOrOwn, uint16_t(port), timeoutMs));
        const MgErr err = opening->Ask();
        *appRef = err ? 0 : opening->ref;
        return Explain(err, errorText, opening->ErrorText());
    });
}

MgErr CloseAppRef(uint32_t* appRefInOut)
{
    if (!appRefInOut || !*appRefInOut)
        return kArgErr;
    const LettingGo reserve;
    return AskMain([ref = std::exchange(*appRefInOut, 0)](PStr) { return ref == kLocalAppRef ? kNoErr : JQAppRefRelease(ref); });
}

// -- What a reserved unit hands out

static void GivePane(uint32_t kqRef, const TDR& pane, const KQPanes& panes)
{
    if (panes.isFlat)
        *panes.record = FlatPaneOf(kqRef, pane);
    else
        *panes.type = DescOf(pane);
}

// Call on the main thread.
static MgErr GivePanes(uint32_t kqRef, bool isRemote, const KQPanes& panes)
{
    KQParamTable* table = nullptr;
    if (const MgErr err = KQRefGetKQParamTable(kqRef, &table, nullptr, false, isRemote))
        return err;
    *panes.params = table->Params();
    GivePane(kqRef, TargetKQ(kqRef)->GetCPTM(), panes);
    return kNoErr;
}

// Fills the call record with the unit's own values first: inputs that the caller doesn't set keep them. Call on the main thread.
static MgErr GiveNewPanes(uint32_t kqRef, const KQPanes& panes)
{
    DSHeader* header = nullptr;
    if (const MgErr err = KQRefGetKQParamTable(kqRef, nullptr, &header, false))
        return err;
    const MgErr err = CallRecord(header, TargetKQ(kqRef)->GetCPTM()).TakeUnitsInputs();
    return err ? err : GivePanes(kqRef, false, panes);
}

// Reserves a unit on another machine. The call record is made here, because the caller has no unit in this engine to call from.
static MgErr ReserveRemote(uint32_t kqRef, const KQPanes& panes, OrNull<char*> errorText)
{
    if (const MgErr err = ReserveRemoteKQ(kqRef, errorText))
        return err;
    return AskMain([&](PStr) { return GivePanes(kqRef, true, panes); }, errorText);
}

// -- Units

namespace {

struct KQPlace {
    uint32_t appRef;
    PathRef path;  // either a path or a name
    QualifiedName name;
};

class KQOpening final : public MainCall {
public:
    KQOpening(const KQPlace& place, LStrHandle password, KQRefOptions options, const KQPanes& panes)
        : m_place(place), m_password(password), m_options(options), m_panes(panes)
    {
    }

    MgErr Do() override
    {
        const AppRefCore* const app = IsCInterfaceReady() ? ResolveJQAppRef(m_place.appRef) : nullptr;
        if (!app)
            return IsCInterfaceReady() ? kBadAppRefErr : kFailureErr;
        isRemote = !app->IsThisApp();
        GetKQAsyncRef* async = nullptr;
        const MgErr err = Open(&async);
        if (!err && !isRemote && m_panes.AreWanted())
            return GiveNewPanes(ref, m_panes);
        return AnswerOf(err, async, [](MainCall& call, const GetKQAsyncRef& answer) {
            static_cast<KQOpening&>(call).ref = answer.vRef;
            return answer.err;
        });
    }

    uint32_t ref = 0;
    bool isRemote = false;

private:
    MgErr Open(OrNull<GetKQAsyncRef**> async)
    {
        constexpr auto kFromOutside = KQRefOptions(0x7F);
        const KQRefOptions reserves = isRemote ? kKQRefClonesHere : m_panes.AreWanted() ? kKQRefReserve : KQRefOptions(0);
        const KQRefRequest request = {.options = (m_options & kFromOutside) | kKQRefTrusted | reserves, .password = m_password, .errorText = m_errorText};
        return m_place.path.IsValid() ? KQRefGetByPath(m_place.appRef, &m_place.path, request, &ref, async)
                                      : KQRefGetByName(m_place.appRef, m_place.name, request, &ref, async);
    }

    const KQPlace m_place;
    const LStrHandle m_password;
    const KQRefOptions m_options;
    const KQPanes m_panes;
};

}  // namespace

static MgErr OpenPlace(const KQPlace& place, OrNull<LStrHandle> password, KQRefOptions options, MainThreadWork::Place level, uint32_t* kqRef,
                       const KQPanes& panes, OrNull<char*> errorText)
{
    const CountedPtr<KQOpening> opening(new KQOpening(place, password, options, panes));
    MgErr err = Explain(opening->Ask(level), errorText, opening->ErrorText());
    if (!err && opening->isRemote && panes.AreWanted())
        err = ReserveRemote(opening->ref, panes, errorText);
    *kqRef = opening->ref;
    if (!err)
        err = Explain(NoteOpenRef(*kqRef), errorText);
    if (err && *kqRef)
        (void)CloseKQRef(kqRef);
    return err;
}

template <class Fill>
static MgErr OpenKQ(uint32_t appRef, const char* text, OrNull<LStrHandle> password, KQRefOptions options, MainThreadWork::Place level,
                    uint32_t* kqRef, const KQPanes& panes, OrNull<char*> errorText, Fill fill)
{
    if (!IsCInterfaceReady())
        return Explain(kFailureErr, errorText);
    if (!text || !kqRef)
        return Explain(kArgErr, errorText);
    *kqRef = 0;
    return CodeOf([&] {
        KQPlace place{appRef ? appRef : kLocalAppRef, {}, {}};
        const MgErr err = CodeOf([&] { return fill(&place); });
        return err ? Explain(err, errorText) : OpenPlace(place, password, KQRefOptions(options), level, kqRef, panes, errorText);
    });
}

static auto ByPath(const char* text)
{
    return [=](KQPlace* place) {
        Path path = &place->path;
        return FFileSystemCStrToPath(text, &path);
    };
}

MgErr OpenKQRefByPath(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                      OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText)
{
    constexpr uint32_t kInAnyLoop = 0x10000;
    const auto level = options & kInAnyLoop ? MainThreadWork::kInAnyLoop : MainThreadWork::kAtRootLevel;
    return OpenKQ(appRefOrOwn, path, password, options, level, kqRef, {params, {.type = pane}, false}, errorText, ByPath(path));
}

MgErr OpenKQRefByName(uint32_t appRefOrOwn, const char* name, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                      OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText)
{
    const auto byName = [=](KQPlace* place) { return place->name.FromString(name); };
    return OpenKQ(appRefOrOwn, name, password, options, MainThreadWork::kInAnyLoop, kqRef, {params, {.type = pane}, false}, errorText, byName);
}

MgErr OpenKQRefTypeDesc(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                        OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText)
{
    return OpenKQ(appRefOrOwn, path, password, options, MainThreadWork::kInAnyLoop, kqRef, {params, {.type = pane}, false}, errorText, ByPath(path));
}

MgErr OpenKQRefTDP(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                   OrNull<KQParam**> params, OrNull<TDP*> pane, OrNull<ErrorTextBuffer> errorText)
{
    return OpenKQ(appRefOrOwn, path, password, options, MainThreadWork::kInAnyLoop, kqRef, {params, {.record = pane}, true}, errorText, ByPath(path));
}

MgErr CloseKQRef(uint32_t* kqRefInOut)
{
    if (!kqRefInOut || !*kqRefInOut)
        return kArgErr;
    const LettingGo reserve;
    return AskMain([ref = std::exchange(*kqRefInOut, 0)](PStr) { return CloseOpenRef(ref); });
}

// -- Reserving

static MgErr Reserve(uint32_t kqRef, const KQPanes& panes, OrNull<char*> errorText)
{
    if (!panes.AreWanted())
        return Explain(kArgErr, errorText);
    if (!KQRefIsARefNum(kqRef))
        return Explain(kBadKQRefErr, errorText);
    if (!IsLocalKQRef(kqRef))
        return ReserveRemote(kqRef, panes, errorText);
    const auto reserve = [&](PStr) -> MgErr {
        if (const MgErr err = MayRunKQ(kqRef))
            return err;
        if (KQRefGetRefReservation(kqRef) == kKQRefReserved)
            return GivePanes(kqRef, false, panes);
        const MgErr err = KQRefSetRefReservation(kqRef, kKQRefReserved);
        return err ? err : GiveNewPanes(kqRef, panes);
    };
    return AskMain(reserve, errorText);
}

MgErr ReserveKQForCallTypeDesc(uint32_t kqRef, KQParam** params, TypeDesc* pane, OrNull<ErrorTextBuffer> errorText)
{
    return Reserve(kqRef, {params, {.type = pane}, false}, errorText);
}
MgErr ReserveKQForCallTDP(uint32_t kqRef, KQParam** params, TDP* pane, OrNull<ErrorTextBuffer> errorText)
{
    return Reserve(kqRef, {params, {.record = pane}, true}, errorText);
}

MgErr UnReserveKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText)
{
    if (!KQRefIsARefNum(kqRef))
        return Explain(kBadKQRefErr, errorText);
    if (!IsLocalKQRef(kqRef))
        return UnreserveRemoteKQ(kqRef, errorText);
    return AskMain([=](PStr) { return KQRefSetRefReservation(kqRef, kKQRefFree); }, errorText);
}
