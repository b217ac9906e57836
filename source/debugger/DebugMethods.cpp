/*
 * Turns each change of a debugger's state into a method that can be compared, printed, sent as
 * bytes and carried out. A DebugMethod holds its arguments and a reference to its row of the
 * kKinds table, which says how many words it has and which state function to call. Two kinds
 * differ: kFire has a list of any length, and kEnQPendingNode has a node instead of words. A
 * receiver fills a method with Read and then calls Execute.
 */
#include "debugger/DebugMethods.h"
#include "objects/remote/MethodKinds.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>

namespace fq::jq::remoteobject {

using State = ISetDebuggerState;
using Words = DebugMethod::Words;

// `execute` is null for the kind that carries a node, and `text` is null for kFire, which
// PrintFire prints.
struct DebugMethod::Kind {
    DebugMethodID id;
    uint8_t words;
    // Used as a bit mask: bit i is set if Equal has to compare word i, so 0b11 selects words 0 and
    // 1.
    uint8_t compared;  // number of words that tell two methods apart
    void (*execute)(State&, const Words&);
    const char* text;  // format for PrintPattern
};

// The constructor finds a row by subtracting the first number, so kFire, 13, must be in row 13 -
// 11 = 2.
static constexpr DebugMethod::Kind kKinds[] = {  // ORDER DEBUGMETHODS
    {kChangeUserBreakPoints, 3, 0b111, [](State& state, const Words& words) { state.ChangeUserBreakPoints(words[0], NodeDebugFlags(uint8_t(words[1])), words[2]); },
     "ChangeUserBreakPoints(idx=$0, m_val=#1, m_set=$2)"},
    {kChangeDebugState, 2, 0b11, [](State& state, const Words& words) { state.ChangeDebugState(DebugStateBits(uint32_t(words[0])), words[1]); },
     "ChangeDebugState(idx=$0, m_set=$1)"},
    {kFire, 0, 0, [](State& state, const Words& words) { state.Fire(words); }, nullptr},
    {kEnQPendingNode, 0, 0, nullptr, "EnPendingNode(pNode->qeIndex =$0)"},
    {kShowBreakNodeIdx, 2, 0b11, [](State& state, const Words& words) { state.ShowBreakNodeIdx(words[0], words[1]); },
     "ShowBreakNodeIdx(m_soIdx=#0, m_isNode= $1)"},
    {kStartHiliting, 1, 1, [](State& state, const Words& words) { state.StartHiliting(words[0]); }, "StartHiliting(m_lastNIdx = $0)"},
    {kSetTmpBreakPtAtCallerNIdx, 0, 0, [](State& state, const Words&) { state.SetTmpBreakPtAtCallerNIdx(); }, "SetTmpBreakPtAtCallerNIdx()"},
    {kSubKQCall, 3, 0b110, [](State& state, const Words& words) { state.SubKQCall(words[0], words[1], words[2]); },
     "SubKQCall(m_soIdx=$1, m_isNode= $2)"},
    {kSetOpenFPWhenSteppedIn, 1, 1, [](State& state, const Words& words) { state.SetOpenFPWhenSteppedIn(words[0]); },
     "SetOpenFPWhenSteppedIn(m_subKQNodeIdx = $0)"},
};
// Catches a missing row, 19 - 11 + 1 = 9, but not rows in the wrong order.
static_assert(std::size(kKinds) == kSetOpenFPWhenSteppedIn - kChangeUserBreakPoints + 1);

DebugMethod::DebugMethod(DebugMethodID id, Words words, RMethodFlags flags)
    : AsyncMethod(id, flags), m_kind(kKinds[id - kChangeUserBreakPoints]), m_words(std::move(words))
{
    // The functions in kKinds index the words unchecked, and Read takes its count from them. An
    // empty list for kChangeDebugState thus becomes two zeros.
    if (id != kFire)
        m_words.resize(m_kind.words);
}

DebugMethod::DebugMethod(CountedPtr<PendingNode> node) : DebugMethod(kEnQPendingNode, {}) { m_node = std::move(node); }

bool DebugMethod::Equal(const RMethod* other) const
{
    if (!RMethod::Equal(other))
        return false;
    const auto& same = static_cast<const DebugMethod&>(*other);
    if (m_kind.id == kFire)
        return m_words == same.m_words;
    for (size_t i = 0; i < m_words.size(); i++)
        if (m_kind.compared >> i & 1 && m_words[i] != same.m_words[i])
            return false;
    // Compares the identity of the nodes, not their contents. Without nodes both pointers are null
    // and equal.
    return m_node.Get() == same.m_node.Get();
}

static void PrintFire(DebugStream& text, const Words& elements)
{
    constexpr size_t kShown = 7;
    if (elements.empty()) {
        text << "Fire(EmptyList)";
        return;
    }
    for (size_t i = 0; i < std::min(elements.size(), kShown); i++)
        text << (i ? ", " : "Fire(qeIndex = ") << elements[i];
    if (elements.size() < kShown)
        text << ")";
    else
        text << ",...) nELt=" << uint32_t(elements.size());
}

void DebugMethod::DbgPrint(DebugStream& text) const
{
    if (m_kind.id == kFire)
        PrintFire(text, m_words);
    else
        PrintPattern(text, m_kind.text, m_node ? Words{m_node->qeIndex} : m_words);
}

void DebugMethod::Serialize(BinDataWriter& writer, OrNull<RemoteObj*>, OrNull<const RChannel*>) const
{
    WriteHeader(writer, Flags());
    if (m_node)
        return m_node->Flatten(writer);
    // Only kFire needs a count in the stream; for the others the reader knows it from kKinds.
    if (m_kind.id == kFire)
        writer.WriteU32(uint32_t(m_words.size()));
    for (const int32_t word : m_words)
        writer.WriteI32(word);
}

MgErr DebugMethod::Read(BinDataReader& reader)
{
    return CodeOf([&] {
        if (m_kind.id == kEnQPendingNode)
            m_node = PendingNode::Read(reader);
        for (int32_t& word : m_words)
            word = reader.ReadI32();
        // Stops at the first read error, so that a count larger than the record can't keep the
        // list growing.
        for (uint32_t left = m_kind.id == kFire ? reader.ReadU32() : 0; left && !reader.GetError(); left--)
            m_words.push_back(reader.ReadI32());
        return reader.GetError();
    });
}

void DebugMethod::Execute(RemoteObj* obj) const
{
    // Must come before the static_cast, which doesn't check the type itself.
    if (!obj || !obj->InheritsFrom(State::kType)) {
        DBG_REPORT(kDWarnInternal, "method " << ID() << " was sent to an object that is no debugger");
        return;
    }
    auto& state = static_cast<State&>(*obj);
    if (m_node)
        state.EnQPendingNode(m_node);
    else if (m_kind.execute)
        m_kind.execute(state, m_words);
}

MgErr RegisterDbgMethods()
{
    // Expands to the id of each row, so a new row is registered without a change here.
    return []<size_t... kRow>(std::index_sequence<kRow...>) {
        return RegisterMethodKinds<DebugMethod, kKinds[kRow].id...>();
    }(std::make_index_sequence<std::size(kKinds)>());
}

}  // namespace fq::jq::remoteobject
