// A message to the development host in its connection's queue.
#pragma once
#include "host/messages/MsgInfo.h"
#include "net/ConnWriteQueue.h"

class RTConnWriteQueElm final : public ConnWriteQueElm {
public:
    explicit RTConnWriteQueElm(const MsgInfo& message) : m_message(message) {}  // throws std::bad_alloc
    ~RTConnWriteQueElm() override { m_message.DisposeBlock(); }

    MsgInfo& Message() { return m_message; }

    int32_t CurrentOpCode() const override { return m_message.opCode; }
    // A message about a channel isn't needed once the channel is closed, unless it is an answer that the host waits for.
    bool ForChannel(uint32_t channel) const override { return m_message.targetChannel == channel && !m_message.answers; }
    uint32_t Channel() const override { return m_message.targetChannel; }
    uint32_t DuplicateKey() const override;
    bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const override;
    bool TakesOver(const ConnWriteQueElm& queued) override;
    // Joins transactions that follow each other in the queue, so that they are sent together.
    bool Coalesce(ConnWriteQueElm& next) override;

    [[nodiscard]] static MgErr InitPool();
    static void* operator new(size_t size);
    static void operator delete(void* element);

private:
    bool MayFollow(const fq::jq::remoteobject::RTransaction& newer) const;

    MsgInfo m_message;
};
