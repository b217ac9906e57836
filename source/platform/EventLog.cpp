/*
 * Collects trace events in a ring of bytes and later writes them out behind a table of tasks. A
 * recording call hands a step to Record, which runs it under the recorder lock; the step takes a
 * time stamp and appends the event. The table is kept beside the ring, which holds back room for
 * it. An upload runs on its own task and reads the ring without that lock, so recording must have
 * stopped. A log owns its ring and frees it when it is deleted.
 */
#include "platform/EventLog.h"
#include "platform/Clock.h"
#include "platform/FileSystem.h"
#include "platform/Recorder.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <vector>

static constexpr uint32_t kMostListedTasks = 254;  // the event log reader's table has one more entry, for the idle task
static constexpr uint32_t kTaskInfoSize = 28;

// The partition is only remembered and handed back; rBuffCreate calls malloc whichever one is set.
struct MemoryPartition {};
static MemoryPartition gSystemPartition;
MemoryPartition* const memSysPartId = &gSystemPartition;
static MemoryPartition* gPartition = memSysPartId;
int32_t wvPartitionSet(MemoryPartition* partitionToKeep)
{
    gPartition = partitionToKeep;
    return 0;
}
MemoryPartition* wvPartitionGet() { return gPartition; }

int32_t wvRBuffMgrPriorityDefault = 100;
int32_t wvMaximumLogs = 5;
int32_t gRolloverFirstRun = 1;

// Events are stored one after another, each with its length in front. New events overwrite the oldest ones.
struct RingBuffer {
    RingBufferParams params;
    uint32_t size;
    // Offset of the oldest event's length field. It moves only when an event is dropped.
    uint32_t first = 0;
    uint32_t used = 0;
    uint32_t reserved = 0;       // room for the table of tasks, which is added when the log is uploaded
    uint32_t lostRollovers = 0;  // rollover events that were overwritten. The reader counts them, so they are written again.
    uint8_t* bytes;

    // The offset counts from the oldest event, and the range may wrap. With size 100, first 90 and
    // offset 4, 10 bytes start at 94: 6 come from the end and 4 from the beginning.
    void Copy(uint32_t offset, void* to, uint32_t count) const
    {
        const uint32_t start = (first + offset) % size, front = std::min(count, size - start);
        memcpy(to, bytes + start, front);
        memcpy(static_cast<uint8_t*>(to) + front, bytes, count - front);
    }
    // Doesn't check for room: MakeRoom must have succeeded for the whole event, or the oldest
    // bytes are overwritten while first still points to them.
    void Append(const void* from, uint32_t count)
    {
        const uint32_t start = (first + used) % size, front = std::min(count, size - start);
        memcpy(bytes + start, from, front);
        memcpy(bytes, static_cast<const uint8_t*>(from) + front, count - front);
        used += count;
    }
    uint32_t LengthAt(uint32_t offset) const
    {
        uint32_t length;
        Copy(offset, &length, sizeof length);
        return length;
    }
    // The ring must not be empty. The id is read before first moves on, since Copy counts from
    // there.
    void DropOldest()
    {
        uint16_t id;
        Copy(sizeof(uint32_t), &id, sizeof id);
        lostRollovers += id == kEventRollover;
        const uint32_t length = sizeof(uint32_t) + LengthAt(0);
        first = (first + length) % size;
        used -= length;
    }
    // With size 100, reserved 30 and used 60, a count of 20 drops events until at most 50 bytes
    // are used. A count of 0 makes room for a larger reservation. Needs reserved <= size, or the
    // unsigned difference wraps.
    bool MakeRoom(uint32_t count)
    {
        while (used && used + count > size - reserved && params.options & 1)
            DropOldest();
        return used + count <= size - reserved;
    }
};

RingBuffer* rBuffCreate(const RingBufferParams* params)
{
    const uint64_t size = uint64_t(params->maximumBuffers) * params->bufferSize;
    // The limit keeps sums such as first + offset and used + count within 32 bits.
    auto* bytes = size && size <= INT32_MAX ? static_cast<uint8_t*>(malloc(size)) : nullptr;
    RingBuffer* const ring = bytes ? new (std::nothrow) RingBuffer{*params, uint32_t(size), 0, 0, 0, 0, bytes} : nullptr;
    if (!ring)
        free(bytes);
    return ring;
}

int32_t rBuffDestroy(RingBuffer* ring)
{
    if (!ring)
        return -1;
    free(ring->bytes);
    delete ring;
    return 0;
}

