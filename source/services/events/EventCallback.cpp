/*
 * Opens a unit once and then runs it synchronously for events, passing their data to its
 * terminals. Create fills a new object on the start-up thread, directly or through OpenPosted, and
 * hands it out after opening has succeeded. Call then reserves a data space, and CallOn has Supply
 * convert the inputs, runs the unit and lets TakeChanges copy its output back into the event.
 * Calls change no member but m_running, so they read the others without a lock.
 */
#include "services/events/EventCallback.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/LettingGo.h"
#include "core/threads/ThEvent.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/outside/KQEntryPoint.h"
#include "exec/running/ExternalCallers.h"
#include "services/events/EventTypes.h"
#include "text/strings/PString.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

// Terminals of a unit that is called for an event. Outputs come before kParameter, inputs from there on.
enum CallbackTerminal : uint32_t { kChangedData = 1, kParameter = 4, kEventValue, kSourceRef, kEventHeader, kCallbackTerminals };

// -- The main thread opens the unit

MgErr EventCallback::OpenUnit(uint32_t kqRef)
{
    Gexon* const unit = Component<IAppServerExec>::Get().TargetKQ(kqRef);
    const TDR* const pane = unit ? ExecUnits().GetCPTM(unit) : nullptr;
    if (!pane)
        return kBadKQRefErr;
    m_pane = *pane;
    return CreateKQEntryPoint(&m_entryPoint, kqRef);
}

// Shared by the main thread and the one that waits for it: either may finish first, and the last one deletes it.
struct EventCallback::Opening : RefCounted<Opening> {
    EventCallback* callback;
    uint32_t kqRef;
    MgErr err = kNoErr;
    ThEvent done = nullptr;

    Opening(EventCallback* callback, uint32_t kqRef) : callback(callback), kqRef(kqRef) { OrThrow(ThEventCreate(&done, 0, 0)); }
    ~Opening() { ThEventDestroy(done); }
};

void EventCallback::OpenPosted(Opening* postedGivenAway)
{
    // The adopted reference keeps the event alive until ThEventSignal has returned, even if the
    // waiting thread wakes and lets go of its own reference first. err must be written before the
    // signal, because Create reads it as soon as it wakes.
    const AutoRelease<Opening> opening(postedGivenAway);
    opening->err = CodeOf([&] { return opening->callback->OpenUnit(opening->kqRef); });
    ThEventSignal(opening->done);
}

MgErr EventCallback::Create(uint32_t kqRef, const TDR& parameterTypeOrNone, OrNull<const void*> parameter, std::shared_ptr<EventCallback>* callback)
{
    constexpr int32_t kLookAgain = 20;
    std::shared_ptr<EventCallback> made(new EventCallback);
    if (parameterTypeOrNone) {
        if (const MgErr err = parameter ? NewDatumCopy(parameterTypeOrNone, parameter, &made->m_parameter) : kMemErr)
            return err;
        made->m_parameterType = parameterTypeOrNone;
    }
    if (ThIsStartUpThread()) {
        if (const MgErr err = made->OpenUnit(kqRef))
            return err;
        *callback = std::move(made);
        return kNoErr;
    }
    const CountedPtr<Opening> opening(new Opening(made.get(), kqRef));
    opening->AddRef();  // this reference is for OpenPosted
    if (const MgErr err = PostWork<OpenPosted>({}, opening)) {
        opening->Release();
        return err;
    }
    // opening->callback is a bare pointer to the object in made, so this thread may not leave
    // while OpenPosted can still use it. A stop request therefore ends the wait only if PurgeWork
    // removed the posted work; the reference meant for OpenPosted is then released here. Otherwise
    // the loop goes on until the signal.
    while (ThEventWaitWithTimeout(opening->done, kLookAgain))
        if ((IsCurrentClumpStopped() || Component<IJQMain>::Get().IsAppExiting()) && PurgeWork<OpenPosted>(opening)) {
            opening->Release();
            return kCancelledErr;
        }
    if (!opening->err)
        *callback = std::move(made);
    return opening->err;
}

static void CloseUnit(KQEntryPoint* entryPoint) { DisposeKQEntryPoint(&entryPoint); }

EventCallback::~EventCallback()
{
    DisposeDatum(m_parameterType, m_parameter);
    if (!m_entryPoint)
        return;
    const LettingGo reserve;
    // Units are closed on the start-up thread. Other threads post the bare entry point and don't
    // wait, so the posted work mustn't use this object, which may be gone by then.
    if (ThIsStartUpThread())
        CloseUnit(m_entryPoint);
    else if (PostWork<CloseUnit>({.disturbs = Disturbs::kEvents}, m_entryPoint))
        DBG_REPORT(kDWarn, "The unit of an event callback can't be closed, because memory is short");
}

// -- A call

static TDRCluster HeaderType()
{
    static const TDRCluster type(TDWCluster("Event") << TDWUInt32("Source") << TDWUInt32("Type") << TDWUInt32("Time"));
    return type;
}

struct Input {
    TDR type;
    const void* datum;
};

