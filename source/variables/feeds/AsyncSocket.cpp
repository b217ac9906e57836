/*
 * Connects the feed module's callbacks to network connections and hands them the bytes that
 * arrive. An event of a connection carries the socket's cookie. It goes through PostNews to Hear,
 * then through the socket's own queue of calls to HearInTurn, and Tell passes it to the callback.
 * After news of a connection or of data, HearInTurn starts the next wait for data, so reading goes
 * on until the connection closes or breaks. The lock guards the callback, the connection and the
 * buffer, and the number of the connection tells late events from current ones. InitAsyncSockets
 * has to run before New can succeed.
 */
#include "variables/feeds/AsyncSocket.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/threads/ThEvent.h"
#include "exec/systems/EContext.h"
#include "net/NConn.h"
#include "text/strings/PString.h"
#include "variables/feeds/FeedModule.h"
#include <algorithm>
#include <charconv>
#include <cstring>

// The count in this jar decides when a socket's memory ends, while m_references decides when the
// socket closes. Each SocketUse holds one count, and Release gives up the one that came with the
// cookie.
static constinit RefCountedCookieJar<CFqJqAsyncSocketImp*> gJQAS_CJ;

MgErr InitAsyncSockets() { return gJQAS_CJ.Create(); }
void UninitAsyncSockets() { (void)gJQAS_CJ.Dispose(); }

// Keeps a socket alive while a callback uses it. Callbacks know a socket by its cookie.
class SocketUse {
public:
    explicit SocketUse(uint32_t cookie) : m_cookie(cookie)
    {
        // Without a valid jar, or with a cookie that is no longer known, the use stays empty, so
        // callers test it before they use the arrow.
        if (!gJQAS_CJ.IsValid() || !gJQAS_CJ.AcquireCookieInfo(cookie, &m_socket))
            m_socket = nullptr;
    }
    ~SocketUse()
    {
        if (m_socket)
            End(m_cookie, m_socket);
    }
    SocketUse(const SocketUse&) = delete;
    SocketUse& operator=(const SocketUse&) = delete;

    CFqJqAsyncSocketImp* operator->() const { return m_socket; }
    explicit operator bool() const { return m_socket; }

    static void End(uint32_t cookie, CFqJqAsyncSocketImp* socket)
    {
        // A result of 1 is taken as the end of the last use. The socket is then deleted on
        // whichever thread let go last.
        if (gJQAS_CJ.ReleaseCookie(cookie) == 1)
            delete socket;
    }

private:
    const uint32_t m_cookie;
    CFqJqAsyncSocketImp* m_socket = nullptr;
};

static void HearPosted(uint32_t cookie, uint32_t connection, CFqJqAsyncSocketImp::News news, MgErr err)
{
    if (const SocketUse socket(cookie); socket)
        socket->Hear(connection, news, err);
}

static void PostNews(uint32_t cookie, uint32_t connection, CFqJqAsyncSocketImp::News news, MgErr err)
{
    if (PostWork<HearPosted>({}, cookie, connection, news, err))
        DBG_REPORT(kDWarn, "An event of a data feed's socket is lost, because memory is short");
}

CFqJqAsyncSocketImp* CFqJqAsyncSocketImp::New()
{
    CFqJqAsyncSocketImp* socket = nullptr;
    if (CodeOf([&] { socket = new CFqJqAsyncSocketImp; }))
        return nullptr;
    // Cookie 0 stands for failure. Events could never find such a socket, and the jar doesn't
    // count it, so it is deleted directly and not through SocketUse::End.
    socket->m_cookie = gJQAS_CJ.IsValid() ? gJQAS_CJ.NewCookie(socket) : 0;
    if (socket->m_cookie)
        return socket;
    delete socket;
    return nullptr;
}

uint32_t CFqJqAsyncSocketImp::Release()
{
    const uint32_t left = --m_references;
    if (left)
        return left;
    ++m_references;  // the callback may add and release a reference during Disconnect, which must not end the socket a second time
    (void)Disconnect();
    // This object may be gone after this line, so nothing below may touch a member. If a callback
    // still uses the socket, the memory lasts until that SocketUse ends.
    SocketUse::End(m_cookie, this);
    return 0;
}

