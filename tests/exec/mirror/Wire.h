// A connection between two contexts in one process, for objects and their mirrors.
#pragma once
#include "objects/remote/RemoteObj.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"

using namespace fq::jq::remoteobject;

// One end of the connection. What is sent here arrives at the other end as bytes, and is executed in the context there.
class Wire : public RChannel {
public:
    Wire(RemoteObj* object, uintptr_t farContext) : m_object(object), m_farContext(farContext) {}

    MgErr SendCommit(const RTransaction& transaction) override
    {
        HandleOutputBuf output(256);
        BinDataWriter writer(&output, GetNonSwappingEndianizer());
        transaction.Flatten(writer, m_object, this);
        sent++;
        lastSize = output.GetBytesWritten();
        MemInputBuf input(*output.GetHandle(false), lastSize);
        BinDataReader reader(&input, GetNonSwappingEndianizer());
        return other ? other->ReceiveCommit(m_farContext, reader, other->GetSelfRef()) : kNoErr;
    }
    MgErr SendCommit(uint32_t, const AsyncMethod&) override { return kNoErr; }

    Wire* other = nullptr;
    std::atomic<int32_t> sent = 0;
    uint32_t lastSize = 0;

private:
    RemoteObj* m_object;
    uint32_t m_farContext;
};
