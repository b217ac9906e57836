// Reads from and writes to streams.
#include "core/Guarded.h"
#include "net/NConnInfo.h"
#include <algorithm>
#include <cstring>

// Moves bytes between callers' buffers and stream sockets. Transfer checks a request and calls
// TakeTurn, which takes the lock, finds the connection and runs ReadSome or WriteSome for one
// limited part. What is unfinished then goes to WaitFor if the caller waits; otherwise it is
// continued in another turn or ended as timed out. Reads use up the connection's readAhead before
// they touch the socket, and surplus bytes go back there, which keeps the stream in order. With
// kInProgressErr, isCutShort tells the cases apart: set, the turn's limit was reached; clear, the
// socket can't go on now.
static uint8_t* BytesOf(const NCParamBlock& block) { return static_cast<uint8_t*>(block.event.transfer.buf); }

// Returns the end of the first line that ends within the range, or 0 if none does.
static int32_t EndOfLine(const uint8_t* bytes, int32_t from, int32_t to)
{
    // Starts at 1 at the earliest because each step looks back one byte. That look back also finds
    // a line end whose '\r' came with an earlier part, just before `from`.
    for (int32_t i = std::max(from, 1); i < to; ++i) {
        if (bytes[i] == '\n' && bytes[i - 1] == '\r')
            return i + 1;
    }
    return 0;
}

// Takes bytes that were read ahead. Returns whether they complete the read.
static bool TakeReadAhead(NConnInfo& conn, NCParamBlock& block)
{
    NCEvt::Transfer& transfer = block.event.transfer;
    const std::string_view rest = conn.readAhead.Rest();
    auto count = int32_t(std::min<size_t>(transfer.reqCount - transfer.actCount, rest.size()));
    const int32_t line = block.mode == kReadLine ? EndOfLine(reinterpret_cast<const uint8_t*>(rest.data()), 0, count) : 0;
    if (line)
        count = line;
    memcpy(BytesOf(block) + transfer.actCount, rest.data(), count);
    conn.readAhead.Take(count);
    transfer.actCount += count;
    // A request for 0 bytes is complete here, so it never reaches the socket, where a result of 0
    // would mean a closed connection. If the read isn't complete, everything read ahead has been
    // used up.
    return line || transfer.actCount == transfer.reqCount;
}

// Moves the bytes from `from` onwards out of the caller's buffer to the front of readAhead, so the
// next read gets them first. They stay in the buffer too, but beyond actCount.
static void PutBack(NConnInfo& conn, NCParamBlock& block, int32_t from)
{
    NCEvt::Transfer& transfer = block.event.transfer;
    conn.readAhead.PutBack({reinterpret_cast<const char*>(BytesOf(block)) + from, size_t(transfer.actCount - from)});
    transfer.actCount = from;
}

int32_t ReceiveBytes(NConnInfo& conn, uint8_t* to, int32_t size)
{
    const int32_t received = Persist(*conn.sock, [&] { return conn.sock->Recv(to, size); });
    // Messages are followed as bytes leave the socket, not as they are delivered, so bytes that
    // are put back must not be counted again. The test also keeps -1 from becoming a huge size.
    if (conn.talk && received > 0)
        conn.talk->in.Follow({to, size_t(received)}, conn.talk->kind);
    return received;
}

constexpr int32_t kMostAhead = 1024;

// Asks the socket for more than is wanted, so that the next small read may need no system call. If
// 4 bytes are wanted and 100 arrive, 4 are copied to the caller and 96 go to readAhead.
static int32_t ReceiveAhead(NConnInfo& conn, uint8_t* to, int32_t wanted)
{
    static uint8_t gReceived[kMostAhead];  // guarded by gNCRights
    // Room is made before receiving: if memory ran out afterwards, bytes already taken from the
    // socket would be lost.
    conn.readAhead.MakeRoom(kMostAhead);
    const int32_t received = ReceiveBytes(conn, gReceived, kMostAhead);
    // Fewer bytes than asked for means the socket is empty. Exactly 1024 proves nothing, and
    // neither does a short result if the socket's object may hold more.
    conn.isDrained = received > 0 && received < kMostAhead && !conn.sock->MayKeepBytes();
    // For 0 or -1 this is the result itself, so the end of the stream and errors reach Receive
    // unchanged.
    const int32_t taken = std::min(received, wanted);
    if (taken > 0)
        memcpy(to, gReceived, taken);
    if (taken < received)
        conn.readAhead.PutBack({reinterpret_cast<const char*>(gReceived) + taken, size_t(received - taken)});
    return taken;
}

// Limits for one turn: all connections share the lock, so a long transfer releases it between its parts.
constexpr int32_t kMostReadAtOnce = 256 << 10, kMostWrittenAtOnce = 1 << 20;

// Returns whether the error is worth a report here. Peers may disconnect at any time, and only the caller knows whether that is a fault.
static bool IsFault(MgErr err) { return err != kInProgressErr && err != kConnClosedErr; }

