/* Stands in for the site's VISA library, with a few instruments that exist in memory only. It keeps those rules of the standard
   that callers may rely on. One thread produces all later events. It ends with the last resource manager.

   GPIB2::5::INSTR and ASRL1::INSTR understand these messages:
       *IDN?                the answer "SIM,5\n"
       KEEP text, KEEP?     store a text, and return it
       LATE ms              delays the next answer by that time
       TIME ms              sets the session's timeout; -1: none
       DEAF ms              for that time, the next read can't be terminated; then it gets "DEAF\n" instead of an answer
       STILL                from now on, nothing ends calls of the instrument, and closing it waits, too
       HEAR                 ends DEAF and STILL, and does nothing else
       SRQ ms               after that time, requests service: status byte 0x40, and an event
       OPEN ms              makes the next opening take that time
       GONE                 unplugs the instrument until its last session is closed
   Like real instruments, they forget an answer when the next message arrives.
   If the environment names a file, a search for instruments hangs until that file exists. */
#include "instruments/visa/VisaCalls.h"
#include <ctype.h>
#include <pthread.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

/* Turns each entry of the list into a prototype. A definition further down whose result or
   parameters differ from its entry is then an error at compile time. */
#define DECLARE(name, result, parameters) result name parameters;
VISA_CALLS(DECLARE)

int StandInOpen(void);               /* returns the number of open sessions, lists and events */
/* Counts a read of viRead as ended once it is marked as over, even if its thread hasn't woken up
   to remove it yet. */
int StandInReads(void);              /* returns the number of reads that haven't ended */
const char* StandInLog(void);        /* returns the calls since the last time, with their arguments, one in each line */

enum {
    /* The casts matter: a code with the top bit set becomes a negative int32_t, so that "status <
       0" means failure, as in viReadToFile. Codes such as kMaxCount stay positive, which means
       success with a remark. */
    kMaxCount = 0x3FFF0006, kNotFound = (int32_t)0xBFFF0011, kLocked = (int32_t)0xBFFF000F, kBadAttribute = (int32_t)0xBFFF001D,
    kNotLocked = (int32_t)0xBFFF009C, kNoSuchJob = (int32_t)0xBFFF00B4, kBadSpace = (int32_t)0xBFFF004E, kNoFile = (int32_t)0xBFFF00A1,
    kAlreadyEnabled = 0x3FFF0002, kMoreAreQueued = 0x3FFF0080, kNotTheSameKind = (int32_t)0xBFFF0067,
};
/* kRegisters is a number of bytes, and all checks of offsets derive from it. The other three are a
   type of event and two attributes. */
enum { kRegisters = 256, kUSBInterrupt = 0x3FFF2037, kEventType = 0x3FFF4010, kEndsAtCharacter = 0x3FFF0038 };

/* -- Time */

static int64_t Now(void)
{
    struct timespec time;
    /* pthread_cond_timedwait measures against the realtime clock by default. A time from another
       clock couldn't be handed to WaitFor. */
    clock_gettime(CLOCK_REALTIME, &time);
    return time.tv_sec * 1000LL + time.tv_nsec / 1000000;
}
/* As the largest value, it loses each comparison in Earlier, and no "Now() >= due" becomes true
   for it. */
static const int64_t kNever = INT64_MAX;
/* Turns a duration into a point in time. Timeouts arrive here as uint32_t and so are never
   negative after widening, which is why kVisaNoTimeout needs its own test. A negative number from
   a message also means never. */
static int64_t After(int64_t ms) { return ms < 0 || ms == kVisaNoTimeout ? kNever : Now() + ms; }

/* Guards instruments, objects, reads and the worker's variables. Only the log has a lock of its
   own. */
static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
/* The single condition for all changes. Any waiting thread may be woken by a change that doesn't
   concern it, so each wait stands in a loop that tests its own condition again. */
static pthread_cond_t changed = PTHREAD_COND_INITIALIZER;

/* Lets the worker and Change skip the broadcast if nobody would hear it. Waits that bypass
   WaitUntil aren't counted here and could be left asleep. */
static int waiting;  /* threads inside of a call; the worker isn't counted */

/* Needs the lock, gives it up while it sleeps, and has it again on return. It may return before
   the time is over, so callers look at the clock themselves. */
static void WaitFor(int64_t due)
{
    if (due == kNever) {
        pthread_cond_wait(&changed, &lock);
        return;
    }
    /* Splits milliseconds into seconds and nanoseconds: 1500 becomes 1 s and 500000000 ns. */
    const struct timespec time = {(time_t)(due / 1000), (long)(due % 1000) * 1000000};
    pthread_cond_timedwait(&changed, &lock, &time);
}
static void WaitUntil(int64_t due)
{
    /* Changed under the lock, which pthread_cond_wait releases only when the thread is really
       waiting. Whoever sees the count can therefore reach that thread with a broadcast. */
    waiting++;
    WaitFor(due);
    waiting--;
}

/* -- The log of calls */

static char calls[1 << 16], asked[sizeof calls];
/* The length of the text in calls. StandInLog sets it back to 0, which empties the log. */
static size_t noted;
/* Public functions note their call before they take the main lock. A call that then has to wait is
   in the log already. */
static pthread_mutex_t logLock = PTHREAD_MUTEX_INITIALIZER;

/* The attribute makes the compiler check the arguments against the format, as it does for printf. */
__attribute__((format(printf, 1, 2))) static void Note(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    pthread_mutex_lock(&logLock);
    /* One entry takes at most 500 bytes, so a margin of 600 leaves room for it and its line break.
       When the log is nearly full, further calls are dropped until StandInLog empties it. */
    if (noted < sizeof calls - 600) {
        noted += (size_t)vsnprintf(calls + noted, 500, format, arguments);
        /* Keeps two bytes free: one for the line break, and one for the 0 byte that StandInLog
           puts behind the text. */
        if (noted > sizeof calls - 2)
            noted = sizeof calls - 2;
        calls[noted++] = '\n';
    }
    pthread_mutex_unlock(&logLock);
    va_end(arguments);
}

const char* StandInLog(void)
{
    pthread_mutex_lock(&logLock);
    /* Copies into a second buffer because other threads may go on writing to calls. The result
       stays valid until the next StandInLog, which overwrites it; without new calls it is an empty
       string. */
    memcpy(asked, calls, noted);
    asked[noted] = 0;
    noted = 0;
    pthread_mutex_unlock(&logLock);
    return asked;
}

/* -- Instruments */

struct Instrument {
    /* The table below sets name, interface, number, access and registers once. All else starts as
       zero and is changed by messages and calls. */
    const char* name;
    uint16_t interface, number, access;
    /* Null if the instrument has no registers; CheckPlace then refuses every access. */
    uint8_t* registers;
    /* The number of open sessions. When it falls to 0, Close plugs the instrument in again and
       clears its status and its planned service request. */
    int sessions, isGone;
    char* memory;            /* data stored by KEEP, and data of USB transfers */
    uint32_t memorySize;
    /* Null means that there is no answer, and reads wait. answerRead counts the bytes that earlier
       reads have already taken. */
    char* answer;
    uint32_t answerSize, answerRead;
    /* The answer can't be read before this time; 0 makes it available at once. */
    int64_t answerTime;
    /* The first three are milliseconds that work once: Answer, StartRead and viOpen each set
       theirs back to 0 when they use it. isStill lasts until HEAR. */
    int late, deaf, opensIn, isStill;
    /* When the instrument will request service, or 0 if it won't. Advance compares it with the
       clock. */
    int64_t serviceTime;
    uint16_t status;
    /* locks counts successful viLock calls that haven't been undone. While it is 0, type, owner
       and key are empty, too. */
    uint32_t lockType, lockOwner, locks;
    char key[256];
};
/* Registers belong to these arrays and not to sessions, so values survive closing. Three names in
   the table share the first array: what is written through one of them can be read through the
   others. */