// A copy of a task's description, laid out as it is uploaded: seven words, then the name without
// its final zero. Being a copy, it outlives the task.
struct ListedTask {
    uint32_t words[kTaskInfoSize / 4];
    char name[sizeof Task::name];

    explicit ListedTask(const Task* task)
        : words{0, uint32_t(task->priority), 0, uint32_t(task->id), 0, 0, uint32_t(strlen(task->name))}
    {
        memcpy(name, task->name, sizeof name);
    }
    int32_t Id() const { return int32_t(words[3]); }
    uint32_t NameLength() const { return words[6]; }
    // A task named "main" takes 2 + 28 + 4 = 34 bytes.
    uint32_t Size() const { return sizeof(uint16_t) + kTaskInfoSize + NameLength(); }
};

// Tasks that the recorded events may name: those that lived when recording started, and those created since.
// They are kept outside the ring, which overwrites old events.
struct EventLog {
    RingBuffer* ring;
    std::vector<ListedTask> tasks;
};
static constexpr uint32_t kTableHead = sizeof(uint16_t) + sizeof(uint32_t);
struct EventLogList {
    std::vector<EventLog*> logs;
};

// Only the task that sets up recording uses this list.
static EventLogList* gLogs;

// Guards the variables that follow. Never allocate while holding it: the engine's allocation takes a
// semaphore, which may itself be an event to record.
static pthread_mutex_t gRecorderMutex = PTHREAD_MUTEX_INITIALIZER;
class RecorderLock {
public:
    RecorderLock() { pthread_mutex_lock(&gRecorderMutex); }
    ~RecorderLock() { pthread_mutex_unlock(&gRecorderMutex); }
};
// Not null while gStarted is set: SetCurrentLog stops recording when it gets null, and
// wvEvtLogStart refuses to start without a log. Record's steps rely on this.
static EventLog* gCurrentLog;
static bool gStarted;
static uint32_t gClasses;
static uint32_t gInstrumentedTypes;
// Upper half of the time stamps as the reader knows it from the rollover events so far.
static uint32_t gStampHigh;
static int32_t gTracedTask;  // the task to which the reader will ascribe the next event
std::atomic<uint32_t> gRecordedClasses;

// Must be called under the recorder lock after each change of the values it combines. The result
// is atomic, so it can be read without the lock.
static void PublishClasses()
{
    gRecordedClasses = !gStarted ? 0 : gInstrumentedTypes ? gClasses : gClasses & ~kObjectEvents;
}

struct Piece {
    const void* bytes;
    uint32_t size;
};

// Stores the whole event or nothing. 12 bytes of data need 4 + 2 + 12 = 18 bytes, and the stored
// length is 14, as it doesn't count itself. The caller holds the recorder lock.
static bool Append(uint16_t id, std::initializer_list<Piece> pieces)
{
    uint64_t needed = sizeof(uint32_t) + sizeof id;
    for (const Piece& piece : pieces)
        needed += piece.size;
    RingBuffer* ring = gCurrentLog->ring;
    // The size is compared first, so that an event larger than the whole ring doesn't drop the
    // others in vain.
    if (needed > ring->size || !ring->MakeRoom(uint32_t(needed)))
        return false;
    const uint32_t length = uint32_t(needed) - sizeof length;
    ring->Append(&length, sizeof length);
    ring->Append(&id, sizeof id);
    for (const Piece& piece : pieces)
        if (piece.size)
            ring->Append(piece.bytes, piece.size);
    return true;
}

// Events carry only the lower half of the time. If gStampHigh is 5 and the upper half is now 7,
// two rollover events are written. Call this before appending the event itself, so that they
// precede it.
static uint32_t Stamp()
{
    const uint64_t stamp = fqTimestamp64();
    const uint32_t high = uint32_t(stamp >> 32), low = uint32_t(stamp);
    if (std::exchange(gRolloverFirstRun, 0))
        gStampHigh = high;
    for (; gStampHigh != high; ++gStampHigh)
        Append(kEventRollover, {{&low, sizeof low}});
    return low;
}

// From here on, RecordEvent needs no further switch for events of this task.
static bool AppendSwitch(const Task* task)
{
    const uint32_t words[] = {Stamp(), uint32_t(task->id), uint32_t(task->urgency)};
    gTracedTask = task->id;
    return Append(kEventSwitch, {{words, sizeof words}});
}

