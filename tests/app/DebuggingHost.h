// A development host that debugs units: it keeps a picture of each, as the engine tells it.
#pragma once
#include "debugger/DebugMethods.h"
#include "debugger/DebuggerState.h"
#include "exec/interfaces/IDebuggee.h"
#include "host/TalkingHost.h"
#include "panels/units/UnitState.h"
#include "support/Written.h"
#include "text/streams/BinDataReader.h"
#include <cstring>
#include <memory>

using namespace fq::jq::remoteobject;

// What the host sees of a unit's debugger, and how it changes it.
struct Picture {
    Picture(uint32_t engineRef, uint32_t channelOfUnit) : ref(engineRef), channel(channelOfUnit), state(nullptr, 1, false) {}

    // The node where the first held clump stands; 0: none is held.
    int32_t HeldAt() const
    {
        const CountedPtr<PendingNode> first = state.FirstPendingNode();
        return first ? first->codeNode : 0;
    }

    const uint32_t ref, channel;  // the engine's numbers
    DebuggerState state;
};

// The link is a TalkingHost, or one that says and hears as it does.
template <class Link> class DebuggingHost : public Link {
public:
    using Link::Link;

    Picture& Attach(const std::string& unit, uint32_t hostChannel = 0)
    {
        this->Tell(kOpAttach, Counted(Counted(unit)), hostChannel);
        const RTCommandHeader answer = Await(kOpAttachAck);
        EXPECT_EQ(answer.error, kNoErr) << unit;
        HostUnitState unitState{};
        EXPECT_GT(this->tail.size(), sizeof unitState);
        std::memcpy(&unitState, this->tail.data(), std::min(this->tail.size(), sizeof unitState));
        Picture& picture = *m_pictures.emplace_back(std::make_unique<Picture>(unitState.debuggerRef, answer.targetChannel));
        Read(sizeof unitState, [&](BinDataReader& reader) { EXPECT_EQ(picture.state.Sync(reader, false, nullptr), kNoErr); });
        return picture;
    }
    // Here as there: what the engine is told by its host it doesn't tell him.
    void Change(Picture& picture, const DebugMethod& method)
    {
        const std::string record = Written([&](BinDataWriter& writer) {
            writer.WriteU32(picture.ref);
            method.Serialize(writer, nullptr, nullptr);
        });
        method.Execute(&picture.state);
        this->Tell(kOpRAsyncMethod, record);
        this->Tell(kOpPing, "");  // whose answer comes once the change has been made
        (void)Await(kOpPingAck);
    }
    void Mark(Picture& picture, int32_t node, uint8_t flags, bool on = true) { Change(picture, {kChangeUserBreakPoints, {node, flags, on}}); }
    void Fire(Picture& picture) { Change(picture, {kFire, {picture.state.FirstPendingNode()->qeIndex}}); }
    void Resume(Picture& picture)
    {
        Change(picture, {kChangeDebugState, {kDebugPaused | kDebugStepping, false}});
        Mark(picture, kAllNodes, kNodeStep, false);
        Fire(picture);
    }
    void WaitUntilHeld(const Picture& picture)
    {
        while (!picture.HeldAt())
            Take(this->Hear());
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
    void Take(const RTCommandHeader& header)
    {
        if (header.opCode == kOpRTransaction)
            Read(0, [this](BinDataReader& reader) { TakeTransaction(reader); });
        if (header.opCode == kOpRTxList)
            Read(0, [this](BinDataReader& reader) {
                for (uint32_t left = reader.ReadU32(); left; left--)
                    TakeTransaction(reader);
            });
    }
    void TakeTransaction(BinDataReader& reader)
    {
        CountedPtr<RTransaction> transaction;
        ASSERT_EQ(RTransaction::UnFlatten(1, reader, &transaction), kNoErr);
        for (const auto& picture : m_pictures)
            if (picture->ref == transaction->ServerRef())
                picture->state.CommitLocal(*transaction);
    }

    std::vector<std::unique_ptr<Picture>> m_pictures;
};