static uint8_t first[kRegisters], second[kRegisters];
static struct Instrument instruments[] = {
    {.name = "GPIB2::5::INSTR", .interface = kVisaGPIB, .number = 2},
    {.name = "ASRL1::INSTR", .interface = kVisaSerial, .number = 1},
    {.name = "VXI0::1::INSTR", .interface = kVisaVXI, .access = kVisaDirect, .registers = first},
    {.name = "VXI0::2::INSTR", .interface = kVisaVXI, .access = kVisaDirectSwapped, .registers = second},
    {.name = "USB0::1::INSTR", .interface = kVisaUSB},
    {.name = "visa://far/VXI0::1::INSTR", .interface = kVisaVXI, .access = kVisaByCalls, .registers = first},
    {.name = "VXI1::1::INSTR", .interface = kVisaVXI, .access = kVisaByCalls, .registers = first},
};
/* With seven entries in the table, kFound is 5. New instruments that a search should find must
   stand before the last two. */
enum { kInstruments = sizeof instruments / sizeof *instruments, kFound = kInstruments - 2 };  /* a search doesn't find the last two */

static struct Instrument* Find(const char* name)
{
    /* Compares whole names without regard to case, so "gpib2::5::instr" is found, too. Patterns
       are only for searches. */
    for (int i = 0; i < kInstruments; i++)
        if (!strcasecmp(instruments[i].name, name))
            return &instruments[i];
    return 0;
}

static void Replace(char** text, uint32_t* size, const void* with, uint32_t length)
{
    /* Copies before it frees the old text, so the new text may even be a part of the old one.
       Length 0 stores a null pointer, which for an answer means that there is none. */
    char* copy = length ? malloc(length) : 0;
    if (length)
        memcpy(copy, with, length);
    free(*text);
    *text = copy;
    *size = length;
}

static void Answer(struct Instrument* instrument, const void* text, uint32_t length)
{
    /* An empty text leaves the instrument without an answer. KEEP? before anything was stored
       therefore lets a read run into its timeout. */
    Replace(&instrument->answer, &instrument->answerSize, text, length);
    instrument->answerRead = 0;
    /* Uses up the delay of LATE. After "LATE 300", the next answer becomes readable 300 ms after
       its question, and the one after that at once. */
    instrument->answerTime = instrument->late ? After(instrument->late) : 0;
    instrument->late = 0;
}

/* -- Objects with a number: managers, sessions, lists of names, events */

enum Kind { kManager, kSession, kList, kEvent };
/* One struct serves all four kinds, and each kind uses only some of the fields. All objects are in
   one list, in the order of their creation. */
struct Object {
    struct Object* next;
    /* The owner is a manager's id for sessions and lists, a session's id for events, and 0 for
       managers. Close follows it to find what must go along. */
    uint32_t id, owner;
    enum Kind kind;
    struct Instrument* instrument;
    uint32_t timeout, findMode, endsAtCharacter;
    uint32_t enabled[64];
    int enabledCount, isMapped;
    /* Waiting calls remember this count and compare it after each wake. A flag would have to be
       reset at the right moment; a count that has changed is enough. */
    int terminations;        /* how often all its calls were ended at once */
    char pattern[256];       /* of a list; `place` is where its search goes on */
    int place;
    uint32_t type, job, count;  /* of an event, which is queued until a program waits for it */
    int32_t status;
    /* While set, the event's id is unknown to the program, and lookups by id skip the event.
       viWaitOnEvent clears it when it hands the event over. */
    int isQueued;
};
static struct Object* objects;
/* Objects and jobs draw from the same counter, which is increased before use. The first number is
   1, so 0 stays free for "no object" and, in viTerminate, for "all jobs". */
static uint32_t lastId;

/* Needs the lock. The result is valid only as long as the lock is held: after a wait, another
   thread may have closed the object, and it must be looked up again. */
static struct Object* Get(uint32_t id, enum Kind kind)
{
    struct Object* object = objects;
    while (object && (object->id != id || object->kind != kind || object->isQueued))
        object = object->next;
    return object;
}
static struct Object* Add(enum Kind kind, uint32_t owner)
{
    /* Appends at the end, so queued events lie in the order in which they came, and FindQueued
       gets the oldest one first. */
    struct Object** end = &objects;
    while (*end)
        end = &(*end)->next;
    *end = calloc(1, sizeof **end);
    (*end)->id = ++lastId;
    (*end)->kind = kind;
    (*end)->owner = owner;
    return *end;
}
int StandInOpen(void)
{
    int count = 0;
    pthread_mutex_lock(&lock);
    /* Managers are left out, and so are events that no program has received yet. */
    for (const struct Object* object = objects; object; object = object->next)
        count += object->kind != kManager && !object->isQueued;
    pthread_mutex_unlock(&lock);
    return count;
}

static int IsEnabled(const struct Object* session, uint32_t type)
{
    for (int i = 0; i < session->enabledCount; i++)
        if (session->enabled[i] == type)
            return 1;
    return 0;
}
static struct Object* Queue(struct Object* session, uint32_t type)
{
    /* Events of a type that the session hasn't enabled are dropped here, not kept for later.
       Callers have to expect a null result. */
    if (!IsEnabled(session, type))
        return 0;
    /* The event is owned by its session, so Close removes it with the session if it is still
       queued. */
    struct Object* event = Add(kEvent, session->id);
    event->type = type;
    event->instrument = session->instrument;
    event->isQueued = 1;
    return event;
}

/* -- Reading */

struct Read {
    /* A read stays in the list until it is complete. The data go directly into the caller's
       buffer, which must exist until then. */
    struct Read* next;
    uint32_t job;
    struct Object* session;
    uint8_t* data;
    uint32_t size, count;
    int64_t due, deafUntil;  /* deafUntil: when the instrument listens again, or 0 */
    /* isWaitedFor tells who frees the read: viRead does it for its own, while Advance reports and
       removes all others. isOver is set only for the first kind, to tell viRead that it may go on. */
    int isWaitedFor, isTerminated, isOver;
    int32_t status;
};
static struct Read* reads;

int StandInReads(void)
{
    int count = 0;
    pthread_mutex_lock(&lock);
    for (const struct Read* read = reads; read; read = read->next)
        count += !read->isOver;
    pthread_mutex_unlock(&lock);
    return count;
}

static int TakeAnswer(struct Read* read)
{
    /* Hands out as much of the answer as fits and keeps the rest. With "SIM,5\n" and a size of 4,
       the first read gets "SIM," with kMaxCount, and the next one gets "5\n" with status 0. */
    struct Instrument* from = read->session->instrument;
    if (!from->answer || Now() < from->answerTime)
        return 0;
    const uint32_t left = from->answerSize - from->answerRead;
    read->count = left < read->size ? left : read->size;
    memcpy(read->data, from->answer + from->answerRead, read->count);
    from->answerRead += read->count;
    read->status = read->count < left ? kMaxCount : 0;
    /* Forgets an answer that was read completely. Otherwise the next read would end at once with 0
       bytes instead of waiting. */
    if (read->count == left)
        Replace(&from->answer, &from->answerSize, 0, 0);
    return 1;
}
static int EndDeafRead(struct Read* read)
{
    /* Looks neither at the timeout nor at isTerminated, so until this time only a lost connection
       ends the read. Its status stays 0 from calloc. */
    if (Now() < read->deafUntil)
        return 0;
    /* A buffer smaller than the five characters gets only their beginning. */
    read->count = read->size < 5 ? read->size : 5;
    memcpy(read->data, "DEAF\n", read->count);
    return 1;
}
static int EndWith(struct Read* read, int32_t status)
{
    read->status = status;
    return 1;
}
static int HasEnded(struct Read* read)
{
    /* The order of these tests decides which reason wins. A lost connection comes before
       everything, and deafness comes before termination. */
    if (read->session->instrument->isGone)
        return EndWith(read, kVisaConnectionLost);
    if (read->deafUntil)
        return EndDeafRead(read);
    if (read->isTerminated)
        return EndWith(read, kVisaAborted);
    /* The answer is tried before the clock. If both are due when the worker gets here, the read
       succeeds rather than timing out. */
    return TakeAnswer(read) || (Now() >= read->due && EndWith(read, kVisaTimeout));
}

