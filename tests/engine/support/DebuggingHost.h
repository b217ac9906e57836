// A development host that runs and debugs units. It keeps a picture of each unit, according to what the engine tells it.
#pragma once
#include "context/ContextApi.h"
#include "debugger/DebugMethods.h"
#include "debugger/DebuggerState.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "exec/panel/DisplayPacket.h"
#include "host/TalkingHost.h"
#include "host/TestHost.h"
#include "host/connection/RTProtocol.h"
#include "panels/units/UnitState.h"
#include "support/DebugLines.h"
#include "support/TimeLimit.h"
#include "support/Written.h"
#include "text/streams/BinDataReader.h"
#include <cstring>
#include <map>
#include <memory>

using namespace fq::jq::remoteobject;

// What the host knows of a unit, and how the host changes it.
struct Picture {
    Picture(uint32_t engineRef, uint32_t channelOfUnit, uint32_t executionOfUnit = 0, uint32_t numberOfUnit = 0)
        : ref(engineRef), channel(channelOfUnit), execution(executionOfUnit), unit(numberOfUnit), state(nullptr, 1, false)
    {
    }

    // The node where the first held clump stands; 0: none is held.
    int32_t HeldAt() const
    {
        const CountedPtr<PendingNode> first = state.FirstPendingNode();
        return first ? first->codeNode : 0;
    }

    void Take(const RMethod& change)  // a change to the unit's execution
    {
        const auto* const method = dynamic_cast<const RemoteKQMethod*>(&change);
        if (!method)
            return;
        const int32_t first = method->Arguments()[0];
        if (method->ID() == kSetKQExecStatePrivate)
            execState = uint32_t(first);
        else if (method->ID() == kUpdateDCOFromOpData)
            values[first] = method->Data();
        else if (method->ID() == kUpdateDCOFromExecData && method->Data().size() >= DisplayPacket::kHeaderSize)
            values[first] = method->Data().substr(DisplayPacket::kHeaderSize);
    }

    // The engine's numbers of the debugger, of the unit's channel, of its execution, and the one by which held clumps name it as a caller.
    const uint32_t ref, channel, execution, unit;
    DebuggerState state;
    uint32_t execState = kKQIdle;
    std::map<int32_t, std::string> values;  // flattened, by the elements of the unit's panel
};

// Debugs units from elsewhere, whatever the connection is.
class Watcher {
public:
    virtual ~Watcher() = default;

    virtual Picture& Attach(const std::string& unit, uint32_t hostChannel = 0) = 0;
    virtual void Update() = 0;  // takes in all that the engine has said until now
    virtual void KeepWires(const Picture& picture, bool keeps = true) = 0;  // from now on the engine keeps the wires' last values
    virtual std::string ValueOnWire(const Picture& picture, uint32_t wire) = 0;  // empty: there has been none

    // Makes the change here as well, because the engine doesn't tell a debugger of the changes that the debugger has asked for.
    void Change(Picture& picture, const DebugMethod& method)
    {
        BeginChange(picture, method);
        Update();  // the engine answers once it has made the change
    }
    void BeginChange(Picture& picture, const DebugMethod& method)
    {
        const std::string record = Written([&](BinDataWriter& writer) {
            writer.WriteU32(picture.ref);
            method.Serialize(writer, nullptr, nullptr);
        });
        method.Execute(&picture.state);
        SendChange(record);
    }
    void Mark(Picture& picture, int32_t node, uint8_t flags, bool on = true) { Change(picture, {kChangeUserBreakPoints, {node, flags, on}}); }
    void Fire(Picture& picture)
    {
        if (const CountedPtr<PendingNode> first = picture.state.FirstPendingNode())  // otherwise it has gone on meanwhile
            Change(picture, {kFire, {first->qeIndex}});
    }
    void Resume(Picture& picture)
    {
        Change(picture, {kChangeDebugState, {kDebugPaused | kDebugStepping, false}});
        Mark(picture, kAllNodes, kNodeStep, false);
        Fire(picture);
    }

protected:
    virtual void SendChange(const std::string& record) = 0;

    template <class... Numbers> Picture& Add(Numbers... numbers) { return *m_pictures.emplace_back(std::make_unique<Picture>(numbers...)); }
    void TakeTransaction(BinDataReader& reader)
    {
        CountedPtr<RTransaction> transaction;
        ASSERT_EQ(RTransaction::UnFlatten(1, reader, &transaction), kNoErr);
        for (const auto& picture : m_pictures)
            if (picture->ref == transaction->ServerRef())
                picture->state.CommitLocal(*transaction);
            else if (picture->execution == transaction->ServerRef())
                for (const CountedPtr<RMethod>& method : transaction->Methods())
                    picture->Take(*method.Get());
    }
    void TakeMethod(BinDataReader& reader)  // a change that another debugger has made
    {
        const uint32_t ref = reader.ReadU32();
        CountedPtr<RMethod> method;
        ASSERT_EQ(RMethodDeSerializers::QueryUnFlatten(reader, &method), kNoErr);
        for (const auto& picture : m_pictures)
            if (picture->ref == ref)
                picture->state.CommitLocal(dynamic_cast<const AsyncMethod&>(*method.Get()));
            else if (picture->execution == ref)
                picture->Take(*method.Get());
    }

private:
    std::vector<std::unique_ptr<Picture>> m_pictures;
};

