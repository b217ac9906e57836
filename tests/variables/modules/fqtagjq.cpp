// Stands in for the module that carries variables over the network. It keeps a value and a time for each address, reports each new value
// to the connections on its own thread, and moves values to and from FIFOs. Functions that begin with "Tagger" are for tests.
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "types/core/variants/JqVariantInterface.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/realtime/RTShared.h"
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <thread>

using namespace fq::variable;

// These are missing in programs without variables that use FIFOs.
extern "C" __attribute__((weak)) decltype(SharedVariableRTSharedGetDataPtr) SharedVariableRTSharedGetDataPtr;
extern "C" __attribute__((weak)) decltype(SharedVariableRTSharedConvertAndGetDataPtr) SharedVariableRTSharedConvertAndGetDataPtr;

namespace {

constexpr int32_t kUnknownErr = -1000, kPeerGoneErr = -1001;
enum Mode : uint32_t { kReads = 1, kWrites = 2 };

struct Value {
    std::shared_ptr<JqVariant> variant;
    ATime128 time;
};

struct Item {
    Value value;
    uint32_t version = 0;  // 0 if nothing has been written yet
    bool isGone = false;
};

struct Connection {
    std::string address;
    uint32_t mode = 0, occurrences[2] = {};  // set for new values, and when there is room
    uint32_t bufferSize = 1, seen = 0;
    std::deque<Value> buffer;
    bool isConnected = false, hasTimestamps = false;
};

using ReadFifo = MgErr (*)(void* fifo, void* buffer, int32_t* bytes, int32_t timeout, int32_t* state, uint32_t*, void*);
using WriteFifo = MgErr (*)(void* fifo, const void* data, int32_t bytes, int32_t timeout, int32_t* state, uint32_t*, void*, ATime128* time);

struct Subscription {
    std::string address;
    void* fifo;
    std::shared_ptr<JqVariant> buffer;
    bool toFifo;
    uint32_t seen;
    ReadFifo read;
    WriteFifo write;
};

std::recursive_mutex gLock;
std::map<std::string, Item> gItems;
std::map<uint32_t, Connection> gConnections;
std::map<uint32_t, Subscription> gSubscriptions;
std::map<std::string, int32_t> gAnswers;
std::string gCalls;
uint32_t gNext = 1;
bool gHoldsConnections = false;

std::shared_ptr<JqVariant> Keep(JqVariant* variant)
{
    return {variant, [](JqVariant* kept) { kept ? kept->Release() : 0; }};
}

ATime128 Now()
{
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const uint64_t milliseconds = uint64_t(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
    return k1970Time + ATime128::FromParts(int64_t(milliseconds / 1000), (milliseconds % 1000 << 32) / 1000 << 32);
}

// -- The thread

class Worker {
public:
    ~Worker()
    {
        {
            const std::lock_guard hold(gLock);
            m_ends = true;
        }
        m_changed.notify_all();
        if (m_thread.joinable())
            m_thread.join();
    }
    // Reports news to a connection. Call with the lock held.
    void Tell(uint32_t connection, Mode mode)
    {
        m_news.insert({connection, mode});
        Wake();
    }
    void Wake()
    {
        if (!m_thread.joinable())
            m_thread = std::thread([this] { Run(); });
        m_changed.notify_all();
    }

private:
    void Run()
    {
        std::unique_lock hold(gLock);
        while (!m_ends) {
            for (const auto& [connection, mode] : std::exchange(m_news, {}))
                if (const auto found = gConnections.find(connection); found != gConnections.end())
                    if (const uint32_t occurrence = found->second.occurrences[mode - 1])
                        (void)Occur(occurrence);
            MoveFifos();
            m_changed.wait_for(hold, std::chrono::milliseconds(gSubscriptions.empty() ? 1000 : 2), [this] { return m_ends || !m_news.empty(); });
        }
    }
    void MoveFifos();

    std::condition_variable_any m_changed;
    std::set<std::pair<uint32_t, Mode>> m_news;
    bool m_ends = false;
    std::thread m_thread;
} gWorker;

void Publish(const std::string& address, const JqVariant* value, const ATime128& time)
{
    JqVariant* copy = nullptr;
    if (JqVariantCopy(value, &copy))
        return;
    Item& item = gItems[address];
    item.value = {Keep(copy), time};
    item.version++;
    for (auto& [number, connection] : gConnections)
        if (connection.address == address && connection.mode & kReads) {
            if (connection.bufferSize > 1)
                connection.buffer.push_back(item.value);
            if (connection.buffer.size() > connection.bufferSize)
                connection.buffer.pop_front();
            if (connection.isConnected)
                gWorker.Tell(number, kReads);
        }
    gWorker.Wake();
}

void Worker::MoveFifos()
{
    for (auto& [number, subscription] : gSubscriptions) {
        int32_t state = 0;
        uint32_t unused = 0, bytes = 0, elementSize = 0;
        void* data = nullptr;
        if (subscription.toFifo) {
            Item& item = gItems[subscription.address];
            if (item.version == subscription.seen)
                continue;
            subscription.seen = item.version;
            if (!SharedVariableRTSharedConvertAndGetDataPtr(subscription.buffer.get(), item.value.variant.get(), &data, &bytes))
                (void)subscription.write(subscription.fifo, data, int32_t(bytes), 0, &state, &unused, nullptr, &item.value.time);
        } else {
            void* start = nullptr;
            data = SharedVariableRTSharedGetDataPtr(subscription.buffer.get(), &bytes, &elementSize, &start);
            int32_t moved = int32_t(bytes);
            if (data && !subscription.read(subscription.fifo, data, &moved, 0, &state, &unused, nullptr) && !state)
                Publish(subscription.address, subscription.buffer.get(), Now());
        }
    }
}

// -- Calls

// Returns whether a test has set an answer, which replaces the work of this call.
bool IsAnswered(const char* entry, int32_t* code)
{
    const auto answer = gAnswers.find(entry);
    if (answer == gAnswers.end())
        return false;
    *code = answer->second;
    gAnswers.erase(answer);
    return true;
}

template <class Work> int32_t With(const char* entry, uint32_t number, Work work)
{
    const std::lock_guard hold(gLock);
    int32_t code = 0;
    if (IsAnswered(entry, &code))
        return code;
    const auto found = gConnections.find(number);
    return found == gConnections.end() ? kUnknownErr : work(found->second);
}

// While the peer is gone, no connection can be made.
void Connect(uint32_t number, Connection& connection)
{
    if (gHoldsConnections || gItems[connection.address].isGone)
        return;
    connection.isConnected = true;
    for (const Mode mode : {kReads, kWrites})
        gWorker.Tell(number, mode);
}

}  // namespace

// -- For tests

extern "C" {

void TaggerHold(int32_t holds)  // while it is on, no connection is made
{
    const std::lock_guard hold(gLock);
    gHoldsConnections = holds;
    for (auto& [number, connection] : gConnections)
        if (!connection.isConnected)
            Connect(number, connection);
}
void TaggerPut(const char* address, double number)  // as if another machine wrote the value
{
    const std::lock_guard hold(gLock);
    const std::shared_ptr<JqVariant> value = Keep(new JqVariant);
    (void)JqVariantSetDBL(value.get(), number);
    Publish(address, value.get(), Now());
}
void TaggerLose(const char* address)  // from now on, the peer is gone
{
    const std::lock_guard hold(gLock);
    gItems[address].isGone = true;
    for (auto& [number, connection] : gConnections)
        if (connection.address == address) {
            connection.isConnected = false;
            gWorker.Tell(number, kReads);
        }
}
void TaggerReturn(const char* address)  // the peer is there again
{
    const std::lock_guard hold(gLock);
    gItems[address].isGone = false;
    for (auto& [number, connection] : gConnections)
        if (connection.address == address && !connection.isConnected)
            Connect(number, connection);
}
void TaggerAnswer(const char* entry, int32_t code)  // the next call of this entry returns the code
{
    const std::lock_guard hold(gLock);
    gAnswers[entry] = code;
}
void TaggerCalls(char* text, uint32_t room)  // the calls since the last time, one in each line
{
    const std::lock_guard hold(gLock);
    std::strncpy(text, gCalls.c_str(), room - 1);
    text[room - 1] = 0;
    gCalls.clear();
}
void TaggerConnections(uint32_t* count)
{
    const std::lock_guard hold(gLock);
    *count = uint32_t(gConnections.size());
}

// -- For the engine

// A folder exists only if a variable lies below it. Items whose names begin with "?" have an unknown kind.
int32_t fq_tagger_jq_ListChildren(const char* address, PubSubItems** items, ErrorIOClust* error)
{
    const std::lock_guard hold(gLock);
    if (IsAnswered("list", &error->code) && error->code < 0) {
        error->status = 1;
        return 0;
    }
    const std::string above = std::string(address) + "\\";
    std::map<std::string, uint8_t> names;
    for (const auto& [path, item] : gItems) {
        if (!path.starts_with(above))
            continue;
        const size_t end = path.find('\\', above.size());
        const std::string name = path.substr(above.size(), end - above.size());
        const bool isProcess = std::ranges::count(above, '\\') == 3;
        names[name] = name[0] == '?' ? 5 : end == path.npos ? PubSubItem::kVariable : isProcess ? PubSubItem::kProcess : PubSubItem::kFolder;
    }
    const MgErr err = DSSetHandleSize(items, uint32_t(offsetof(PubSubItems, items) + names.size() * sizeof(PubSubItem)));
    if (err)
        return err;
    for (const auto& [name, kind] : names) {
        LStrHandle text = NewHandleOf<LStr>();
        if (text && !SetLStrHandleText(&text, name.data(), int32_t(name.size())))
            (*items)->items[(*items)->count++] = {kind, text};
    }
    return error->code;  // a warning, if any
}

void fq_tagger_jq_fpb_Initialize() {}
void fq_tagger_jq_fpb_Finalize() {}
void fq_tagger_jq_fpb_Connect() {}
void fq_tagger_jq_fpb_Write() {}
void fq_tagger_jq_fpb_Disconnect() {}

int32_t fq_tagger_jq_Connect3(const char* address, uint8_t option1, uint32_t accessMode, int32_t, int32_t parameterB, uint8_t, uint32_t readOccurrence,
                              uint32_t writeOccurrence, uint8_t, uint32_t* connection, uint32_t* errorStatus)
{
    const std::lock_guard hold(gLock);
    gCalls += "connect " + std::string(address) + " " + std::to_string(accessMode) + "\n";
    int32_t code = 0;
    if (IsAnswered("connect", &code) && code < 0) {
        *errorStatus = 1;
        return code;
    }
    *connection = gNext++;
    Connection& made = gConnections[*connection];
    made.address = address;
    made.mode = accessMode;
    made.occurrences[0] = readOccurrence;
    made.occurrences[1] = writeOccurrence;
    made.bufferSize = uint32_t(std::max(parameterB, 1));
    made.hasTimestamps = option1;
    Connect(*connection, made);
    return code;
}
int32_t fq_tagger_jq_Disconnect2(uint32_t connection)
{
    return With("disconnect", connection, [&](Connection&) {
        const auto ended = gConnections.extract(connection);  // the connection ends even if recording the call fails
        gCalls += "disconnect " + ended.mapped().address + "\n";
        return 0;
    });
}
int32_t fq_tagger_jq_Read3(uint32_t connection, JqVariant* value, uint64_t*, ATime128* time, int32_t* errorStatus, uint8_t* waitFlag)
{
    const int32_t code = With("read", connection, [&](Connection& reader) {
        Item& item = gItems[reader.address];
        if (item.isGone)
            return kPeerGoneErr;
        const bool hasNoNews = reader.bufferSize > 1 ? reader.buffer.empty() : reader.seen == item.version;
        *waitFlag = *waitFlag && hasNoNews;  // a read that doesn't wait takes the value that is there
        reader.seen = item.version;
        const Value next = reader.buffer.empty() ? item.value : reader.buffer.front();
        *time = reader.hasTimestamps ? next.time : ATime128();
        const int32_t err = next.variant ? value->SetFlexData(next.variant.get()) : 0;
        if (!err && !reader.buffer.empty())
            reader.buffer.pop_front();
        return err;
    });
    *errorStatus = code != 0;
    return code;
}
int32_t fq_tagger_jq_Write2(uint32_t connection, const JqVariant* value, int32_t* errorStatus)
{
    const int32_t code = With("write", connection, [&](Connection& writer) {
        if (!(writer.mode & kWrites) || gItems[writer.address].isGone)
            return kPeerGoneErr;
        Publish(writer.address, value, Now());
        gWorker.Tell(connection, kWrites);
        return 0;
    });
    *errorStatus = code < 0;
    return code;
}
int32_t fq_tagger_jq_ChangeConnectionReadWriteMode(uint32_t connection, uint32_t accessMode)
{
    return With("mode", connection, [&](Connection& changed) {
        gCalls += "mode " + std::to_string(accessMode) + "\n";
        changed.mode = accessMode;
        changed.isConnected = false;
        Connect(connection, changed);
        return 0;
    });
}
int32_t fq_tagger_jq_GetBufferStats(uint32_t connection, uint32_t, uint32_t* waiting, uint32_t*, uint32_t*, uint32_t*)
{
    return With("stats", connection, [&](Connection& reader) { return *waiting = uint32_t(reader.buffer.size()), 0; });
}
int32_t fq_tagger_jq_IsConnectionSuccessful(uint32_t connection, uint8_t* successful)
{
    return With("successful", connection, [&](Connection& asked) { return *successful = asked.isConnected, 0; });
}
int32_t fq_tagger_jq_CurrentlyConnected(uint32_t connection, uint8_t* connected)
{
    return With("connected", connection, [&](Connection& asked) { return *connected = asked.isConnected, 0; });
}
int32_t fq_tagger_jq_GetCurrentErrorStatus(uint32_t connection, PubSubErrors** errors)
{
    return With("errors", connection, [&](Connection& asked) {
        if (gItems[asked.address].isGone)
            (*errors)->entries[(*errors)->count++] = {1, kPeerGoneErr};
        return 0;
    });
}
int32_t fq_tagger_jq_ChangeConnectionTimestampMode(uint32_t connection, int32_t on)
{
    return With("timestamps", connection, [&](Connection& changed) { return changed.hasTimestamps = on, 0; });
}
int32_t fq_tagger_jq_GetQuality(uint32_t connection, uint64_t* quality, int32_t* detail)
{
    return With("quality", connection, [&](Connection& asked) {
        *quality = gItems[asked.address].isGone ? 1ull << 63 : 0;
        *detail = gItems[asked.address].isGone ? kPeerGoneErr : 0;
        return 0;
    });
}

// In this module, the bytes are the first letter of the type.
int32_t fq_tagger_jq_SerializedVarDataToJqVariant(const void* bytes, uint32_t size, JqVariant* value)
{
    const char letter = size == 1 ? *static_cast<const char*>(bytes) : 0;
    return letter == 'D' ? JqVariantSetDBL(value, 0) : letter == 'I' ? JqVariantSetI32(value, 0) : kUnknownErr;
}

int32_t netvar_subscribe3(const char* address, void* fifo, JqVariant* defaultValue, uint32_t, uint32_t, uint32_t, uint8_t reads, uint8_t, uint32_t, int32_t,
                          int32_t, uint32_t*, uint32_t, const void* readFifo, const void* writeFifo, int32_t (*)(uint32_t), uint32_t* subscription)
{
    const std::lock_guard hold(gLock);
    int32_t code = 0;
    if (IsAnswered("subscribe", &code))
        return code;
    *subscription = gNext++;
    gSubscriptions[*subscription] = {address, fifo, Keep(defaultValue), reads != 0, 0, ReadFifo(readFifo), WriteFifo(writeFifo)};
    gWorker.Wake();
    (void)IsAnswered("subscribed", &code);
    return code;
}
void TaggerCountSubscriptions(int32_t* count)
{
    const std::lock_guard hold(gLock);
    *count = int32_t(gSubscriptions.size());
}
int32_t netvar_unsubscribe(uint32_t subscription)
{
    const std::lock_guard hold(gLock);
    return gSubscriptions.erase(subscription) ? 0 : kUnknownErr;
}

// The engine finds the functions by name, so this checks that their types are those in the engine's table.
[[maybe_unused]] constexpr PubSubEntries kEntries = {
    fq_tagger_jq_ListChildren,
    {},
    fq_tagger_jq_Connect3,
    fq_tagger_jq_Disconnect2,
    fq_tagger_jq_Read3,
    fq_tagger_jq_Write2,
    fq_tagger_jq_ChangeConnectionReadWriteMode,
    fq_tagger_jq_GetBufferStats,
    fq_tagger_jq_IsConnectionSuccessful,
    fq_tagger_jq_CurrentlyConnected,
    fq_tagger_jq_GetCurrentErrorStatus,
    fq_tagger_jq_ChangeConnectionTimestampMode,
    fq_tagger_jq_SerializedVarDataToJqVariant,
    netvar_subscribe3,
    netvar_unsubscribe,
    fq_tagger_jq_GetQuality,
};

}  // extern "C"
