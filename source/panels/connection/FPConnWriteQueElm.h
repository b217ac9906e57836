// A message to a panel client in its connection's queue.
#pragma once
#include "net/ConnWriteQueue.h"
#include "panels/connection/FPMsgInfo.h"

// Gives the general write queue its view of a panel message: the queue asks these overrides which
// unit a message belongs to, whether it may pass others, and whether it replaces or absorbs a
// queued one. FPConnection reads and fills the message itself through Message when it builds the
// packet.
class FPConnWriteQueElm final : public ConnWriteQueElm {
public:
    explicit FPConnWriteQueElm(FPMsgInfo&& message) noexcept : m_message(std::move(message)) {}

    FPMsgInfo& Message() { return m_message; }
    const FPMsgInfo& Message() const { return m_message; }

    int32_t CurrentOpCode() const override { return m_message.opCode; }
    bool ForChannel(uint32_t channel) const override { return m_message.serverRef == channel; }
    uint32_t Channel() const override { return m_message.serverRef; }
    bool PassesOthers() const override;
    // A value update and a chart reset of one element share a key, so IsDuplicate can compare them
    // although their opcodes differ.
    uint32_t DuplicateKey() const override;
    bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const override;
    bool TakesOver(const ConnWriteQueElm& queued) override;

    // Must succeed before the first element is created, because operator new takes its memory from
    // the pool.
    [[nodiscard]] static MgErr InitPool();
    static void* operator new(size_t size);
    static void operator delete(void* element);

private:
    FPMsgInfo m_message;
};
