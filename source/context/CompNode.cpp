/*
 * Keeps counted nodes and opens contexts under them. Create finds a node by name and target or
 * builds one; building enters it in its system and in the global node list. Each context raises
 * the node's count through Add and lowers it through Remove, so the node outlives its contexts.
 * OpenJQContextObj lets one thread at a time open under a node: it hands out a context of that
 * name that isn't closing, or makes and initialises a new one. The lock in TheContextLists guards
 * the node list, the nodes' context lists and the opening turns.
 */
#include "context/CompNode.h"
#include "context/ContextLists.h"
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "context/JQSystem.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "text/strings/PString.h"

CompNode::CompNode(JQSystem* system, ConstPStr alias, std::unique_ptr<JQTarget> target, OrNull<ConfigManager*> cfgManager)
    : m_cfgManager(cfgManager)
{
    // A PStr starts with its length byte, so alias[0] == 0 means an empty name. Tested before
    // system->Add, so a throw here leaves nothing to undo.
    if (!alias || !alias[0])
        throw JQExcept(kNoNodeNameErr, "THROW CompNode::CompNode(): Missing machine alias", _fileName_, __LINE__);
    PStrCpy(m_name, alias);
    system->Add(this);
    try {
        std::lock_guard lock(TheContextLists().lock);
        TheContextLists().nodes.push_back(this);
    } catch (...) {
        // ~CompNode doesn't run when the constructor throws, so the entry in the system must be
        // undone here. The target still belongs to the unique_ptr, and no reference to cfgManager
        // is taken yet.
        system->Remove(this);
        throw;
    }
    if (m_cfgManager)
        m_cfgManager->AddRef();
    m_target = target.release();
    if (m_target)
        m_target->AddRef();
}

CompNode::~CompNode()
{
    {
        DebugStream stream(_fileName_, __LINE__, _rcsid_, kDPrintf);
        DebugStreamPutCompNode(stream << "Destroying ", this).Emit();
    }
    ContextLists& lists = TheContextLists();
    std::vector<JQContext*> left;
    {
        std::lock_guard lock(lists.lock);
        EraseFirst(lists.nodes, this);
        // Each context counts as a reference, so normally the list is empty here.
        left.swap(m_contexts);
    }
    if (!left.empty()) {
        DebugStream stream(_fileName_, __LINE__, _rcsid_, kDWarnInternal);
        DebugStreamPutCompNode(stream, this) << " has " << int(left.size()) << " JQProcesses loaded under them at destruction";
        stream.Emit();
    }
    // Clears the back pointers, so that ~JQContext doesn't call Remove on a node that is gone.
    for (JQContext* context : left)
        context->m_node = nullptr;
    if (m_parent)
        m_parent->Remove(this);
    if (m_target)
        m_target->ReleaseRef();
    if (m_cfgManager)
        m_cfgManager->RemoveRef();
}

uint32_t CompNode::ReleaseRef()
{
    // A count of 0 isn't lowered, so it doesn't wrap to 4294967295, but it still deletes the node.
    const uint32_t left = m_references > 0 ? --m_references : 0;
    if (left == 0)
        delete this;
    return left;
}

CompNode* CompNode::Create(JQSystem* system, ConstPStr alias, std::unique_ptr<JQTarget> target, OrNull<ConfigManager*> cfgManager)
{
    if (!system)
        throw JQExcept(kArgErr, "Computing Node can only be created under a valid JQSystem", _fileName_, __LINE__);
    // A null alias skips the search and lets the constructor throw kNoNodeNameErr. The search only
    // borrows the target, because a new node may still need it.
    CompNode* node = alias ? system->FindCompNode(alias, target.get()) : nullptr;
    if (node)
        DBG_REPORT(kDPrintf, "Found existing IP node=" << DbgFmtPStr(node->m_target ? node->m_target->URL() : node->Name()));
    else
        node = new CompNode(system, alias, std::move(target), cfgManager);
    // A new node starts at 0, so the caller's reference makes it 1.
    node->AddRef();
    return node;
}

// IsAMatch gives 0 for equal targets, like a comparison. A node without a target is identical to
// none, not even to null.
bool CompNode::IsIdentical(OrNull<const JQTarget*> other) const { return m_target && m_target->IsAMatch(other) == 0; }

void CompNode::AddedTo(JQSystem* system)
{
    if (!system)
        throw JQExcept(kArgErr, "CompNode::AddedTo compNode can not be child of null parent", _fileName_, __LINE__);
    if (m_parent)
        throw JQExcept(kArgErr, "Compnode already has a parent", _fileName_, __LINE__);
    m_parent = system;
    system->AddRef();
}

void CompNode::RemovedFrom(JQSystem* system)
{
    if (!system)
        return;
    // Cleared before the release, after which the system may be gone. AddedTo accepts the node
    // again once this is null.
    m_parent = nullptr;
    system->ReleaseRef();
}

void CompNode::Add(JQContext* context)
{
    m_contexts.push_back(context);
    AddRef();
}

void CompNode::Remove(JQContext* context)
{
    {
        std::lock_guard lock(TheContextLists().lock);
        // No reference was taken for a context that isn't in the list, so none is released. A
        // second call for the same context ends here too.
        if (!EraseFirst(m_contexts, context)) {
            DBG_REPORT(kDPrintf, "This JQContext was never Loaded under this CompNode");
            return;
        }
        context->m_node = nullptr;
    }
    // Outside the lock, because releasing the last reference runs ~CompNode, which takes the same
    // lock.
    ReleaseRef();
}

// Unlike HoldExisting, this also finds a context that is closing.
JQContext* CompNode::FindJQContext(ConstPStr name) const
{
    std::lock_guard lock(TheContextLists().lock);
    for (JQContext* context : m_contexts)
        if (PStrEqual(context->Name(), name))
            return context;
    return nullptr;
}

