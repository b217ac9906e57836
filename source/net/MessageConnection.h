// A connection that exchanges messages, each a header and as many bytes (the body) as the header says. It reads and
// writes them without ever blocking. A class derived from it defines a protocol: what the messages mean.
//
// Only Send and EndSoon may be called outside the main loop, by a thread that holds a reference to the connection.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "core/threads/Atomic.h"
#include "net/Connection.h"
#include <atomic>
#include <span>

class MessageConnection : public Connection, public std::enable_shared_from_this<MessageConnection> {
public:
    // Takes the message in every case. The main loop sends it later, or WriteOn at once. Returns kConnClosedErr if
    // nothing can be sent any more, and kMemErr if too many messages wait; the connection then ends.
    MgErr Send(std::unique_ptr<ConnWriteQueElm> message, ConnWriteQueue::Options options = {}, OrNull<bool*> added = nullptr);
    // Ends the connection from the main loop, for example after a message was lost. A code of 0 does nothing.
    // Allocates no memory.
    void EndSoon(MgErr why);

    // These functions may handle messages, and end the connection.
    void Listen();       // reads the next message, unless one is being read
    void ListenLater();  // calls Listen when the work already posted to the main loop is done
    void WriteOn();      // sends the queued messages: call before closing the connection or waiting for an answer
    // Call repeatedly when the main thread has waited for units for long. Reads the next messages of a client whose request has led to that
    // wait: the client may want to end it, or has gone.
    static void ListenDuringWait();

    bool IsOpen() const { return IsBefore(kIsClosed); }
    bool CanSend() const { return IsBefore(kIsMute); }
    bool IsReading() const { return m_reading; }
    bool IsWriting() const { return LoadFirst(m_writing); }

    // For the main loop: connections that have something to send, or to read at once.
    static bool AnyCalls();  // also true if ListenLater was called
    static void ServeCalls();

protected:
    // How far the connection has progressed towards its end. The stage never goes back.
    enum Stage : int32_t {
        kNoSocket,
        kTalks,
        kHasSaidAll,   // queued messages are still sent, but new ones are refused
        kSaysGoodbye,  // as kHasSaidAll, and the connection closes soon
        kIsMute,       // part of a message may have been sent, so nothing may follow it. Still reads
        kIsClosed,
    };
    Stage StageNow() const { return LoadFirst(m_stage); }
    bool GoOnTo(Stage stage);  // false if it was at that stage or a later one already

    using Connection::Connection;
    void OpenWith(uint32_t socketOrNone);
    // Has the system detect a peer that disappears without closing the connection, whatever the protocol does about
    // that.
    void WatchPeer() const;
    // Keeps the system's send buffer small. On a slow line an answer would wait behind all that the buffer holds, while messages that
    // wait in this engine are built with the latest values.
    void SendLatestValues() const;
    MgErr CloseSocket();

    // The protocol implements these functions. Each of them may end the connection.
    virtual std::span<uint8_t> HeaderPlace() = 0;  // where to read the next header
    virtual uint32_t BodySize() = 0;               // also checks that header
    virtual uint32_t LongestBody() const = 0;
    // Called if the body is too long, or there is no memory for it. If the connection isn't ended, the body is
    // skipped.
    virtual void RefuseBody() = 0;
    // Handles a message; null: it has no body. Returns false to read no further until Listen is called. That may
    // happen in this very call: then the body stays valid, but the header is overwritten by the next one.
    virtual bool HandleMessage(OrNull<UHandle> body) = 0;
    // Returns the bytes of a message, which stay valid until they have been sent; empty if there is nothing to send.
    virtual std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) = 0;
    virtual bool TakesAll() const { return true; }  // false: only messages with PassesOthers are sent
    virtual void HasSent(const ConnWriteQueElm& message) {}
    // Called when IsHeldBack becomes true, and after each part of a message that is sent while it remains true.
    virtual void HasToRead() {}
    virtual bool ListensDuringWaits() const { return false; }       // whether ListenDuringWait is for this connection
    virtual void HasRead() {}                                       // called after each part of a message
    virtual void HasWritten() {}                                    // called after each part of a message
    virtual int32_t TimeLeft() const { return -1; }                 // for each part that is read or written, in ms; -1: no limit
    virtual int32_t TimeLeftToWrite() const { return TimeLeft(); }
    virtual void End(MgErr why) = 0;                  // cleans up, and closes the socket
    bool IsHeldBack();  // reading pauses because the peer doesn't read its answers
    bool IsInMessage() const { return m_next && m_next != &MessageConnection::TakeHeader; }  // its header has been read

private:
    using Step = void (MessageConnection::*)();
    bool IsBefore(Stage stage) const
    {
        const Stage now = StageNow();
        return now > kNoSocket && now < stage;
    }
    void Call();
    void Serve();
    template <class Work> void OrEnd(Work work);  // work() returns a MgErr, or throws

    static void ListenNow(MessageConnection* waiting);
    void Expect(std::span<uint8_t> placeToKeep, Step next);
    void ExpectHeader();
    void ReadOn();
    void ReadDone(MgErr err);
    void TakeHeader();
    bool MakeRoom(uint32_t partSize);
    void ReadBody();
    void SkipBody();
    void HandleWhole();
    bool HasMoreToWrite();
    void LeaveRest(std::span<const uint8_t> restToKeep);
    void TakeRest();
    void WriteDone(MgErr err);
    void MessageDone(MgErr err);
    template <auto kDone> static void Callback(struct NCEvt* event, uint32_t socket);

    // The messages that the main thread is handling: one may let the main loop run, which handles others.
    struct Handling {
        MessageConnection* connection;
        const Handling* outer;
    };
    static inline constinit const Handling* s_latest = nullptr;

    std::atomic<bool> m_writing = false;
    std::unique_ptr<ConnWriteQueElm> m_current;  // what is being sent
    std::span<const uint8_t> m_unsent;           // of m_current's packet
    bool m_isRestLeft = false;                   // NCLeaveRest has taken m_unsent
    std::atomic<Stage> m_stage = kNoSocket;
    std::atomic<MgErr> m_endsWith = kNoErr;

    // The operations that are under way keep the connection alive by these.
    std::shared_ptr<MessageConnection> m_heldByRead, m_heldByWrite, m_heldByPost, m_heldByCall;
    MessageConnection* m_nextCall = nullptr;

    bool m_reading = false;
    Step m_next = nullptr;  // called when the expected bytes have been read
    std::span<uint8_t> m_expected;
    AutoDSHandle<UHandle> m_body;
    // Bytes of the body that have been read or are being read, and bytes still to come. The handle can be longer.
    uint32_t m_bodySize = 0, m_bodyLeft = 0;
};