// Calls the callback without the lock: it may disconnect the socket, or release it.
template <class Call> int32_t CFqJqAsyncSocketImp::Tell(uint32_t connOrNone, Call tellCallback)
{
    IFQAsyncSocketCallback* callback = nullptr;
    {
        const std::lock_guard hold(m_lock);
        // Drops news of a connection that is no longer current: if the socket has gone on from
        // connection 7 to 9, news for 7 returns 0 here. A demonstration passes 0, which matches a
        // socket without a connection.
        if (connOrNone != m_connection || !m_callback)
            return 0;
        (callback = m_callback)->AddRef();
    }
    // The reference taken above keeps the callback alive even if it disconnects the socket during
    // this call and so loses the socket's own reference.
    const int32_t answer = CallModule([&] { return tellCallback(callback); }, kFailedResult);
    (void)CallModule([&] { return callback->Release(); }, 0);
    return answer;
}

// -- Connecting

int32_t CFqJqAsyncSocketImp::Connect(IFQAsyncSocketCallback* callback, const IFQStr* address, const IFQStr*, int32_t timeoutMs)
{
    (void)Disconnect();
    // Bad arguments are refused after the old connection was closed, so even a failed call leaves
    // the socket disconnected.
    if (!callback || !address)
        return kBadArgumentResult;
    // This reference belongs to m_callback. Disconnect gives it back.
    callback->AddRef();
    m_callback = callback;
    int32_t result = 0;
    const MgErr err = CodeOf([&] {
        const std::string text(address->GetReadPtr() ? address->GetReadPtr() : "", size_t(address->GetSize()));
        result = text == kDemonstrationAddress ? ShowDemonstration() : ConnectTo(text, timeoutMs);
    });
    return err ? m_status = MgErrToFeedlinkHResult(err) : result;
}

// Splits the text at its first colon: rig:8080 gives host rig and port 8080. A missing colon,
// rig:, rig:80a and rig:70000 all return kArgErr, the last because the port must fit into 16 bits.
// So does ::1, as the text behind its first colon is no number.
static MgErr AddressOf(const std::string& text, NCAddr* address)
{
    const size_t colon = text.find(':');
    if (colon == text.npos)
        return kArgErr;
    uint16_t port = 0;
    const char* const end = text.data() + text.size();
    const auto [behind, err] = std::from_chars(text.data() + colon + 1, end, port);
    if (err != std::errc() || behind != end)
        return kArgErr;
    uint8_t host[256];
    CToPStr(text.substr(0, colon).c_str(), host);
    const MgErr hostErr = NCStrToAddr(host, address);
    // The port is set after the host was converted, so that it stands whatever the conversion
    // writes to the address.
    address->port = port;
    return hostErr;
}

static void Connected(NCEvt* event, uint32_t connection) { PostNews(event->refcon, connection, CFqJqAsyncSocketImp::kConnectedNews, event->err); }

int32_t CFqJqAsyncSocketImp::ConnectTo(const std::string& address, int32_t timeoutMs)
{
    NCAddr local{}, remote{};
    MgErr err = AddressOf(address, &remote);
    if (err)
        return m_status = MgErrToFeedlinkHResult(err);
    uint32_t connection = 0;
    {
        // The lock is held until m_connection is stored. Otherwise the news of a quick connection
        // could reach Tell first, find another number there and be dropped.
        const std::lock_guard hold(m_lock);
        m_destination = address;
        err = NCConnectLow(&local, &remote, Connected, m_cookie, timeoutMs, &connection, 0, nullptr, true);
        m_connection = connection;
    }
    m_status = MgErrToFeedlinkHResult(err);
    // Connected brings the outcome later, and HearInTurn then sets the status and tells the
    // callback.
    if (err == kInProgressErr)
        return m_status;
    // The attempt is already over, with success or failure, so the callback hears of it on the
    // caller's thread, and its answer becomes the result of Connect.
    const int32_t answer = Tell(connection, [&](IFQAsyncSocketCallback* callback) { return callback->OnConnected(m_status); });
    if (!err)
        StartWaitForData(connection);
    return answer;
}

int32_t CFqJqAsyncSocketImp::GetDstAddr(IFQStr* address)
{
    const std::lock_guard hold(m_lock);
    // Returns the text of the last address that could be parsed. It stays available after
    // Disconnect.
    const int32_t result = address->SetSize(int32_t(m_destination.size()), false);
    if (!result)
        std::copy(m_destination.begin(), m_destination.end(), address->GetWritePtr());
    return result;
}

int32_t CFqJqAsyncSocketImp::Disconnect()
{
    // This comes before the lock is taken, because EndDemonstration takes the lock itself and may
    // wait for a running callback.
    EndDemonstration();
    IFQAsyncSocketCallback* callback = nullptr;
    uint32_t connection = 0;
    {
        const std::lock_guard hold(m_lock);
        // Taking both values out under the lock lets one caller close the connection and call
        // OnClosed. A nested call from the callback finds null and 0, and does neither.
        callback = std::exchange(m_callback, nullptr);
        connection = std::exchange(m_connection, 0);
        m_waitsForData = false;
        m_held = m_taken = 0;
    }
    const int32_t result = connection ? MgErrToFeedlinkHResult(NCClose(connection)) : 0;
    if (callback) {
        (void)CallModule([&] { return callback->OnClosed(result); }, 0);
        (void)CallModule([&] { return callback->Release(); }, 0);
    }
    return result;
}

