// Stands in for the module for network streams: it connects end points of one engine. The engine's converters turn elements into bytes
// and back, and callbacks come from the module's own thread.
#include "variables/streams/DataConverters.h"
#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

using namespace fq;
using namespace fq::nwstreams;
using Callback = void (*)(uint32_t);

namespace {

// The positive codes go with *wouldBlock = 1 and mean that the call may be tried again; the
// negative ones go with 0.
constexpr int32_t kEmpty = 314000, kFull = 314001, kUnknown = -314220, kPeerGone = -314340;

class Element final : public IElement {
public:
    uint32_t size() const override { return uint32_t(m_bytes.size()); }
    MgErr setSize(uint32_t size, bool) override { return m_bytes.resize(size), 0; }
    uint8_t* bytes() override { return m_bytes.data(); }
    const uint8_t* bytes() const override { return m_bytes.data(); }

private:
    std::vector<uint8_t> m_bytes;
};

// Gives a converter one element at a time to fill. Until commit() is called, the element isn't in
// the queue, so a failed conversion can simply be dropped.
class Output final : public IOutputIterator {
public:
    explicit Output(std::deque<Element>* elements) : m_elements(elements) {}
    IElement& element() override { return m_next; }
    void commit() override
    {
        m_elements->push_back(std::move(m_next));
        m_next = {};
    }

private:
    std::deque<Element>* m_elements;
    Element m_next;
};

// Reads the queue in place and removes nothing, so a converter can rewind() and go over the
// elements twice. next() doesn't compare m_at with m_count: callers must stop after count()
// elements.
class Input final : public IInputIterator {
public:
    Input(const std::deque<Element>& elements, uint32_t count) : m_elements(elements), m_count(count) {}
    const IElement& next() override { return m_elements[m_at++]; }
    void rewind() override { m_at = 0; }
    uint32_t count() override { return m_count; }

private:
    const std::deque<Element>& m_elements;
    uint32_t m_count, m_at = 0;
};

// One side of a stream. Written values wait in the elements of the reading side, and that side's
// room limits them. peer is 0 until the link is made, and wasLinked stays set after the peer is
// removed, which tells a lost peer from one that hasn't come yet.
struct EndPoint {
    std::u16string name;
    uint32_t room = 0;
    std::vector<uint8_t> type;
    bool isWriter = false, wasLinked = false;
    Callback mayMove = nullptr, linked = nullptr;
    IDataConverter* converter = nullptr;
    uint32_t peer = 0;
    std::deque<Element> elements;  // elements that wait for a reader

    ~EndPoint()
    {
        if (converter)
            converter->release();
    }
};

// Runs callbacks on its own thread in the order in which they were posted. Post() may be used
// while gLock is held: it takes m_lock for a moment, and Run() gives m_lock up before it calls
// out, so a callback can enter the functions below and wait for gLock without a deadlock.
class Caller {
public:
    ~Caller() { Stop(); }
    void Start()
    {
        m_ends = false;
        m_thread = std::thread([this] { Run(); });
    }
    // Can be called twice, as by the module's shutdown and then by the destructor. A callback must
    // not call it, since the thread would join itself.
    void Stop()
    {
        {
            const std::lock_guard hold(m_lock);
            m_ends = true;
        }
        m_changed.notify_all();
        if (m_thread.joinable())
            m_thread.join();
    }
    void Post(Callback callback, uint32_t refnum)
    {
        {
            const std::lock_guard hold(m_lock);
            m_calls.push_back({callback, refnum});
        }
        m_changed.notify_all();
    }

private:
    void Run()
    {
        std::unique_lock hold(m_lock);
        // Waits first and then looks at m_ends, so calls that are still queued when Stop() sets it
        // are not made before the thread ends.
        while (m_changed.wait(hold, [this] { return m_ends || !m_calls.empty(); }), !m_ends) {
            const auto [callback, refnum] = m_calls.front();
            m_calls.pop_front();
            hold.unlock();
            callback(refnum);
            hold.lock();
        }
    }

