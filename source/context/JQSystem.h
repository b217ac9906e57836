// A named group of component nodes and of further systems. Main thread.
#pragma once
#include "core/Types.h"
#include <vector>

class CompNode;
class JQTarget;

class JQSystem {
public:
    JQSystem(OrNull<JQSystem*> parent, ConstPStr name);  // throws kArgErr without a name
    JQSystem(const JQSystem&) = delete;
    JQSystem& operator=(const JQSystem&) = delete;

    // A new system has no reference; the last ReleaseRef deletes it. Both give the new count.
    int32_t AddRef() { return ++m_references; }
    int32_t ReleaseRef();

    void Add(CompNode* node);   // these two throw what the added object objects to, and then change nothing
    void Add(JQSystem* child);   // the child keeps a reference to this one
    void Remove(CompNode* node);
    void Remove(JQSystem* child);

    ConstPStr Name() const { return m_name; }
    CompNode* FindCompNode(ConstPStr name, OrNull<const JQTarget*> target) const;  // null target: any
    JQSystem* FindJQSystem(ConstPStr name) const;                          // among the children

private:
    ~JQSystem();

    std::vector<CompNode*> m_nodes;
    std::vector<JQSystem*> m_parents;  // each referenced once
    std::vector<JQSystem*> m_children;
    int32_t m_references = 0;
    uint8_t m_name[256];
};

// With one reference, the caller's; no name means "Default JQSystem". Null: *err says why. err may be null.
JQSystem* OpenJQSystem(OrNull<ConstPStr> name, bool openExisting, OrNull<MgErr*> err);
JQSystem* FindJQSystemByName(ConstPStr name);
bool IsListedJQSystem(OrNull<const JQSystem*> system);  // of any address
void ReleaseJQSystemRef(JQSystem** systemInOut);  // what is no system any more is left alone

inline constinit JQSystem* gDefaultJQSystem = nullptr;