static void Remove(struct Read* read)
{
    /* The read must be in the list: the loop has no test for its end. */
    struct Read** place = &reads;
    while (*place != read)
        place = &(*place)->next;
    *place = read->next;
    free(read);
}
static void Report(struct Object* session, uint32_t job, int32_t status, uint32_t count)
{
    /* Does nothing more if the session hasn't enabled this event; the job is complete
       nevertheless. It wakes nobody, which is left to the caller. */
    struct Object* event = Queue(session, kVisaIOCompletion);
    if (event) {
        event->job = job;
        event->status = status;
        event->count = count;
    }
}

static int64_t Earlier(int64_t a, int64_t b) { return a < b ? a : b; }

/* Completes everything that is due, and returns when the next thing will be. */
static int64_t Advance(void)
{
    /* Needs the lock. It only changes the state and wakes no threads: Work and Change do that
       after it. An overdue time is never returned for a read, since such a read ends here. */
    int64_t next = kNever;
    for (struct Read *read = reads, *after; read; read = after) {
        /* Taken before the read is handled, because Remove frees it. */
        after = read->next;
        if (read->isOver)
            continue;
        if (!HasEnded(read)) {
            const struct Instrument* from = read->session->instrument;
            /* The next moment at which this read can end. With a timeout in 2000 ms and an answer
               in 300 ms, that is in 300 ms; a deaf read counts only the end of its deafness. */
            next = Earlier(next, read->deafUntil ? read->deafUntil : from->answer ? Earlier(read->due, from->answerTime) : read->due);
        } else if (read->isWaitedFor) {
            /* The thread in viRead still needs status and count, so it removes the read itself. */
            read->isOver = 1;
        } else {
            /* Reports before removing, since the values for the event are in the read. */
            Report(read->session, read->job, read->status, read->count);
            Remove(read);
        }
    }
    for (struct Instrument* each = instruments; each < instruments + kInstruments; each++) {
        if (each->serviceTime && Now() >= each->serviceTime) {
            /* Cleared first, so that one SRQ message causes one request. The status bit is set
               even if no session has enabled the event. */
            each->serviceTime = 0;
            each->status |= 0x40;
            /* Each session of the instrument gets its own event. Queue appends to the list that
               this loop walks through, which does no harm, as a new event isn't a session. */
            for (struct Object* object = objects; object; object = object->next)
                if (object->kind == kSession && object->instrument == each)
                    Queue(object, kVisaServiceRequest);
        }
        if (each->serviceTime)
            next = Earlier(next, each->serviceTime);
    }
    return next;
}

static struct Read* StartRead(struct Object* session, uint8_t* data, uint32_t size, int isWaitedFor)
{
    struct Read* read = calloc(1, sizeof *read);
    struct Instrument* from = session->instrument;
    /* Appending keeps reads in the order of their start. If several wait for the same instrument,
       the oldest is offered an answer first. */
    struct Read** end = &reads;
    while (*end)
        end = &(*end)->next;
    *end = read;
    read->job = ++lastId;
    read->session = session;
    read->data = data;
    read->size = size;
    /* The timeout is taken from the session now. A later TIME message or viSetAttribute doesn't
       affect a read that is already running. */
    read->due = After(session->timeout);
    read->deafUntil = from->deaf ? After(from->deaf) : 0;
    read->isWaitedFor = isWaitedFor;
    /* DEAF concerns one read only, so it is used up here. */
    from->deaf = 0;
    return read;
}

/* -- The worker thread */

static pthread_t worker;
/* workerEnds is set by viClose with the last manager, and cleared when a first manager is opened. */
static int managers, workerEnds;
/* The time until which the worker sleeps. Change compares it with new times to see whether the
   worker would oversleep. */
static int64_t workerWakes;

static void* Work(void* unused)
{
    pthread_mutex_lock(&lock);
    /* Holds the lock except while it sleeps in WaitFor, so nothing can change between Advance and
       going to sleep. */
    while (!workerEnds) {
        workerWakes = Advance();
        /* Advance may have completed a read or queued an event for a thread in a call. */
        if (waiting)
            pthread_cond_broadcast(&changed);
        WaitFor(workerWakes);
    }
    pthread_mutex_unlock(&lock);
    return unused;
}
static void Change(void)
{
    /* Completes at once what the latest change made possible, without waiting for the worker. The
       worker is woken if something is now due before its planned time; threads in calls have to
       test their conditions again in any case. */
    if (Advance() < workerWakes || waiting)
        pthread_cond_broadcast(&changed);
}

/* -- Begin and end of most functions */

#define FIND(object, id, kind)                       \
    pthread_mutex_lock(&lock);                       \
    struct Object* const object = Get(id, kind);     \
    if (!object)                                     \
        return Done(kVisaInvalidObject);             \
    if (object->instrument && object->instrument->isGone) \
    return Done(kVisaConnectionLost)

/* The counterpart of FIND, which returns with the lock held. Every way out of a function after
   FIND must lead through here once, as FIND's own early returns do. */
static int32_t Done(int32_t status)
{
    pthread_mutex_unlock(&lock);
    return status;
}

/* For functions that do nothing but write down the call. */
static int32_t Accept(uint32_t session)
{
    /* Even a call without an effect fails for an unknown session or an unplugged instrument. */
    FIND(found, session, kSession);
    return Done(0);
}

int32_t viOpenDefaultRM(uint32_t* manager)
{
    Note("viOpenDefaultRM()");
    pthread_mutex_lock(&lock);
    /* The worker starts with the first manager only. It can't do anything before this call ends,
       because it needs the lock first. */
    if (!managers++) {
        workerEnds = 0;
        pthread_create(&worker, 0, Work, 0);
    }
    struct Object* const made = Add(kManager, 0);
    made->findMode = 2;
    *manager = made->id;
    return Done(0);
}

int32_t viOpen(uint32_t manager, const char* name, uint32_t accessMode, uint32_t timeout, uint32_t* session)
{
    Note("viOpen(%u, %s, %u, %u)", manager, name, accessMode, timeout);
    *session = 0;
    /* A manager has no instrument, so only its id is tested here. The instrument is tested
       separately below. */
    FIND(owner, manager, kManager);
    struct Instrument* const instrument = Find(name);
    if (!instrument)
        return Done(kNotFound);
    /* An unplugged instrument can't be opened again until all its sessions are closed, which
       resets isGone. */
    if (instrument->isGone)
        return Done(kVisaConnectionLost);
    if (instrument->opensIn) {
        const int64_t due = After(instrument->opensIn);
        /* Reset before the wait, which gives up the lock. Another thread that opens the instrument
           in the meantime isn't delayed. */
        instrument->opensIn = 0;
        /* A loop, since any broadcast ends WaitUntil early. */
        while (Now() < due)
            WaitUntil(due);
    }
    struct Object* const made = Add(kSession, manager);
    made->instrument = instrument;
    /* The timeout in milliseconds until the program or a TIME message sets another one. */
    made->timeout = 2000;
    instrument->sessions++;
    *session = made->id;
    return Done(0);
}

static void Unlock(struct Instrument* instrument)
{
    instrument->locks = instrument->lockOwner = instrument->lockType = 0;
    instrument->key[0] = 0;
}

static void EndReads(const struct Object* session)
{
    for (struct Read *read = reads, *after; read; read = after) {
        /* Saved first, because Remove may free the read. */
        after = read->next;
        if (read->session != session || read->isOver)
            continue;
        if (read->isWaitedFor) {
            read->status = kVisaAborted;
            /* A thread in viRead sees this when viClose broadcasts, and then removes the read.
               Other reads vanish without an event, as the session's queue goes away, too. */
            read->isOver = 1;
        } else {
            Remove(read);
        }
    }
}

