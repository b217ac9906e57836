/*
 * Sends one GET request to a service locator and takes the reply apart. SendLocatorRequest makes
 * an object on the heap that connects, writes, reads until the other side closes the connection,
 * and then checks what came. A step that is done at once calls the next one itself; otherwise the
 * connection's callback does. All ways out lead through Finish, which closes the connection,
 * reports the result and deletes the object. The text functions keep no state and can be used
 * without a connection.
 */
#include "net/LocatorRequest.h"
#include "core/times/SplitTimer.h"
#include "net/NConn.h"
#include <algorithm>
#include <charconv>
#include <memory>

static constexpr std::string_view kLineEnd = "\r\n";

static bool IsPlain(char c)
{
    // Compares ranges instead of calling isalnum, whose answer depends on the locale and which
    // must not get negative values.
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || std::string_view("-_.!~*'()").find(c) != std::string_view::npos;
}

std::string EscapeForURI(std::string_view text)
{
    static constexpr char kDigits[] = "0123456789abcdef";
    std::string escaped;
    // Works byte by byte: a space becomes "%20", and a UTF-8 "é" (C3 A9) becomes "%c3%a9". Without
    // the casts to uint8_t, bytes from 128 up could give negative indexes where char is signed.
    for (const char c : text) {
        if (IsPlain(c))
            escaped += c;
        else
            escaped += {'%', kDigits[uint8_t(c) >> 4], kDigits[uint8_t(c) & 15]};
    }
    return escaped;
}

// Takes the text before the next delimiter, and moves `rest` behind the delimiter.
static bool TakeUpTo(std::string_view* rest, std::string_view delimiter, std::string_view* text)
{
    // If the delimiter is missing, neither `rest` nor `text` changes; PortInBody relies on this
    // for its last line.
    const size_t at = rest->find(delimiter);
    if (at == std::string_view::npos)
        return false;
    *text = rest->substr(0, at);
    rest->remove_prefix(at + delimiter.size());
    return true;
}

template <class Number> static bool IsWholly(std::string_view text, Number* number)
{
    // from_chars takes no leading space or plus sign, and fails for empty or too large numbers.
    // The comparison with the end also refuses trailing characters, as in "200x".
    const auto [end, err] = std::from_chars(text.data(), text.data() + text.size(), *number);
    return err == std::errc() && end == text.data() + text.size();
}

MgErr BodyOfReply(std::string_view reply, std::string_view* body)
{
    std::string_view version, status, text;
    uint32_t code = 0;
    // "HTTP/1.0 200 OK" gives "HTTP/1.0", "200" and "OK". The space after the status has to be
    // there even if no text follows it.
    if (!reply.starts_with("HTTP/") || !TakeUpTo(&reply, " ", &version) || !TakeUpTo(&reply, " ", &status) || !IsWholly(status, &code) ||
        !TakeUpTo(&reply, kLineEnd, &text))
        return kBadLocatorReplyErr;
    // Skips the headers up to the empty line. Each round removes a colon and a line end or gives
    // up, so the loop ends even if the reply is cut off.
    while (!reply.starts_with(kLineEnd)) {
        if (!TakeUpTo(&reply, ":", &text) || !TakeUpTo(&reply, kLineEnd, &text))
            return kBadLocatorReplyErr;
    }
    reply.remove_prefix(kLineEnd.size());
    // Comes before the test of the status, so a 404 without a body counts as a bad reply, not as a
    // refusal.
    if (reply.empty())
        return kBadLocatorReplyErr;
    if (code < 200 || code > 299)
        return kLocatorRefusedErr;
    *body = reply;
    return kNoErr;
}

static bool StartsWithIgnoringCase(std::string_view text, std::string_view lower)
{
    // `lower` must be in lower case already, because only `text` is converted, and only its ASCII
    // letters.
    return text.size() >= lower.size() && std::ranges::equal(text.substr(0, lower.size()), lower, [](char a, char b) {
        return (a >= 'A' && a <= 'Z' ? a - 'A' + 'a' : a) == b;
    });
}