// Runs the step if recording is on. A full ring that may not drop events is left to its error handler.
template <class Step> static int32_t Record(Step step)
{
    void (*errorHandler)() = nullptr;
    {
        RecorderLock lock;
        if (!gStarted)
            return -1;
        if (step())
            return 0;
        const RingBufferParams& params = gCurrentLog->ring->params;
        errorHandler = params.options & 1 ? nullptr : params.errorHandler;
    }
    // Called after the lock is released, because wvRBuffErrorHandler takes the same lock and the
    // thread can't take it twice.
    if (errorHandler)
        errorHandler();
    return -1;
}

void RecordEvent(EventId id, std::initializer_list<uint32_t> words)
{
    const Task* self = CurrentTask();
    Record([&] {
        // The event doesn't name its task; the reader ascribes it to the traced one. If task 9
        // records while task 7 is traced, a switch to 9 goes first.
        if (gTracedTask != self->id && !AppendSwitch(self))
            return false;
        const uint32_t stamp = Stamp();
        return Append(id, {{&stamp, sizeof stamp}, {words.begin(), uint32_t(words.size() * sizeof(uint32_t))}});
    });
}

void RecordSwitch()
{
    Record([] { return AppendSwitch(CurrentTask()); });
}

// Returns false if the table is full. It can't grow, because allocating is forbidden here.
static bool ListTask(const ListedTask& task)
{
    std::vector<ListedTask>& tasks = gCurrentLog->tasks;
    RingBuffer& ring = *gCurrentLog->ring;
    const auto listed = std::ranges::find(tasks, task.Id(), &ListedTask::Id);
    const bool isNew = listed == tasks.end();
    // If 100 bytes are reserved and a listed entry grows from 34 to 40 bytes, 106 are needed. A
    // new entry adds its full size.
    const uint32_t before = ring.reserved, needed = before - (isNew ? 0 : listed->Size()) + task.Size();
    if ((isNew && tasks.size() == kMostListedTasks) || needed > ring.size)
        return false;
    // Set before MakeRoom, which measures against it and drops old events until the larger table
    // fits. If that fails, the old value is restored and the table stays as it was.
    ring.reserved = needed;
    if (!ring.MakeRoom(0))
        return ring.reserved = before, false;
    // The table that wvEvtLogStart installs has capacity for kMostListedTasks entries, so
    // push_back doesn't allocate under the lock.
    if (isNew)
        tasks.push_back(task);
    else
        *listed = task;
    return true;
}

// A task that doesn't fit into the table is recorded as an ordinary event instead, which the ring
// may overwrite later.
void RecordTaskInfo(const Task* task)
{
    const ListedTask info(task);
    Record([&] { return ListTask(info) || Append(kEventTaskInfo, {{info.words, kTaskInfoSize}, {info.name, info.NameLength()}}); });
}

// The header holds the stamp, the task and the size of both pieces together. Because the event
// names its task, gTracedTask changes without a switch event.
static int32_t RecordUserEvent(uint16_t id, int32_t task, Piece data, Piece more = {})
{
    return Record([&] {
        const uint32_t header[] = {Stamp(), uint32_t(task), data.size + more.size};
        gTracedTask = task;
        return Append(id, {{header, sizeof header}, data, more});
    });
}

void RecordTaskRenamed(const Task* task)
{
    const uint32_t words[] = {uint32_t(task->id), uint32_t(strlen(task->name))};
    RecordUserEvent(kEventTaskRenamed, taskIdSelf(), {words, sizeof words}, {task->name, words[1]});
}

int32_t evtLogPoint(uint32_t eventNumber, int32_t task, uint32_t size, OrNull<const void*> data)
{
    // The id has 16 bits, so eventNumber must be at most 25535: 40000 + 25535 is 65535.
    return RecordUserEvent(uint16_t(kUserEvents + eventNumber), task, {data, size});
}

int32_t wvLogListCreate()
{
    if (gLogs)
        return -1;
    gLogs = new EventLogList;
    return 0;
}

int32_t wvLogListDelete(EventLogList* list)
{
    if (!list || list != gLogs)
        return -1;
    // Deletes from the newest to the oldest; each call removes one log, so the loop ends.
    while (!list->logs.empty())
        wvLogDelete(list, list->logs.back());
    delete std::exchange(gLogs, nullptr);
    return 0;
}

EventLogList* wvCurrentLogListGet() { return gLogs; }