// -- A demonstration

constexpr int32_t kDemonstrationMs = 2000;

static void BeginDemonstration(uint32_t cookie)
{
    if (const SocketUse socket(cookie); socket)
        socket->WaitForDemonstration();
}

static void DemonstrationProc(void* cookie)
{
    if (const SocketUse socket(AsNumber(cookie)); socket) {
        // The next wait starts before the report, so reports repeat about every 2000 ms until
        // EndDemonstration cancels the wait.
        socket->WaitForDemonstration();
        // The callback gets OnDataAvailable for this news, but HearInTurn starts no wait for data,
        // as there is no connection to read from.
        socket->Hear(0, CFqJqAsyncSocketImp::kDemonstrationNews, kNoErr);
    }
}

// Posts the start of the demonstration's wait. The thread that starts a wait also serves it, and the caller's thread may end at any time.
int32_t CFqJqAsyncSocketImp::ShowDemonstration()
{
    OccurWait demonstration{};
    MgErr err = OccurWaitCreate(&demonstration, DemonstrationProc, AsArgument(m_cookie));
    {
        const std::lock_guard hold(m_lock);
        // Has to be stored before the work is posted, since WaitForDemonstration takes its copy
        // from here.
        m_demonstration = demonstration;
    }
    err = err ? err : PostWork<BeginDemonstration>({}, m_cookie);
    return MgErrToFeedlinkHResult(err);
}

void CFqJqAsyncSocketImp::WaitForDemonstration()
{
    OccurWait demonstration;
    {
        const std::lock_guard hold(m_lock);
        demonstration = m_demonstration;
    }
    (void)OccurWaitStart(&demonstration, kDemonstrationMs);  // fails if the demonstration has ended
}

void CFqJqAsyncSocketImp::EndDemonstration()
{
    OccurWait ended;
    {
        const std::lock_guard hold(m_lock);
        // The exchange leaves an empty value, so two callers can't both dispose of the same
        // occurrence.
        ended = std::exchange(m_demonstration, {});
    }
    if (!ended.created)
        return;
    OccurWaitCancel(&ended);
    // A callback that is already running must finish before the occurrence is disposed of. The
    // lock isn't held here, because DemonstrationProc needs it in WaitForDemonstration and both
    // sides would wait forever.
    WaitForOccurCallback(ended.handler);
    OccurWaitDispose(&ended);
}

// -- Data

// A peer may send and disconnect at once. Then an error comes with the last bytes, and the next wait for data reports it again.
static void HasReadProc(NCEvt* event, uint32_t connection)
{
    const int32_t count = event->transfer.actCount;
    if (const SocketUse socket(event->refcon); socket)
        socket->HasRead(connection, count);
    // Posted after HasRead, so that the bytes are counted when the callback calls Read. If 40
    // bytes come together with an error, the news carries kNoErr.
    PostNews(event->refcon, connection, CFqJqAsyncSocketImp::kDataNews, count ? kNoErr : event->err);
}

void CFqJqAsyncSocketImp::HasRead(uint32_t conn, int32_t count)
{
    const std::lock_guard hold(m_lock);
    // A late read of an earlier connection must not change the counts of the current one.
    if (conn != m_connection)
        return;
    m_waitsForData = false;
    m_held = count;
}

void CFqJqAsyncSocketImp::StartWaitForData(uint32_t connOrNone)
{
    MgErr err = kNoErr;
    {
        // HasRead needs this lock too, so a read that finishes at once on another thread can't set
        // the counts before this function has cleared them.
        const std::lock_guard hold(m_lock);
        if (connOrNone != m_connection)
            return;
        if (m_waitsForData)
            DBG_REPORT(kDWarn, "Start waiting for data at unexpected state\n");
        m_waitsForData = true;
        // Bytes that the callback hasn't read are given up here, as the next read overwrites the
        // buffer.
        m_held = m_taken = 0;
        int32_t count = sizeof m_buffer;
        err = NCReadTimed(connOrNone, m_buffer, &count, -1, HasReadProc, m_cookie, kReadSome);
        if (err == kInProgressErr)
            return;
        m_waitsForData = false;
        m_held = count;
        // Bytes take precedence over an error: 300 bytes with kConnClosedErr are reported as plain
        // data, and the next wait meets the error.
        if (count)
            err = kNoErr;
    }
    // A closed connection goes out as kDataNews, which HearInTurn turns into OnClosed. Other
    // errors become kBrokenNews, after which no further wait starts. Posting the news, even when
    // data were there at once, keeps HearInTurn and this function from calling each other ever
    // deeper.
    PostNews(m_cookie, connOrNone, err && err != kConnClosedErr ? kBrokenNews : kDataNews, err);
}

