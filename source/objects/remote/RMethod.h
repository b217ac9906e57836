// Operations on remote objects, which can be written to a stream, sent and carried out elsewhere. Each kind of
// method has a number, and registers a function that reads its record.
//
// In a stream a method consists of its number, its flags and its own data, all big-endian. Readers know where the
// stream ends; an incomplete record sets their error.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "core/memory/CountedPtr.h"
#include "core/signals/NotificationEvent.h"

using RDomain = uint32_t;  // distinguishes objects with the same server reference: the address of their context as a number, or 0

class BinDataReader;
class BinDataWriter;
class DebugStream;

namespace fq::jq::remoteobject {

class RChannel;
class RemoteObj;

enum RMethodFlags : uint32_t {
    kPlainMethod = 0,
    kNotExecutedLocally = 0x1,  // skipped when a transaction is executed in this process
    kServerOnly = 0x4,          // runs only where the object is the server, and is never sent
};
FLAGS(RMethodFlags)

class RMethod : public NotificationEvent {
public:
    uint32_t ID() const override { return m_id; }
    RMethod* Clone() const override = 0;
    RMethodFlags Flags() const { return m_flags; }

    // Writes the method. An override calls the base first, then writes its own data. obj is the object that the
    // method is sent for, and channel the way it is sent by; either may be null.
    virtual void Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const;
    virtual bool Equal(const RMethod* other) const { return m_id == other->m_id; }
    bool operator==(const RMethod& other) const { return Equal(&other); }
    virtual void DbgPrint(DebugStream& text) const = 0;

    static int32_t LiveCount();

protected:
    RMethod(uint32_t methodId, RMethodFlags flags);  // methodId must not be 0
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

// Result that a method returns to the code that commits it; most methods return none.
class CallReturnedRec : public NotificationEvent {};
using CallReturned = CountedPtr<CallReturnedRec>;

class RMethodDeSerializers {
public:
    // Read a record behind its number and flags. The first type of function makes the method; the second carries
    // it out on obj at once. They return the reader's error, or the method's.
    using QueryUnFlattenProc = MgErr (*)(uint32_t flags, BinDataReader& reader, CountedPtr<RMethod>* method);
    using DeSerializeAndExecuteProc = MgErr (*)(uint32_t flags, BinDataReader& reader, RemoteObj* obj, CallReturned* result);

    // Call at the start, before the first record is read. Registering another function for the same number
    // replaces the first. Return kMemErr if memory runs out.
    [[nodiscard]] static MgErr RegisterQueryUnFlattenProc(uint32_t methodId, QueryUnFlattenProc proc);
    [[nodiscard]] static MgErr RegisterDeSerializeAndExecuteProc(uint32_t methodId, DeSerializeAndExecuteProc proc);

    // Read the next record. Return kCorruptErr if its number isn't registered, or the record is incomplete.
    [[nodiscard]] static MgErr QueryUnFlatten(BinDataReader& reader, CountedPtr<RMethod>* method);
    [[nodiscard]] static MgErr DeSerializeAndExecute(BinDataReader& reader, OrNull<RemoteObj*> obj, CallReturned* result);
};

}  // namespace fq::jq::remoteobject