    std::mutex m_lock;
    std::condition_variable m_changed;
    std::deque<std::pair<Callback, uint32_t>> m_calls;
    bool m_ends = false;
    std::thread m_thread;
};

// Not recursive: the work given to With() must use gEndPoints directly and not call a function
// that locks.
std::mutex gLock;
std::map<uint32_t, EndPoint> gEndPoints;
// Starts at 1, since 0 stands for no end point in peer and in what Find() returns.
uint32_t gNext = 1;
uint8_t gFormat = 1;
IDataConverterFactory* gFactory;
Caller gCaller;

// Calls work(end point) while holding the lock. If there is no such end point, sets *status.
void With(uint32_t refnum, int32_t* status, const std::function<void(EndPoint&)>& work)
{
    const std::lock_guard hold(gLock);
    const auto found = gEndPoints.find(refnum);
    if (found == gEndPoints.end())
        *status = kUnknown;
    else
        work(found->second);
}

void Create(bool isWriter, const char16_t* name, uint32_t room, const hyx::BufferWrapper* type, Callback mayMove, Callback linked, uint32_t* refnum, int32_t* status)
{
    const std::lock_guard hold(gLock);
    // The entry is made first and filled in place, because the converter's address goes straight
    // into it. If a step fails, the entry is erased again and gNext stays, so the number is free
    // for the next attempt.
    EndPoint& made = gEndPoints[gNext];
    try {
        made.name = name;
        made.room = room;
        made.type.assign(type->data, type->data + type->size);
        made.isWriter = isWriter;
        made.mayMove = mayMove;
        made.linked = linked;
        *status = gFactory->getConverter(gFormat, *type, &made.converter);
    } catch (...) {  // memory was short
        gEndPoints.erase(gNext);
        throw;
    }
    if (*status)
        gEndPoints.erase(gNext);
    else
        *refnum = gNext++;
}

// The caller must hold gLock. If two end points share a name, the one with the lower number is
// found, as the map is sorted by number.
uint32_t Find(const std::u16string& name)
{
    for (const auto& [refnum, endPoint] : gEndPoints)
        if (endPoint.name == name)
            return refnum;
    return 0;
}

// Converts values straight into the queue of the peer. Without a peer, the outcome depends on the
// past: a writer that was never linked gets kFull and may wait, one whose peer was removed gets
// kPeerGone. The peer's mayMove callback is posted even if the conversion fails.
void Write(uint32_t refnum, int32_t* status, uint8_t* wouldBlock, const std::function<MgErr(IDataConverter*, IOutputIterator&)>& convert)
{
    *wouldBlock = 0;
    With(refnum, status, [&](EndPoint& writer) {
        const auto peer = gEndPoints.find(writer.peer);
        if (writer.wasLinked && peer == gEndPoints.end())
            *status = kPeerGone;
        else if (peer == gEndPoints.end() || peer->second.elements.size() >= peer->second.room) {
            *wouldBlock = 1;
            *status = kFull;
        } else {
            Output out(&peer->second.elements);
            *status = convert(writer.converter, out);
            gCaller.Post(peer->second.mayMove, writer.peer);
        }
    });
}

// Takes count elements or none: with 3 waiting and a count of 5, the result is kEmpty and the 3
// stay. Elements that a removed writer left behind can still be read; kPeerGone comes when fewer
// than count remain.
void Read(uint32_t refnum, uint32_t count, int32_t* status, uint8_t* wouldBlock, const std::function<MgErr(IDataConverter*, IInputIterator&)>& convert)
{
    *wouldBlock = 0;
    With(refnum, status, [&](EndPoint& reader) {
        const bool isAlone = !gEndPoints.contains(reader.peer);
        // -1 asks for everything that waits: with 3 elements, count becomes 3.
        if (count == uint32_t(-1))
            count = std::max<uint32_t>(1, reader.elements.size());
        if (reader.elements.empty() || reader.elements.size() < count) {
            *wouldBlock = !(reader.wasLinked && isAlone);
            *status = *wouldBlock ? kEmpty : kPeerGone;
            return;
        }
        Input in(reader.elements, count);
        *status = convert(reader.converter, in);
        // Not before the conversion, as Input refers to the elements in the queue. They go even if
        // the converter returns an error.
        reader.elements.erase(reader.elements.begin(), reader.elements.begin() + count);
        if (!isAlone)
            gCaller.Post(gEndPoints[reader.peer].mayMove, reader.peer);
    });
}

}  // namespace