static void Close(struct Object* object)
{
    /* Events also point to an instrument, but only sessions count as its users. */
    struct Instrument* const instrument = object->kind == kSession ? object->instrument : 0;
    if (instrument) {
        /* Must happen before the session is freed, since reads point to it and Advance would
           follow that pointer. */
        EndReads(object);
        if (instrument->lockOwner == object->id)
            Unlock(instrument);
        if (!--instrument->sessions) {
            instrument->isGone = 0;
            instrument->status = 0;
            instrument->serviceTime = 0;
        }
    }
    const uint32_t id = object->id;
    /* Lists and events own nothing, so the loop at the end is skipped for them. */
    const int ownsAll = object->kind == kManager || object->kind == kSession;
    struct Object** place = &objects;
    while (*place != object)
        place = &(*place)->next;
    *place = object->next;
    free(object);
    /* Closes sessions of a manager and queued events of a session. Lists, and events that a
       program has received, stay until they are closed by id. For manager 1 with session 2 and its
       queued event 5, closing 1 closes 2, which closes 5. */
    for (struct Object* each = objects; ownsAll && each;)
        if (each->owner == id && (each->kind == kSession || each->isQueued)) {
            Close(each);
            /* Starts again from the beginning, because the inner Close may have freed several
               objects, among them the next one. */
            each = objects;
        } else {
            each = each->next;
        }
}

/* Waits while the instrument stands still. For calls that end an operation of the instrument. */
static void AwaitLife(const struct Instrument* instrument)
{
    /* Gives up the lock while waiting. Instruments are static, so this pointer stays valid, but a
       session may be gone afterwards. HEAR ends the wait through the broadcast in Change. */
    while (instrument && instrument->isStill)
        WaitUntil(kNever);
}

int32_t viClose(uint32_t id)
{
    Note("viClose(%u)", id);
    pthread_mutex_lock(&lock);
    /* Only used to find the instrument to wait for. The object is looked up again after the wait,
       as another thread may have closed it by then. */
    struct Object* const session = Get(id, kSession);
    AwaitLife(session ? session->instrument : 0);
    struct Object* object = objects;
    while (object && (object->id != id || object->isQueued))
        object = object->next;
    if (!object)
        return Done(kVisaInvalidObject);
    /* The number of managers is reduced only if the object is a manager, thanks to the order of
       the two conditions. */
    const int wasLast = object->kind == kManager && !--managers;
    Close(object);
    workerEnds = wasLast;
    /* Wakes the worker, which tests workerEnds, and calls whose session has just disappeared. */
    pthread_cond_broadcast(&changed);
    pthread_mutex_unlock(&lock);
    /* Joins after unlocking: the worker needs the lock to leave its loop, so a join with the lock
       held would never end. */
    if (wasLast)
        pthread_join(worker, 0);
    return 0;
}

/* -- Searching for instruments */

/* "?" matches any character, and "*" repeats the character before it. */
static int Matches(const char* pattern, const char* name)
{
    if (!*pattern)
        return !*name;
    const int fits = *name && (*pattern == '?' || toupper((uint8_t)*pattern) == toupper((uint8_t)*name));
    /* Tries zero repetitions first, then takes one character and keeps the pattern. "?*INSTR"
       against "ASRL1::INSTR" thus takes one character after another until "INSTR" remains, which
       fits the rest of the pattern. */
    if (pattern[1] == '*')
        return Matches(pattern + 2, name) || (fits && Matches(pattern, name + 1));
    return fits && Matches(pattern + 1, name + 1);
}
static const char* NextName(struct Object* list)
{
    /* place moves on past every name that was tested, fitting or not, so the next call continues
       behind the last result. */
    while (list->place < kFound) {
        const char* const name = instruments[list->place++].name;
        if (Matches(list->pattern, name))
            return name;
    }
    return 0;
}

int32_t viFindRsrc(uint32_t manager, const char* expression, uint32_t* list, uint32_t* count, char* name)
{
    /* Runs without the lock, so other calls work while a search hangs. The call isn't in the log
       until the search goes on. */
    while (getenv("VISA_FINDS_WITH") && access(getenv("VISA_FINDS_WITH"), F_OK))
        usleep(1000);
    Note("viFindRsrc(%u, %s)", manager, expression);
    FIND(owner, manager, kManager);
    struct Object* const made = Add(kList, manager);
    snprintf(made->pattern, sizeof made->pattern, "%s", expression);
    *count = 0;
    /* Goes through the whole search once just to count. Then place returns to 0, and the first
       name is fetched again; viFindNext continues with the second one. */
    while (NextName(made))
        ++*count;
    made->place = 0;
    if (!*count) {
        /* Without a result, the program gets no id that it could close, so the list has to be
           removed here. */
        Close(made);
        return Done(kNotFound);
    }
    strcpy(name, NextName(made));
    *list = made->id;
    return Done(0);
}
int32_t viFindNext(uint32_t id, char* name)
{
    Note("viFindNext(%u)", id);
    FIND(list, id, kList);
    const char* const next = NextName(list);
    /* The list remains open after its last name, and further calls give the same result until
       viClose. */
    if (!next)
        return Done(kNotFound);
    strcpy(name, next);
    return Done(0);
}
int32_t viParseRsrc(uint32_t manager, const char* name, uint16_t* interface, uint16_t* number)
{
    Note("viParseRsrc(%u, %s)", manager, name);
    FIND(owner, manager, kManager);
    /* Knows every name in the table, including the two that a search leaves out. For an unknown
       name, the status differs from that of viOpen. */
    const struct Instrument* const instrument = Find(name);
    if (!instrument)
        return Done(kVisaInvalidName);
    *interface = instrument->interface;
    *number = instrument->number;
    return Done(0);
}

/* -- Attributes, each with its own size */

static int32_t Put16(void* value, uint32_t number) { return *(uint16_t*)value = (uint16_t)number, 0; }
/* The two functions write exactly 2 or 4 bytes. The caller's variable must have the size of the
   attribute: with Put32, a 16-bit variable would have its neighbours overwritten. The comma makes
   the result 0. */
static int32_t Put32(void* value, uint32_t number) { return *(uint32_t*)value = number, 0; }

static int32_t GetOfSession(const struct Object* session, uint32_t attribute, void* value)
{
    const struct Instrument* const instrument = session->instrument;
    switch (attribute) {
    case kVisaResourceName: return strcpy(value, instrument->name), 0;
    case kVisaInterfaceType: return Put16(value, instrument->interface);
    case kVisaInterfaceNumber: return Put16(value, instrument->number);
    case kVisaTimeoutAttribute: return Put32(value, session->timeout);
    /* The instrument's kind of access is reported only while a window is mapped; before and after
       that, the value is 2. */
    case kVisaWindowAccess: return Put16(value, session->isMapped ? instrument->access : 2);
    case kEndsAtCharacter: return Put16(value, session->endsAtCharacter);
    default: return kBadAttribute;
    }
}
static int32_t GetOfEvent(const struct Object* event, uint32_t attribute, void* value)
{
    switch (attribute) {
    case kEventType: return Put32(value, event->type);
    case kVisaJob: return Put32(value, event->job);
    case kVisaJobStatus: return Put32(value, (uint32_t)event->status);
    case kVisaJobCount: return Put32(value, event->count);
    /* The event keeps no data of its own. Size and data are those in the instrument's memory at
       the time of this call, so a later transfer or KEEP changes what an older event shows. */
    case kVisaUSBInterruptSize: return Put16(value, event->instrument->memorySize);
    case kVisaUSBInterruptData: return memcpy(value, event->instrument->memory, event->instrument->memorySize), 0;
    default: return kBadAttribute;
    }
}
static int32_t GetOfManager(const struct Object* manager, uint32_t attribute, void* value)
{
    switch (attribute) {
    case kVisaNeedsSearch: return Put16(value, 0);
    case kVisaFindMode: return Put32(value, manager->findMode);
    default: return kBadAttribute;
    }
}