// Returns the actCount at which this turn has to stop. For a read of 600 KB with a limit of 256
// KB, the turns end at 256, 512 and 600 KB, and isCutShort is true for the first two.
static int32_t EndOfTurn(NCParamBlock& block, int32_t most)
{
    const NCEvt::Transfer& transfer = block.event.transfer;
    const int32_t left = transfer.reqCount - transfer.actCount;
    block.isCutShort = left > most;
    return transfer.actCount + std::min(left, most);
}

static MgErr Receive(NConnInfo& conn, NCParamBlock& block)
{
    NCEvt::Transfer& transfer = block.event.transfer;
    const int32_t end = EndOfTurn(block, kMostReadAtOnce);
    while (transfer.actCount < end) {
        // Skips a system call that would find nothing. The flag is cleared because the socket, not
        // the turn's limit, ended this turn.
        if (conn.isDrained && block.mode == kReadAhead)
            return block.isCutShort = false, kInProgressErr;
        uint8_t* const to = BytesOf(block) + transfer.actCount;
        const int32_t left = end - transfer.actCount;
        // Large parts go straight into the caller's buffer. Only a remainder below 1024 bytes
        // takes the extra copy through the read ahead.
        const int32_t received = block.mode == kReadAhead && left < kMostAhead ? ReceiveAhead(conn, to, left) : ReceiveBytes(conn, to, left);
        if (received == 0)
            return kConnClosedErr;
        if (received < 0) {
            const MgErr err = SockToMgErr(conn.sock->GetSockError());
            if (IsFault(err))
                DBG_REPORT(kDPrintf, "NCReadLow socket (" << *conn.sock << ") returned err=" << err);
            block.isCutShort = false;
            return err;
        }
        transfer.actCount += received;
    }
    if (!block.isCutShort)
        return kNoErr;
    // The turn stopped before the socket was found empty, so bytes may be left in its object,
    // about which the system would report no event.
    conn.keepsBytes = conn.sock->MayKeepBytes();
    return kInProgressErr;
}

static MgErr DoRead(NConnInfo& conn, NCParamBlock& block)
{
    if (TakeReadAhead(conn, block))
        return kNoErr;
    const int32_t before = block.event.transfer.actCount;
    const MgErr err = Receive(conn, block);
    const int32_t now = block.event.transfer.actCount;
    // One byte is enough for this mode, whether it came from readAhead or the socket, in this turn
    // or an earlier one.
    if (block.mode == kReadSome && err == kInProgressErr && now > 0)
        return kNoErr;
    if (block.mode != kReadLine)
        return err;
    // Looked for even after an error, so a line that came just before the peer closed is still
    // delivered. If "ab\r" was there before and "\ncd" arrives, the search starts at 3, finds the
    // end at 4, and "cd" is put back.
    const int32_t line = EndOfLine(BytesOf(block), before, now);
    if (!line)
        return err;
    PutBack(conn, block, line);
    return kNoErr;
}

static MgErr DoGiveUp(NConnInfo& conn, NCParamBlock& block)
{
    // These modes don't deliver a part: if 6 of 10 bytes have come, all 6 go back and the count
    // becomes 0. In the other modes the caller keeps what has arrived.
    if (conn.kind != kDatagram && (block.mode == kReadAllOrNone || block.mode == kReadLine))
        PutBack(conn, block, 0);
    return kNetTimeoutErr;
}

MgErr ReadSome(NConnInfo& conn, NCParamBlock& block) { return Guarded<&DoRead, kErrorCode>(conn, block); }
MgErr GiveUpReading(NConnInfo& conn, NCParamBlock& block) { return Guarded<&DoGiveUp, kErrorCode>(conn, block); }

MgErr WriteSome(NConnInfo& conn, NCParamBlock& block)
{
    NCEvt::Transfer& transfer = block.event.transfer;
    // A setting of 0 or less, like the default -1, means no limit for a single send. With 4096, a
    // write of 10000 bytes is sent as 4096, 4096 and 1808, if the socket takes each piece whole.
    const int32_t most = gNCSettings.sendChunk > 0 ? gNCSettings.sendChunk : INT32_MAX;
    const int32_t end = EndOfTurn(block, kMostWrittenAtOnce);
    while (transfer.actCount < end) {
        const int32_t size = std::min(end - transfer.actCount, most);
        const int32_t sent = Persist(*conn.sock, [&] { return conn.sock->Send(BytesOf(block) + transfer.actCount, size); });
        if (sent < 0) {
            const int32_t systemError = conn.sock->GetSockError();
            const MgErr err = SockToMgErr(systemError);
            if (IsFault(err))
                DBG_REPORT(kDPrintf, "NCWriteLow socket (" << *conn.sock << ") returned err=" << err << " [syserr = " << systemError << "]; done="
                                                           << transfer.actCount << "; req=" << transfer.reqCount);
            block.isCutShort = false;
            return err;
        }
        // Has to come before actCount grows, because the address of the bytes just sent is
        // computed from it.
        if (conn.talk)
            conn.talk->out.Follow({BytesOf(block) + transfer.actCount, size_t(sent)}, conn.talk->kind);
        transfer.actCount += sent;
    }
    if (block.isCutShort)
        return kInProgressErr;
    conn.isDrained = false;  // the peer may answer at once
    return kNoErr;
}

