// A machine on which contexts run: it joins one target to the contexts that were opened for it, and hangs under one
// system. Each of its contexts holds it.
//
// Nodes are made and released on the main thread; contexts are opened and looked up on any.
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
    // Finds or makes the node of that name and target, and holds it once more for the caller. A target that isn't
    // needed ends here. Throws JQExcept: kArgErr without a system, kNoNodeNameErr.
    static CompNode* Create(JQSystem* system, ConstPStr alias, std::unique_ptr<JQTarget> target, OrNull<ConfigManager*> cfgManager);
    CompNode(const CompNode&) = delete;
    CompNode& operator=(const CompNode&) = delete;

    uint32_t AddRef() { return ++m_references; }
    uint32_t ReleaseRef();  // the last one deletes the node

    ConstPStr Name() const { return m_name; }
    JQTarget* GetJQTarget() const { return m_target; }
    JQSystem* GetParent() const { return m_parent; }
    bool IsIdentical(OrNull<const JQTarget*> other) const;

    // The context of that name, made if there is none, with a reference for the caller. Throws JQExcept: kFileLockedErr
    // when there is one although it must be new, kOtherContextFlagsErr when it was opened with other flags, else
    // why it could not be made; nothing of it is left then.
    struct NewContext {
        int32_t execSelector = 1;  // an ExecSelector
        JQContextFlags flags = kPlainContext;
        JQContextState state = kContextOpen;
        bool mustBeNew = false;
        ConfigManager* config = nullptr;  // null: no settings of its own
    };
    JQContext* OpenJQContextObj(ConstPStr name, std::unique_ptr<JQContextBinding> binding, const NewContext& wanted);
    JQContext* FindJQContext(ConstPStr name) const;  // null: none; not held
    static bool HoldOpen(JQContext* context);  // once more for the caller. False: it closes, and its units end

    // For the system and the contexts.
    void AddedTo(JQSystem* system);  // throws kArgErr when it has one already
    void RemovedFrom(JQSystem* system);
    void ForgetParent() { m_parent = nullptr; }
    void Add(JQContext* context);         // with the lists' lock held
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
CompNode* CreateLocalHostNode(OrNull<ConfigManager*> cfgManager);  // once; throws JQExcept
bool IsValidCompNode(OrNull<const CompNode*> node);  // of any address
void ReleaseCompNode(CompNode** nodeInOut);           // what is no node any more is left alone
DebugStream& DebugStreamPutCompNode(DebugStream& stream, OrNull<const CompNode*> node);
