#pragma GCC optimize("no-jump-tables")  /* code blocks have none */
#include "Events.h"  /* before the names of this unit's data */
#include "Orders.h"
#include "unitfile/Queues.h"
#include "Requests.h"
#include "ValueNode.h"
#include "works.h"

enum { kFlatVersion = 0x10008000, kWaitsForValue = 1, kOpenOrCreate = 3, kReplaceOrCreate = 4, kWithSizes = 4, kFromEnd = 1,
       kGiven = 1, kWhateverThereIs = 2 };

#define MAP gDataSpace->typeMap

static struct Orders* Order(void) { return (struct Orders*)Get_orders(); }
static struct QueueWait* Wait(void) { return (struct QueueWait*)queueWait; }

/* What the unit keeps in its own memory. */
struct Work {
    struct ValueNode node;
    struct Request request;
    struct KQParamTable call;
    struct KQParam params[1];
    int count;
};
static struct Work* Own(void) { return (struct Work*)block; }
static struct ValueNode* Node(void) { return &Own()->node; }

static void* Value(void)
{
    void* const values[] = {&word, &numbers, &wave, &reading, &figure, &any};
    return values[Order()->kind];
}
static int Type(void)
{
    const int types[] = {TypeOf_word, TypeOf_numbers, TypeOf_wave, TypeOf_reading, TypeOf_figure, TypeOf_any};
    return types[Order()->kind];
}

/* Returns a copy, because services take over the values that they are given. Returns null if there is no memory. */
static void* CopyOfValue(void)
{
    void* const copies[] = {&sentWord, &sentNumbers, &sentWave, &sentReading, &sentFigure, &sentAny};
    void* copy = copies[Order()->kind];
    return CopyDataDSTM(MAP, Type(), Value(), copy, 0) ? 0 : copy;
}

static ResumePoint Next(struct QElement* element);

static ResumePoint Done(int error)
{
    struct Orders* order = Order();
    order->error = error == kGoesOn ? 0 : error;
    __atomic_store_n(&order->done, order->asked, __ATOMIC_RELEASE);
    return Next;
}

/* -- Contents */

static void FillNumbers(struct DBLArray*** array, int n)
{
    if (FlatHandleResize(sizeof(double), 8, array, n ? n % 9 + 1 : 0, 1) || !*array)
        return;
    (**array)->size[0] = n ? n % 9 + 1 : 0;
    for (int i = 0; i < (**array)->size[0]; i++)
        (**array)->items[i] = n + i;
}

static int Make(void)
{
    const int n = Order()->number;
    switch (Order()->kind) {
    case kText: SetText(&word, Order()->text); break;
    case kNumbers: FillNumbers(&numbers, n); break;
    case kWave:
        wave.t0.seconds = n;
        wave.t0.fraction = 0;
        wave.dt = n + 1;
        FillNumbers(&wave.y, n);
        break;
    case kReading:
        reading.level = n;
        SetText(&reading.unit, Order()->text);
        break;
    case kNumber: figure = n; break;
    default: return JqVariantSetToEmpty((struct JqVariant**)&any);
    }
    return 0;
}

/* -- Waits */

static void EndWait(void)
{
    if (Wait())
        DisposeQueueWait(Wait());
    queueWait = 0;
}

static int BeginWait(int (*timedOut)(void*), ResumePoint (*woken)(struct QElement*))
{
    if (!Wait())
        queueWait = (unsigned)NewQueueWait(timedOut);
    if (RTSetCleanupProc(FireOccurHdlr, (void*)Wait()->waiter, kWhenClumpIsStopped))
        return 0;
    gElement->resumePoint = woken;
    return 1;
}

static ResumePoint HasWaited(int error)
{
    Order()->isLate = !error && Wait()->unsatisfied && !Wait()->invalidated;
    Order()->isGone = !error && Wait()->invalidated;
    EndWait();
    return IsStopped() ? Next : Done(error);
}

static ResumePoint Taken(struct QElement* element) { return HasWaited(0); }
static ResumePoint Take(int preview)
{
    if (!BeginWait(QueueWasEmpty, Taken))
        return Taken;
    const int answer = QueueDequeue(gElement, Order()->ref, Value(), Order()->milliseconds, Wait(), preview);
    return answer ? HasWaited(answer) : 0;
}

