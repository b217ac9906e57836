#include "panels/messages/FPPacketBuilder.h"
#include "exec/dataspace/DataSpace.h"
#include <algorithm>
#include <cstring>

DataSpace* FPPacketBuilder::SpaceIfAny() const { return TargetDSOfRefnum(m_message.serverRef); }

Gexon* FPPacketBuilder::UnitIfAny() const { return UnitOfRefnum(m_message.serverRef); }

DataSpace& FPPacketBuilder::Space() const
{
    DataSpace* const space = SpaceIfAny();
    OrThrow(space ? kNoErr : kArgErr);
    return *space;
}

Gexon& FPPacketBuilder::Unit() const
{
    Gexon* const unit = UnitIfAny();
    OrThrow(unit ? kNoErr : kArgErr);
    return *unit;
}

uint8_t* FPPacketBuilder::MakeData(uint32_t size)
{
    m_message.data.Reset(OrThrow(DSNewHClr(size)));
    return *m_message.data.Get();
}

void FPPacketBuilder::TakeData(HandleOutputBuf* output) { m_message.data.Reset(OrThrow(output->GetHandle(true))); }

const FPPacketKind* FindFPPacketKind(FPOpCode opCode)
{
    for (const auto& kinds : {PacketsOfValues(), PacketsOfUnits(), PacketsOfChanges()})
        if (const auto kind = std::ranges::find(kinds, opCode, &FPPacketKind::opCode); kind != kinds.end())
            return &*kind;
    return nullptr;
}
