// A named group of component nodes and of other systems. Main thread only.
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

    // A new system has a reference count of 0. Releasing the last reference deletes it. Both functions return the
    // new count.
    int32_t AddRef() { return ++m_references; }
    int32_t ReleaseRef();

    void Add(CompNode* node);   // throws, and changes nothing, if the node or child refuses
    void Add(JQSystem* child);   // the child keeps a reference to this system
    void Remove(CompNode* node);
    void Remove(JQSystem* child);

    ConstPStr Name() const { return m_name; }
    CompNode* FindCompNode(ConstPStr name, OrNull<const JQTarget*> target) const;  // a null target means any
    JQSystem* FindJQSystem(ConstPStr name) const;                          // searches the children

private:
    ~JQSystem();

    std::vector<CompNode*> m_nodes;
    std::vector<JQSystem*> m_parents;  // holds one reference to each
    std::vector<JQSystem*> m_children;
    int32_t m_references = 0;
    uint8_t m_name[256];
};

// Opens a system, and adds a reference for the caller. Without a name it is "Default JQSystem". Returns null on
// failure, with the reason in *err, which may be null.
JQSystem* OpenJQSystem(OrNull<ConstPStr> name, bool openExisting, OrNull<MgErr*> err);
JQSystem* FindJQSystemByName(ConstPStr name);
bool IsListedJQSystem(OrNull<const JQSystem*> system);  // accepts any address
void ReleaseJQSystemRef(JQSystem** systemInOut);  // does nothing if the system was deleted

inline constinit JQSystem* gDefaultJQSystem = nullptr;