static struct Object* GetAny(uint32_t id)
{
    /* Finds objects of every kind, because attributes exist for sessions, events and managers.
       Queued events stay hidden. */
    struct Object* object = objects;
    while (object && (object->id != id || object->isQueued))
        object = object->next;
    return object;
}

int32_t viGetAttribute(uint32_t id, uint32_t attribute, void* value)
{
    Note("viGetAttribute(%u, %#x)", id, attribute);
    pthread_mutex_lock(&lock);
    const struct Object* const object = GetAny(id);
    if (!object)
        return Done(kVisaInvalidObject);
    /* Only sessions fail after GONE. Attributes of an event that was received earlier can still be
       read. */
    if (object->kind == kSession && object->instrument->isGone)
        return Done(kVisaConnectionLost);
    return Done(object->kind == kSession ? GetOfSession(object, attribute, value)
                : object->kind == kEvent ? GetOfEvent(object, attribute, value)
                                         : GetOfManager(object, attribute, value));
}

int32_t viSetAttribute(uint32_t id, uint32_t attribute, uint32_t value)
{
    Note("viSetAttribute(%u, %#x, %u)", id, attribute, value);
    pthread_mutex_lock(&lock);
    struct Object* const object = GetAny(id);
    if (!object)
        return Done(kVisaInvalidObject);
    if (object->kind == kSession && object->instrument->isGone)
        return Done(kVisaConnectionLost);
    /* An attribute can be set only on its own kind of object; each other combination ends in
       kBadAttribute. */
    if (object->kind == kManager && attribute == kVisaFindMode)
        object->findMode = value;
    else if (object->kind == kSession && attribute == kVisaTimeoutAttribute)
        object->timeout = value;
    else if (object->kind == kSession && attribute == kEndsAtCharacter)
        object->endsAtCharacter = value;
    else
        return Done(kBadAttribute);
    return Done(0);
}

int32_t viStatusDesc(uint32_t id, int32_t status, char* text)
{
    Note("viStatusDesc(%u, %#x)", id, (unsigned)status);
    /* The mask ignores the sign bit, so errors such as 0xBFFF0011 count as known just like
       0x3FFF0006. A status of 5 gives "Unknown 0x5". */
    const int isKnown = !status || (status & 0x3FFF0000) == 0x3FFF0000;
    snprintf(text, 256, "%s %#x", isKnown ? "Status" : "Unknown", (unsigned)status);
    return isKnown ? 0 : 0x3FFF0085;
}

/* -- Messages */

static int Is(const char* message, const char* word, const char** rest)
{
    /* Compares only the beginning, so a message may go on after the word, for example with a line
       break. rest is set only if the word fits. */
    const size_t length = strlen(word);
    if (strncmp(message, word, length))
        return 0;
    *rest = message + length;
    return 1;
}

static void EndDeafness(struct Instrument* instrument)
{
    /* Threads in AwaitLife notice this once Send calls Change. */
    instrument->isStill = 0;
    for (struct Read* read = reads; read; read = read->next)
        if (read->deafUntil && read->session->instrument == instrument)
            read->deafUntil = Now();
}

/* Executes a message to the instrument. The message ends with a 0 byte. */
static void Obey(struct Object* session, const char* message, uint32_t length)
{
    struct Instrument* const instrument = session->instrument;
    const char* rest;
    /* Comes before the answer is dropped, so an answer that waits to be read survives HEAR. */
    if (Is(message, "HEAR", &rest)) {
        EndDeafness(instrument);
        return;
    }
    Replace(&instrument->answer, &instrument->answerSize, 0, 0);
    /* For KEEP, 5 is the length of the word with its space: "KEEP abc" has 8 bytes and stores 3.
       The length comes from the call and not from a 0 byte, so binary data are kept whole. TIME
       changes the session, while the other settings belong to the instrument and concern all its
       sessions. */
    if (Is(message, "*IDN?", &rest))
        Answer(instrument, "SIM,5\n", 6);
    else if (Is(message, "KEEP?", &rest))
        Answer(instrument, instrument->memory, instrument->memorySize);
    else if (Is(message, "KEEP ", &rest))
        Replace(&instrument->memory, &instrument->memorySize, rest, length - 5);
    else if (Is(message, "LATE ", &rest))
        instrument->late = atoi(rest);
    else if (Is(message, "TIME ", &rest))
        session->timeout = (uint32_t)atoi(rest);
    else if (Is(message, "DEAF ", &rest))
        instrument->deaf = atoi(rest);
    else if (Is(message, "SRQ ", &rest))
        instrument->serviceTime = After(atoi(rest));
    else if (Is(message, "OPEN ", &rest))
        instrument->opensIn = atoi(rest);
    else if (Is(message, "STILL", &rest))
        instrument->isStill = 1;
    else if (Is(message, "GONE", &rest))
        instrument->isGone = 1;
}
static void Send(struct Object* session, const uint8_t* data, uint32_t size)
{
    /* The copy has room for a 0 byte, which the text functions in Obey need and the caller's data
       may lack. */
    char* const message = malloc(size + 1);
    if (size)
        memcpy(message, data, size);
    message[size] = 0;
    Obey(session, message, size);
    free(message);
    /* The message may have provided an answer, a planned request or the loss of the instrument,
       any of which can end reads that are already waiting. */
    Change();
}

int32_t viWrite(uint32_t id, const uint8_t* data, uint32_t size, uint32_t* count)
{
    /* Logs at most 100 characters of the data. The precision also keeps printf from reading beyond
       data that have no 0 byte. */
    Note("viWrite(%u, %.*s, %u)", id, size < 100 ? (int)size : 100, data ? (const char*)data : "", size);
    FIND(session, id, kSession);
    Send(session, data, size);
    *count = size;
    return Done(0);
}
int32_t viWriteAsync(uint32_t id, const uint8_t* data, uint32_t size, uint32_t* job)
{
    Note("viWriteAsync(%u, %.*s, %u)", id, size < 100 ? (int)size : 100, data ? (const char*)data : "", size);
    FIND(session, id, kSession);
    /* The message is executed before the call returns. If its answer completes a waiting
       asynchronous read, that event is queued before the event of this write. */
    Send(session, data, size);
    *job = ++lastId;
    /* Needs no broadcast of its own: threads that Change has woken get the lock only after Done,
       and by then the event is there. */
    Report(session, *job, 0, size);
    return Done(0);
}

int32_t viRead(uint32_t id, uint8_t* data, uint32_t size, uint32_t* count)
{
    Note("viRead(%u, %u)", id, size);
    FIND(session, id, kSession);
    struct Read* const read = StartRead(session, data, size, 1);
    /* Ends the read at once if an answer is ready. Otherwise it tells the worker about the new
       timeout if that is earlier than its planned time. */
    Change();
    /* Waits without a limit, because the worker watches the time and sets isOver. */
    while (!read->isOver)
        WaitUntil(kNever);
    /* Saved before Remove frees the read. */
    const int32_t status = read->status;
    *count = read->count;
    Remove(read);
    return Done(status);
}
int32_t viReadAsync(uint32_t id, uint8_t* data, uint32_t size, uint32_t* job)
{
    Note("viReadAsync(%u, %u)", id, size);
    FIND(session, id, kSession);
    *job = StartRead(session, data, size, 0)->job;
    /* Must come after the job's number is stored: if an answer is ready, the read is completed and
       freed in here. */
    Change();
    return Done(0);
}
int32_t viTerminate(uint32_t id, uint16_t degree, uint32_t job)
{
    Note("viTerminate(%u, %u, %u)", id, degree, job);
    FIND(session, id, kSession);
    AwaitLife(session->instrument);
    /* The wait gave up the lock, and the session may have been closed since. Without this test,
       the loop below would use a freed object. */
    if (Get(id, kSession) != session)
        return Done(kVisaInvalidObject);
    int found = 0;
    /* Job 0 stands for all reads of this session, including one in viRead. Reads of other sessions
       on the same instrument go on. */
    for (struct Read* read = reads; read; read = read->next)
        if ((read->job == job || !job) && read->session == session)
            found = read->isTerminated = 1;
    if (!job) {
        /* Also ends viWaitOnEvent and viLock of this session, which have no job number. Ending a
           single job doesn't touch them. */
        session->terminations++;
        pthread_cond_broadcast(&changed);
    }
    /* A terminated read ends in here, unless it is deaf; that one ends later, with its text. */
    if (found)
        Change();
    /* Job 0 succeeds even if nothing was running. A number whose read has completed, or one from
       viWriteAsync, isn't found any more. */
    return Done(found || !job ? 0 : kNoSuchJob);
}