void CFqJqAsyncSocketImp::Hear(uint32_t connOrNone, News news, MgErr err)
{
    // The queued call keeps the cookie and not a pointer, so a socket that ends before its turn is
    // simply not found.
    m_calls->Add([cookie = m_cookie, connOrNone, news, err] {
        if (const SocketUse socket(cookie); socket)
            socket->HearInTurn(connOrNone, news, err);
    });
}

void CFqJqAsyncSocketImp::HearInTurn(uint32_t connOrNone, News news, MgErr err)
{
    const int32_t result = MgErrToFeedlinkHResult(err);
    // Set before the callback runs, so that GetStatus already gives the new result inside
    // OnConnected.
    if (news == kConnectedNews)
        m_status = result;
    const bool isClosed = news == kDataNews && err == kConnClosedErr;
    (void)Tell(connOrNone, [&](IFQAsyncSocketCallback* callback) {
        return isClosed ? callback->OnClosed(result) : news == kConnectedNews ? callback->OnConnected(result) : callback->OnDataAvailable(result);
    });
    // A client that is told of a broken connection disconnects the socket.
    if (!isClosed && news != kDemonstrationNews && (news == kDataNews || !err))
        StartWaitForData(connOrNone);
}

int32_t CFqJqAsyncSocketImp::Read(void* buffer, int32_t size, int32_t* count)
{
    const std::lock_guard hold(m_lock);
    *count = 0;
    // While a wait is under way the buffer belongs to the network read. The caller then gets 0
    // bytes and success.
    if (m_waitsForData || !m_connection || size <= 0)
        return 0;
    const int32_t held = std::min(size, m_held - m_taken);
    std::memcpy(buffer, m_buffer + m_taken, size_t(held));
    m_taken += held;
    // Asks the connection for what the buffer couldn't supply, and the call replaces the number by
    // what it got. With 300 bytes held and a size of 1000, 700 more are asked for; if 200 are
    // there, the count is 500.
    int32_t more = size - held;
    if (more)
        // The next wait for data reports errors.
        (void)NCReadTimed(m_connection, static_cast<uint8_t*>(buffer) + held, &more, 0, nullptr, 0, kReadSome);
    *count = held + more;
    return 0;
}

// -- Writing

using Written = std::atomic<MgErr>;

static void HasWritten(NCEvt* event, uint32_t) { *reinterpret_cast<Written*>(event->refcon) = event->err; }

static void ServeThread()
{
    ThSleep(1);
    if (GetCurrentECTX())
        ThMsgPump(0);
    ProcessThreadOccurrences();
}

static MgErr WriteAll(uint32_t connection, const void* data, int32_t length, int32_t timeoutMs)
{
    Written written = kInProgressErr;
    MgErr err = NCWriteTimed(connection, data, &length, timeoutMs, HasWritten, uint32_t(uintptr_t(&written)));
    // Must not return while the write is in progress, because HasWritten stores its result in a
    // variable of this function. Serving the thread meanwhile keeps its messages and occurrences
    // moving.
    while (err == kInProgressErr) {
        ServeThread();
        err = written;
    }
    return err;
}

int32_t CFqJqAsyncSocketImp::Write(const void* data, int32_t size, int32_t timeoutMs)
{
    (void)AddRef();
    uint32_t connection = 0;
    {
        const std::lock_guard hold(m_lock);
        // The write works with a copy of the number, so the lock isn't held while it waits.
        connection = m_connection;
    }
    MgErr err = WriteAll(connection, data, size, timeoutMs);
    // A busy connection is tried again only by callers that set no time limit, which they ask for
    // with -1. Others get kConnBusyErr at once.
    while (err == kConnBusyErr && timeoutMs == -1) {
        ServeThread();
        err = WriteAll(connection, data, size, timeoutMs);
    }
    const int32_t result = m_status = MgErrToFeedlinkHResult(err);
    // One reference is this function's own. If it is the last, the others were released during the
    // wait, and the Release below closes the socket.
    if (m_references < 2)
        DBG_REPORT(kDPrintf, "no one to return messages to");
    else
        (void)Tell(connection, [=](IFQAsyncSocketCallback* callback) { return callback->OnWriteFinished(result); });
    (void)Release();
    return result;
}