// -- Opening contexts

// Two threads may ask for the same new context. The second waits until the first has finished it: a half-made context must not be handed
// out.
class OpeningTurn {
public:
    explicit OpeningTurn(const CompNode* node) : m_mine{node, std::this_thread::get_id()}
    {
        ContextLists& lists = TheContextLists();
        std::unique_lock lock(lists.lock);
        // Turns go by node, not by name: two threads opening different names under one node also
        // wait for each other.
        lists.opened.wait(lock, [&] { return !SomebodyElseOpens(lists); });
        lists.opening.push_back(m_mine);
    }
    ~OpeningTurn()
    {
        ContextLists& lists = TheContextLists();
        {
            std::lock_guard lock(lists.lock);
            // Removes one entry. A thread with two nested turns on a node has two equal entries,
            // and the outer turn keeps the other.
            lists.opening.erase(std::find(lists.opening.begin(), lists.opening.end(), m_mine));
        }
        // Wakes all waiters, since they may wait for different nodes. Each tests its own condition
        // again.
        lists.opened.notify_all();
    }
    OpeningTurn(const OpeningTurn&) = delete;

private:
    bool SomebodyElseOpens(const ContextLists& lists) const
    {
        // A thread doesn't wait for its own entry, so it can open a second context under the node
        // while making the first.
        return std::any_of(lists.opening.begin(), lists.opening.end(),
                           [this](const auto& one) { return one.first == m_mine.first && one.second != m_mine.second; });
    }
    const std::pair<const CompNode*, std::thread::id> m_mine;
};

JQContext* CompNode::HoldExisting(ConstPStr name, JQContextFlags flags, bool mustBeNew) const
{
    std::lock_guard lock(TheContextLists().lock);
    for (JQContext* context : m_contexts) {
        // A closing context no longer counts, so a new one of the same name can be made beside it.
        if (!PStrEqual(context->Name(), name) || context->m_closing)
            continue;
        if (mustBeNew)
            throw JQExcept(kFileLockedErr, "JQProcess::OpenJQContextObj() JQContext with same name already exist", _fileName_, __LINE__);
        if (context->Flags() != flags)
            throw JQExcept(kOtherContextFlagsErr,
                           "JQProcess::OpenJQContextObj(): Existing JQContext doesn't have specified conception flags", _fileName_, __LINE__);
        // Counted under the same lock in which CloseNow tests for 0 and sets m_closing, so a
        // context found here can't start closing before it is held.
        context->m_references++;
        return context;
    }
    return nullptr;
}

bool CompNode::HoldOpen(JQContext* context)
{
    std::lock_guard lock(TheContextLists().lock);
    if (context->m_closing)
        return false;
    context->m_references++;
    return true;
}

JQContext* CompNode::OpenJQContextObj(ConstPStr name, std::unique_ptr<JQContextBinding> binding, const NewContext& wanted)
{
    OpeningTurn turn(this);
    // Without a name each call makes a new context. If one is found, the given binding is deleted
    // unused.
    JQContext* context = name ? HoldExisting(name, wanted.flags, wanted.mustBeNew) : nullptr;
    if (context)
        return context;
    try {
        context = new JQContext(this, name, std::move(binding), wanted.flags, wanted.state, wanted.config);
        context->AddRef();
        context->SetGUID(nullptr);
        context->Init(wanted.execSelector, 0);
        return context;
    } catch (...) {
        const MgErr err = GetExceptionInCatch(_fileName_, __LINE__).err();
        // Null if the constructor threw. Abandon marks the context as closing while this turn
        // still lasts, so a thread waiting for the turn passes over it and makes its own.
        if (context)
            context->Abandon();
        throw JQExcept(err, "JQProcess::OpenJQContextObj() : Failed to create/Init new JQContext", _fileName_, __LINE__);
    }
}

// -- Nodes by pointer

CompNode* CreateLocalHostNode(OrNull<ConfigManager*> cfgManager)
{
    // A second call ignores cfgManager and adds no reference.
    if (gLocalHost)
        return gLocalHost;
    PathRef libraries(PathRef::kAbsolute);
    if (MgErr err = Component<IPaths>::Get().FLibDir(&libraries, nullptr))
        throw JQExcept(err, "THROW CompNode::ReBind() FLibDir failed", _fileName_, __LINE__);
    AutoDSHandle<LStrHandle> className;
    OrThrow(CToLHStr(DeviceTypeName(kRTDevice), className.Slot()));
    // The length byte is octal: \11 is 9, the length of "localhost".
    const auto kName = reinterpret_cast<ConstPStr>("\11localhost");
    auto target = std::make_unique<RTLocalTarget>(className, kName, cfgManager);
    target->Init();
    return gLocalHost = CompNode::Create(gDefaultJQSystem, kName, std::move(target), GetConfigManager());
}

bool IsValidCompNode(OrNull<const CompNode*> node)
{
    std::lock_guard lock(TheContextLists().lock);
    // Compares addresses and reads nothing through node, so a deleted node or null gives false.
    return Contains(TheContextLists().nodes, node);
}

void ReleaseCompNode(CompNode** nodeInOut)
{
    // Call this on the main thread, as the lock isn't held between this test and the release. An
    // unknown pointer is left as it is.
    if (!IsValidCompNode(*nodeInOut))
        return;
    (*nodeInOut)->ReleaseRef();
    *nodeInOut = nullptr;
}

DebugStream& DebugStreamPutCompNode(DebugStream& stream, OrNull<const CompNode*> node)
{
    return stream << "[CompNode \"" << DbgFmtPStr(node ? node->Name() : kEmptyPStr) << "\" (" << DbgFmtAddress(node) << ")]";
}