static void SetCurrentLog(OrNull<EventLog*> log)
{
    RecorderLock lock;
    gCurrentLog = log;
    gStarted &= log != nullptr;
    PublishClasses();
}

EventLog* wvLogCreate(RingBuffer* ring)
{
    if (!gLogs || !ring || int32_t(gLogs->logs.size()) >= wvMaximumLogs)
        return nullptr;
    try {
        // Room is reserved before the log is allocated, so push_back can't throw and leak it. On
        // failure the ring still belongs to the caller.
        gLogs->logs.reserve(size_t(wvMaximumLogs));
        gLogs->logs.push_back(new EventLog{ring, {}});
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    SetCurrentLog(gLogs->logs.back());
    return gLogs->logs.back();
}

int32_t wvLogDelete(EventLogList* list, EventLog* log)
{
    if (!list || list != gLogs || !std::erase(list->logs, log))
        return -1;
    // Recording moves to the newest remaining log, or stops, before the ring is freed. Otherwise
    // another task could still write into freed memory.
    SetCurrentLog(list->logs.empty() ? nullptr : list->logs.back());
    rBuffDestroy(log->ring);
    delete log;
    return 0;
}

EventLog* wvCurrentLogGet() { return gCurrentLog; }
EventLog* wvLogFirstGet(OrNull<EventLogList*> list) { return list && !list->logs.empty() ? list->logs.front() : nullptr; }
int32_t wvLogCountGet(OrNull<EventLogList*> list) { return list ? int32_t(list->logs.size()) : 0; }
RingBuffer* wvLogRingBufferGet(EventLog* log) { return log->ring; }

void wvEvtClassSet(uint32_t classes)
{
    RecorderLock lock;
    gClasses |= classes;
    PublishClasses();
}

void wvEvtClassClear(uint32_t classes)
{
    RecorderLock lock;
    gClasses &= ~classes;
    PublishClasses();
}

uint32_t wvEvtClassGet() { return gClasses; }

int32_t wvObjInst(int32_t objectTypeIndex, OrNull<void*>, bool on)
{
    if (objectTypeIndex < 0 || objectTypeIndex > 31)
        return -1;
    RecorderLock lock;
    // One bit for each type: type 3 is 8. The object passed is ignored, so a type is on or off as
    // a whole.
    const uint32_t type = 1u << objectTypeIndex;
    gInstrumentedTypes = on ? gInstrumentedTypes | type : gInstrumentedTypes & ~type;
    PublishClasses();
    return 0;
}

int32_t wvEvtLogStart()
{
    // Allocated before the locks are taken. After the swap it holds the former table, which is
    // freed after both locks are released, because it was declared before them.
    std::vector<ListedTask> tasks;
    try {
        tasks.reserve(kMostListedTasks);
    } catch (const std::bad_alloc&) {
        return -1;
    }
    KernelLock kernel;  // tasks created from now on are recorded by their own events
    RecorderLock lock;
    if (!gCurrentLog)
        return -1;
    gCurrentLog->tasks.swap(tasks);
    // The minimum keeps size - reserved from wrapping if the ring is smaller than the table's
    // head. Each listed task then adds its own size.
    gCurrentLog->ring->reserved = std::min(kTableHead, gCurrentLog->ring->size);
    ForEachTask([](const Task* task) {
        if (!task->ending)
            (void)ListTask(ListedTask(task));  // a small log may have no room for all tasks
    });
    gTracedTask = 0;
    gStarted = true;
    PublishClasses();
    return 0;
}

void wvEvtLogStop()
{
    RecorderLock lock;
    gStarted = false;
    PublishClasses();
}

void wvRBuffErrorHandler() { wvEvtLogStop(); }

struct MemoryDevice {
    std::string name;
    char* memory;
    uint32_t size;
};
static std::vector<MemoryDevice> gDevices;

// A device "/mem" matches "/mem" and "/mem/log", but not "/memory".
static auto FindDevice(const std::string& path)
{
    return std::find_if(gDevices.begin(), gDevices.end(), [&](const MemoryDevice& device) {
        return path == device.name || path.starts_with(device.name + "/");
    });
}

int32_t memDevCreate(const char* name, char* memoryToKeep, int32_t size)
{
    // This also refuses a name below an existing device, such as "/mem/a" if there is "/mem".
    if (size <= 0 || FindDevice(name) != gDevices.end())
        return -1;
    gDevices.push_back({name, memoryToKeep, uint32_t(size)});
    return 0;
}

int32_t memDevDelete(const char* name)
{
    return std::erase_if(gDevices, [name](const MemoryDevice& device) { return device.name == name; }) ? 0 : -1;
}

// Writes to the file if there is one, otherwise to memory, where room counts the bytes left. A
// piece that doesn't fit into memory isn't written at all.
struct UploadPath {
    FILE* file;
    char* memory;
    uint32_t room;

    bool Write(const void* bytes, uint32_t size)
    {
        if (file)
            return fwrite(bytes, 1, size, file) == size;
        if (size > room)
            return false;
        if (size)
            memcpy(memory, bytes, size);
        memory += size;
        room -= size;
        return true;
    }
};

UploadPath* wvFileUploadPathCreate(const char* fileOrDeviceName, int32_t)
{
    // The path copies the device's address and size, so each new path writes from the beginning of
    // the memory again.
    if (auto device = FindDevice(fileOrDeviceName); device != gDevices.end())
        return new UploadPath{nullptr, device->memory, device->size};
    FILE* file = target::fopen(fileOrDeviceName, "wb");
    return file ? new UploadPath{file, nullptr, 0} : nullptr;
}

// Close the path only after wvUploadStop has returned, since the upload task writes through it.
void wvFileUploadPathClose(UploadPath* path)
{
    if (path->file)
        target::fclose(path->file);
    delete path;
}

static bool UploadTasks(const std::vector<ListedTask>& tasks, UploadPath* path)
{
    if (tasks.empty())
        return true;  // nothing has been recorded
    // Each array begins with a 16-bit id, high byte first. The braces compile only while the ids
    // fit into one byte.
    static constexpr uint8_t kConfiguration[kTableHead] = {0, kEventConfiguration}, kInfo[] = {0, kEventTaskInfo};
    return path->Write(kConfiguration, sizeof kConfiguration) && std::ranges::all_of(tasks, [=](const ListedTask& task) {
               return path->Write(kInfo, sizeof kInfo) && path->Write(task.words, kTaskInfoSize) && path->Write(task.name, task.NameLength());
           });
}

static bool Upload(const EventLog* log, UploadPath* path)
{
    static constexpr uint8_t kRollover[] = {0, kEventRollover, 0, 0, 0, 0};
    const RingBuffer& ring = *log->ring;
    bool complete = UploadTasks(log->tasks, path);
    // One replacement for each lost rollover, ahead of the events that remain; without them the
    // reader would compute times that are too early.
    for (uint32_t i = 0; i < ring.lostRollovers; ++i)
        complete = complete && path->Write(kRollover, sizeof kRollover);
    std::vector<uint8_t> event;
    // The length field is skipped and not uploaded: an event of length 14 moves the offset by 18.
    for (uint32_t offset = 0; complete && offset < ring.used; offset += sizeof(uint32_t) + event.size()) {
        event.resize(ring.LengthAt(offset));
        ring.Copy(offset + sizeof(uint32_t), event.data(), event.size());
        complete = path->Write(event.data(), event.size());
    }
    return complete;
}

struct UploadTask {
    SEM_ID done = semBCreate(kSemQueueFifo, kSemEmpty);
    bool complete = false;
};
static int32_t gUploadStack = 5000, gUploadPriority = 100;

void wvUploadTaskConfig(int32_t stackSize, TaskPriority priority)
{
    gUploadStack = stackSize;
    gUploadPriority = priority;
}

UploadTask* wvUploadStart(EventLog* log, UploadPath* path, int32_t)
{
    auto* upload = new UploadTask;
    // The task uses copies of these pointers, so the log, the path and the upload must last until
    // it gives the semaphore.
    const int32_t task = taskSpawn("tWvUpload", gUploadPriority, 0, gUploadStack, [=] {
        upload->complete = Upload(log, path);
        return semGive(upload->done);
    });
    if (task > 0)
        return upload;
    semDelete(upload->done);
    delete upload;
    return nullptr;
}

// Frees the upload, so call it exactly once for each one. The result is read only after the
// semaphore is taken, when the task has stored it.
int32_t wvUploadStop(UploadTask* upload)
{
    semTake(upload->done, kWaitForever);
    const bool complete = upload->complete;
    semDelete(upload->done);
    delete upload;
    return complete ? 0 : -1;
}

int32_t isrInfoGet(int32_t, IsrInfo*) { return -1; }
