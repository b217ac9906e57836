// The connection of a client who shows panels, or debugs units, of this engine: the protocol of its messages. What they do is told by
// FPServerConnection.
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

    // The message received last. What reads on in a command keeps its data.
    const FPHeader& Header() const { return m_header; }
    std::span<const uint8_t> Data() const { return m_data; }
    MgErr ReceivedError() const override { return m_header.error; }

    // Any thread. Without an error it is sent, unless the client takes too little. kConnClosedErr, kMemErr.
    MgErr SendPacket(FPMsgInfo&& message, bool atHead = false);
    MgErr Reply(FPOpCode opCode, const FPHeader& command, MgErr err = kNoErr) { return SendPacket(std::move(FPMsgInfo(opCode, command.serverRef).Answering(command, err))); }

    // What a command did, at once or later. Without memory for it the connection ends: he would believe that he was heard.
    void CommandEnded(FPOpCode opCode, MgErr err);

    // What he knows already. Who has gone without a word, and says nothing of it either, is found out so.
    void AcknowledgeAgain();

    // 0 says goodbye first, and ends when that has been sent; anything else is why it ends at once.
    void Close(MgErr whyOrNone);

protected:
    FPConnection(ProtocolGlobals& globals, uint32_t conn, const NCAddr& peer, bool debugs);

    void SetEstablished() { m_established = true; }
    virtual void CommandAction() = 0;                    // carries out the message received last
    virtual void HasRefused() = 0;                       // it was too long
    virtual void FillMessage(FPMsgInfo& message) = 0;    // with what it tells as of now. Throws: it isn't sent
    virtual size_t GetOpenKQRefCount() const = 0;
    struct Passed {
        FPOpCode opCode;
        uint32_t serverRef, bytes;
        bool wasSent;
    };
    virtual void LogNetTraffic(const Passed& message) {}

    uint32_t NextSequence() const { return m_nextSequence; }  // of the message that is being filled
    void ExpectValues(int32_t delta) { m_valueCount += delta; }  // so many may wait at once, besides all else: one for each element

    void AcknowledgedUpTo(uint32_t sequence);  // by the client
    bool IsStalled();  // he has taken nothing for long, though something waits for him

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
    std::atomic<uint32_t> m_lastProgress;       // when the client took something, by UptimeInSecs
    const SplitTimer m_timeToAskIn;
    bool m_sendsPassing = false;                // a message that doesn't wait for acknowledgements

    FPHeader m_header{};
    std::span<const uint8_t> m_data;
    uint32_t m_acknowledged = 0;        // of the client's messages
    uint32_t m_nextSequence = 0;        // of ours
    uint32_t m_clientAcknowledged = 0;
    UHandle m_packet = nullptr;
};