static ResumePoint Put(void);
static ResumePoint MayPut(struct QElement* element) { return IsStopped() || Wait()->unsatisfied ? HasWaited(0) : Put(); }
static ResumePoint Put(void)
{
    if (!BeginWait(QueueWasFull, MayPut))
        return MayPut;
    const int answer = QueueEnqueue(gElement, Order()->ref, Order()->work == kPut ? kAtBack : 0, CopyOfValue(), Order()->milliseconds, Wait());
    return answer ? HasWaited(answer) : 0;
}

static ResumePoint Hear(int ignorePrevious)
{
    seen = 0;
    if (!BeginWait(NotifierTimeout, Taken))
        return Taken;
    unsigned* lastSeen = (unsigned*)&seen;
    const int answer = NotifierWait(gElement, Order()->ref, Value(), Order()->milliseconds, Wait(), 1, ignorePrevious, lastSeen);
    return answer ? HasWaited(answer) : 0;
}

/* -- A value behind a reference is exchanged without copying it. */

static ResumePoint Change(struct QElement* element)
{
    gElement->resumePoint = Change;
    if (!DataValueReferenceLock(Node(), gElement, &Node()->failure, 0))
        return 0;
    int failure = Node()->failure;
    if (!failure && !IsStopped())
        failure = CopyDataDSTM(MAP, Type(), Value(), Node()->value, 0);
    DataValueReferenceUnlock(Node(), gElement);
    return IsStopped() ? Next : Done(failure);
}

static ResumePoint BeginChange(void)
{
    void* own = CopyOfValue();
    if (!own)
        return Done(kNoMemory);
    PrepareValueNode(Node(), Order()->ref, Type(), own);
    return Change;
}

/* -- Orders that take one step */

static int NameIt(void)
{
    SetText(&called, Order()->text);
    int length = 0;
    while (Order()->text[length])
        length++;
    return called && (*called)->cnt == length ? 0 : kNoMemory;
}

static unsigned NewQueueOrNotifier(void)
{
    unsigned char isNew = 0;
    unsigned made = 0;
    void* as = Order()->text[0] ? &called : 0;
    if ((Order()->error = NameIt()))
        return 0;
    Order()->error = Order()->work == kNewQueue
                         ? QueueObtain(gElement, as, MAP, Type(), 1, &isNew, &made, Order()->number, 0)
                         : NotifierObtain(gElement, as, MAP, Type(), 1, &isNew, &made, 0);
    Order()->isNew = isNew;
    return made;
}

static int OpenFile(unsigned* made)
{
    int error = NameIt();
    if (!error)
        error = FStringToPath(called, &place);
    return error ? error : FPOpenFilePrim(place, Order()->number ? kReplaceOrCreate : kOpenOrCreate, 0, made, 0);
}

static int Seek(int mode)
{
    const long long offset = 0;
    return FPSeek(Order()->ref, MAP, TypeOf_figure, mode, &offset, 0, 0);
}

static int Append(void)
{
    int error = Seek(kFromEnd);
    if (!error)
        error = FPWriteBinary(Order()->ref, 0, Value(), MAP, Type(), 0, kWithSizes, 0);
    return error ? error : FPFlush(Order()->ref);
}

/* -- Events are queued for the unit. It takes the oldest one, or reports that there is none. */

static struct EventNode OwnEvents(void)
{
    struct EventNode it = {signal, (struct EventCases**)table, {0, 0, 0}, 0, 0};
    return it;
}

static int BeginEvents(void)
{
    struct EventCases** made = (struct EventCases**)DSNewHClr(kSizeOfTwoCases);
    (*made)->count = 1;
    (*made)->cases[0].result = 1;
    (*made)->cases[0].source = kUserEvents;
    (*made)->cases[0].type = kValueEvent;
    (*made)->cases[0].key = 1;
    table = (unsigned)made;
    registered = observed = events = 0;
    signal = NewOccurrence();
    struct EventNode it = OwnEvents();
    return EventNodeRTInit(0, &it, (unsigned*)&events, 0, 1);
}
static void EndEvents(void)
{
    struct EventNode it = OwnEvents();
    EventNodeRTInit(0, &it, (unsigned*)&events, 0, 0);
    if (registered)
        DynEventFreeRegInfo(gDataSpace, registered, 0, 0, 0);
    DSDisposeHandle((void*)table);
}

