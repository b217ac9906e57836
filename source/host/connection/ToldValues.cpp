#include "host/connection/ToldValues.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObj.h"

bool ToldValues::AnswersPings() const
{
    constexpr uint32_t kPatienceMs = 10'000;
    return !m_ping || MilliSecs() - m_lastPing < kPatienceMs;
}

void ToldValues::Add(const RemoteKQObj& unit, int32_t element)
{
    if (!AnswersPings())
        return m_values.clear();
    const FPDCOInfoTableEntry* const entry = unit.DataBlock() ? DSFPElement(unit.DataBlock()->Header(), element) : nullptr;
    if (entry && !entry->isIndicator)  // the host can't set indicators, so their values need no care
        m_values[{unit.ServerRef(), element}] = ++m_count;
}

uint32_t ToldValues::TimeToNextPing() const
{
    constexpr uint32_t kBetweenMs = 100;
    const uint32_t since = MilliSecs() - m_lastPing;
    return since < kBetweenMs ? kBetweenMs - since : 0;
}

void ToldValues::PingFollows(uint32_t sequence)
{
    if (m_ping)  // the answer to that ping will do
        return;
    m_ping = {sequence, m_count};
    m_lastPing = MilliSecs();
}

void ToldValues::PingIsAnswered(uint32_t sequence)
{
    if (!m_ping || int32_t(sequence - m_ping->sequence) < 0)  // the awaited ping may have been replaced by a later one
        return;
    std::erase_if(m_values, [this](const auto& value) { return int32_t(m_ping->behind - value.second) >= 0; });
    m_ping.reset();
}
