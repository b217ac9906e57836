// A machine on which contexts run. It connects one target with the contexts opened for it, and belongs to one
// system. Each of its contexts holds a reference to it.
//
// Nodes are made and released on the main thread; any thread may open and look up contexts.
#pragma once
#include "context/JQContext.h"
#include "context/JQContextBinding.h"
#include "context/JQTarget.h"
#include <atomic>
#include <memory>
#include <vector>

class JQSystem;

class CompNode {
public:
    CompNode(JQSystem* system, ConstPStr alias, std::unique_ptr<JQTarget> target, OrNull<ConfigManager*> cfgManager);
    // Finds or makes the node with that name and target, and adds a reference for the caller. If the node exists,
    // the given target is deleted. Throws JQExcept: kArgErr without a system, kNoNodeNameErr without a name.
    static CompNode* Create(JQSystem* system, ConstPStr alias, std::unique_ptr<JQTarget> target, OrNull<ConfigManager*> cfgManager);
    CompNode(const CompNode&) = delete;
    CompNode& operator=(const CompNode&) = delete;

    uint32_t AddRef() { return ++m_references; }
    uint32_t ReleaseRef();  // releasing the last reference deletes the node

    ConstPStr Name() const { return m_name; }
    JQTarget* GetJQTarget() const { return m_target; }
    JQSystem* GetParent() const { return m_parent; }
    bool IsIdentical(OrNull<const JQTarget*> other) const;

    // Finds the context of that name, or makes it, and adds a reference for the caller. Throws JQExcept:
    // kFileLockedErr if it exists but must be new, kOtherContextFlagsErr if it was opened with other flags, or the
    // reason why it couldn't be made; nothing remains of it then.
    struct NewContext {
        int32_t execSelector = 1;  // an ExecSelector
        JQContextFlags flags = kPlainContext;
        JQContextState state = kContextOpen;
        bool mustBeNew = false;
        ConfigManager* config = nullptr;  // null: no settings of its own
    };
    JQContext* OpenJQContextObj(ConstPStr name, std::unique_ptr<JQContextBinding> binding, const NewContext& wanted);
    JQContext* FindJQContext(ConstPStr name) const;  // null if there is none; adds no reference
    // Adds a reference for the caller. Returns false if the context and its units are being closed.
    static bool HoldOpen(JQContext* context);

    // Called by the system and by contexts.
    void AddedTo(JQSystem* system);  // throws kArgErr if it belongs to a system already
    void RemovedFrom(JQSystem* system);
    void ForgetParent() { m_parent = nullptr; }
    void Add(JQContext* context);         // call both with the lock of the context lists held
    void Remove(JQContext* context);

private:
    ~CompNode();
    JQContext* HoldExisting(ConstPStr name, JQContextFlags flags, bool mustBeNew) const;

    uint8_t m_name[256];
    ConfigManager* m_cfgManager = nullptr;
    std::atomic<uint32_t> m_references = 0;
    JQTarget* m_target = nullptr;
    std::vector<JQContext*> m_contexts;
    JQSystem* m_parent = nullptr;
};

inline constinit CompNode* gLocalHost = nullptr;  // this machine
CompNode* CreateLocalHostNode(OrNull<ConfigManager*> cfgManager);  // call once; throws JQExcept
bool IsValidCompNode(OrNull<const CompNode*> node);  // accepts any address
void ReleaseCompNode(CompNode** nodeInOut);           // does nothing if the node was deleted
DebugStream& DebugStreamPutCompNode(DebugStream& stream, OrNull<const CompNode*> node);