namespace {
// The caller's request, unchanged from turn to turn. `count` points to the caller's variable,
// which receives the number of bytes done; `mode` has no effect on writes.
struct TransferRequest {
    void* buf;
    int32_t* count;
    int32_t timeoutMs;
    NCCallback callback;
    uint32_t refcon;
    NCReadMode mode;
    const uint8_t* stopMark;
};
}  // reset, because the peer may answer at once

// Completes a read in mode kReadAhead from the bytes that were read ahead, which mostly hold the rest of a message. Returns false if they
// aren't enough.
static bool ReadsWhatHasCome(NConnInfo& conn, const TransferRequest& request, int32_t wanted)
{
    const std::string_view rest = conn.readAhead.Rest();
    if (request.mode != kReadAhead || rest.size() < size_t(wanted))
        return false;
    memcpy(request.buf, rest.data(), size_t(wanted));
    conn.readAhead.Take(size_t(wanted));
    *request.count = wanted;
    return true;
}

// Transfers one part. The first turn creates the operation; a caller that doesn't wait calls again at once while there is more.
static MgErr TakeTurn(uint32_t cookie, const TransferRequest& request, int32_t wanted, bool isWrite, Operation& operation)
{
    ThMutexHolder lock(gNCRights);
    // Looked up again in each turn, since another thread may close the connection while the lock
    // is free.
    NConnInfo* conn = FindConn(cookie);
    if (!conn || conn->kind == kDatagram || conn->kind == kListener)
        return kArgErr;
    Operation& place = isWrite ? conn->write : conn->read;
    // A connection has one place for a read and one for a write, so the two can run side by side
    // but two reads can't. A caller with timeout 0 doesn't occupy the place between its turns, and
    // may get this error in the middle of a transfer.
    if (conn->kind == kConnecting || place)
        return kConnBusyErr;
    if (!isWrite && !operation && ReadsWhatHasCome(*conn, request, wanted))
        return kNoErr;

    if (!operation) {
        operation = NewOperation(*conn, request.callback, request.refcon, request.timeoutMs);
        operation->event.transfer = {wanted, 0, request.buf};
        operation->mode = request.mode;
        operation->stopMark = request.stopMark;
    }
    NCParamBlock& block = *operation;
    MgErr err = isWrite ? WriteSome(*conn, block) : ReadSome(*conn, block);
    // The connection owns the operation from here on, and the caller's count stays 0: the result
    // comes with the callback.
    if (err == kInProgressErr && request.timeoutMs)
        return WaitFor(*conn, place, std::move(operation));
    // Giving up comes before the count is stored, because it may put bytes back and lower
    // actCount.
    if (err == kInProgressErr && !block.isCutShort)
        err = isWrite ? kNetTimeoutErr : GiveUpReading(*conn, block);
    *request.count = block.event.transfer.actCount;
    // After a turn that was cut short the operation stays with Transfer, which passes it to the
    // next turn with its progress.
    if (err != kInProgressErr)
        KeepSpare(std::move(operation));
    return err;
}

static MgErr Transfer(uint32_t cookie, const TransferRequest& request, bool isWrite)
{
    // The count is cleared before anything is checked, so a refused request reports 0 bytes.
    const int32_t wanted = std::exchange(*request.count, 0);
    if (wanted < 0 || request.timeoutMs < -1 || request.mode > kReadAhead || (request.timeoutMs && !request.callback))
        return kArgErr;
    if (MgErr err = NCInit())
        return err;
    Operation operation;
    MgErr err = kInProgressErr;
    // Repeats only for timeout 0 and only after a turn that was cut short, as TakeTurn turns an
    // idle socket into kNetTimeoutErr. The lock is free between turns, so other connections get
    // theirs.
    do {
        err = TakeTurn(cookie, request, wanted, isWrite, operation);
    } while (err == kInProgressErr && !request.timeoutMs);
    return err;
}

MgErr NCReadTimed(uint32_t conn, void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon,
                  NCReadMode mode, OrNull<const uint8_t*> stopMarkToKeep)
{
    return Guarded<&Transfer, kErrorCode>(conn, {bufToKeep, countInOut, timeoutMs, callback, refcon, mode, stopMarkToKeep}, false);
}

MgErr NCWriteTimed(uint32_t conn, const void* bufToKeep, int32_t* countInOut, int32_t timeoutMs, OrNull<WaitCallback> callback, uint32_t refcon,
                   OrNull<const uint8_t*> stopMarkToKeep)
{
    // The cast only serves the shared request type: with isWrite true the buffer is read, not
    // changed.
    return Guarded<&Transfer, kErrorCode>(conn, {const_cast<void*>(bufToKeep), countInOut, timeoutMs, callback, refcon, kReadAll, stopMarkToKeep}, true);
}
