/*
 * Builds a tree of nodes for a datum and lets them take turns in growing to fuller styles until
 * the text would exceed the caller's limit. ConvertToString drives this: CreateNode picks a maker
 * by type code, PromoteNodesWithinBudget spends the limit level by level, and the root then
 * appends the whole tree. Basic numbers skip the tree and go straight to AppendUnknown. All
 * settings live in the printer held by gSingleton, so it must be created before use.
 */
#include "data/print/TDPrint.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <deque>

namespace TDP {

static std::unique_ptr<TDPrint> gSingleton;

MgErr TDPrint::CreateSingletonInstance()
{
    if (gSingleton) {
        DBG_REPORT(kDWarnInternal, "Duplicate or mismatched calls to TDPrint::CreateSingletonInstance");
        return kArgErr;
    }
    gSingleton = std::make_unique<TDPrint>();
    return kNoErr;
}

MgErr TDPrint::DisposeSingletonInstance()
{
    if (!gSingleton) {
        DBG_REPORT(kDWarn, "Duplicate or mismatched calls to TDPrint::DisposeSingletonInstance");
        return kArgErr;
    }
    gSingleton.reset();
    return kNoErr;
}

TDPrint* TDPrint::GetSingletonInstance()
{
    if (!gSingleton)
        DBG_REPORT(kDWarnInternal, "TDPrint::GetSingletonInstance called without valid call to CreateSingletonInstance()");
    return gSingleton.get();
}

MgErr TDPrint::RegisterRefnumNodeCreationFunctor(RefnumKind refnumKind, NodeCreationFunctor create)
{
    return m_refnumNodes.emplace(refnumKind, create).second ? kNoErr : kArgErr;
}

MgErr TDPrint::UnregisterRefnumNodeCreationFunctor(RefnumKind refnumKind) { return m_refnumNodes.erase(refnumKind) ? kNoErr : kArgErr; }

std::unique_ptr<Node> TDPrint::CreateNode(const TDR& type, const void* dataToKeep) const
{
    switch (type.GetTypeCode()) {
    case kTCBoolean: return MakeBooleanNode(type, dataToKeep, this);
    case kTCArray: case kTCSubArray: return MakeArrayNode(type, dataToKeep, this);
    case kTCCluster: return MakeClusterNode(type, dataToKeep, this);
    case kTCFixedPoint: return MakeFixedPointNode(type, dataToKeep, this);
    case kTCRefnum:
        // A kind without a registered function leaves the switch through default and gets the
        // unknown node.
        if (const auto found = m_refnumNodes.find(TDRRefnum(type).GetDAZuKind()); found != m_refnumNodes.end())
            return found->second(type, dataToKeep, this);
    default: break;
    }
    return MakeUnknownNode(type, dataToKeep, this);
}

void TDPrint::AppendUnknown(const TDR& type, const void* data, std::string* text) const
{
    if (!m_unknownHandler || m_unknownHandler(type, data, text))
        *text += "<??" "?>";
}

// A queue of the nodes of one level. Each node is expanded by one step before any gets its next step.
namespace {
class NodePtrQueue {
public:
    void push_back(Node* node) { m_nodes.push_back(node); }
    // Stores the parent and an index instead of every child, so a node with 1000 children costs
    // one entry.
    void PushChildrenOf(Node* node)
    {
        if (node->GetChild(0))
            m_parents.push_back({node, 0});
    }
    bool IsEmpty() const { return m_nodes.empty() && m_parents.empty(); }
    Node* TakeFront()
    {
        // Children not yet visited go first. Nodes that were pushed back wait in m_nodes, so none
        // gets a second step before its whole level had the first. The queue must not be empty.
        if (m_parents.empty()) {
            Node* const node = m_nodes.front();
            m_nodes.pop_front();
            return node;
        }
        Children& children = m_parents.front();
        Node* const node = children.parent->GetChild(children.next++);
        if (!children.parent->GetChild(children.next))
            m_parents.pop_front();
        return node;
    }

private:
    struct Children {
        Node* parent;
        uint32_t next;
    };
    std::deque<Node*> m_nodes;
    std::deque<Children> m_parents;
};
}  // namespace

// Expands nodes until a step exceeds the budget. That step is undone.
static void PromoteNodesWithinBudget(Node* root, uint32_t budget)
{
    NodePtrQueue level, next;
    level.push_back(root);
    while (!level.IsEmpty()) {
        Node* const node = level.TakeFront();
        const OutputStyle style = node->TakeTurn();
        // The count covers the whole tree, so a step deep down is measured against the full text.
        // The first step that doesn't fit ends the promotion for all nodes.
        if (root->GetCharacterCountOfSelfAndChildren() > budget) {
            node->DemoteOutputStyle();
            return;
        }
        // Children wait in next until every node of this level is full.
        if (style == kOutputStyleFull)
            next.PushChildrenOf(node);
        else
            level.push_back(node);
        if (level.IsEmpty())
            std::swap(level, next);
    }
}

MgErr TDPrint::ConvertToString(const TDR& type, const void* data, std::string* text, uint32_t maxLength) const
{
    if (!text)
        return kArgErr;
    if (IsBasicNumericCode(type.GetTypeCode())) {  // numbers need no nodes; they are most of what probes show
        text->clear();
        AppendUnknown(type, data, text);
        // A number that is too long gives an empty text, since a cut one would read as a different
        // number.
        if (text->size() > maxLength)
            text->clear();
        return kNoErr;
    }
    const std::unique_ptr<Node> root = CreateNode(type, data);
    PromoteNodesWithinBudget(root.get(), maxLength);
    text->clear();
    text->reserve(root->GetCharacterCountOfSelfAndChildren());
    root->AppendSelfAndChildrenToString(text);
    if (text->size() != root->GetCharacterCountOfSelfAndChildren())
        DBG_REPORT(kDWarn, "TDPrint::ConvertToString: TDR's generated string does not match anticipated size.");
    return kNoErr;
}

}  // namespace TDP
