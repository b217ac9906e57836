// A connection that speaks in messages: a header, and as many bytes (the body) as that says. It reads and writes them all, and
// never waits for a socket; a protocol derives from it, and says what they mean.
//
// Everything but Send and EndSoon belongs to the main loop. Who calls those on another thread holds the connection.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "core/threads/Atomic.h"
#include "net/Connection.h"
#include <atomic>
#include <span>

class MessageConnection : public Connection, public std::enable_shared_from_this<MessageConnection> {
public:
    // Takes the message in every case. It is sent when the main loop comes by, or by WriteOn. kConnClosedErr: nothing can be sent
    // any more. kMemErr: too many wait, and the connection ends.
    MgErr Send(std::unique_ptr<ConnWriteQueElm> message, ConnWriteQueue::Options options = {}, OrNull<bool*> added = nullptr);
    void EndSoon(MgErr why);  // for a message that got lost, say; 0 does nothing. Takes no memory

    // Any of these may carry out messages, and end the connection.
    void Listen();       // reads the next message, unless that is under way
    void ListenLater();  // once all is done that has been posted to the main loop until now
    void WriteOn();      // sends what waits: for who is about to close the connection, or to wait for an answer

    bool IsOpen() const { return IsBefore(kIsClosed); }
    bool IsReading() const { return m_reading; }
    bool IsWriting() const { return LoadFirst(m_writing); }

    // For the main loop: those that have something to send, or to read at once.
    static bool AnyCalls();  // or who listens later
    static void ServeCalls();

protected:
    // How far the connection has come towards its end. It never goes back.
    enum Stage : int32_t {
        kNoSocket,
        kTalks,
        kHasSaidAll,   // what waits is still sent; nothing more is taken
        kSaysGoodbye,  // the same, but soon
        kIsMute,       // part of a message may have gone: nothing may follow it. It still reads
        kIsClosed,
    };
    Stage StageNow() const { return LoadFirst(m_stage); }
    bool GoOnTo(Stage stage);  // false: it was there before, or further

    using Connection::Connection;
    void OpenWith(uint32_t socketOrNone);
    // The system notices a peer who vanishes without a word, whatever the protocol does about it.
    void WatchPeer() const;
    MgErr CloseSocket();

    // What a protocol says. It may end the connection in each.
    virtual std::span<uint8_t> HeaderPlace() = 0;  // for the next header
    virtual uint32_t BodySize() = 0;               // judges that header, too
    virtual uint32_t LongestBody() const = 0;
    // The body is too long, or there is no memory for it. If the connection goes on, the body is skipped.
    virtual void RefuseBody() = 0;
    // Null: it has no body. False: the next message is read when somebody calls Listen, which may happen in here: then the body
    // stays, and the header is the next one's.
    virtual bool HandleMessage(OrNull<UHandle> body) = 0;
    virtual std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) = 0;  // stays until it has been sent. Empty: nothing to send
    virtual bool TakesAll() const { return true; }  // else only messages that pass others are sent
    virtual void HasSent(const ConnWriteQueElm& message) {}
    virtual bool HearsWhoHasGone() const { return true; }  // what a peer has sent is carried out though it takes no answers any more
    virtual void HasRead() {}                                       // a part of a message
    virtual void HasWritten() {}                                    // the same
    virtual int32_t TimeLeft() const { return -1; }                 // for each part that is read or written, in ms; -1: no limit
    virtual int32_t TimeLeftToWrite() const { return TimeLeft(); }
    virtual void End(MgErr why) = 0;                  // cleans up, and closes the socket
    bool IsInMessage() const { return m_next && m_next != &MessageConnection::TakeHeader; }  // it has the header, and reads on

private:
    using Step = void (MessageConnection::*)();
    bool IsBefore(Stage stage) const
    {
        const Stage now = StageNow();
        return now > kNoSocket && now < stage;
    }
    void Call();
    void Serve();
    template <class Work> void OrEnd(Work work);  // work() gives a MgErr, or throws

    static void ListenNow(MessageConnection* waiting);
    void Expect(std::span<uint8_t> placeToKeep, Step next);
    void ExpectHeader();
    void ReadOn();
    bool IsHeldBack();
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

    std::atomic<bool> m_writing = false;
    std::unique_ptr<ConnWriteQueElm> m_current;  // what is being sent
    std::span<const uint8_t> m_unsent;           // of its packet
    bool m_isRestLeft = false;                   // to who stands in for the main thread
    std::atomic<Stage> m_stage = kNoSocket;
    std::atomic<MgErr> m_endsWith = kNoErr;

    // What is under way holds the connection.
    std::shared_ptr<MessageConnection> m_heldByRead, m_heldByWrite, m_heldByPost, m_heldByCall;
    MessageConnection* m_nextCall = nullptr;

    bool m_reading = false;
    Step m_next = nullptr;  // once what is expected has come
    std::span<uint8_t> m_expected;
    AutoDSHandle<UHandle> m_body;
    uint32_t m_bodySize = 0, m_bodyLeft = 0;  // of what has come or is expected, and of what will be. The handle can be longer
};
