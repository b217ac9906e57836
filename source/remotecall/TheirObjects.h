#pragma once
#include "remotecall/TCPPacketInflateHelper.h"
#include "types/core/variants/RefnumExchange.h"

// While this object exists, references to objects inside values keep the numbers that the peer has sent. The code that reads the value
// converts them when it is complete.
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