MgErr PortInBody(std::string_view body, uint16_t* port)
{
    *port = 0;
    while (!body.empty()) {
        std::string_view line = body;
        // The last line may lack a line end. `line` then still holds all the rest, and emptying
        // `body` ends the loop.
        if (!TakeUpTo(&body, kLineEnd, &line))
            body = {};
        if (!StartsWithIgnoringCase(line, "port=") && !StartsWithIgnoringCase(line, "mapping="))
            continue;
        uint32_t number = 0;
        // The first matching line decides: after "port=abc", a later "port=80" isn't looked at.
        if (!IsWholly(line.substr(line.find('=') + 1), &number))
            break;
        *port = uint16_t(number);
        return kNoErr;
    }
    return kNoServicePortErr;
}

namespace {

// Sends a request and reads the reply. Each step calls the next one, directly or from the connection's callback, and the last one deletes
// the object: don't use any member after starting a step.
class SendRequestStateMachine {
public:
    SendRequestStateMachine(const std::string& pathAndQuery, uint32_t timeoutMs, bool ignoreReply, RequestIsWanted isWanted)
        : m_timer(timeoutMs), m_request("GET " + pathAndQuery + " HTTP/1.0\r\n\r\n"), m_ignoreReply(ignoreReply), m_isWanted(std::move(isWanted))
    {
    }

    void Start(uint32_t host, RequestDone done);

private:
    // Turns a step into a plain callback; refcon carries the object. A connect transfers nothing,
    // so its count is 0.
    template <void (SendRequestStateMachine::*step)(MgErr, int32_t)> static void Continue(NCEvt* event, uint32_t)
    {
        const int32_t count = event->what == kNCConnected ? 0 : event->transfer.actCount;
        (reinterpret_cast<SendRequestStateMachine*>(event->refcon)->*step)(event->err, count);
    }
    uint32_t Self() const { return uint32_t(reinterpret_cast<uintptr_t>(this)); }

    void AfterConnect(MgErr err, int32_t);
    void AfterWrite(MgErr err, int32_t);
    void AfterRead(MgErr err, int32_t count);
    MgErr MayGoOn() const;
    int32_t TimeForRead() const;
    bool Keep(int32_t count);  // returns false if the request has ended
    void Read();
    void Check();
    void Finish(MgErr err, std::string_view body = {});

    static constexpr size_t kMaxReply = 1 << 16;  // a valid reply has some hundred bytes

