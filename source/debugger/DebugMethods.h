// Changes of a unit's debugger state as methods: the debugger commits them, hosts send them.
#pragma once
#include "debugger/ISetDebuggerState.h"

namespace fq::jq::remoteobject {

// Numbers in the stream.
enum DebugMethodID : uint32_t {  // ORDER DEBUGMETHODS
    kChangeUserBreakPoints = 11,
    kChangeDebugState,
    kFire,
    kEnQPendingNode,
    kShowBreakNodeIdx,
    kStartHiliting,
    kSetTmpBreakPtAtCallerNIdx,
    kSubKQCall,
    kSetOpenFPWhenSteppedIn,
};

class DebugMethod final : public AsyncMethod {
public:
    using Words = std::vector<int32_t>;  // what the state's operation of that name takes; for kFire the clumps' indexes
    struct Kind;

    // The arguments of the state's operation of that name, in their order; for kFire the elements. std::bad_alloc.
    DebugMethod(DebugMethodID id, Words words, RMethodFlags flags = kPlainMethod);  // any but kEnQPendingNode
    explicit DebugMethod(CountedPtr<PendingNode> node);  // kEnQPendingNode

    DebugMethod* Clone() const override { return new DebugMethod(*this); }
    bool Equal(const RMethod* other) const override;     // as far as a second one would say nothing new
    void DbgPrint(DebugStream& text) const override;
    void Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const override;
    void Execute(RemoteObj* obj) const override;  // an object that is no debugger's: reported, and nothing happens

    // Behind number and flags. kCorruptErr: the record breaks off, or counts more than there is.
    [[nodiscard]] MgErr Read(BinDataReader& reader);

private:
    const Kind& m_kind;
    Words m_words;
    CountedPtr<PendingNode> m_node;
};

// Before the first transaction is read. kMemErr.
[[nodiscard]] MgErr RegisterDbgMethods();

}  // namespace fq::jq::remoteobject