static int TakeEvent(void)
{
    struct EventNode it = OwnEvents();
    struct EventWishes** info;
    void** event = 0;
    unsigned from = events, type = 0, source, flags, ref;
    const unsigned one = registered;
    const int key = GetPendingEventRTInfo(&from, 1, (unsigned*)&one, &info, &type, &source, &flags, &ref);
    if (!type)
        return 0;
    Order()->count = GetEventRTData(gDataSpace, &it, from, &event, key, alarm);
    Order()->made = ref;
    const int error = Order()->count == 1 ? CopyDataDSTM(MAP, Type(), event[kEventValue], Value(), 0) : 1;
    EventNodeDoneProcessing(from, &it, 0, 0, 0, 0, 0, 0);
    return error;
}

/* -- Other units */

static int ErrorOfAnswer(void)
{
    struct Request* request = &Own()->request;
    DSDisposeHandle(request->errorText);
    request->errorText = 0;
    return request->error;
}

static ResumePoint Opened(struct QElement* element)
{
    const int error = ErrorOfAnswer();
    const unsigned made = error ? 0 : Own()->request.own[8];
    if (IsStopped()) {
        if (made)
            ReleaseKQRef(made);
        return Next;
    }
    target = Order()->made = made;
    if (made)
        RTSetCleanupProcForKQRefs(MAP, TypeOf_target, &target);
    return Done(error);
}
static ResumePoint Open(void)
{
    enum { kOwnDataSpace = 8 };
    struct Request* request = &Own()->request;
    SetText(&called, Order()->text);
    FStringToPath(called, &place);
    for (int i = 0; i < 10; i++)
        request->own[i] = 0;
    request->own[1] = (unsigned)place;
    request->own[3] = kOwnDataSpace;
    request->own[6] = ~0u;
    request->error = 0;
    return Ask(request, kOpen, Opened);
}

static ResumePoint Closed(struct QElement* element)
{
    const int error = ErrorOfAnswer();
    return IsStopped() ? Next : Done(error);
}
static ResumePoint Close(void)
{
    Own()->request.error = 0;
    return AskForRelease(&Own()->request, Order()->ref, Closed);
}

static ResumePoint HasCalled(struct QElement* element)
{
    callee = 0;
    KQRefFinishNativeCall(Order()->ref);
    Order()->count = Own()->count;
    return IsStopped() ? Next : Done(0);
}
static ResumePoint CallUnit(void)
{
    struct Work* own = Own();
    struct DSHeader** dataSpace = 0;
    const int error = KQRefPrepNativeCall(Order()->ref, &dataSpace);
    if (error)
        return Done(error);
    own->call.tag = kKQParamTableTag;
    own->call.count = 1;
    own->params[0] = (struct KQParam){&own->count, 4};
    callee = (unsigned)dataSpace;
    gElement->paramTable = &own->call;
    gElement->resumePoint = HasCalled;
    struct DSHeader* entered = PooledKQEntrance(gElement, &(*dataSpace)->entry);
    return entered ? entered->entryAddress : 0;
}
static struct DSHeader* Reset(struct DSHeader* dataSpace, struct QElement* element)
{
    struct DSHeader* stopped = ResetWithCallee(dataSpace, element, PLACE(&callee));
    struct Work* own = stopped ? *(struct Work**)((char*)stopped + PLACE(&block)) : 0;
    if (own && own->node.state == kWaitsForValue)
        DataValueReferenceCancelLock(&own->node, stopped->clumps);
    return stopped;
}

/* After an error that no code reads, the unit for such errors runs before this one goes on. */
static ResumePoint HasFailed(struct QElement* element) { return IsStopped() ? Next : Done(0); }
static ResumePoint Fail(void)
{
    fault.status = 1;
    fault.code = Order()->number;
    gElement->resumePoint = HasFailed;
    return ErrorOutOccurred(gDataSpace, gElement, &fault, 0, 0, 0, 1) ? HasFailed : 0;
}