MgErr EventCallback::Supply(DSHeader* header, const EventPtr& event, EventRef ref) const
{
    constexpr uint32_t kUnitsOwn = 1;  // marks data that belong to the unit; any size but 0 does
    const TDRFunction pane(m_pane);
    KQParam* const params = header->paramTable->Params();
    const EventData& data = event->Data();
    uint32_t type = data.m_eType;
    if (data.m_eSource == kPanelEvents)
        EventToEventTypeEnum(data.m_eType, &type);
    uint32_t words[] = {data.m_eSource, type, data.time};
    const TDR source = pane.GetEltTD(kSourceRef);  // a refnum of any type
    const Input inputs[] = {{m_parameterType, m_parameter}, {event->ValueType(), event->Value()}, {source.DataSize() == sizeof ref ? source : GetuL(), &ref}, {HeaderType(), words}};
    if (header->paramTable->count < int32_t(pane.NumTerminals()))
        return kFailureErr;
    for (uint32_t i = 0; i < pane.NumTerminals(); i++) {
        const TDR terminal = pane.GetEltTD(i);
        if (terminal.IsVoid() || !params[i].value)
            continue;
        // Terminals 0 to 3 must be outputs and the rest inputs: an input at 2 or an output at 5
        // ends the call with kArgErr. Void terminals and those without a value were skipped above,
        // so their direction doesn't matter.
        if (pane.IsOutputTerminal(i) != (i < kParameter)) {
            DBG_REPORT(kDPrintf, "CallEventCallbackKQ: Param " << i << " - tdrCPTM wrong");
            return kArgErr;
        }
        if (i < kParameter)
            continue;
        // Terminal 5 takes inputs[1], the event's value. From terminal 8 on there is no source, so
        // the unit keeps its own data, as it does when the parameter or the event's value is null.
        const Input* const input = i < kCallbackTerminals ? &inputs[i - kParameter] : nullptr;
        if (!input || !input->datum)
            params[i].size = kUnitsOwn;
        else if (const MgErr err = input->type.CopyDataConvert(terminal, input->datum, params[i].value, 0))
            return err;
    }
    return InitParamTableFlags(params, m_pane);
}

// Pairs elements by name, not by position, and converts between their types. Elements without a
// partner are ignored, and one that can't be converted doesn't stop the others.
static void TakeChanges(const TDRCluster& changed, const void* from, const TDRCluster& type, OrNull<void*> to)
{
    for (uint32_t i = 0; i < changed.GetNumElts(); i++)
        for (uint32_t k = 0; k < type.GetNumElts(); k++)
            if (type.GetEltTD(k).HasName() && PStrEqual(changed.GetEltTD(i).GetName(), type.GetEltTD(k).GetName()))
                (void)changed.GetEltTD(i).CopyDataConvert(type.GetEltTD(k), changed.GetEltDataPtr(i, from), type.GetEltDataPtr(k, to), 0);
}

MgErr EventCallback::CallOn(DSHeader* header, const EventPtr& event, EventRef ref) const
{
    if (const MgErr err = Supply(header, event, ref))
        return err;
    MarkParamTableEventCallback(header);
    DBG_REPORT(kDPrintf, "Firing event callback, vepp=" << static_cast<const void*>(m_entryPoint));
    const MgErr err = CallKQEntryOnECTX(header, nullptr, 0);
    DBG_REPORT(kDPrintf, "Finished event callback, vepp=" << static_cast<const void*>(m_entryPoint) << ", err=" << err);
    const KQParam& changed = header->paramTable->Params()[kChangedData];
    // Changes the event's value only if no other thread has the event: another one may be reading the value already.
    constexpr int32_t kFiringThreadOnly = 1;
    // A queue that received the event holds a reference too, so the count is then at least 2 and
    // nothing is written. OccurEvent runs callbacks in turn, so a later one sees the values that
    // an earlier one changed.
    if (!err && changed.value && event->Value() && event->RefCount() == kFiringThreadOnly)
        TakeChanges(TDRCluster(TDRFunction(m_pane).GetEltTD(kChangedData)), changed.value, TDRCluster(event->ValueType()), event->Value());
    return err;
}

namespace {
struct CountedCall {
    std::atomic<int32_t>& count;
    // Initialized from count, so the members must stay in this order. With 20 calls running, the
    // next one reads 20 and is refused, and the destructor takes it off the count again.
    const int32_t before = count++;
    ~CountedCall() { count--; }
};
}  // namespace

MgErr EventCallback::Call(const EventPtr& event, EventRef ref)
{
    constexpr int32_t kMostCalls = 20;  // stops units that fire the very event they are called for, which would never return
    const CountedCall running{m_running};
    if (running.before >= kMostCalls)
        return kMemErr;
    DSHeader* header = nullptr;
    if (const MgErr err = ReserveKQEPDS(m_entryPoint, &header, nullptr))
        return err;
    // CodeOf turns exceptions into a code, so the data space is released after a failure, too.
    // CallOn reads the unit's output through the header, hence the release comes after it.
    const MgErr err = CodeOf([&] { return CallOn(header, event, ref); });
    (void)ReleaseKQEPDS(m_entryPoint, header);  // can't fail: the data space was reserved
    return err;
}
