// Operations on remote objects that can be written down, sent and carried out elsewhere. Each kind of method has a
// number, and registers how its record is read.
//
// In a stream a method is its number, its flags and its own data, all big-endian. Readers know the stream's end; a
// record that breaks off latches their error.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "core/memory/CountedPtr.h"
#include "core/signals/NotificationEvent.h"

using RDomain = uint32_t;  // objects with one server reference are told apart by it: their context's address as a number, or 0

class BinDataReader;
class BinDataWriter;
class DebugStream;

namespace fq::jq::remoteobject {

class RChannel;
class RemoteObj;

enum RMethodFlags : uint32_t {
    kPlainMethod = 0,
    kNotExecutedLocally = 0x1,  // a transaction that is executed here leaves it out
    kServerOnly = 0x4,          // runs only where the object is the server, and is never sent
};
FLAGS(RMethodFlags)

class RMethod : public NotificationEvent {
public:
    uint32_t ID() const override { return m_id; }
    RMethod* Clone() const override = 0;
    RMethodFlags Flags() const { return m_flags; }

    // Overrides write what the base does, then their own data. obj is the object that the method is sent for, channel
    // the way it takes. Either may be null.
    virtual void Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const;
    virtual bool Equal(const RMethod* other) const { return m_id == other->m_id; }
    bool operator==(const RMethod& other) const { return Equal(&other); }
    virtual void DbgPrint(DebugStream& text) const = 0;

    static int32_t LiveCount();

protected:
    RMethod(uint32_t methodId, RMethodFlags flags);  // the number is never 0
    RMethod(const RMethod& other);
    ~RMethod() override;
    void WriteHeader(BinDataWriter& writer, RMethodFlags flags) const;

private:
    uint32_t m_id;
    RMethodFlags m_flags;
};

class AsyncMethod : public RMethod {
public:
    AsyncMethod* Clone() const override = 0;
    virtual void Execute(RemoteObj* obj) const = 0;

protected:
    using RMethod::RMethod;
};

// What a method's commit gives back to its caller; most give nothing.
class CallReturnedRec : public NotificationEvent {};
using CallReturned = CountedPtr<CallReturnedRec>;

class RMethodDeSerializers {
public:
    // Both start behind number and flags. The first makes the method, the second carries it out on obj at once. An
    // error is the reader's, or the result.
    using QueryUnFlattenProc = MgErr (*)(uint32_t flags, BinDataReader& reader, CountedPtr<RMethod>* method);
    using DeSerializeAndExecuteProc = MgErr (*)(uint32_t flags, BinDataReader& reader, RemoteObj* obj, CallReturned* result);

    // Kinds register at the start, before the first record is read; a second procedure replaces the first. kMemErr.
    [[nodiscard]] static MgErr RegisterQueryUnFlattenProc(uint32_t methodId, QueryUnFlattenProc proc);
    [[nodiscard]] static MgErr RegisterDeSerializeAndExecuteProc(uint32_t methodId, DeSerializeAndExecuteProc proc);

    // The next record. kCorruptErr: a number that nobody registered, or a record that breaks off.
    [[nodiscard]] static MgErr QueryUnFlatten(BinDataReader& reader, CountedPtr<RMethod>* method);
    [[nodiscard]] static MgErr DeSerializeAndExecute(BinDataReader& reader, OrNull<RemoteObj*> obj, CallReturned* result);
};

}  // namespace fq::jq::remoteobject