int32_t viReadToFile(uint32_t id, const char* file, uint32_t size, uint32_t* count)
{
    Note("viReadToFile(%u, %s, %u)", id, file, size);
    uint8_t* const data = malloc(size + 1);
    /* Goes through the public function, so the log shows both calls, and timeouts and termination
       work as in viRead. */
    const int32_t status = viRead(id, data, size, count);
    /* The file is opened only after a successful read, so a failed read leaves an existing file as
       it was. */
    FILE* const target = status < 0 ? 0 : fopen(file, "wb");
    if (target) {
        fwrite(data, 1, *count, target);
        fclose(target);
    }
    free(data);
    /* If the file can't be opened, the result is kNoFile, although the data have been taken from
       the instrument. */
    return status < 0 ? status : target ? status : kNoFile;
}
int32_t viWriteFromFile(uint32_t id, const char* file, uint32_t size, uint32_t* count)
{
    Note("viWriteFromFile(%u, %s, %u)", id, file, size);
    FILE* const source = fopen(file, "rb");
    /* A missing file is reported before the session is even looked up. */
    if (!source)
        return kNoFile;
    uint8_t* const data = malloc(size + 1);
    /* The file may be shorter than the requested size; only what was really read is sent, as one
       message. */
    const uint32_t length = (uint32_t)fread(data, 1, size, source);
    fclose(source);
    const int32_t status = viWrite(id, data, length, count);
    free(data);
    return status;
}

/* -- Events */

int32_t viEnableEvent(uint32_t id, uint32_t type, uint16_t mechanism, uint32_t filter)
{
    Note("viEnableEvent(%u, %#x, %u, %u)", id, type, mechanism, filter);
    FIND(session, id, kSession);
    /* Keeps each type in the list only once, which viDisableEvent relies on. */
    if (IsEnabled(session, type))
        return Done(kAlreadyEnabled);
    if (session->enabledCount < (int)(sizeof session->enabled / sizeof *session->enabled))
        session->enabled[session->enabledCount++] = type;
    return Done(0);
}
int32_t viDisableEvent(uint32_t id, uint32_t type, uint16_t mechanism)
{
    Note("viDisableEvent(%u, %#x, %u)", id, type, mechanism);
    FIND(session, id, kSession);
    /* Fills the gap with the last entry, as the order doesn't matter. The moved entry isn't tested
       again, which is fine because no type occurs twice. Events already in the queue stay there. */
    for (int i = 0; i < session->enabledCount; i++)
        if (session->enabled[i] == type)
            session->enabled[i] = session->enabled[--session->enabledCount];
    return Done(0);
}

static struct Object* FindQueued(uint32_t session, uint32_t type)
{
    /* Returns the oldest event that fits, because new ones are appended to the list. */
    struct Object* event = objects;
    while (event && !(event->isQueued && event->owner == session && (type == kVisaAllEnabledEvents || event->type == type)))
        event = event->next;
    return event;
}
int32_t viDiscardEvents(uint32_t id, uint32_t type, uint16_t mechanism)
{
    Note("viDiscardEvents(%u, %#x, %u)", id, type, mechanism);
    FIND(session, id, kSession);
    /* Searches from the start each time, since Close frees the event that was found. */
    for (struct Object* event; (event = FindQueued(id, type));)
        Close(event);
    return Done(0);
}
int32_t viWaitOnEvent(uint32_t id, uint32_t type, uint32_t timeout, uint32_t* cameType, uint32_t* context)
{
    Note("viWaitOnEvent(%u, %#x, %u)", id, type, timeout);
    FIND(session, id, kSession);
    if (type != kVisaAllEnabledEvents && !IsEnabled(session, type))
        return Done(kVisaNotEnabled);
    const int64_t due = After(timeout);
    /* Remembered before the first wait, so that only a viTerminate during this call ends it. */
    const int terminations = session->terminations;
    struct Object* event;
    /* Looks for an event before anything else, so one that is already queued is returned even with
       timeout 0. */
    while (!(event = FindQueued(id, type))) {
        /* Get must come first: if the session was closed during the wait, its pointer may not be
           used any more. */
        if (!Get(id, kSession) || session->terminations != terminations)
            return Done(kVisaAborted);
        if (session->instrument->isGone)
            return Done(kVisaConnectionLost);
        if (!timeout || Now() >= due)
            return Done(kVisaTimeout);
        WaitUntil(due);
    }
    if (cameType)
        *cameType = event->type;
    /* From now on, the id works in viGetAttribute and viClose, and the program has to close the
       event. Without a context pointer it can't learn the id, so the event is closed here. */
    event->isQueued = 0;
    if (context)
        *context = event->id;
    else
        Close(event);
    return Done(FindQueued(id, type) ? kMoreAreQueued : 0);
}
int32_t viInstallHandler(uint32_t id, uint32_t type, VisaHandler handler, void* user)
{
    Note("viInstallHandler(%u, %#x)", id, type);
    /* Handlers aren't offered, so programs have to fetch their events with viWaitOnEvent. */
    return kVisaNoSuchMechanism;
}
int32_t viUninstallHandler(uint32_t id, uint32_t type, VisaHandler handler, void* user)
{
    Note("viUninstallHandler(%u, %#x)", id, type);
    return kVisaNoSuchMechanism;
}

/* -- Registers. Those of the second instrument have the other byte order. */

static void CopyValue(const struct Instrument* instrument, uint8_t* to, const uint8_t* from, int width)
{
    /* Works the same in both directions. For the swapped instrument, the bytes 34 12 become 12 34;
       for all others, they are copied unchanged. */
    for (int i = 0; i < width; i++)
        to[instrument->access == kVisaDirectSwapped ? width - 1 - i : i] = from[i];
}
/* Reduces the length to the values that exist from the offset on. */
static int32_t CheckPlace(const struct Object* session, uint16_t space, uint64_t offset, int width, uint32_t* length)
{
    /* Spaces 1 to 3 are accepted and all lead to the same registers. */
    if (!session->instrument->registers || space < 1 || space > 3)
        return kBadSpace;
    /* The first test prevents the unsigned subtraction from wrapping. With offset 250 and width 4,
       (256 - 250) / 4 leaves one value; if three were requested, the length becomes 1 and the
       status kVisaBusError. */
    const uint32_t there = offset > kRegisters ? 0 : (uint32_t)(kRegisters - offset) / (uint32_t)width;
    const int32_t status = there < *length ? kVisaBusError : 0;
    if (status)
        *length = there;
    return status;
}
static const uint64_t kHighPlace = 0x100000000;  /* the registers can also be found at this place */
static int32_t MoveValues(uint32_t id, uint16_t space, uint64_t offset, int width, uint32_t length, void* into, const void* from)
{
    /* Clears one bit, so 0x100000080 and 0x80 mean the same register. */
    offset &= ~kHighPlace;
    FIND(session, id, kSession);
    const int32_t status = CheckPlace(session, space, offset, width, &length);
    /* After a bus error, the values in front of the end are still moved. For a bad space nothing
       may be touched, as the length wasn't reduced and the registers may be null. */
    for (uint32_t i = 0; status != kBadSpace && i < length; i++) {
        uint8_t* const place = session->instrument->registers + offset + i * (uint32_t)width;
        /* The direction follows from the pointers: a non-null into reads registers, otherwise from
           is written to them. */
        if (into)
            CopyValue(session->instrument, (uint8_t*)into + i * (uint32_t)width, place, width);
        else
            CopyValue(session->instrument, place, (const uint8_t*)from + i * (uint32_t)width, width);
    }
    return Done(status);
}
/* Access to a single value reports an invalid offset where a block reports a bus error. All other
   statuses pass unchanged. */