    // Shared by all steps: each gets only the time that the earlier ones have left.
    SplitTimer m_timer;
    const std::string m_request;
    const bool m_ignoreReply;
    const RequestIsWanted m_isWanted;
    RequestDone m_done;
    uint32_t m_conn = 0;
    // A member, like m_request, because a transfer may still use it after the function that
    // started it has returned.
    char m_buffer[1024];
    std::string m_reply;
};

void SendRequestStateMachine::Start(uint32_t host, RequestDone done)
{
    // Has to be first, since Finish calls m_done and may run on the next line.
    m_done = std::move(done);
    if (const MgErr over = MayGoOn())
        return Finish(over);
    NCAddr addr{};
    addr.ip = host;
    addr.port = gServiceLocatorPort;
    const MgErr err = NCConnectLow(nullptr, &addr, Continue<&SendRequestStateMachine::AfterConnect>, Self(), m_timer.TimeLeft(), &m_conn, 0,
                                   nullptr, true);
    if (err != kInProgressErr)
        AfterConnect(err, 0);
}

MgErr SendRequestStateMachine::MayGoOn() const
{
    // Without m_isWanted the request is always wanted. If it is both unwanted and late,
    // kStoppedErr wins.
    return m_isWanted && !m_isWanted() ? kStoppedErr : m_timer.HasTimeLeft() ? kNoErr : kNetTimeoutErr;
}

void SendRequestStateMachine::AfterConnect(MgErr err, int32_t)
{
    if (!err)
        err = MayGoOn();
    if (err)
        return Finish(err);
    auto count = int32_t(m_request.size());
    err = NCWriteTimed(m_conn, m_request.data(), &count, m_timer.TimeLeft(), Continue<&SendRequestStateMachine::AfterWrite>, Self());
    if (err != kInProgressErr)
        AfterWrite(err, count);
}

void SendRequestStateMachine::AfterWrite(MgErr err, int32_t)
{
    // If the reply is ignored, a complete write counts as success, and `done` gets an empty body.
    if (err || m_ignoreReply)
        Finish(err);
    else
        Read();
}

int32_t SendRequestStateMachine::TimeForRead() const
{
    constexpr int32_t kAskAgainMs = 250;
    const int32_t left = m_timer.TimeLeft();
    // Cuts long waits into pieces, so that Read asks m_isWanted again in between: 1000 ms left
    // gives 250, 100 gives 100. A negative rest counts as longer than any piece.
    return m_isWanted && (left < 0 || left > kAskAgainMs) ? kAskAgainMs : left;
}

void SendRequestStateMachine::Read()
{
    for (;;) {
        if (const MgErr over = MayGoOn())
            return Finish(over);
        int32_t count = sizeof m_buffer;
        const MgErr err = NCReadTimed(m_conn, m_buffer, &count, TimeForRead(), Continue<&SendRequestStateMachine::AfterRead>, Self(),
                                      kReadSome);
        if (err == kInProgressErr)
            return;
        if (err)
            return AfterRead(err, count);
        // Keep has called Finish if it returns false, so the object is gone.
        if (!Keep(count))
            return;
    }
}

bool SendRequestStateMachine::Keep(int32_t count)
{
    // A reply of exactly 65536 bytes is still accepted. Beyond that nothing is appended, and the
    // request ends.
    MgErr err = m_reply.size() + count > kMaxReply ? kBadLocatorReplyErr : kNoErr;
    try {
        m_reply.append(m_buffer, err ? 0 : count);
    } catch (const std::bad_alloc&) {
        err = kMemErr;
    }
    if (err)
        Finish(err);
    // Reads only the local `err`, as Finish may have deleted the object.
    return !err;
}

void SendRequestStateMachine::AfterRead(MgErr err, int32_t count)
{
    // Bytes are kept before the error is looked at, so any that arrive together with the end of
    // the connection count too.
    if (!Keep(count))
        return;
    if (!err || err == kNetTimeoutErr)  // one read has timed out, but the whole request may have time left
        Read();
    else if (err == kConnClosedErr)
        Check();
    else
        Finish(err);
}

void SendRequestStateMachine::Check()
{
    std::string_view body;
    const MgErr err = BodyOfReply(m_reply, &body);
    Finish(err, body);
}

void SendRequestStateMachine::Finish(MgErr err, std::string_view body)
{
    // Deletes the object only after m_done has returned, because `body` points into m_reply.
    const std::unique_ptr<SendRequestStateMachine> self(this);
    NCClose(m_conn);
    m_done(err, body);
}

}  // namespace

void SendLocatorRequest(uint32_t ip, const std::string& pathAndQuery, uint32_t timeoutMs, bool ignoreReply, RequestDone done,
                        OrNull<RequestIsWanted> isWanted)
{
    std::unique_ptr<SendRequestStateMachine> machine;
    try {
        // `done` isn't moved yet, so that it can still be called if this allocation fails.
        machine = std::make_unique<SendRequestStateMachine>(pathAndQuery, timeoutMs, ignoreReply, std::move(isWanted));
    } catch (const std::bad_alloc&) {
        return done(kMemErr, {});
    }
    // From here on the object owns itself, until Finish.
    machine.release()->Start(ip, std::move(done));
}
