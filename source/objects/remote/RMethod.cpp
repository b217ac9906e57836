#include "objects/remote/RMethod.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <unordered_map>

namespace fq::jq::remoteobject {

static std::atomic<int32_t> gRMethodCnt;

RMethod::RMethod(uint32_t methodId, RMethodFlags flags) : m_id(methodId), m_flags(flags) { gRMethodCnt++; }
RMethod::RMethod(const RMethod& other) : RMethod(other.m_id, other.m_flags) {}
RMethod::~RMethod() { gRMethodCnt--; }
int32_t RMethod::LiveCount() { return gRMethodCnt; }

void RMethod::Serialize(BinDataWriter& writer, OrNull<RemoteObj*>, OrNull<const RChannel*>) const { WriteHeader(writer, m_flags); }

void RMethod::WriteHeader(BinDataWriter& writer, RMethodFlags flags) const
{
    writer.WriteU32(m_id);
    writer.WriteU32(flags);
}

namespace {

template <class Proc> class ProcTable {
public:
    MgErr Register(uint32_t id, Proc proc)
    {
        const std::lock_guard lock(m_lock);
        return CodeOf([&] { return m_procs[id] = proc, kNoErr; });
    }

    // Reads a record's header. Returns null, and reports it, if the kind is unknown: the rest of the stream can't be read then.
    Proc For(BinDataReader& reader, uint32_t* flags)
    {
        uint32_t id;
        reader.ReadNumbers(id, *flags);
        if (reader.GetError())
            return nullptr;
        if (id == 0) {
            DBG_REPORT(kDWarn, "Invalid query ID = 0");
            return nullptr;
        }
        const std::lock_guard lock(m_lock);
        const auto found = m_procs.find(id);
        if (found != m_procs.end())
            return found->second;
        DBG_REPORT(kDWarn, "Failed to find the DeSerialize proc for ID = " << id);
        return nullptr;
    }

private:
    Lock<"RMethod procedures"> m_lock;
    std::unordered_map<uint32_t, Proc> m_procs;
};

}  // namespace

// Returns the table of procedures. It is made on first use, because kinds register while the program starts, and never destroyed, because
// streams may end late.
static auto& QueryUnFlattenProcTable()
{
    static auto& table = *new ProcTable<RMethodDeSerializers::QueryUnFlattenProc>;
    return table;
}

static auto& DeSerializeAndExecuteProcTable()
{
    static auto& table = *new ProcTable<RMethodDeSerializers::DeSerializeAndExecuteProc>;
    return table;
}

MgErr RMethodDeSerializers::RegisterQueryUnFlattenProc(uint32_t methodId, QueryUnFlattenProc proc)
{
    return QueryUnFlattenProcTable().Register(methodId, proc);
}

MgErr RMethodDeSerializers::RegisterDeSerializeAndExecuteProc(uint32_t methodId, DeSerializeAndExecuteProc proc)
{
    return DeSerializeAndExecuteProcTable().Register(methodId, proc);
}

template <class Table, class... Arguments> static MgErr ReadRecord(Table& table, BinDataReader& reader, Arguments... arguments)
{
    uint32_t flags;
    const auto proc = table.For(reader, &flags);
    if (!proc)
        return kCorruptErr;
    const MgErr err = proc(flags, reader, arguments...);
    return err ? err : reader.GetError();
}

MgErr RMethodDeSerializers::QueryUnFlatten(BinDataReader& reader, CountedPtr<RMethod>* method)
{
    const MgErr err = ReadRecord(QueryUnFlattenProcTable(), reader, method);
    return err || *method ? err : kMemErr;
}

MgErr RMethodDeSerializers::DeSerializeAndExecute(BinDataReader& reader, OrNull<RemoteObj*> obj, CallReturned* result)
{
    return ReadRecord(DeSerializeAndExecuteProcTable(), reader, obj, result);
}

}  // namespace fq::jq::remoteobject
