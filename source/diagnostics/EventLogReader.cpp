#include "diagnostics/EventLogReader.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/EventLogDecoder.h"
#include "diagnostics/EventLoggingState.h"
#include "platform/EventLog.h"

static std::optional<EventLogDecoder> gLog;  // the log being read

static void Upload(EventLog* log, UploadPath* path)
{
    UploadTask* task = wvUploadStart(log, path, 0);
    if (!task)
        DBG_REPORT(kDWarn, "Tracetool Parser: Failure to create upload task");
    else if (wvUploadStop(task))
        DBG_REPORT(kDWarn, "Tracetool Parser: Error sending data to host");
}

static void UploadTo(const char* device)
{
    UploadPath* path = wvFileUploadPathCreate((std::string(device) + "/0").c_str(), 0);
    if (!path) {
        DBG_REPORT(kDWarn, "Tracetool Parser: Failure to create SV upload path");
        return;
    }
    wvUploadTaskConfig(5000, 100);
    if (wvLogCountGet(wvCurrentLogListGet()) > 1)
        DBG_REPORT(kDWarn, "Tracetool Parser: receiving multiple logs!");
    Upload(wvCurrentLogGet(), path);
    wvFileUploadPathClose(path);
}

static MgErr Load()
{
    static constexpr char kDevice[] = "/tmpram/ttlog";
    EventLog* log = wvCurrentLogGet();
    if (!log || !wvLogRingBufferGet(log)) {
        DBG_REPORT(kDWarn, "Tracetool Parser: Null Ring Buffer!");
        return kNotFoundErr;
    }
    std::vector<uint8_t> bytes(EventLogCapacity() + 4096);
    if (memDevCreate(kDevice, reinterpret_cast<char*>(bytes.data()), int32_t(bytes.size())))
        DBG_REPORT(kDWarn, "Tracetool Parser: Error creating RAM disk");
    const MgErr err = CodeOf([&] { return UploadTo(kDevice), kNoErr; });
    memDevDelete(kDevice);  // in any case: it writes to these bytes
    if (err)
        return err;
    gLog.emplace(std::move(bytes), EventLogFirstHighWord());
    return kNoErr;
}

static std::optional<TraceEntry> NextEntry(bool restart)
{
    EventLoggingLock lock;
    if (!lock || EventLoggingIsOn())
        return {};
    if (restart)
        gLog.reset();
    std::optional<TraceEntry> entry;
    MgErr err = CodeOf([&entry] {
        MgErr err = gLog ? kNoErr : Load();
        if (!err)
            entry = gLog->Next();
        return err;
    });
    if (err == kMemErr)
        DBG_REPORT(kDWarn, "Tracetool parser: Out of memory - Unable to create parsing buffer");
    if (!entry)
        gLog.reset();
    return entry;
}

// -- Results for the caller

template <class T> static void Put(T* out, T value)
{
    if (out)
        *out = value;
}

static void PutData(OrNull<Int32ArrayHandle> data, const std::vector<uint32_t>& words)
{
    uint32_t count = uint32_t(words.size()) + 1, size = (count + 1) * sizeof(int32_t);
    if (!data || (DSGetHandleSize(data) < size && DSSetHandleSize(data, size)))
        return;
    (*data)->count = int32_t(count);
    std::copy(words.begin(), words.end(), (*data)->elements);
    (*data)->elements[count - 1] = 0;
}

int32_t EventLoggingEnumLogEntry(Bool32 restart, OrNull<uint32_t*> eventId, OrNull<uint32_t*> timeHigh, OrNull<uint32_t*> timeLow,
                                 OrNull<int32_t*> threadIndex, OrNull<uint32_t*> dataWords, OrNull<Int32ArrayHandle> data)
{
    std::optional<TraceEntry> entry = NextEntry(restart != 0);
    if (entry)
        PutData(data, entry->data);
    else if (data && DSGetHandleSize(data) >= sizeof(int32_t))
        (*data)->count = 0;
    TraceEntry shown = entry ? std::move(*entry) : TraceEntry{};
    Put(eventId, shown.eventId);
    Put(timeHigh, uint32_t(shown.time >> 32));
    Put(timeLow, uint32_t(shown.time));
    Put(threadIndex, shown.threadIndex);
    Put(dataWords, uint32_t(shown.data.size()));
    return shown.eventId != 0;
}
