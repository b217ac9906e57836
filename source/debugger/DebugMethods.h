// The changes of a unit's debugger state, as methods that the debugger commits and hosts send.
#pragma once
#include "debugger/ISetDebuggerState.h"

namespace fq::jq::remoteobject {

// These numbers are part of the stream.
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
    using Words = std::vector<int32_t>;  // the arguments of the state's function of the same name; for kFire the clumps' indexes
    struct Kind;

    // `words` are the arguments of the ISetDebuggerState function that the method is named after, in their order; for kFire
    // the indexes of the clumps. Any id except kEnQPendingNode is allowed. Throws std::bad_alloc.
    DebugMethod(DebugMethodID id, Words words, RMethodFlags flags = kPlainMethod);
    explicit DebugMethod(CountedPtr<PendingNode> node);  // makes a kEnQPendingNode

    DebugMethod* Clone() const override { return new DebugMethod(*this); }
    bool Equal(const RMethod* other) const override;     // true if carrying out both has the same effect as one of them
    void DbgPrint(DebugStream& text) const override;
    void Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const override;
    void Execute(RemoteObj* obj) const override;  // if obj isn't a debugger's state, only reports it

    // Reads what follows the method's number and flags. Returns kCorruptErr if the record is too short for its counts.
    [[nodiscard]] MgErr Read(BinDataReader& reader);

private:
    const Kind& m_kind;
    Words m_words;
    CountedPtr<PendingNode> m_node;
};

// Call before the first transaction is read. Returns kMemErr if there is no memory.
[[nodiscard]] MgErr RegisterDbgMethods();

}  // namespace fq::jq::remoteobject