static int32_t AtOffset(int32_t status) { return status == kVisaBusError ? kVisaInvalidOffset : status; }

/* Makes four functions for one width: single values in and out, and blocks in and out. The suffix
   is empty for 32-bit offsets and Ex for 64-bit ones. Single values are moved as blocks of length
   1. */
#define REGISTERS(bits, suffix, Offset)                                                                                      \
    int32_t viIn##bits##suffix(uint32_t id, uint16_t space, Offset offset, uint##bits##_t* value)                            \
    {                                                                                                                        \
        Note("viIn" #bits #suffix "(%u, %u, %#llx)", id, space, (unsigned long long)offset);                                 \
        return AtOffset(MoveValues(id, space, offset, bits / 8, 1, value, 0));                                               \
    }                                                                                                                        \
    int32_t viOut##bits##suffix(uint32_t id, uint16_t space, Offset offset, uint##bits##_t value)                            \
    {                                                                                                                        \
        Note("viOut" #bits #suffix "(%u, %u, %#llx, %#llx)", id, space, (unsigned long long)offset, (unsigned long long)value); \
        return AtOffset(MoveValues(id, space, offset, bits / 8, 1, 0, &value));                                              \
    }                                                                                                                        \
    int32_t viMoveIn##bits##suffix(uint32_t id, uint16_t space, Offset offset, uint32_t length, uint##bits##_t* values)      \
    {                                                                                                                        \
        Note("viMoveIn" #bits #suffix "(%u, %u, %#llx, %u)", id, space, (unsigned long long)offset, length);                 \
        return MoveValues(id, space, offset, bits / 8, length, values, 0);                                                   \
    }                                                                                                                        \
    int32_t viMoveOut##bits##suffix(uint32_t id, uint16_t space, Offset offset, uint32_t length, const uint##bits##_t* values) \
    {                                                                                                                        \
        Note("viMoveOut" #bits #suffix "(%u, %u, %#llx, %u)", id, space, (unsigned long long)offset, length);                \
        return MoveValues(id, space, offset, bits / 8, length, 0, values);                                                   \
    }
/* Peek and poke use the address from Map directly, without a lock or a look at the session. They
   also don't swap bytes, unlike viIn and viOut, so for a window with kVisaDirectSwapped this is up
   to the caller. The address is a pointer kept in 32 bits, which needs a build with pointers of
   that size. */
#define WINDOW(bits)                                                                                                         \
    void viPeek##bits(uint32_t id, uint32_t address, uint##bits##_t* value)                                                  \
    {                                                                                                                        \
        Note("viPeek" #bits "(%u)", id);                                                                                     \
        memcpy(value, (const void*)address, sizeof *value);                                                                  \
    }                                                                                                                        \
    void viPoke##bits(uint32_t id, uint32_t address, uint##bits##_t value)                                                   \
    {                                                                                                                        \
        Note("viPoke" #bits "(%u, %#llx)", id, (unsigned long long)value);                                                   \
        memcpy((void*)address, &value, sizeof value);                                                                        \
    }                                                                                                                        \
    REGISTERS(bits, , uint32_t)                                                                                              \
    REGISTERS(bits, Ex, uint64_t)
WINDOW(8)
WINDOW(16)
WINDOW(32)
WINDOW(64)

static int32_t Map(uint32_t id, uint16_t space, uint64_t offset, uint32_t size, uint32_t* address)
{
    FIND(session, id, kSession);
    if (session->isMapped)
        return Done(kVisaWindowMapped);
    /* CheckPlace reduces its argument, hence the copy. Here the whole window must exist: at offset
       0x80, a size of 0x80 is accepted and 0x81 is refused. */
    uint32_t length = size;
    offset &= ~kHighPlace;
    if (CheckPlace(session, space, offset, 1, &length))
        return Done(kVisaInvalidOffset);
    /* A session has one window at a time, so a flag is enough. It also changes what
       kVisaWindowAccess reports. */
    session->isMapped = 1;
    *address = (uint32_t)(session->instrument->registers + offset);
    return Done(0);
}
int32_t viMapAddress(uint32_t id, uint16_t space, uint32_t offset, uint32_t size, uint16_t owns, uint32_t suggested, uint32_t* address)
{
    Note("viMapAddress(%u, %u, %#x, %u, %u, %#x)", id, space, offset, size, owns, suggested);
    return Map(id, space, offset, size, address);
}
int32_t viMapAddressEx(uint32_t id, uint16_t space, uint64_t offset, uint32_t size, uint16_t owns, uint32_t suggested, uint32_t* address)
{
    Note("viMapAddressEx(%u, %u, %#llx, %u, %u, %#x)", id, space, (unsigned long long)offset, size, owns, suggested);
    return Map(id, space, offset, size, address);
}
int32_t viUnmapAddress(uint32_t id)
{
    Note("viUnmapAddress(%u)", id);
    FIND(session, id, kSession);
    /* Determined before the flag is cleared, since a second call has to report that nothing is
       mapped. */
    const int32_t status = session->isMapped ? 0 : kVisaWindowNotMapped;
    session->isMapped = 0;
    return Done(status);
}

static int32_t MoveBetween(uint32_t id, uint16_t space, uint64_t offset, uint16_t width, uint16_t toSpace, uint64_t toOffset, uint16_t toWidth, uint32_t length)
{
    uint8_t values[kRegisters];
    if (width != toWidth)
        return kNotTheSameKind;
    /* Widths are codes here, not bytes: 1, 2, 3 and 4 mean 1, 2, 4 and 8 bytes. */
    const int bytes = 1 << (width - 1);
    /* Keeps the block within the local buffer, for example at most 64 values of 4 bytes. */
    if (length > kRegisters / (uint32_t)bytes)
        return kVisaInvalidOffset;
    /* Everything is read before anything is written, so the two ranges may overlap. If the source
       reaches beyond the registers, nothing is written. */
    const int32_t status = MoveValues(id, space, offset, bytes, length, values, 0);
    return status ? status : MoveValues(id, toSpace, toOffset, bytes, length, 0, values);
}
int32_t viMove(uint32_t id, uint16_t space, uint32_t offset, uint16_t width, uint16_t toSpace, uint32_t toOffset, uint16_t toWidth, uint32_t length)
{
    Note("viMove(%u, %u, %#x, %u, %u, %#x, %u, %u)", id, space, offset, width, toSpace, toOffset, toWidth, length);
    return MoveBetween(id, space, offset, width, toSpace, toOffset, toWidth, length);
}
int32_t viMoveEx(uint32_t id, uint16_t space, uint64_t offset, uint16_t width, uint16_t toSpace, uint64_t toOffset, uint16_t toWidth, uint32_t length)
{
    Note("viMoveEx(%u, %u, %#llx, %u, %u, %#llx, %u, %u)", id, space, (unsigned long long)offset, width, toSpace, (unsigned long long)toOffset, toWidth,
         length);
    return MoveBetween(id, space, offset, width, toSpace, toOffset, toWidth, length);
}

/* A session's own memory lies at the end of the registers. */
static const uint32_t kOwnMemory = 0x80;
int32_t viMemAlloc(uint32_t id, uint32_t size, uint32_t* offset)
{
    Note("viMemAlloc(%u, %u)", id, size);
    *offset = kOwnMemory;
    /* Nothing is reserved: each successful call returns the same offset, and the memory is shared
       with all who use these registers. */
    return size > kRegisters - kOwnMemory ? kVisaInvalidLength : Accept(id);
}
int32_t viMemAllocEx(uint32_t id, uint32_t size, uint64_t* offset)
{
    Note("viMemAllocEx(%u, %u)", id, size);
    *offset = 0x100000000ULL + kOwnMemory;
    /* Returns the high place, so a caller that cuts the offset to 32 bits gets another number,
       which viMemFreeEx refuses. */
    return size > kRegisters - kOwnMemory ? kVisaInvalidLength : Accept(id);
}
int32_t viMemFree(uint32_t id, uint32_t offset)
{
    Note("viMemFree(%u, %#x)", id, offset);
    /* Accepts only the offset that viMemAlloc hands out, and doesn't check whether it was handed
       out before. */
    return offset == kOwnMemory ? Accept(id) : kVisaInvalidOffset;
}
int32_t viMemFreeEx(uint32_t id, uint64_t offset)
{
    Note("viMemFreeEx(%u, %#llx)", id, (unsigned long long)offset);
    return offset == 0x100000000ULL + kOwnMemory ? Accept(id) : kVisaInvalidOffset;
}

/* -- Locks */

int32_t viLock(uint32_t id, uint32_t type, uint32_t timeout, const char* requestedKey, char* accessKey)
{
    Note("viLock(%u, %u, %u, %s)", id, type, timeout, requestedKey ? requestedKey : "-");
    FIND(session, id, kSession);
    struct Instrument* const instrument = session->instrument;
    const int64_t due = After(timeout);
    const int terminations = session->terminations;
    /* Passes if the instrument is free, if this session was the last to lock it, or if a shared
       lock with the same key is requested. Without a key, a shared lock of another session isn't
       joined. */
    while (instrument->locks && instrument->lockOwner != id &&
           !(type == kVisaSharedLock && instrument->lockType == type && requestedKey && !strcmp(requestedKey, instrument->key))) {
        /* Tested before waiting, so timeout 0 fails at once if the lock is taken. */
        if (Now() >= due)
            return Done(kLocked);
        WaitUntil(due);
        /* The session may have been freed during the wait, so its id is looked up before the
           pointer is used. */
        if (!Get(id, kSession) || session->terminations != terminations)
            return Done(kVisaAborted);
    }
    /* Locks nest: two successful calls need two calls of viUnlock. */
    instrument->locks++;
    instrument->lockOwner = id;
    instrument->lockType = type;
    if (type == kVisaSharedLock) {
        /* Without a requested key, a fixed one is used. The caller gets it through accessKey, if
           that isn't null, and can pass it on to others who want to join. */
        snprintf(instrument->key, sizeof instrument->key, "%s", requestedKey ? requestedKey : "KEY1");
        if (accessKey)
            strcpy(accessKey, instrument->key);
    }
    return Done(0);
}
int32_t viUnlock(uint32_t id)
{
    Note("viUnlock(%u)", id);
    FIND(session, id, kSession);
    struct Instrument* const instrument = session->instrument;
    if (!instrument->locks)
        return Done(kNotLocked);
    if (!--instrument->locks)
        Unlock(instrument);
    /* Threads in viLock sleep until something changes, so they have to be woken to test the lock
       again. */
    pthread_cond_broadcast(&changed);
    return Done(0);
}

/* -- USB. Data that are sent can be read back, and also come back as an interrupt. */

int32_t viUsbControlOut(uint32_t id, int16_t requestType, int16_t request, uint16_t value, uint16_t index, uint16_t length, const uint8_t* data)
{
    Note("viUsbControlOut(%u, %d, %d, %u, %u, %u)", id, requestType, request, value, index, length);
    FIND(session, id, kSession);
    /* This is the same memory that KEEP uses, so data sent here also answer KEEP?, and the other
       way round. */
    Replace(&session->instrument->memory, &session->instrument->memorySize, data, length);
    Queue(session, kUSBInterrupt);
    /* Queue only adds the event; a thread in viWaitOnEvent must be woken to find it. */
    pthread_cond_broadcast(&changed);
    return Done(0);
}
int32_t viUsbControlIn(uint32_t id, int16_t requestType, int16_t request, uint16_t value, uint16_t index, uint16_t length, uint8_t* data, uint16_t* count)
{
    Note("viUsbControlIn(%u, %d, %d, %u, %u, %u)", id, requestType, request, value, index, length);
    FIND(session, id, kSession);
    const uint32_t there = session->instrument->memorySize;
    *count = (uint16_t)(there < length ? there : length);
    /* Skips the copy if there is nothing, because the memory is a null pointer then. Reading
       doesn't use up the data. */
    if (*count)
        memcpy(data, session->instrument->memory, *count);
    return Done(0);
}

/* -- All other functions */

int32_t viReadSTB(uint32_t id, uint16_t* status)
{
    Note("viReadSTB(%u)", id);
    FIND(session, id, kSession);
    *status = session->instrument->status;
    /* Reading resets the status, so a service request is seen by one call only, whichever session
       makes it. */
    session->instrument->status = 0;
    return Done(0);
}
int32_t viClear(uint32_t id)
{
    Note("viClear(%u)", id);
    FIND(session, id, kSession);
    /* Drops only the answer. Stored text, a planned service request and running reads remain. */
    Replace(&session->instrument->answer, &session->instrument->answerSize, 0, 0);
    return Done(0);
}
int32_t viVxiCommandQuery(uint32_t id, uint16_t mode, uint32_t command, uint32_t* response)
{
    /* An answer that depends on the command lets a caller see that both values were passed
       correctly: command 5 gives 6. */
    Note("viVxiCommandQuery(%u, %u, %#x)", id, mode, command);
    *response = command + 1;
    return Accept(id);
}
int32_t viGpibCommand(uint32_t id, const uint8_t* commands, uint32_t size, uint32_t* count)
{
    Note("viGpibCommand(%u, %.*s, %u)", id, (int)size, (const char*)commands, size);
    *count = size;
    return Accept(id);
}

#define ACCEPTS(name, parameters, format, ...)          \
    int32_t name parameters                             \
    {                                                   \
        Note(#name "(" format ")", __VA_ARGS__);        \
        return Accept(id);                              \
    }
/* Each entry becomes a function that logs its arguments and checks its session. The session's
   parameter must be called id, because the macro uses that name, and the format must fit the
   arguments behind it. */
ACCEPTS(viAssertTrigger, (uint32_t id, uint16_t protocol), "%u, %u", id, protocol)
ACCEPTS(viSetBuf, (uint32_t id, uint16_t mask, uint32_t size), "%u, %u, %u", id, mask, size)
ACCEPTS(viFlush, (uint32_t id, uint16_t mask), "%u, %u", id, mask)
ACCEPTS(viGpibControlREN, (uint32_t id, uint16_t mode), "%u, %u", id, mode)
ACCEPTS(viAssertIntrSignal, (uint32_t id, int16_t mode, uint32_t statusId), "%u, %d, %u", id, mode, statusId)
ACCEPTS(viAssertUtilSignal, (uint32_t id, uint16_t line), "%u, %u", id, line)
ACCEPTS(viMapTrigger, (uint32_t id, int16_t source, int16_t target, uint16_t mode), "%u, %d, %d, %u", id, source, target, mode)
ACCEPTS(viUnmapTrigger, (uint32_t id, int16_t source, int16_t target), "%u, %d, %d", id, source, target)
ACCEPTS(viGpibControlATN, (uint32_t id, uint16_t mode), "%u, %u", id, mode)
ACCEPTS(viGpibPassControl, (uint32_t id, uint16_t primary, uint16_t secondary), "%u, %u, %u", id, primary, secondary)
ACCEPTS(viGpibSendIFC, (uint32_t id), "%u", id)
