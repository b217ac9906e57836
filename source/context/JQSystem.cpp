#include "context/JQSystem.h"
#include "context/CompNode.h"
#include "context/ContextLists.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/strings/PString.h"

JQSystem::JQSystem(OrNull<JQSystem*> parent, ConstPStr name)
{
    if (!name || !name[0])
        throw JQExcept(kArgErr, "JQSystem::JQSystem(): Name is missing", _fileName_, __LINE__);
    PStrCpy(m_name, name);
    {
        std::lock_guard lock(TheContextLists().lock);
        TheContextLists().systems.push_back(this);
    }
    try {
        if (parent)
            parent->Add(this);
    } catch (...) {
        std::lock_guard lock(TheContextLists().lock);
        EraseFirst(TheContextLists().systems, this);
        throw;
    }
}

// The children's references to this system are not released: it is already being deleted.
JQSystem::~JQSystem()
{
    if (!m_children.empty())
        DBG_REPORT(kDWarn, "Failed to empty JQSystem before destroying it");
    for (JQSystem* child : m_children)
        EraseFirst(child->m_parents, this);
    for (CompNode* node : m_nodes)
        node->ForgetParent();
    for (JQSystem* parent : m_parents) {
        EraseFirst(parent->m_children, this);
        parent->ReleaseRef();
    }
    std::lock_guard lock(TheContextLists().lock);
    EraseFirst(TheContextLists().systems, this);
}

int32_t JQSystem::ReleaseRef()
{
    if (m_references > 0)
        m_references--;
    if (m_references > 0)
        return m_references;
    delete this;
    return 0;
}

void JQSystem::Add(CompNode* node)
{
    m_nodes.push_back(node);
    try {
        node->AddedTo(this);
    } catch (...) {
        m_nodes.pop_back();
        throw;
    }
}

void JQSystem::Add(JQSystem* child)
{
    if (child == this)
        throw JQExcept(kArgErr, "JQSystem::Add(): a system cannot contain itself", _fileName_, __LINE__);
    m_children.reserve(m_children.size() + 1);
    child->m_parents.push_back(this);
    m_children.push_back(child);
    AddRef();
}

void JQSystem::Remove(CompNode* node)
{
    if (EraseFirst(m_nodes, node))
        node->RemovedFrom(this);
}

void JQSystem::Remove(JQSystem* child)
{
    if (EraseFirst(m_children, child) && EraseFirst(child->m_parents, this))
        ReleaseRef();
}

CompNode* JQSystem::FindCompNode(ConstPStr name, OrNull<const JQTarget*> target) const
{
    for (CompNode* node : m_nodes)
        if (PStrEqual(node->Name(), name) && (!target || node->IsIdentical(target)))
            return node;
    return nullptr;
}

template <class Systems> static JQSystem* FindByName(const Systems& systems, OrNull<ConstPStr> name)
{
    for (JQSystem* system : systems)
        if (name && name[0] && PStrEqual(system->Name(), name))
            return system;
    return nullptr;
}

JQSystem* JQSystem::FindJQSystem(ConstPStr name) const { return FindByName(m_children, name); }

JQSystem* FindJQSystemByName(ConstPStr name)
{
    std::lock_guard lock(TheContextLists().lock);
    return FindByName(TheContextLists().systems, name);
}

bool IsListedJQSystem(OrNull<const JQSystem*> system)
{
    std::lock_guard lock(TheContextLists().lock);
    return Contains(TheContextLists().systems, system);
}

JQSystem* OpenJQSystem(OrNull<ConstPStr> name, bool openExisting, OrNull<MgErr*> err)
{
    uint8_t defaultName[32];
    if (!name || !name[0]) {
        CToPStr("Default JQSystem", defaultName);
        name = defaultName;
    }
    JQSystem* system = openExisting ? FindJQSystemByName(name) : nullptr;
    const MgErr result = system ? kNoErr : CodeOf([&] { system = new JQSystem(nullptr, name); });
    if (system)
        system->AddRef();
    if (err)
        *err = result;
    return system;
}

void ReleaseJQSystemRef(JQSystem** systemInOut)
{
    if (!IsListedJQSystem(*systemInOut))
        return;
    (*systemInOut)->ReleaseRef();
    *systemInOut = nullptr;
}