// `Link` is TalkingHost, or a class with the same functions.
template <class Link> class DebuggingHost : public Link, public Watcher {
public:
    using Link::Link;

    Picture& Attach(const std::string& unit, uint32_t hostChannel = 0) override
    {
        this->Tell(kOpAttach, Counted(Counted(unit)), hostChannel);
        const RTCommandHeader answer = Await(kOpAttachAck);
        EXPECT_EQ(answer.error, kNoErr) << unit;
        HostUnitState unitState{};
        EXPECT_GE(this->tail.size(), sizeof unitState);
        std::memcpy(&unitState, this->tail.data(), std::min(this->tail.size(), sizeof unitState));
        Picture& picture = Add(unitState.debuggerRef, answer.targetChannel, unitState.executionRef, unitState.unitRef);
        picture.execState = unitState.execState;
        if (this->tail.size() > sizeof unitState)  // a probe has no debugger
            Read(sizeof unitState, [&](BinDataReader& reader) { EXPECT_EQ(picture.state.Sync(reader, false, nullptr), kNoErr); });
        return picture;
    }
    void Update() override
    {
        this->Tell(kOpPing, "");
        (void)Await(kOpPingAck);
    }
    void KeepWires(const Picture& picture, bool keeps) override
    {
        this->Tell(kOpSetAfterProbesState, "", 0, picture.channel, keeps);
        EXPECT_EQ(Await(kOpSetAfterProbesStateAck).error, kNoErr);
    }
    std::string ValueOnWire(const Picture& picture, uint32_t wire) override
    {
        this->Tell(kOpGetAPData, "", 0, picture.channel, wire);
        return Await(kOpGetAPDataAck).error ? "" : this->tail;
    }
    void WaitUntilHeld(const Picture& picture)
    {
        while (!picture.HeldAt())
            Take(this->Hear());
    }

    // -- Runs. The panel has to be open: only then does the engine tell its values
    void OpenPanel(const Picture& picture, bool opens = true)
    {
        Order(picture, kSetDSFPHeapStatusPrivate, {opens, 0, 0});
        Order(picture, kSetDSWindowStatusPrivate, {opens});
    }
    void SetValue(const Picture& picture, int32_t element, int32_t number)
    {
        Order(picture, kUpdateDCOFromOpData, {uint32_t(element)}, Counted(Bytes(&number, sizeof number)));
    }
    void Run(Picture& picture)
    {
        Update();  // takes in what the engine has told of the run before
        picture.execState = kKQActive;
        Order(picture, kGoPrivate, {});
    }
    void AwaitEnd(const Picture& picture)
    {
        for (LongWait wait; picture.execState != kKQIdle && wait.GoesOn();)
            Update();
        EXPECT_EQ(picture.execState, uint32_t(kKQIdle));
    }
    int32_t ValueOf(Picture& picture, int32_t element)
    {
        constexpr uint32_t kAlsoIfKnown = 1;
        picture.values.erase(element);
        Order(picture, kOpValueUpdatePrivate, {uint32_t(element), kAlsoIfKnown});
        for (LongWait wait; !picture.values.contains(element) && wait.GoesOn();)
            Update();
        int32_t number = 0;
        EXPECT_EQ(picture.values[element].size(), sizeof number);
        std::memcpy(&number, picture.values[element].data(), std::min(picture.values[element].size(), sizeof number));
        return number;
    }

    RTCommandHeader Await(int32_t opCode)
    {
        for (;;)
            if (const RTCommandHeader header = this->Hear(); header.opCode == opCode)
                return header;
            else
                Take(header);
    }
    template <class TakeData> void Read(size_t from, TakeData take)
    {
        MemInputBuf input(reinterpret_cast<const uint8_t*>(this->tail.data()) + from, uint32_t(this->tail.size() - from));
        BinDataReader reader(&input, GetNonSwappingEndianizer());
        take(reader);
        EXPECT_EQ(reader.GetError(), kNoErr);
    }

private:
    void Order(const Picture& picture, RemoteKQMethodID method, std::initializer_list<uint32_t> words, const std::string& data = "")
    {
        const uint32_t head[] = {picture.execution, method, 0};
        this->Tell(kOpRAsyncMethod, Bytes(head, sizeof head) + Bytes(words.begin(), words.size() * sizeof(uint32_t)) + data);
    }
    void SendChange(const std::string& record) override { this->Tell(kOpRAsyncMethod, record); }
    void Take(const RTCommandHeader& header)
    {
        if (header.opCode == kOpRTransaction)
            Read(0, [this](BinDataReader& reader) { TakeTransaction(reader); });
        if (header.opCode == kOpRAsyncMethod)
            Read(0, [this](BinDataReader& reader) { TakeMethod(reader); });
        if (header.opCode == kOpRTxList)
            Read(0, [this](BinDataReader& reader) {
                for (uint32_t left = reader.ReadU32(); left; left--)
                    TakeTransaction(reader);
            });
    }
};

// A link that runs on the test's own thread, which is the engine's main loop.
class OwnLink : public TestHost {
public:
    explicit OwnLink(RunUntil runUntil) : TestHost(PortForHosts(), std::move(runUntil))
    {
        EXPECT_EQ(Establish(), 0u);
    }
    void Tell(int32_t opCode, const std::string& data, uint32_t hostChannel = 0, uint32_t targetChannel = 0, uint32_t argument = 0)
    {
        SendCommand(opCode, data, targetChannel, {argument}, hostChannel);
    }
    RTCommandHeader Hear()
    {
        Message message = ReceiveMessage();
        tail = std::move(message.tail);
        return message.header;
    }
    std::string tail;  // data of the message that was received last
};
using DevelopmentHost = DebuggingHost<OwnLink>;
