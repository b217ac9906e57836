#pragma once
#include "remotecall/TCPPacketInflateHelper.h"
#include "types/core/variants/RefnumExchange.h"

// While it lives, references to objects keep the numbers that the other side has sent: who reads them looks at them when the value is whole.
class TheirObjects final : public IRefnumExchange {
public:
    explicit TheirObjects(TCPPacketInflateHelper& reader) : m_reader(reader), m_others(reader.ExchangeRefnums(this)) {}
    ~TheirObjects() { m_reader.ExchangeRefnums(m_others); }
    TheirObjects(const TheirObjects&) = delete;

    uint32_t Received(const TDR& refnumType, uint32_t refnum) override
    {
        return refnumType.IsJQObjRef() || !m_others ? refnum : m_others->Received(refnumType, refnum);
    }
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override { return refnum; }

private:
    TCPPacketInflateHelper& m_reader;
    IRefnumExchange* const m_others;
};
