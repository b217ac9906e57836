// The protocol for connections with clients that show or debug panels of this engine. FPServerConnection carries out the commands.
#pragma once
#include "core/times/SplitTimer.h"
#include "net/MessageConnection.h"
#include "panels/connection/FPMsgInfo.h"
#include "panels/connection/FPProtocolGlobals.h"

class FPConnection : public MessageConnection {
public:
    ~FPConnection() override;

    uint32_t Number() const { return m_number; }
    ProtocolGlobals& GetProtocolGlobals() const { return m_globals; }
    bool Debugs() const { return m_debugs; }
    void Accept(uint32_t socket);

    // The last message received. A command that has to read further messages must copy its data first.
    const FPHeader& Header() const { return m_header; }
    std::span<const uint8_t> Data() const { return m_data; }
    MgErr ReceivedError() const override { return m_header.error; }

    // Any thread may call it. Without an error the message will be sent, unless the client is disconnected for not reading its
    // messages. Returns kConnClosedErr or kMemErr.
    MgErr SendPacket(FPMsgInfo&& message, bool atHead = false);
    MgErr Reply(FPOpCode opCode, const FPHeader& command, MgErr err = kNoErr) { return SendPacket(std::move(FPMsgInfo(opCode, command.serverRef).Answering(command, err))); }

    // Tells the client the result of a command. If there is no memory for that, the connection ends, since the client would think that
    // the command has succeeded.
    void CommandEnded(FPOpCode opCode, MgErr err);

    // Acknowledges the last message once more. This detects a client that has disappeared without closing the connection, even if it
    // never sends anything.
    void AcknowledgeAgain();

    // With 0, says goodbye first, and closes when that has been sent. Any other value is the reason for closing at once.
    void Close(MgErr whyOrNone);

protected:
    FPConnection(ProtocolGlobals& globals, uint32_t conn, const NCAddr& peer, bool debugs);

    void SetEstablished() { m_established = true; }
    virtual void CommandAction() = 0;                    // carries out the last message received
    virtual void HasRefused() = 0;                       // called if a message was too long
    // Adds the current values to a message that is about to be sent. If it throws, the message isn't sent.
    virtual void FillMessage(FPMsgInfo& message) = 0;
    virtual size_t GetOpenKQRefCount() const = 0;
    struct Passed {
        FPOpCode opCode;
        uint32_t serverRef, bytes;
        bool wasSent;
    };
    virtual void LogNetTraffic(const Passed& message) {}

    uint32_t NextSequence() const { return m_nextSequence; }  // of the message that FillMessage is filling
    // Raises the number of messages that may wait to be sent, since there may be one for each element of a panel.
    void ExpectValues(int32_t delta) { m_valueCount += delta; }

    void AcknowledgedUpTo(uint32_t sequence);  // called when the client acknowledges messages
    uint32_t LastProgress() const { return m_lastProgress; }  // when the client last read something, by UptimeInSecs
    bool IsStalled();  // messages are waiting, but the client hasn't read any for too long

private:
    std::span<uint8_t> HeaderPlace() override { return {reinterpret_cast<uint8_t*>(&m_header), sizeof m_header}; }
    uint32_t BodySize() override;
    void RefuseBody() override;
    bool HandleMessage(OrNull<UHandle> body) override;
    std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) override;
    bool TakesAll() const override;
    void HasSent(const ConnWriteQueElm& message) override;
    void HasWritten() override;
    int32_t TimeLeft() const override;
    int32_t TimeLeftToWrite() const override;

    int32_t Patience() const;
    void NoteProgress();
    MgErr Enqueue(FPMsgInfo&& message, bool atHead);
    void Acknowledge(uint32_t sequence);
    static bool ClosesKQ(int32_t opCode) { return opCode == kFPDisposeKQ || opCode == kFPKQClosed; }
    bool HasClosedLastKQ(FPOpCode opCode);

    const uint32_t m_number;
    ProtocolGlobals& m_globals;
    const bool m_debugs;
    std::atomic<int32_t> m_valueCount = 0;
    std::atomic<uint32_t> m_lastProgress;       // when the client last read something, by UptimeInSecs
    std::atomic<uint32_t> m_overdueSince = 0;   // when IsStalled first found that the client has read nothing for too long; 0 if it hasn't
    const SplitTimer m_timeToAskIn;
    bool m_sendsPassing = false;                // the message being sent doesn't wait for acknowledgements

    FPHeader m_header{};
    std::span<const uint8_t> m_data;
    uint32_t m_acknowledged = 0;        // last message of the client that was acknowledged
    uint32_t m_nextSequence = 0;        // of this engine's messages
    uint32_t m_clientAcknowledged = 0;
    UHandle m_packet = nullptr;
};