extern "C" {

void StreamsUseFormat(uint8_t format) { gFormat = format; }
void StreamsCountEndPoints(uint32_t* count)
{
    const std::lock_guard hold(gLock);
    *count = uint32_t(gEndPoints.size());
}
void StreamsSpoil(uint8_t byte)  // plays a peer that sends nonsense
{
    for (auto& [refnum, endPoint] : gEndPoints)
        for (Element& element : endPoint.elements)
            std::memset(element.bytes(), byte, element.size());
}

void StreamsSpoilFirstSize(uint8_t byte)  // the size of the arrays in flex data, which follows their length
{
    // Writes bytes 4 to 7 without a look at size(), so the waiting elements must have at least 8
    // bytes.
    for (auto& [refnum, endPoint] : gEndPoints)
        for (Element& element : endPoint.elements)
            std::memset(element.bytes() + 4, byte, 4);
}

void fq_nwstreams_initStreamManager(int32_t*, IDataConverterFactory* factory)
{
    gFactory = factory;
    gCaller.Start();
}
void fq_nwstreams_uninitStreamManager(int32_t*)
{
    // The thread is joined first, so no callback runs while the end points and their converters go
    // away.
    gCaller.Stop();
    gEndPoints.clear();
}
void fq_nwstreams_createRemoteWriterStream(const char16_t* name, uint32_t room, const hyx::BufferWrapper* type, Callback mayMove, Callback linked,
                                           uint32_t* refnum, int32_t* status)
{
    Create(true, name, room, type, mayMove, linked, refnum, status);
}
void fq_nwstreams_createRemoteReaderStream(const char16_t* name, uint32_t room, const hyx::BufferWrapper* type, Callback mayMove, Callback linked,
                                           uint32_t* refnum, int32_t* status)
{
    Create(false, name, room, type, mayMove, linked, refnum, status);
}
void fq_nwstreams_linkStream(const char16_t* first, const char16_t* second, int32_t* status)
{
    const std::lock_guard hold(gLock);
    const uint32_t a = Find(first), b = Find(second);
    if (!a || !b) {
        *status = kUnknown;
        return;
    }
    for (const auto& [own, peer] : {std::pair(a, b), std::pair(b, a)}) {
        gEndPoints[own].peer = peer;
        gEndPoints[own].wasLinked = true;
        gCaller.Post(gEndPoints[own].linked, own);
    }
}
void fq_nwstreams_isStreamLinked(uint32_t refnum, uint8_t* linked, int32_t* status)
{
    With(refnum, status, [&](EndPoint& endPoint) { *linked = gEndPoints.contains(endPoint.peer); });
}
void fq_nwstreams_linkTimedOutStream(uint32_t, int32_t*) {}
void fq_nwstreams_activateStream(uint32_t refnum, int32_t* status) { With(refnum, status, [](EndPoint&) {}); }
void fq_nwstreams_removeStream(uint32_t refnum, int32_t* status)
{
    const std::lock_guard hold(gLock);
    const auto found = gEndPoints.find(refnum);
    if (found == gEndPoints.end()) {
        *status = kUnknown;
        return;
    }
    const uint32_t peer = found->second.peer;
    gEndPoints.erase(found);
    // After a linked end point is removed, its number isn't given back here, as the peer still
    // stores it. Otherwise gNext falls over the free numbers at the end: if 1 is in use and 2 was
    // removed before 3, removing 3 takes gNext from 4 to 2.
    while (gNext > 1 && !gEndPoints.contains(gNext - 1) && !peer)
        gNext--;  // the number can be used again
    // Wakes the other side, whose next call may now end with kPeerGone instead of waiting.
    if (gEndPoints.contains(peer))
        gCaller.Post(gEndPoints[peer].mayMove, peer);
}
void fq_nwstreams_getStreamRefnum(const char16_t* name, uint32_t* refnum, int32_t* status)
{
    const std::lock_guard hold(gLock);
    *refnum = Find(name);
    if (!*refnum)
        *status = kUnknown;
}
void fq_nwstreams_readStream(uint32_t refnum, void* data, int32_t* status, uint8_t* wouldBlock)
{
    Read(refnum, 1, status, wouldBlock, [&](IDataConverter* converter, IInputIterator& in) { return converter->convertToNative(in.next(), data); });
}
void fq_nwstreams_writeStream(uint32_t refnum, const void* data, int32_t* status, uint8_t* wouldBlock)
{
    Write(refnum, status, wouldBlock, [&](IDataConverter* converter, IOutputIterator& out) {
        const MgErr err = converter->convertToNetwork(data, out.element());
        if (!err)
            out.commit();
        return err;
    });
}
void fq_nwstreams_multiReadStream(uint32_t refnum, uint32_t count, void* array, int32_t* status, uint8_t* wouldBlock)
{
    Read(refnum, count, status, wouldBlock, [&](IDataConverter* converter, IInputIterator& in) { return converter->convertMultipleToNative(in, array); });
}
void fq_nwstreams_multiWriteStream(uint32_t refnum, uint32_t count, const void* array, int32_t* status, uint8_t* wouldBlock)
{
    Write(refnum, status, wouldBlock, [&](IDataConverter* converter, IOutputIterator& out) { return converter->convertMultipleToNetwork(count, array, out); });
}
void fq_nwstreams_clearStream() {}
void fq_nwstreams_getBufferInfo(uint32_t refnum, uint32_t* size, uint32_t* toRead, uint32_t* third, uint32_t* toWrite, int32_t* status)
{
    With(refnum, status, [&](EndPoint& endPoint) {
        const uint32_t used = uint32_t(endPoint.elements.size());
        // Each result is optional. With a room of 10 and 3 waiting elements, they are 10, 3, 0 and
        // 7.
        for (const auto& [out, value] : {std::pair(size, endPoint.room), std::pair(toRead, used), std::pair(third, 0u), std::pair(toWrite, endPoint.room - used)})
            if (out)
                *out = value;
    });
}
// Looks at the peer's queue: with a room of 10 and 4 waiting elements there, the results are 10
// and 6; without a peer, both are 0.
void fq_nwstreams_getRemoteBufferInfo(uint32_t refnum, uint32_t* room, uint32_t* free, int32_t* status)
{
    With(refnum, status, [&](EndPoint& endPoint) {
        const auto peer = gEndPoints.find(endPoint.peer);
        *room = peer == gEndPoints.end() ? 0 : peer->second.room;
        *free = peer == gEndPoints.end() ? 0 : *room - uint32_t(peer->second.elements.size());
    });
}
void fq_nwstreams_getAllowedAccess(uint32_t refnum, uint8_t* access, int32_t* status)
{
    With(refnum, status, [&](EndPoint& endPoint) { *access = endPoint.isWriter ? 2 : 1; });
}
void fq_nwstreams_getDataType(uint32_t refnum, hyx::BufferWrapper* type, int32_t* status)
{
    With(refnum, status, [&](EndPoint& endPoint) { *type = {endPoint.type.data(), uint32_t(endPoint.type.size())}; });
}
void fq_nwstreams_setFlushStream(uint32_t refnum, int8_t, int32_t* status) { With(refnum, status, [](EndPoint&) {}); }
void fq_nwstreams_getConnectionInfo(uint32_t refnum, uint8_t* connected, uint32_t* disconnections, int32_t* status)
{
    // The number of disconnections is 1 when a linked peer is gone and else 0; a new link sets it
    // back to 0.
    With(refnum, status, [&](EndPoint& endPoint) {
        *connected = gEndPoints.contains(endPoint.peer);
        *disconnections = endPoint.wasLinked && !*connected;
    });
}

}  // extern "C"