static int DoAtOnce(void)
{
    struct Orders* order = Order();
    unsigned ref = order->ref, made = 0;
    int error = 0, count = 0;
    unsigned char wasFull = 0;
    struct LStr** copy = 0;
    void* own;
    switch (order->work) {
    case kMake: return Make();
    case kWrap: return ConvertGDataToJqVariantExec(Value(), MAP, Type(), (struct JqVariant**)&any);
    case kUnwrap: return ConvertJqVariantToGDataExec(any, Value(), MAP, Type());
    case kFlattenIt: return FlattenInLStrDSTM(&word, MAP, TypeOf_any, &any, kFlatVersion, 0, 0, 1, 0);
    case kUnflattenIt: return UnFlattenFromLStrDSTM(word, MAP, TypeOf_any, &any, 0, 0, 1, 0, 0, 0);
    case kTakeNumber: figure = ref; return 0;

    case kNewQueue:
    case kNewNotifier: order->made = NewQueueOrNotifier(); return order->error;
    case kPutAnyway:
        error = QueueLossyEnqueue(gElement, ref, CopyOfValue(), &wasFull, 0);
        order->isLate = wasFull;
        return error;
    case kCountElements:
        error = QueueStatus(gElement, ref, 0, 0, 0, &count, 0, 0, -1, 0, 0, 0);
        order->count = count;
        return error;
    case kFlushQueue: return QueueFlush(gElement, ref, 0, -1, 0, 0);
    case kEndQueue: return QueueRelease1(gElement, ref, order->number, 0, 0, -1, 0, 0);

    case kAnnounce: return NotifierSend(gElement, ref, CopyOfValue(), MAP, Type(), 0);
    case kCancel: return NotifierCancel(gElement, ref, MAP, Type(), Value(), 0);
    case kEndNotifier: return NotifierRelease1(gElement, ref, order->number, 0, 0, -1, 0, 0);

    case kNewValueRef:
        own = CopyOfValue();
        error = own ? NewDataValueReference(gDataSpace, &made, own, Type()) : kNoMemory;
        order->made = made;
        return error;
    case kEndValueRef: return DeleteDataValueReference(gDataSpace, &ref, Value(), Type());

    case kOpenFile:
        error = OpenFile(&made);
        order->made = made;
        return error;
    case kAppend: return Append();
    case kReadOn: return FPReadBinary(ref, 0, 0, 0, Value(), MAP, -1, Type(), Type(), 0, 0, gDataSpace);
    case kToStart: return Seek(0);
    case kCloseFile: return RTFPClose(ref);

    case kNewEvent: return !(order->made = UserEventCreate(MAP, Type()));
    case kListen:
        eventOfAny = ref;
        return WantEvent((unsigned*)&registered, (unsigned*)&eventOfAny, TypeOf_eventOfAny, 0);
    case kTakeEvent: return TakeEvent();
    case kSendEvent: return UserEventPost(0, ref, MAP, Type(), Value(), 0);
    case kEndEvent: return UserEventDestroy(0, ref);

    case kReadLevel: figure = Read_Level(); return Level_error;
    case kWriteLevel: Write_Level(figure); return Level_error;
    case kShow:
        error = CopyDataDSTM(MAP, TypeOf_word, &word, &copy, 0);
        Set_shown(copy);
        return error;
    case kTakeGiven: return ReadDCOTransferData(gDataSpace, kGiven, &word, kWhateverThereIs, gElement, 0);
    default: return 1;
    }
}

static ResumePoint Do(void)
{
    struct Orders* order = Order();
    order->isLate = order->isGone = order->isNew = order->count = 0;
    order->made = 0;
    switch (order->work) {
    case kPut:
    case kPutInFront: return Put();
    case kTake:
    case kPreview: return Take(order->work == kPreview);
    case kHear:
    case kHearNext: return Hear(order->work == kHearNext);
    case kChangeValue: return BeginChange();
    case kOpenUnit: return Open();
    case kCallUnit: return CallUnit();
    case kCloseUnit: return Close();
    case kFail: return Fail();
    default: return Done(DoAtOnce());
    }
}

static ResumePoint End(void)
{
    EndWait();
    EndEvents();
    return RunIsDone();
}

static ResumePoint Next(struct QElement* element)
{
    struct Orders* order = Order();
    if (IsStopped())
        return End();
    if (__atomic_load_n(&order->asked, __ATOMIC_ACQUIRE) == order->done)
        return WaitFor(alarm, 5, Next);
    if (order->work != kEnd)
        return Do();
    order->done = order->asked;
    return End();
}

ResumePoint Main(struct QElement* element)
{
    struct Orders* order = Order();
    for (order->kind = 0; order->kind < kKinds; order->kind++) {
        order->kept[order->kind] = Value();
        order->types[order->kind] = Type();
    }
    queueWait = callee = block = 0;
    gDataSpace->procs[kProcReset] = (CodeProc)Reset;
    block = (unsigned)DSNewPClr(sizeof(struct Work));  /* a thread that stops the unit looks there, too */
    RTSetCleanupProc(DSDisposePtr, (void*)block, kWhenRunEnds);
    BeginEvents();
    order->occurrence = NewOccurrence();
    alarm = NewWaiter(order->occurrence);
    __atomic_store_n(&order->done, order->asked, __ATOMIC_RELEASE);
    return Next;
}
